#pragma once

#include "engine/kernel/state.h"
#include "numerics/interval.h"

namespace karst {

/// The values that a variable may take, as its declarations say.
Interval rangeOf(KSTTYPE& ks, int slot);

/// Whether a row, all else being known, provably holds for one value of a variable at most: it rises or falls
/// over the variable's whole range.
bool hasOneRoot(KSTTYPE& ks, int row, int slot);

}  // namespace karst
