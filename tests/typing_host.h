#pragma once

#include <deque>
#include <functional>
#include <string>
#include <vector>

/// The host of tests that use the engine as a library: it types prepared lines, notes messages, and does
/// nothing else.
struct TypingHost {
  std::deque<std::string> lines;  ///< typed next; the input ends after them
  std::vector<int> messages;      ///< numbers of those that it was told
  std::vector<std::string> messageTexts;
  int word = 0;                     ///< the host's own word, as the callbacks find it
  int callsBeforeThrow = -1;        ///< of those that come during a run; below 0 = none throws
  std::function<void()> duringRun;  ///< called once, when the engine asks for a line or tells how far it is
  int callsBeforeAction = 0;        ///< of such callbacks
};
extern TypingHost typingHost;
