#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// Counts of the generated model; the scalar code itself is in EngineObjects.
struct GeneratedModel {
  int rows;
  int columns;
  int nonzeros;
};

}  // namespace karst
