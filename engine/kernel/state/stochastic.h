#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// Stages, scenarios and chance constraints.
struct Stochastic {
  int stageCount;        ///< -1 = the model has no stages
  NameTable chanceSets;  ///< names of the sets of chance constraints
};

}  // namespace karst
