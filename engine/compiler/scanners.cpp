#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

constexpr int LARGEST_INTEGER = 2147483640;

bool isDigit(char c) {
  return c >= '0' && c <= '9';
}
bool continuesName(char c) {
  return (c >= 'A' && c <= 'Z') || isDigit(c) || c == '_';
}

}  // namespace

bool scanName(KSTTYPE& ks, std::string_view text, int& cursor, std::string& name) {
  int place = cursor;
  char character = upperCase(nextCharacter(ks, ks.line.commentCharacter, text, place));
  constexpr int memberNames = 1;
  if (!continuesName(character) || (isDigit(character) && ks.run.nameScanning != memberNames)) return false;
  name.assign(1, character);
  while (place < static_cast<int>(text.size())) {
    character = upperCase(text[place]);
    if (!continuesName(character)) break;
    name += character;
    ++place;
  }
  cursor = place;
  return true;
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
