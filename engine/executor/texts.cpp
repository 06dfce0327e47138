#include <cmath>

#include "engine/executor/interpreter.h"

namespace karst {

void Interpreter::pushText(std::string text) {
  if (texts_.size() == mostTexts) end(TOO_MANY_TEXTS, {{at_}, {}, {}, {}});
  texts_.push_back(std::move(text));
  stack_[top_++] = {double(texts_.back().size()), static_cast<int>(texts_.size()) - 1, Kind::Text, true};
}

/// Text + text joins them, number * text repeats it. False for anything else.
bool Interpreter::combineTexts(Op op) {
  const Entry x = stack_[top_ - 2], y = stack_[top_ - 1];
  if (y.kind != Kind::Text) return false;
  std::string text;
  if (op == Op::ADD && x.kind == Kind::Text) {
    text = textOf(x) + textOf(y);
  } else if (op == Op::MUL && isNumber(x)) {
    const double times = std::trunc(x.value);
    if (times * y.value > LARGEST_CAPACITY) end(NO_MEMORY);
    for (int k = 0; k < times; ++k) text += textOf(y);
  } else {
    return false;
  }
  top_ -= 2;
  pushText(std::move(text));
  return true;
}

}  // namespace karst
