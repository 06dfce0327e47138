#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "engine/bind_library/progress_line.h"
#include "engine/bind_shared/call_host.h"
#include "engine/bind_shared/error_code.h"
#include "engine/karst.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

// Lines of the engine go to the standard output, and the text of each message to the host as well.

namespace karst {

namespace {

constexpr int CAPTURE_SIZE = sizeof(ErrorCapture::text);

void capture(ErrorCapture& message, std::string_view text, bool newline) {
  const int room = std::max(CAPTURE_SIZE - 3 - message.fill, 0);  // for the line end and the closing NUL
  message.fill += static_cast<int>(text.copy(message.text + message.fill, static_cast<std::size_t>(room)));
  if (newline && message.fill <= CAPTURE_SIZE - 3) {
    message.text[message.fill++] = '\r';
    message.text[message.fill++] = '\n';
  }
}

/// On a terminal, control characters of a model would move the cursor, change colours or answer for the user.
/// Line ends and tabs do no harm.
std::string harmless(std::string_view text) {
  std::string shown(text);
  for (std::size_t i = 0; i < shown.size(); ++i) {
    const auto character = static_cast<unsigned char>(shown[i]);
    const bool pair = character == 0xC2 && i + 1 < shown.size() && (shown[i + 1] & 0xE0) == 0x80;
    const bool control = (character < ' ' && character != '\n' && character != '\t') || character == 0x7F;
    if (control || pair) shown[i] = '?';
    if (pair) shown[++i] = '?';
  }
  return shown;
}

void writeToWindow(KSTTYPE& ks, std::string_view text) {
  static const bool onTerminal = isatty(STDOUT_FILENO) != 0;
  if (!onTerminal) {
    std::fwrite(text.data(), 1, text.size(), stdout);
    return;
  }
  wipeProgress(ks);
  std::fputs(harmless(text).c_str(), stdout);
}

/// Shows what the engine is about to do.
void showCaption(KSTTYPE& ks, std::string_view text) {
  if (!text.empty()) nameActivity(ks, text);
  constexpr int ownLinesOnly = 2;  // TERSEO
  if (integerOption(ks, opt::TERSEO) >= ownLinesOnly) return passActivity(ks);
  writeLineTo(ks, ks.io.standardOutputUnit, std::string("  ").append(text));
  showOutput();
}

}  // namespace

void hostWriteLine(KSTTYPE& ks, int unit, std::string_view text, bool newline) {
  if (newline) {
    text = fitToLine(ks, text);
    if (text.empty()) text = " ";
  }
  if (ks.capture.active != 0) capture(ks.capture, text, newline);
  if (unit > 0) return writeToFile(ks, unit, text, newline);
  writeToWindow(ks, text);
  if (newline) std::putchar('\n');
}

void showOutput() {
  std::fflush(stdout);
}

void startProgressBox(KSTTYPE& ks, int, std::string_view text) {
  showCaption(ks, text);
}

void lockStatusText(KSTTYPE& ks, std::string_view text) {
  showCaption(ks, text);
}

void ERRHOOK() {}

void ERRCODELINE(KSTTYPE& ks, int unit, int number) {
  writeErrorCode(ks, unit, number);
}

void RECORD(KSTTYPE& ks, bool on) {
  ErrorCapture& message = ks.capture;
  if (!on) {
    message.text[message.fill] = '\0';
    const ErrorCapture copy = message;
    callHost(ks, [&] { SIGERROR(&ks.run.hostArea, &copy.errorNumber, copy.text); });
  }
  message.fill = 0;
  message.active = on;
}

}  // namespace karst
