#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// What the model declares about its variables beside bounds: lists that the analysis of its rows fills. A
/// member list and the list beside it grow together.
struct Declarations {
  SlotList semicontinuous;
  GrowingBlock<double> semicontinuousLower, semicontinuousUpper;

  // SOS and CARD sets, in the order of their labels (CompilerLists::variableSets)
  GrowingBlock<int> setTypes;   ///< 1 to 3 SOS1 to SOS3, 4 CARD
  GrowingBlock<int> setLimits;  ///< cardinality, -1 = none given
  SlotList setMembers;
  GrowingBlock<int> setOfMember;

  NameTable differentSets;  ///< labels of the ALLDIFF sets
  GrowingBlock<int> differentLowest,
      differentHighest;  ///< of each set; LARGEST_CAPACITY and its negative: not given
  SlotList differentMembers;
  GrowingBlock<int> differentFixed;  ///< 1 = the member had its value before
  GrowingBlock<int> setOfDifferent;

  void blocks(auto use) {
    use(semicontinuous, semicontinuousLower, semicontinuousUpper, setTypes, setLimits, setMembers,
        setOfMember, differentSets, differentLowest, differentHighest, differentMembers, differentFixed,
        setOfDifferent);
  }
};

}  // namespace karst
