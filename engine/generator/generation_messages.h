#pragma once

#include "engine/kernel/state.h"

namespace karst {

/// The model line of a word of the instruction list. Statements that share a line share the first one's mark.
int modelLineOf(KSTTYPE& ks, int position);

/// The message about a row that could not be translated into scalar code.
int rowStatusMessage(int status);

}  // namespace karst
