#pragma once

#include "engine/kernel/state.h"

namespace karst {

/// Warns when the only objective lies in a comment that was begun in a line above and not ended there.
void warnOfSwallowedObjective(KSTTYPE& ks);

/// Whether the text could be one written row by row, where a comment ends with its line: its first row is no
/// objective with '='.
bool mayBeRowByRow(KSTTYPE& ks);

}  // namespace karst
