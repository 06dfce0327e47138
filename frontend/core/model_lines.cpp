/*
 * Whether a line begins in a comment follows from the line above, so the answers are worked out
 * downwards on demand and kept until changedFrom() drops them.
 */
#include "frontend/core/model_lines.h"

#include <algorithm>

#include "frontend/core/syntax_scanner.h"

namespace karst {

bool ModelLines::beginsInComment(int line) {
  if (beginsInComment_.empty()) beginsInComment_.push_back(false);
  while (int(beginsInComment_.size()) <= line) {
    const int last = int(beginsInComment_.size()) - 1;
    beginsInComment_.push_back(endsInComment(this->line(last), beginsInComment_[last]));
  }
  return beginsInComment_[line];
}

QString ModelLines::code(int number) {
  QString text = line(number);
  blankOutNonCode(text, beginsInComment(number));
  return text;
}

void ModelLines::changedFrom(int line) {
  // The changed line's own entry stays, as it depends on the lines above it.
  beginsInComment_.resize(std::min<std::size_t>(beginsInComment_.size(), line + 1));
}

}  // namespace karst
