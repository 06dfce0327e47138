#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <mutex>
#include <utility>

#include "engine/bind_shared/call_host.h"
#include "engine/karst.h"
#include "engine/kernel/folded_lines.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/wait_for_person.h"

// Command lines come from the host, questions are printed on the standard output.

namespace karst {

namespace {

constexpr int LONGEST_LINE = 1 << 24;

/// Turns off the terminal's echo. All engines of a program share the terminal: the first one that turns the
/// echo off saves the settings, the last one restores them.
class QuietTerminal {
 public:
  QuietTerminal() {
    const std::scoped_lock lock(mutex);
    if (users++ > 0 || tcgetattr(STDIN_FILENO, &before) != 0) return;
    termios silent = before;
    silent.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    silent.c_lflag |= ECHONL;
    isQuiet = tcsetattr(STDIN_FILENO, TCSANOW, &silent) == 0;
  }
  ~QuietTerminal() {
    const std::scoped_lock lock(mutex);
    if (--users == 0 && std::exchange(isQuiet, false)) tcsetattr(STDIN_FILENO, TCSANOW, &before);
  }
  QuietTerminal(const QuietTerminal&) = delete;
  QuietTerminal& operator=(const QuietTerminal&) = delete;

 private:
  inline static std::mutex mutex;
  inline static termios before;
  inline static int users = 0;
  inline static bool isQuiet = false;
};

/// The echo is off from the question for a secret until its answer is there, since users may type ahead.
thread_local std::unique_ptr<QuietTerminal> secretAnswer;

}  // namespace

void showPrompt(KSTTYPE& ks, std::string_view prompt) {
  if (ks.io.secretInput != 0 && ks.io.inputUnit == ks.io.terminalUnit)
    secretAnswer = std::make_unique<QuietTerminal>();
  if (prompt.size() > 2) std::printf("%.*s\n", static_cast<int>(prompt.size()), prompt.data());
}

bool personAnswers() {
  static const bool onTerminal = isatty(STDIN_FILENO) != 0;
  return onTerminal;
}

bool hostReadLine(KSTTYPE& ks, std::string_view prompt, std::string& line) {
  // The system gives the buffer only as much memory as lines need.
  thread_local const std::unique_ptr<char[]> buffer(new char[LONGEST_LINE]);
  const std::unique_ptr<QuietTerminal> quiet = std::move(secretAnswer);
  int length;
  bool takenBack;
  userInterrupts(ks);  // what it would have stopped is over
  do {
    const std::string_view shortPrompt = prompt == COMMAND_PROMPT ? COMMAND_PROMPT : QUESTION_PROMPT;
    buffer[shortPrompt.copy(buffer.get(), shortPrompt.size())] = '\0';
    std::fflush(stdout);
    length = LONGEST_LINE;
    if (!callHost(ks, [&] { GETCALLINPUT(&ks.run.hostArea, buffer.get(), 1, &length); })) length = -1;
    takenBack = userInterrupts(ks) > 0;
  } while (takenBack && length == 0 && prompt == QUESTION_PROMPT);  // no empty line for the model
  if (length < 0) return false;
  line.assign(buffer.get(), static_cast<std::size_t>(std::min(length, LONGEST_LINE)));
  return true;
}

int pauseForUser(KSTTYPE& ks, std::string_view text) {
  const Restore input(ks.io.inputUnit, ks.io.terminalUnit);
  ks.line.length = 0;
  promptForItem(ks, text);
  return 0;
}

bool WARNFN(KSTTYPE& ks, std::string_view text) {
  const int window = ks.io.standardOutputUnit;
  writeBlankLines(ks, window, 1);
  const std::size_t width = integerOption(ks, opt::LINLEN);
  for (const std::string& line : foldedLines(std::string(" ").append(text), width, 1))
    writeLineTo(ks, window, line);
  writeBlankLines(ks, window, 1);
  return false;
}

bool MARKASNIMBAMODEL(KSTTYPE& ks) {
  const WaitForPerson wait(ks);
  const int window = ks.io.standardOutputUnit;
  writeBlankLines(ks, window, 1);
  writeLineTo(ks, window, "  The model appears to be using NIMBA syntax.");
  writeLineTo(ks, window, "  Do you wish to process it using the NIMBA compiler?");
  promptForItem(ks, "  ");
  const bool yes = ks.line.length > 0 && ks.line.text[ks.line.cursor - 1] == 'Y';
  writeBlankLines(ks, window, 1);
  return yes;
}

bool ASKVARVALUE(KSTTYPE& ks, int slot) {
  if (hasValue(ks, slot)) return true;
  double value;
  if (!askForNumber(ks, nameOfVariable(ks, slot) + " ?", [&] { return takeAnswer(ks, slot, value); }))
    return false;
  at(ks, ks.vars.variableValue, slot) = value;
  return true;
}

}  // namespace karst
