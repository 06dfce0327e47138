#pragma once

#include "engine/kernel/state.h"

namespace karst {

/// Whether the model in the solver is made of submodels while other rows stand outside of them.
bool leavesRowsUnsolved(KSTTYPE& ks);

/// The first expression behind another one that stands outside of submodels; 0 = there is none.
int nextOutsideSubmodels(KSTTYPE& ks, int expression);

}  // namespace karst
