#include <memory>
#include <string>

#include "engine/bind_frontend/callbacks.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/wait_for_person.h"

// Lines go to the command window or to the caller that captures them; command lines come from there.

namespace karst {

namespace {

constexpr int LONGEST_LINE = 1 << 24, LONGEST_ANSWER = 200;

void show(std::string_view text, bool newline, bool immediate) {
  const int ends = newline, now = immediate;
  ::TEXTOUTF(std::string(text).c_str(), static_cast<int>(text.size()), &ends, &now);
}

/// Output that runs through the window waits at each full page; diverted output doesn't.
void keepPages(KSTTYPE& ks, bool newline) {
  const int page = integerOption(ks, opt::LENPAG);
  int& lines = ks.line.lineCounter;
  const bool inWindow = ks.io.standardOutputUnit == ks.io.outputUnit;
  if (newline && page != 0 && lines >= page && inWindow && ks.io.batchMode == 0) {
    ::PRINTB();
    ::MORE();
    lines = 0;
  }
  ++lines;
}

bool isBlank(std::string_view line) {
  return line.find_first_not_of(" \r\n") == std::string_view::npos;
}

/// While a command runs, the command window is free for its questions. A run that a menu started has only
/// dialogs.
bool asksInDialog(const KSTTYPE& ks, std::string_view prompt) {
  return ks.run.busy == 0 && prompt != COMMAND_PROMPT;
}

}  // namespace

void hostWriteLine(KSTTYPE& ks, int unit, std::string_view text, bool newline) {
  if (ks.io.suppressOutput >= 1) return;
  if (newline) text = fitToLine(ks, text);
  if (unit != ks.io.terminalUnit) return writeToFile(ks, unit, text, newline);
  // When all output goes to a file, what is still meant for the window can't wait for other lines.
  if (unit != ks.io.standardOutputUnit) return show(text, false, true);
  keepPages(ks, newline);
  show(text, newline, false);
}

void showOutput() {
  ::PRINTB();
}

void showPrompt(KSTTYPE& ks, std::string_view prompt) {
  if (ks.io.inputUnit != ks.io.terminalUnit || asksInDialog(ks, prompt)) return;
  ::PRINTB();
  if (prompt.size() > 2) return show(prompt, true, true);
  char last[LONGEST_ANSWER] = "";
  ::READCL(last, sizeof last);
  if (isBlank(last)) show(prompt, false, true);
}

bool personAnswers() {
  return true;
}

bool hostReadLine(KSTTYPE& ks, std::string_view prompt, std::string& line) {
  if (ks.io.inputUnit == ks.io.terminalUnit && asksInDialog(ks, prompt)) {
    char answer[LONGEST_ANSWER] = "";
    int length = 0;
    const WaitForPerson wait(ks);
    ::GETRSPC(std::string(prompt).c_str(), static_cast<int>(prompt.size()), answer, sizeof answer, &length);
    line.assign(answer, static_cast<std::size_t>(length));
    return length > 0;
  }
  // The system gives the buffer only as much memory as lines need. Each call has its own: the windows may run
  // a model while this one waits.
  const std::unique_ptr<char[]> buffer(new char[LONGEST_LINE]);
  int length = 0, quit = 0;
  ::EVENTLOOP(buffer.get(), LONGEST_LINE, &length, &quit);
  ks.io.inputEnded = 0;
  if (quit != 0) {
    char last[LONGEST_ANSWER] = "";
    ::READCL(last, sizeof last);
    if (!isBlank(last)) show({}, true, true);  // or the next command would be typed behind this prompt
    return false;
  }
  std::string_view typed(buffer.get(), static_cast<std::size_t>(length));
  // A line of the command window may begin with the prompt that was shown there.
  const std::size_t first = typed.find_first_not_of(' ');
  if (prompt.size() == 2 && first != std::string_view::npos && typed[first] == prompt[0]) {
    typed.remove_prefix(first + 1);
    if (typed.starts_with(' ')) typed.remove_prefix(1);
  }
  line = typed;
  return true;
}

}  // namespace karst
