#pragma once

#include "engine/kernel/state.h"
#include "numerics/interval.h"

// What a generated row is as a function of one of its variables.

namespace karst {

/// The values that a variable may take, as its declarations say.
Interval rangeOf(KSTTYPE& ks, int slot);

/// Whether a row is proved to be strictly monotone over a variable's range, all others being known: then it
/// has at most one root.
bool isMonotoneIn(KSTTYPE& ks, int row, int slot);

/// Whether a row is linear in a variable and depends on it, whatever the other unknown variables are.
bool isLinearIn(KSTTYPE& ks, int row, int slot);

}  // namespace karst
