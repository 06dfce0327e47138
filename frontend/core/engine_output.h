#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "frontend/core/log_file.h"

namespace karst {

class WindowCalls;

/// Where the engine's text goes: to the caller that captures it, else into the log file and the command
/// window. It belongs to the thread that calls the engine; only its log is open to others.
class EngineOutput {
 public:
  /// `keepsInWindow`: whether the user wants all text in the command window, also what would be captured.
  EngineOutput(WindowCalls& windows, std::function<bool()> keepsInWindow);

  void write(std::string_view text, bool newline);     ///< shown by the next flush, or when much has gathered
  void writeNow(std::string_view text, bool newline);  ///< past log and captures
  void flush();
  bool isCaught() const;

  /// Captures what is written as long as it lives; the innermost one gets it.
  class Capture {
   public:
    explicit Capture(EngineOutput& output);
    ~Capture();
    Capture(const Capture&) = delete;
    Capture& operator=(const Capture&) = delete;

    std::string text() const;  ///< what it has caught so far

   private:
    EngineOutput& output_;
    std::size_t place_;
  };

  // The text of a message is always captured, to be shown in a dialog.
  void startMessage();
  std::string message();
  void endMessage();

  LogFile log;
  void logCommand(std::string_view line);

 private:
  void writeLog(std::string_view text);

  WindowCalls& windows_;
  std::function<bool()> keepsInWindow_;
  std::string pending_;
  std::vector<std::string> captures_;
  std::size_t messagePlace_ = 0;  ///< depth of `captures_` while a message is caught, else 0
};

}  // namespace karst
