#include <algorithm>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {
namespace {

constexpr int LARGEST_DIGIT_COUNT = 128;

bool isDigit(char c) {
  return c >= '0' && c <= '9';
}

std::string_view typed(const KSTTYPE& ks) {
  return {ks.line.text, static_cast<std::size_t>(ks.line.length)};
}

}  // namespace

NumberScan scanNumber(KSTTYPE& ks, std::string_view text, int& cursor, double& value) {
  value = 0;
  if (cursor < 0) return NumberScan::None;
  const int length = static_cast<int>(text.size());
  const auto characterAt = [&](int place) { return place < length ? text[place] : '\0'; };

  int place = cursor;
  while (characterAt(place) == ' ') ++place;
  const int first = place;
  const auto passDigits = [&] {
    const int start = place;
    while (isDigit(characterAt(place))) ++place;
    return place - start;
  };
  int digits = passDigits();
  if (characterAt(place) == '.') {
    if (characterAt(place + 1) == '.') return NumberScan::None;  // the range 1..5 is no number
    ++place;
    digits += passDigits();
    if (characterAt(place) == '.') return NumberScan::None;  // nor is 1.2.3
  }
  if (digits == 0 || digits > LARGEST_DIGIT_COUNT) return NumberScan::None;

  const NumberStyle style = ks.model.rowSyntax == 1 ? NumberStyle::Digits : NumberStyle::WithExponent;
  std::size_t used;
  value = readNumber(text.substr(first), style, used);
  cursor = first + static_cast<int>(used);
  if (value <= ks.run.infinity) return NumberScan::Read;
  value = ks.run.infinity;
  return NumberScan::Overflow;
}

double takeSign(KSTTYPE& ks) {
  const std::size_t place = typed(ks).find_first_not_of(' ', std::max(ks.line.cursor, 1) - 1);
  const char sign = place < typed(ks).size() ? typed(ks)[place] : ' ';
  if (sign != '+' && sign != '-') return 0;
  ks.line.cursor = static_cast<int>(place) + 2;
  return sign == '-' ? -1 : 1;
}

bool takeUnsignedNumber(KSTTYPE& ks, double& value) {
  // Exponents are part of numbers here whatever the syntax of the model.
  Restore syntax(ks.model.rowSyntax, 0);
  int used = std::max(ks.line.cursor, 1) - 1;
  if (scanNumber(ks, typed(ks), used, value) != NumberScan::Read) return false;
  ks.line.cursor = used;
  return true;
}

}  // namespace karst
