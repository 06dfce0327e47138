/*
 * Gathers the engine's text and sends it, at a flush, to the innermost capture or to the log and
 * the command window. Captures form a stack of strings, in which a message is one more entry whose
 * depth is remembered. Where text goes is decided when it is flushed, so each change of the stack
 * flushes first.
 */
#include "frontend/core/engine_output.h"

#include <utility>

#include "frontend/core/front_end_errors.h"
#include "frontend/core/window_calls.h"

namespace karst {

namespace {

constexpr std::size_t MOST_PENDING = 1600;
constexpr std::string_view LINE_END = "\r\n";

}  // namespace

EngineOutput::EngineOutput(WindowCalls& windows, std::function<bool()> keepsInWindow)
    : windows_(windows), keepsInWindow_(std::move(keepsInWindow)) {}

void EngineOutput::write(std::string_view text, bool newline) {
  // With 1500 bytes pending, a text of 98 reaches 1600 with its line end and causes a flush first.
  // A longer text is still kept whole.
  if (pending_.size() + text.size() + LINE_END.size() >= MOST_PENDING) flush();
  pending_ += text;
  if (newline) pending_ += LINE_END;
}

void EngineOutput::writeNow(std::string_view text, bool newline) {
  using enum WindowCalls::WithoutWindow;
  // Older text goes first, to keep the order.
  flush();
  std::string all(text);
  if (newline) all += LINE_END;
  windows_.writeToCommandWindow(QString::fromStdString(all), newline ? OpenIt : DropText);
}

void EngineOutput::flush() {
  if (pending_.empty()) return;
  // Emptied before the text is passed on, so it can't be sent twice.
  const std::string text = std::exchange(pending_, {});
  if (isCaught()) {
    captures_.back() += text;
    return;
  }
  writeLog(text);
  if (!log.replacesWindow())
    windows_.writeToCommandWindow(QString::fromStdString(text), WindowCalls::WithoutWindow::OpenIt);
}

bool EngineOutput::isCaught() const {
  // A message is caught even if the user wants all text in the window.
  return !captures_.empty() && (messagePlace_ != 0 || !keepsInWindow_());
}

EngineOutput::Capture::Capture(EngineOutput& output) : output_(output) {
  output_.flush();
  output_.captures_.emplace_back();
  place_ = output_.captures_.size();
}

EngineOutput::Capture::~Capture() {
  // The last pending text still belongs to this capture and must not reach the outer one.
  output_.flush();
  // Whatever a run left open above this one goes as well.
  output_.captures_.resize(place_ - 1);
  // A message at or above this place has gone with the rest, so its depth must not be used any
  // more.
  if (output_.messagePlace_ >= place_) output_.messagePlace_ = 0;
}

std::string EngineOutput::Capture::text() const {
  output_.flush();
  return output_.captures_[place_ - 1];
}

void EngineOutput::startMessage() {
  flush();
  captures_.emplace_back();
  messagePlace_ = captures_.size();
}

std::string EngineOutput::message() {
  flush();
  return messagePlace_ == 0 ? std::string() : captures_[messagePlace_ - 1];
}

void EngineOutput::endMessage() {
  if (messagePlace_ == 0) return;
  flush();
  captures_.resize(messagePlace_ - 1);
  messagePlace_ = 0;
}

void EngineOutput::logCommand(std::string_view line) {
  writeLog(std::string(line) + '\n');
}

void EngineOutput::writeLog(std::string_view text) {
  if (!log.write(text))
    windows_.showError(int(FrontEndError::LogNotWritten), textOf(FrontEndError::LogNotWritten));
}

}  // namespace karst
