/*
 * Expands options.def into the constant table of options, and finds an option's number by its
 * name. Each macro fills the integer columns, the real columns or both, and leaves zeros in the
 * others. Entry k - 1 must hold option k, which the compiler checks here, so that a number leads
 * to its entry without a search.
 */
#include "engine/kernel/option_table.h"

#include <algorithm>

namespace karst {

namespace {
constexpr int NONE = -1;
}

constexpr std::array<Option, OPTION_COUNT> OPTION_TABLE = {{
#define INTEGER_OPTION(number, name, standard, minimum, maximum, effect, text) \
  {number, #name, OptionKind::Integer, standard, minimum, maximum, 0, 0, 0, OptionEffect::effect, text},
#define REAL_OPTION(number, name, standard, minimum, maximum, effect, text) \
  {number, #name, OptionKind::Real, 0, 0, 0, standard, minimum, maximum, OptionEffect::effect, text},
#define FLAGGED_OPTION(number, name, standard, minimum, maximum, effect, text) \
  {number, #name, OptionKind::Special, 0, 0, 1, standard, minimum, maximum, OptionEffect::effect, text},
#define CODED_OPTION(number, name, standard, minimum, maximum, effect, text) \
  {number, #name, OptionKind::Special, standard, minimum, maximum, 0, 0, 0, OptionEffect::effect, text},
#include "engine/kernel/options.def"
}};
static_assert(
    [] {
      for (int place = 0; place < OPTION_COUNT; ++place)
        if (OPTION_TABLE[place].number != place + 1) return false;
      return true;
    }(),
    "options.def: a line for every number, in their order");

int findOption(std::string_view name) {
  // Compares names exactly, letter case included. A match at place 8 gives option 9, so 0 is free
  // to mean none.
  auto found =
      std::find_if(OPTION_TABLE.begin(), OPTION_TABLE.end(), [&](const Option& o) { return o.name == name; });
  return found == OPTION_TABLE.end() ? 0 : static_cast<int>(found - OPTION_TABLE.begin()) + 1;
}

}  // namespace karst
