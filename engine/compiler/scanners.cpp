#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"

namespace karst {
namespace {

constexpr int LARGEST_INTEGER = 2147483640;
constexpr int LARGEST_DIGIT_COUNT = 128;
constexpr std::size_t NAME_WIDTH = sizeof(Name);

bool isDigit(char c) {
  return c >= '0' && c <= '9';
}
bool isNameCharacter(char c) {
  return (c >= 'A' && c <= 'Z') || isDigit(c) || c == '_';
}

}  // namespace

bool scanName(KSTTYPE& ks, std::string_view text, int& cursor, std::string& name) {
  int place = cursor;
  char character = upperCase(nextCharacter(ks, ks.line.commentCharacter, text, place));
  constexpr int memberNames = 1;
  if (!isNameCharacter(character) || (isDigit(character) && ks.run.nameScanning != memberNames)) return false;
  name.assign(1, character);
  while (name.size() < NAME_WIDTH && place < static_cast<int>(text.size())) {
    character = upperCase(text[place]);
    if (!isNameCharacter(character)) break;
    name += character;
    ++place;
  }
  cursor = place;
  return true;
}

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

bool scanInteger(std::string_view text, int& cursor, int& value) {
  value = 0;
  if (cursor < 0) return false;
  const int length = static_cast<int>(text.size());
  int place = cursor;
  while (place < length && text[place] == ' ') ++place;
  const int first = place;
  for (; place < length && isDigit(text[place]); ++place) {
    const int digit = text[place] - '0';
    if (value > (LARGEST_INTEGER - digit) / 10) break;
    value = 10 * value + digit;
  }
  if (place == first) return false;
  cursor = place;
  return true;
}

}  // namespace karst
