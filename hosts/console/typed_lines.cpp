#include "hosts/console/typed_lines.h"

#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace {

constexpr int LONGEST_TERMINAL_LINE = 4096;  // with its end; Linux drops what is typed or pasted beyond

volatile sig_atomic_t stopAsked = 0;  // until somebody has taken notice
volatile sig_atomic_t interrupted = 0, endAsked = 0;
volatile sig_atomic_t reading = 0;

void onInterrupt(int) {
  static double before = -1;
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  const double seconds = static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
  const bool again = before >= 0 && seconds - before < 1;
  before = seconds;
  stopAsked = 1;
  interrupted = 1;
  if (!again) return;
  endAsked = 1;
  if (reading != 0) return;  // the session ends in order
  signal(SIGINT, SIG_DFL);
  raise(SIGINT);
}

/// Whether Ctrl-C ends a system call that waits: only the wait for a line should end.
void letInterruptsEndWaiting(bool on) {
  struct sigaction action = {};
  action.sa_handler = onInterrupt;
  action.sa_flags = on ? 0 : SA_RESTART;
  sigaction(SIGINT, &action, nullptr);
}

}  // namespace

void listenToInterrupts() {
  letInterruptsEndWaiting(false);
}

bool stopWasAsked() {
  const bool asked = stopAsked != 0;
  stopAsked = 0;
  return asked;
}

bool readTypedLine(const char* prompt, std::string& line) {
  line.clear();
  const bool person = isatty(STDIN_FILENO) != 0;
  if (endAsked != 0) return false;
  if (!person && interrupted != 0) return false;  // who stops a script doesn't want the rest of it

  static char* text = nullptr;
  static size_t capacity = 0;
  if (person) std::fputs(prompt, stdout);
  std::fflush(stdout);
  letInterruptsEndWaiting(true);
  reading = 1;
  const ssize_t length = getline(&text, &capacity, stdin);
  reading = 0;
  letInterruptsEndWaiting(false);
  if (length < 0) {
    const bool takenBack = person && stopAsked != 0 && endAsked == 0;
    clearerr(stdin);
    if (person) std::puts("");
    return takenBack;
  }
  line.assign(text, static_cast<size_t>(length));
  if (person && length == LONGEST_TERMINAL_LINE)
    std::printf(
        "\n  The terminal has cut this line after %d characters. TAKE reads long lines from a file.\n\n",
        LONGEST_TERMINAL_LINE - 1);
  if (line.ends_with('\n')) line.pop_back();
  if (line.ends_with('\r')) line.pop_back();
  return true;
}
