/*
 * Answers the engine's callbacks from one global record, from which tests set the input and read
 * what was reported. A test can also have a callback throw or run an action after a number of
 * calls.
 */
#include "tests/typing_host.h"

#include <stdexcept>
#include <utility>

#include "engine/karst.h"

TypingHost typingHost;

namespace {

void throwInTime() {
  // With 2, two calls pass and the third throws; the counter is then -1, so later calls pass.
  if (typingHost.callsBeforeThrow >= 0 && typingHost.callsBeforeThrow-- == 0)
    throw std::runtime_error("stop");
}

void actInTime() {
  if (typingHost.duringRun == nullptr || typingHost.callsBeforeAction-- > 0) return;
  // Emptied before the call, so callbacks during the action don't start it again.
  std::exchange(typingHost.duringRun, nullptr)();
}

}  // namespace

int GETCALLINPUT(int* host, char* buffer, int, int* length) {
  typingHost.word = *host;
  actInTime();
  std::deque<std::string>& lines = typingHost.lines;
  if (lines.empty()) {
    *length = -1;
    return 1;
  }
  *length = static_cast<int>(lines.front().copy(buffer, static_cast<std::size_t>(*length)));
  lines.pop_front();
  return 1;
}
int SIGERROR(int*, const int* number, const char* text) {
  typingHost.messages.push_back(*number);
  typingHost.messageTexts.emplace_back(text);
  return 1;
}
int SIGBOXF(const char*, int) {
  return 1;
}
int USERINTERRUPT(int*, int* flag) {
  throwInTime();
  actInTime();
  *flag = 0;
  return 1;
}
int NWATSUPC(int*, int*, const double*) {
  throwInTime();
  actInTime();
  return 1;
}
