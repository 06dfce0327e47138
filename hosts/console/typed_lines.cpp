#include "hosts/console/typed_lines.h"

#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <cstdio>

namespace {

constexpr int LONGEST_TERMINAL_LINE = 4096;  // with its end; Linux drops what is typed or pasted beyond

volatile sig_atomic_t stopAsked = 0;  // until the engine has asked for it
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

/// The next line with its end, or what stands behind the last one; false when there is none, or an interrupt
/// came. Scripts come in large pieces, or what a wait takes would be most of the time of a long one.
bool takeLine(std::string& line) {
  static std::string piece;
  static std::size_t place = 0;
  line.clear();
  for (;;) {
    const std::size_t end = piece.find('\n', place);
    const bool whole = end != std::string::npos;
    line.append(piece, place, whole ? end + 1 - place : end);
    place = whole ? end + 1 : piece.size();
    if (whole) return true;

    piece.resize(1 << 16);
    letInterruptsEndWaiting(true);
    reading = 1;
    const ssize_t length = read(STDIN_FILENO, piece.data(), piece.size());
    reading = 0;
    letInterruptsEndWaiting(false);
    piece.resize(length < 0 ? 0 : static_cast<std::size_t>(length));
    place = 0;
    if (length <= 0) return length == 0 && !line.empty();
  }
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
  static const bool person = isatty(STDIN_FILENO) != 0;
  line.clear();
  if (endAsked != 0) return false;
  if (!person && interrupted != 0) return false;  // a script that is stopped isn't continued

  if (person) std::fputs(prompt, stdout);
  std::fflush(stdout);
  if (!takeLine(line)) {
    line.clear();
    const bool takenBack = person && stopAsked != 0 && endAsked == 0;
    if (person) std::puts("");
    return takenBack;
  }
  if (person && line.size() == LONGEST_TERMINAL_LINE)
    std::printf(
        "\n  The terminal has cut this line after %d characters. TAKE reads long lines from a file.\n\n",
        LONGEST_TERMINAL_LINE - 1);
  if (line.ends_with('\n')) line.pop_back();
  if (line.ends_with('\r')) line.pop_back();
  return true;
}
