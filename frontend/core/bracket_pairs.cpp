/*
 * Finds parentheses and their partners by walking through the code of a text one position at a
 * time. A reader holds one line and loads its neighbour when a step leaves it; the searches on top
 * of it run forward or backward with the same loop. Positions count from the start of the whole
 * text, and an empty result means that no parenthesis was found.
 */
#include "frontend/core/bracket_pairs.h"

#include <algorithm>
#include <cstdlib>

namespace karst {
namespace {

/// Walks over the code of a text, character by character.
class CodeReader {
 public:
  CodeReader(ModelLines& text, int position) : text_(text) { load(text.lineAt(position), position); }

  int line() const { return line_; }
  int position() const { return lineStart_ + column_; }
  // The position behind a line's last character reads as a line break, so empty lines need no case
  // of their own.
  QChar character() const { return column_ < code_.size() ? code_[column_] : QChar(u'\n'); }

  /// False at the text's end, or at its start.
  bool step(bool forward) {
    if (forward ? column_ < code_.size() : column_ > 0) {
      column_ += forward ? 1 : -1;
      return true;
    }
    const int next = line_ + (forward ? 1 : -1);
    if (next < 0 || next >= text_.lineCount()) return false;
    // One position separates two lines: going forward this is the start of the next line, going
    // back the end of the one before.
    load(next, position() + (forward ? 1 : -1));
    return true;
  }

 private:
  void load(int line, int position) {
    line_ = line;
    code_ = text_.code(line);
    lineStart_ = text_.startOfLine(line);
    column_ = position - lineStart_;
  }

  ModelLines& text_;
  int line_ = 0, lineStart_ = 0;
  qsizetype column_ = 0;
  QString code_;
};

bool isBracket(QChar character) {
  return character == u'(' || character == u')';
}

/// The partner of the parenthesis at this position, with at most so many lines between them.
std::optional<int> partnerOf(ModelLines& text, int position, int lines) {
  CodeReader reader(text, position);
  if (!isBracket(reader.character())) return {};
  const bool forward = reader.character() == u'(';
  const int firstLine = reader.line();
  int depth = 0;
  // Each `continue` still takes a step, as it jumps to the loop's condition. With lines = 2 the
  // search reaches the third line from the first, which leaves two in between.
  do {
    if (!isBracket(reader.character())) continue;
    // The first parenthesis makes the depth 1, its own kind adds and the other kind subtracts. In
    // "(a(b))" from position 0 the depth goes 1, 2, 1, 0, so the partner is at 5.
    depth += (reader.character() == u'(') == forward ? 1 : -1;
    if (depth == 0) return reader.position();
  } while (reader.step(forward) && std::abs(reader.line() - firstLine) <= lines + 1);
  return {};
}

std::optional<int> nearestFrom(ModelLines& text, int position, bool forward) {
  CodeReader reader(text, position);
  do {
    if (isBracket(reader.character())) return reader.position();
  } while (reader.step(forward));
  return {};
}

}  // namespace

std::optional<BracketPair> bracketsAtCaret(ModelLines& text, int caret, int lines) {
  if (caret < 1) return {};
  const std::optional<int> partner = partnerOf(text, caret - 1, lines);
  if (!partner) return {};
  return BracketPair{std::min(caret - 1, *partner), std::max(caret - 1, *partner)};
}

std::optional<int> matchingBracket(ModelLines& text, int selectionStart, int selectionEnd) {
  // Two lines are never as far apart as the text has lines, so here the limit doesn't cut the
  // search short.
  if (selectionEnd == selectionStart + 1 && isBracket(CodeReader(text, selectionStart).character()))
    return partnerOf(text, selectionStart, text.lineCount());
  const std::optional<int> later = nearestFrom(text, selectionStart, true);
  const std::optional<int> earlier = nearestFrom(text, selectionStart, false);
  if (!later || !earlier) return later ? later : earlier;
  // From 10, parentheses at 7 and 13 are both 3 away, and <= picks 13.
  return *later - selectionStart <= selectionStart - *earlier ? later : earlier;
}

}  // namespace karst
