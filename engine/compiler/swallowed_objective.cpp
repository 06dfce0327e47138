/*
 * Looks for an objective that a comment has swallowed because its ';' was forgotten. The text is
 * read line by line, with the state of an open comment carried from one line to the next, and what
 * lies outside comments and quotes is searched for a real objective, which ends the search without
 * a warning. A second check judges a text by its first line that is neither blank nor a comment.
 */
#include "engine/compiler/swallowed_objective.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/warnings.h"

namespace karst {

namespace {

constexpr char COMMENT = '!', END = ';';

/// Where "MAX =" or "MIN =" begins; npos: nowhere.
std::size_t objectiveIn(std::string_view text) {
  const auto isPartOfName = [](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '@';
  };
  // Tries each '=', since an earlier one may belong to something else. In "  MAX  =" the '=' is at
  // 7, the word ends before 5 and the result is 2; "CLIMAX =" is passed over because a letter
  // precedes MAX.
  for (std::size_t equals = text.find('='); equals != text.npos; equals = text.find('=', equals + 1)) {
    const std::size_t end = text.find_last_not_of(' ', equals == 0 ? 0 : equals - 1) + 1;
    if (end < 3 || end > equals || (end > 3 && isPartOfName(text[end - 4]))) continue;
    const std::string_view word = text.substr(end - 3, 3);
    const auto is = [&](std::string_view other) { return std::ranges::equal(word, other, {}, upperCase); };
    if (is("MAX") || is("MIN")) return end - 3;
  }
  return text.npos;
}

bool beginsWithObjective(std::string_view line) {
  // A blank line gives npos on both sides, which the second test excludes.
  return objectiveIn(line) == line.find_first_not_of(' ') && objectiveIn(line) != line.npos;
}

}  // namespace

void warnOfSwallowedObjective(KSTTYPE& ks) {
  int swallowed = 0;
  char within = '\0';  // what has begun: a comment, or a text in quotes
  std::string code;
  for (int i = 1; i <= ks.model.lineCount; ++i) {
    const std::string_view line = modelLineText(ks, i);
    // Asked before the line is read, so only a comment begun further up counts. The first such
    // line is kept.
    if (within == COMMENT && swallowed == 0 && beginsWithObjective(line)) swallowed = i;
    code.clear();
    for (const char character : line) {
      if (within == '\0') code += character;
      if (within == '\0' && (character == COMMENT || character == '\'' || character == '"'))
        within = character;
      else if (within != '\0' && character == (within == COMMENT ? END : within))
        within = '\0';
    }
    // A quote ends with its line at the latest, while a comment runs on.
    if (within != COMMENT) within = '\0';
    if (objectiveIn(code) != code.npos) return;
  }
  if (swallowed == 0) return;
  const std::string_view line = modelLineText(ks, swallowed);
  setObjectText(ks, line.substr(objectiveIn(line), 3));
  // The warning refers to this line; the former one returns when the function ends.
  const Restore place(ks.message.executingLine, swallowed);
  showWarning(ks, Warning::ObjectiveInComment);
}

bool mayBeRowByRow(KSTTYPE& ks) {
  for (int i = 1; i <= ks.model.lineCount; ++i) {
    const std::string_view line = modelLineText(ks, i);
    const std::size_t first = line.find_first_not_of(' ');
    if (first != line.npos && line[first] != COMMENT) return !beginsWithObjective(line);
  }
  // A text of nothing but blanks and comments has no first row to judge by.
  return false;
}

}  // namespace karst
