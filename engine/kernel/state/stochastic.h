#pragma once

#include <tuple>

#include "engine/kernel/block.h"

namespace karst {

/// Stages, scenarios and chance constraints.
struct Stochastic {
  int stageCount;                   ///< -1 = the model has no stages
  int randomCount;                  ///< random variables among the solver's columns, the last ones
  GrowingBlock<int> chanceRows;     ///< rows of chance-constrained sets
  GrowingBlock<int> chanceRowSets;  ///< the set of each
  NameTable chanceSets;             ///< names of the sets of chance constraints

  auto blocks() { return std::tie(chanceRows, chanceRowSets, chanceSets); }  ///< all of them, for the release
};

}  // namespace karst
