#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// The lines of a catalogue text with the message arguments in their places.
std::vector<std::string> messageLines(KSTTYPE& ks, std::string_view text);

/// Name of the row that the solver library counts as `solverRow`; empty when it has none of its own.
std::string solverRowName(KSTTYPE& ks, int solverRow);

}  // namespace karst
