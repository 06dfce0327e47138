/*
 * Steps through the typed line with a cursor that counts from 1 and lies behind the last character
 * once the line is used up. goToNextItem and takeCharacter move it on, while takeLineRange reads
 * one or two model line numbers, or ALL, and asks when it has none. They share ks.line, so what
 * one leaves unread is input for the next.
 */
#include <algorithm>
#include <cmath>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

namespace {

std::string_view typed(const KSTTYPE& ks) {
  return {ks.line.text, static_cast<std::size_t>(ks.line.length)};
}

char characterAt(const KSTTYPE& ks, int place) {
  return place >= 1 && place <= ks.line.length ? ks.line.text[place - 1] : ' ';
}

/// Takes a number that may count lines; 0, and the cursor as it was, when there is none.
int takeLineNumber(KSTTYPE& ks) {
  const ParsedNumber number = parseLeadingNumber(restOfLine(ks));
  // A NaN fails these comparisons too and so counts as no number; the upper limit is tested before
  // the cast to int.
  if (!(number.value >= 1 && number.value <= LARGEST_CAPACITY && number.value == std::floor(number.value)))
    return 0;
  ks.line.cursor += static_cast<int>(number.length);
  return static_cast<int>(number.value);
}

}  // namespace

void goToNextItem(KSTTYPE& ks) {
  CommandLine& line = ks.line;
  do ++line.cursor;
  while (line.cursor <= line.length && characterAt(ks, line.cursor) == ' ');
  if (line.cursor <= line.length && characterAt(ks, line.cursor) != line.commentCharacter) return;
  line.length = 0;
  promptForItem(ks, line.prompt);
}

char takeCharacter(KSTTYPE& ks) {
  CommandLine& line = ks.line;
  while (line.cursor < line.length)
    if (characterAt(ks, ++line.cursor) != ' ') return characterAt(ks, line.cursor);
  line.cursor = line.length + 1;
  return ' ';
}

LineRange takeLineRange(KSTTYPE& ks) {
  CommandLine& line = ks.line;
  for (;; line.length = 0) {
    promptForItem(ks, "Row?");
    if (line.length < 1) return {0, 0};
    if (typed(ks).substr(line.cursor - 1).starts_with("ALL")) {
      line.cursor += 3;
      return {1, ks.model.lineCount};
    }
    const int first = takeLineNumber(ks);
    if (first == 0 || first > ks.model.lineCount) {
      showMessage(ks, msg::InvalidLines);
      if (!canAskAgain(ks)) return {0, 0};
      continue;
    }
    const int afterFirst = line.cursor;
    // One character behind the first number is skipped whatever it is, so a sign may part the
    // numbers as a blank does.
    do ++line.cursor;
    while (line.cursor <= line.length && characterAt(ks, line.cursor) == ' ');
    if (line.cursor > line.length) return {first, first};
    // An end past the model is cut back: with 10 lines, 3 99 means 3 to 10.
    const int last = std::min(takeLineNumber(ks), ks.model.lineCount);
    if (last == 0) {
      // No second number follows, so the caller gets the text back, as ALT needs for strings right
      // behind the range.
      line.cursor = afterFirst;
      return {first, first};
    }
    if (last >= first) return {first, last};
    showMessage(ks, msg::InvalidLines);
    if (!canAskAgain(ks)) return {0, 0};
  }
}

}  // namespace karst
