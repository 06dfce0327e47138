#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// Model text in the making: pieces fill lines of limited width, and none of them is split.
class ModelLines {
 public:
  /// Gets each line as soon as it is complete; then none is kept here.
  using Sink = std::function<void(std::string_view)>;

  explicit ModelLines(int width, Sink sink = {}) : width_(width), sink_(std::move(sink)) {}

  void put(std::string_view piece);     ///< goes on in the next line when it doesn't fit into this one
  void putName(std::string_view name);  ///< behind a blank
  /// Words are what may stand on different lines.
  void putWords(std::string_view text);
  /// Stands on one line with others like it; only a statement that is wider than a line is broken.
  void putStatement(std::string_view statement);
  void endLine();

  int count() const { return static_cast<int>(ends_.size()); }
  std::string_view line(int i) const;  ///< from 0
  const std::string& text() const { return text_; }
  const std::vector<std::size_t>& ends() const { return ends_; }

 private:
  void continueWith(std::size_t length);
  bool hasRoom(std::size_t length) const { return line_.empty() || line_.size() + length + 1 < width_; }

  std::size_t width_;
  const Sink sink_;
  std::string line_, text_;
  std::vector<std::size_t> ends_;  ///< of each line in the text
};

std::string numberInModelText(double value);  ///< its exponent has no more digits than it needs

/// Makes these lines the model text in place of the present one; false without memory.
bool replaceModelText(KSTTYPE& ks, const ModelLines& lines);

}  // namespace karst
