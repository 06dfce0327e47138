#pragma once

#include "engine/kernel/state.h"

namespace karst {

/// Whether the model in the solver is made of submodels while other rows stand outside of them.
bool leavesRowsAside(KSTTYPE& ks);

}  // namespace karst
