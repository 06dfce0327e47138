/*
 * Reads single names and numbers from a text at a cursor. Each function returns false and leaves
 * the cursor where it was if nothing fits, so a caller can try one kind after another; on success
 * the cursor stands behind what was read.
 */
#include <algorithm>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"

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
  // A digit may begin a name only while member names are scanned; otherwise the text is left for
  // the number scanners.
  if (!continuesName(character) || (isDigit(character) && !ks.run.scansMemberNames)) return false;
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

bool scanNumber(KSTTYPE& ks, std::string_view text, int& cursor, double& value, NumberEnd* end) {
  value = 0;
  const std::size_t first = text.find_first_not_of(' ', std::max(cursor, 0));
  // A sign is refused, so the caller has to take it first.
  if (first == text.npos || text[first] == '+' || text[first] == '-') return false;
  constexpr int rowSyntax = 1;
  const ParsedNumber number = parseLeadingNumber(text.substr(first), ks.model.rowSyntax != rowSyntax);
  const std::size_t next = first + number.length;
  // 1..5 is a range, and 1.2.3 nothing at all.
  if (number.length == 0 || (next < text.size() && text[next] == '.')) return false;
  if (number.cut) ++ks.reader.truncatedNumbers;
  value = number.value;
  if (end != nullptr) *end = number.end;
  cursor = static_cast<int>(next);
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
    // Tested before multiplying, so that value cannot overflow. From 2147483641 it takes 214748364
    // and leaves the cursor at the last 1, as (2147483640 - 1) / 10 is 214748363.
    if (value > (LARGEST_INTEGER - digit) / 10) break;
    value = 10 * value + digit;
  }
  if (place == first) return false;
  cursor = place;
  return true;
}

}  // namespace karst
