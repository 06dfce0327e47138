#pragma once

#include "engine/kernel/state.h"
#include "numerics/interval.h"

namespace karst {

/// The values that a variable may take, as its declarations say.
Interval rangeOf(KSTTYPE& ks, int slot);

/// Whether a row has at most one root in a variable, all others being known: it is proved to be strictly
/// monotone over the variable's range.
bool hasOneRoot(KSTTYPE& ks, int row, int slot);

}  // namespace karst
