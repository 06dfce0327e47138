#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// Model text in the making: pieces fill lines of limited width, and none of them is split.
class ModelLines {
 public:
  explicit ModelLines(int width) : width_(width) {}

  /// Starts a new line when so many characters more would make this one too long; true then.
  bool makeRoom(std::size_t length);
  void put(std::string_view piece) {
    makeRoom(piece.size());
    line_ += piece;
  }
  void putName(std::string_view name) { put(" " + std::string(name)); }
  /// Words are what may stand on different lines.
  void putWords(std::string_view text);
  void endLine();

  int count() const { return static_cast<int>(ends_.size()); }
  std::string_view line(int i) const;  ///< from 0
  const std::string& text() const { return text_; }
  const std::vector<std::size_t>& ends() const { return ends_; }

 private:
  std::size_t width_;
  std::string line_, text_;
  std::vector<std::size_t> ends_;  ///< of each line in the text
};

/// Makes these lines the model text in place of the present one; false without memory.
bool replaceModelText(KSTTYPE& ks, const ModelLines& lines);

}  // namespace karst
