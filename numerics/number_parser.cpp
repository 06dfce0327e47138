/*
 * Splits a number off the front of a text and classifies what follows it. Sign, digits, point and
 * exponent are scanned by hand, the unsigned part goes to std::from_chars, and the sign is put
 * back afterwards. A text without digits gives the default result with length 0.
 */
#include "numerics/number_parser.h"

#include <algorithm>
#include <charconv>

namespace karst {

ParsedNumber parseLeadingNumber(std::string_view text, bool exponents) {
  const auto at = [&](std::size_t i) { return i < text.size() ? text[i] : '\0'; };
  const auto isDigit = [&](std::size_t i) { return at(i) >= '0' && at(i) <= '9'; };
  const auto isSign = [&](std::size_t i) { return at(i) == '+' || at(i) == '-'; };
  const auto passDigits = [&](std::size_t& place) {
    const std::size_t start = place;
    while (isDigit(place)) ++place;
    return place - start;
  };
  // Blanks may stand between sign and digits: "- 5" starts at place 2. The sign stays out of the
  // converted part because from_chars refuses a plus.
  std::size_t place = isSign(0) ? std::min(text.find_first_not_of(" \t", 1), text.size()) : 0;
  const std::size_t first = place;
  std::size_t digits = passDigits(place);
  const bool hasPoint = at(place) == '.';
  if (hasPoint) digits += passDigits(++place);
  if (digits == 0) return {};
  if (exponents && (at(place) == 'E' || at(place) == 'e')) {
    std::size_t end = place + (isSign(place + 1) ? 2 : 1);
    if (passDigits(end) > 0) place = end;
  }

  ParsedNumber parsed;
  parsed.length = place;
  const std::string_view number = text.substr(first, place - first);
  const std::errc error = std::from_chars(number.data(), number.data() + number.size(), parsed.value).ec;
  // The leading sign is already gone, so a minus here belongs to the exponent: 1e-400 becomes 0,
  // while 1e400 is cut.
  const bool tiny = error != std::errc() && number.find('-') != number.npos;
  parsed.cut = !tiny && (error != std::errc() || parsed.value > LARGEST_NUMBER);
  if (parsed.cut) parsed.value = LARGEST_NUMBER;
  if (tiny) parsed.value = 0;
  if (at(0) == '-') parsed.value = -parsed.value;

  const auto ends = [&](std::size_t i) {
    return i >= text.size() || std::string_view(" ,\t\r\n!\0", 7).find(text[i]) != std::string_view::npos;
  };
  if (ends(place) || ((at(place) == ';' || at(place) == '~') && ends(place + 1))) {
    parsed.end = NumberEnd::Item;
  } else if (isSign(place)) {
    std::size_t next = place + 1;
    const bool whole = passDigits(next) > 0;
    // "1.5-2.5" gives Column, "3-4.5" gives Sign, and "3-x" stays Other.
    if (at(next) == '.' && (whole || isDigit(next + 1)))
      parsed.end = hasPoint ? NumberEnd::Column : NumberEnd::Sign;
    else if (whole)
      parsed.end = NumberEnd::Sign;
  }
  return parsed;
}

}  // namespace karst
