#pragma once

#include <cstddef>
#include <string_view>

// Parses the numbers in data, answers, options and models.

namespace karst {

/// What stands behind a number.
enum class NumberEnd {
  Item,    ///< a blank, a comma, a comment, the end; or ';' or '~', which end a list, and then one of these
  Column,  ///< the sign of the next one: columns of a table touch, and both have decimals
  Sign,    ///< the same without decimals: a date, a sum
  Other    ///< what makes the item no number
};

/// A number at the beginning of a text, with its sign.
struct ParsedNumber {
  double value = 0;
  std::size_t length = 0;  ///< characters; 0 = there is none
  NumberEnd end = NumberEnd::Other;
  bool cut = false;  ///< larger than LARGEST_NUMBER, which the value is then

  bool isItem() const { return end == NumberEnd::Item; }
};

constexpr double LARGEST_NUMBER = 1e307;  ///< stands for infinity

/// Parses the number that a text begins with.
ParsedNumber parseLeadingNumber(std::string_view text, bool exponents = true);

}  // namespace karst
