#pragma once

#include <optional>

#include "frontend/core/model_lines.h"

namespace karst {

/// The positions of two parentheses that belong together.
struct BracketPair {
  int open;
  int close;
};

/// The pair of the parenthesis right before the caret, unless more lines lie between the two. Parentheses in
/// comments and quoted text don't count.
std::optional<BracketPair> bracketsAtCaret(ModelLines& text, int caret, int lines);

/// What the command Match Parenthesis selects: when one parenthesis is selected its partner, else the nearest
/// one, and of two that are equally near the later.
std::optional<int> matchingBracket(ModelLines& text, int selectionStart, int selectionEnd);

}  // namespace karst
