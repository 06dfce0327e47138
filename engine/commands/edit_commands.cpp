#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "engine/commands/command_handlers.h"
#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"

namespace karst {

namespace {

struct Replacement {
  std::string oldText, newText;
};

/// Takes 'old text'new text' from the cursor on, as typed; either quote will do.
std::optional<Replacement> takeReplacement(const KSTTYPE& ks) {
  const CommandLine& line = ks.line;
  if (line.length < 1 || line.cursor > line.length) return std::nullopt;
  const std::string_view typed(line.asTyped + line.cursor - 1, line.asTyped + line.length);
  const char quote = typed.front();
  if (quote != '\'' && quote != '"') return std::nullopt;
  const std::size_t middle = typed.find(quote, 1);
  if (middle == std::string_view::npos || middle == 1) return std::nullopt;
  const std::size_t end = typed.find(quote, middle + 1);
  if (end == std::string_view::npos) return std::nullopt;
  return Replacement{std::string(typed.substr(1, middle - 1)),
                     std::string(typed.substr(middle + 1, end - middle - 1))};
}

/// The line with every occurrence of the old text replaced, small and capital letters being the same; false
/// when there is none.
bool replaceAll(std::string_view line, const Replacement& what, std::string& result) {
  result.clear();
  bool found = false;
  while (!line.empty()) {
    if (std::ranges::equal(line.substr(0, what.oldText.size()), what.oldText, {}, upperCase, upperCase)) {
      found = true;
      result += what.newText;
      line.remove_prefix(what.oldText.size());
    } else {
      result += line.front();
      line.remove_prefix(1);
    }
  }
  return found;
}

struct ChangedLines {
  std::vector<std::string> lines;  ///< from the first one of the range on, changed or not
  std::vector<int> changed;        ///< numbers of those that are
  bool complete = true;            ///< false: the line after them would have become empty or too long
};

ChangedLines changeLines(KSTTYPE& ks, const LineRange& range, const Replacement& what) {
  ChangedLines result;
  const View<int> start = view(ks, ks.model.lineStart);
  const char* const text = view(ks, ks.model.text).data();
  std::string changed;
  for (int i = range.first; i <= range.last; ++i) {
    const std::string_view line(text + start[i] - 1, static_cast<std::size_t>(start[i + 1] - start[i]));
    if (!replaceAll(line, what, changed)) {
      result.lines.emplace_back(line);
      continue;
    }
    if (changed.empty() || static_cast<int>(changed.size()) > ks.line.limit) {
      result.complete = false;
      break;
    }
    result.lines.push_back(changed);
    result.changed.push_back(i);
  }
  return result;
}

}  // namespace

void deleteLines(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  const LineRange range = takeLineRange(ks);
  if (range.first < 1) return showMessage(ks, msg::CommandDisregarded);
  // Without the end of a statement, what follows could be read as a title or a text that reports show.
  const bool all = range.first == 1 && range.last == ks.model.lineCount;
  if (ks.model.hidden != 0 && !all) return showMessage(ks, msg::HiddenModel);
  if (!replaceLines(ks, range.first, range.last, {})) return showMessage(ks, msg::GeneratorOutOfMemory);
  if (ks.model.lineCount == 0) ks.model.hidden = 0;
}

void alterLines(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  const LineRange range = takeLineRange(ks);
  if (range.first < 1) return showMessage(ks, msg::CommandDisregarded);
  // The strings may follow the range without a blank.
  std::fill_n(ks.line.text, --ks.line.cursor, ' ');
  promptForItem(ks, "'Old string'New string'?");
  const std::optional<Replacement> what = takeReplacement(ks);
  if (!what) return showMessage(ks, msg::CommandDisregarded);

  const ChangedLines result = changeLines(ks, range, *what);
  const int last = range.first + static_cast<int>(result.lines.size()) - 1;
  if (!result.changed.empty() && !replaceLines(ks, range.first, last, result.lines))
    return showMessage(ks, msg::AlterFailed);
  if (!result.changed.empty()) {
    // After a typed command the changed lines are shown on the terminal, even if output is diverted.
    const bool typed = ks.io.inputUnit == ks.io.terminalUnit;
    const Restore output(ks.io.outputUnit, typed ? ks.io.standardOutputUnit : ks.io.outputUnit);
    writeBlank(ks);
    for (const int line : result.changed) listModelText(ks, line, line, {});
    writeBlank(ks);
  }
  if (!result.complete) showMessage(ks, msg::AlterFailed);
}

}  // namespace karst
