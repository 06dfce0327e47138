/*
 * Builds model text line by line and can install it as the engine's current model. Pieces gather
 * in line_ until one doesn't fit; endLine then hands the line to the sink or appends it to text_
 * and notes its end in ends_. Text still in line_ is not part of text(), so a caller must end the
 * last line before replaceModelText copies the result.
 */
#include "engine/solver/model_lines.h"

#include <algorithm>
#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "links/nimba/nimba.h"

namespace karst {

/// Makes room for so many characters, in a new line where needed.
void ModelLines::continueWith(std::size_t length) {
  // An empty line takes a piece of any width, so a long name stands alone instead of being split.
  // Otherwise the text must stay below the width with one character to spare: at width 80, a line
  // of 70 takes 8 more, not 9.
  if (hasRoom(length)) return;
  endLine();
  line_ = " ";
}

void ModelLines::put(std::string_view piece) {
  continueWith(piece.size());
  line_ += piece;
}

void ModelLines::putName(std::string_view name) {
  continueWith(name.size() + 1);
  line_.append(" ").append(name);
}

void ModelLines::putStatement(std::string_view statement) {
  if (!hasRoom(statement.size())) endLine();
  putWords(statement);
}

void ModelLines::putWords(std::string_view text) {
  // A piece is a word with the blanks before it: "A + B" gives "A", " +" and " B". Blanks at the
  // end form a last piece, so the loop always ends.
  while (!text.empty()) {
    const std::size_t start = std::min(text.find_first_not_of(' '), text.size());
    const std::size_t end = std::min(text.find(' ', start), text.size());
    put(text.substr(0, end));
    text.remove_prefix(end);
  }
}

void ModelLines::endLine() {
  if (line_.empty()) return;
  // This blank is the spare character that hasRoom leaves.
  if (line_.front() != ' ') line_.insert(0, 1, ' ');
  if (sink_) {
    sink_(line_);
  } else {
    text_ += line_;
    ends_.push_back(text_.size());
  }
  line_.clear();
}

std::string_view ModelLines::line(int i) const {
  const std::size_t start = i == 0 ? 0 : ends_[i - 1];
  return std::string_view(text_).substr(start, ends_[i] - start);
}

std::string numberInModelText(double value) {
  constexpr double allDigitsWritten = 1e15;
  // The bound keeps the cast within the range of the integer; infinities and NaN fail the test and
  // go to numberText.
  if (value == std::trunc(value) && std::abs(value) < allDigitsWritten)
    return std::to_string(static_cast<std::int64_t>(value));
  std::string text = numberText(value);
  const std::size_t exponent = text.find('e');
  // Three exponent digits with a zero in front lose the zero: 1.5e+020 becomes 1.5e+20.
  if (exponent != std::string::npos && text.size() == exponent + 5 && text[exponent + 2] == '0')
    text.erase(exponent + 2, 1);
  return text;
}

bool replaceModelText(KSTTYPE& ks, const ModelLines& lines) {
  ModelText& model = ks.model;
  if (lines.text().size() >= LARGEST_CAPACITY) return false;
  dropCompiledModel(ks);
  // The new blocks are filled in beside the old text, which is released only when both exist. On
  // failure the model text is still there.
  Block<char> text{};
  Block<int> lineStart{};
  if (resizeInPool(ks, text, static_cast<std::int64_t>(lines.text().size())) != POOL_DONE ||
      resizeInPool(ks, lineStart, lines.count() + 1) != POOL_DONE) {
    release(ks, text);
    release(ks, lineStart);
    return false;
  }
  release(ks, model.text);
  release(ks, model.lineStart);
  model.text = text;
  model.lineStart = lineStart;
  model.lineCount = lines.count();
  std::ranges::copy(lines.text(), view(ks, text).data());
  const View<int> start = view(ks, lineStart);
  // Starts count from 1, with one more entry behind the last line: lines of 5 and 7 characters
  // give 1, 6, 13.
  start[1] = 1;
  for (int i = 0; i < lines.count(); ++i) start[i + 2] = static_cast<int>(lines.ends()[i]) + 1;
  model.solutionStatus = NB_STATUS_UNKNOWN;
  setModelSyntax(ks, 0);
  return true;
}

}  // namespace karst
