#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// Counts of the generated model; the scalar code itself is in EngineObjects.
struct GeneratedModel {
  int rows;
  int columns;
  int nonzeros;
  int nonUniqueRoots;         ///< fixed rows whose variable has more than one solution
  Block<int> nonUniquePairs;  ///< row and variable of each
};

}  // namespace karst
