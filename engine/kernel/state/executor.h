#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// What a run of instructions keeps in the record between its operations.
struct ExecutorState {
  int running;
};

}  // namespace karst
