/*
 * Reads numbers that a person types in answer to a question. The takers work on the current line
 * from its cursor and move the cursor behind the number only when they accept it, while
 * askForNumber repeats the question around such a taker until it succeeds, the line is empty or no
 * further try is possible.
 */
#include <algorithm>
#include <cmath>

#include "engine/kernel/kernel.h"
#include "engine/kernel/model_tables.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/wait_for_person.h"

namespace karst {

std::string_view restOfLine(const KSTTYPE& ks) {
  const std::string_view line(ks.line.text, static_cast<std::size_t>(ks.line.length));
  // The cursor counts from 1. Both ends are clamped, so a cursor behind the line gives an empty
  // rest instead of an exception from substr.
  return line.substr(std::min<std::size_t>(std::max(ks.line.cursor, 1) - 1, line.size()));
}

bool takeTypedNumber(KSTTYPE& ks, double& value) {
  std::string_view rest = restOfLine(ks);
  rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
  const ParsedNumber parsed = parseLeadingNumber(rest);
  const std::string_view behind = rest.substr(parsed.length);
  // A comma parts two answers only with a blank behind it: 2,5 is meant as one.
  const bool goesOn = behind.starts_with(',') && behind.size() > 1 && behind[1] != ' ';
  if (!parsed.isItem() || goesOn) return false;
  value = parsed.value;
  ks.line.cursor = static_cast<int>(behind.data() - ks.line.text);
  return true;
}

bool takeOnlyTypedNumber(KSTTYPE& ks, double& value, std::string_view endings) {
  const int start = ks.line.cursor;
  if (!takeTypedNumber(ks, value)) return false;
  const std::string_view rest = restOfLine(ks);
  // Starts at index 1 to pass over the separator directly behind the number. In "5 6" the 6 is
  // found and the cursor goes back, so that the caller can read the 5 again in another way; value
  // has been overwritten by then.
  const std::size_t next = rest.find_first_not_of(' ', 1);
  if (next == rest.npos || rest[next] == ks.line.commentCharacter || endings.find(rest[next]) != endings.npos)
    return true;
  ks.line.cursor = start;
  return false;
}

bool askForNumber(KSTTYPE& ks, std::string_view question, const std::function<bool()>& take) {
  const WaitForPerson wait(ks);
  // Clearing the length drops the rejected line before the question is put again.
  for (;; ks.line.length = 0) {
    promptForItem(ks, question);
    if (ks.line.length == 0) return false;
    if (take()) return true;
    writeBlankLines(ks, ks.io.standardOutputUnit, 1);
    writeLineTo(ks, ks.io.standardOutputUnit, "Invalid number, please retry!");
    writeBlankLines(ks, ks.io.standardOutputUnit, 1);
    if (!canAskAgain(ks)) return false;
  }
}

bool takeAnswer(KSTTYPE& ks, int slot, double& value) {
  const auto isOpen = [&](int other) { return other != 0 && other != slot && !hasValue(ks, other); };
  const auto hasOpen = [&](SlotList& asked) {
    for (int i = 1; i <= asked.count; ++i)
      if (isOpen(at(ks, asked, i))) return true;
    return ks.compiler.compiling != 0;  // more may follow in the text
  };
  // More numbers may follow on the line only while another question is open or compiling goes on;
  // otherwise this number must be the last thing before an ending or a comment.
  const bool taken =
      takeOnlyTypedNumber(ks, value, ";~,") ||
      ((hasOpen(ks.vars.promptValues) || hasOpen(ks.vars.promptStarts)) && takeTypedNumber(ks, value));
  return taken && std::fabs(value) < ks.run.infinity;  // which stands for an open question
}

}  // namespace karst
