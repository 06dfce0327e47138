#pragma once

#include <array>
#include <string_view>

namespace karst {

/// The number of every option, by its name: opt::ITRLIM is 9.
namespace opt {
enum Opt : int {
#define INTEGER_OPTION(number, name, standard, minimum, maximum, effect, text) name = number,
#define REAL_OPTION INTEGER_OPTION
#define FLAGGED_OPTION INTEGER_OPTION
#define CODED_OPTION INTEGER_OPTION
#include "engine/kernel/options.def"
#undef INTEGER_OPTION
#undef REAL_OPTION
#undef FLAGGED_OPTION
#undef CODED_OPTION
  behindLast
};
}  // namespace opt

inline constexpr int OPTION_COUNT = opt::behindLast - 1;

/// The values are those that hosts receive with the table.
enum class OptionKind : int { Special = 0, Integer = 1, Real = 2 };

/// Whether an option changes anything, or is only kept and shown.
enum class OptionEffect : char { Kept, Works, Model };

/// One option. A special option uses both columns: the flag or code is an integer, the value a real.
/// A maximum of -1 means none.
struct Option {
  int number;
  std::string_view name;
  OptionKind kind;
  int integerDefault, integerMinimum, integerMaximum;
  double realDefault, realMinimum, realMaximum;
  OptionEffect effect;
  std::string_view text;
};

/// Entry k - 1 is option k; option(k) takes the number.
extern const std::array<Option, OPTION_COUNT> OPTION_TABLE;
inline const Option& option(int number) {
  return OPTION_TABLE[number - 1];
}

/// The number of the option with exactly this name, 0 when there is none.
int findOption(std::string_view name);

}  // namespace karst
