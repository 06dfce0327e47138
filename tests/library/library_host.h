#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/kernel.h"
#include "tests/typing_host.h"

namespace karst {

/// An engine on a pool of its own, with the test as its host.
class LibraryEngine {
 public:
  explicit LibraryEngine(int poolWords = 1 << 20);
  ~LibraryEngine();
  LibraryEngine(const LibraryEngine&) = delete;
  LibraryEngine& operator=(const LibraryEngine&) = delete;

  KSTTYPE& ks;

  /// Lines that the engine reads next; behind them the input ends.
  void type(std::string_view lines);

  /// What the action prints, without the blanks at line ends.
  std::string printed(const std::function<void()>& action);

  /// What the command prompt prints for these lines.
  std::string session(std::string_view lines);

  /// Numbers of the messages that the host has been told, and their texts.
  std::vector<int>& messageNumbers = typingHost.messages;
  const std::vector<std::string>& messageTexts = typingHost.messageTexts;

 private:
  std::unique_ptr<KSTTYPE> record_;
  std::vector<int> pool_;
};

}  // namespace karst
