#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// Stages, scenarios and chance constraints.
struct Stochastic {
  int stageCount;                   ///< -1 = the model has no stages
  int randomCount;                  ///< random variables among the solver's columns, the last ones
  Block<int> sampleSizes;           ///< by stage + 1; -1 = the model gives none
  GrowingBlock<int> chanceRows;     ///< rows of chance-constrained sets
  GrowingBlock<int> chanceRowSets;  ///< the set of each
  NameTable chanceSets;             ///< names of the sets of chance constraints

  /// All of them, for the release.
  void blocks(auto use) { use(sampleSizes, chanceRows, chanceRowSets, chanceSets); }
};

}  // namespace karst
