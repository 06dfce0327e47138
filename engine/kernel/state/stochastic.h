#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// Stages, scenarios and chance constraints.
struct Stochastic {
  int stageCount;  ///< -1 = the model has no stages
};

}  // namespace karst
