/*
 * Turns a row's postfix code into places, one for each step that makes a value, and answers
 * questions about the value at a place. Reading has to come first, as the other methods work on
 * the places it leaves. The steps of a value lie next to each other, so its place and its first
 * step are enough to find its arguments, copy its code or evaluate it. Harm goes from a value down
 * to its arguments, so outer values come before those inside them.
 */
#include "links/nimba/forms/row_values.h"

#include <numeric>

namespace karst::nimba {

Harm scaled(Harm harm, double factor) {
  if (factor > 0) return harm;
  if (factor < 0 && harm != Harm::Unknown) return harm == Harm::Larger ? Harm::Smaller : Harm::Larger;
  return Harm::Unknown;
}

bool isCondition(int code) {
  return isComparison(code) || code == ScalarCode::AND || code == ScalarCode::OR || code == ScalarCode::NOT;
}

bool isRounding(int code) {
  return code == ScalarCode::INT || code == ScalarCode::FLOOR || code == ScalarCode::MOD ||
         code == ScalarCode::WRAP || code == ScalarCode::EP_ROUND || code == ScalarCode::EP_ROUNDUP ||
         code == ScalarCode::EP_ROUNDDOWN;
}

bool isStep(int code) {
  return code == ScalarCode::IF || code == ScalarCode::SIGN || isCondition(code) || code == ScalarCode::INT ||
         code == ScalarCode::FLOOR || code == ScalarCode::MOD;
}

bool isBent(int code) {
  return code == ScalarCode::ABS || code == ScalarCode::MAX || code == ScalarCode::MIN ||
         code == ScalarCode::IF || code == ScalarCode::SIGN || isCondition(code) || isRounding(code);
}

bool RowValues::read(std::span<const int> code) {
  // Only a view is kept, so the words must stay where they are for as long as the values are in
  // use.
  code_ = code;
  values_.clear();
  values_.reserve(code.size());
  std::vector<int> stack;
  for (int position = 0; position < static_cast<int>(code.size());) {
    const int start = position;
    RowStep step;
    if (!readStep(code, position, step) || static_cast<size_t>(step.arguments) > stack.size()) return false;
    // A marker makes no value and gets no place.
    if (step.code == ScalarCode::MARKER) continue;
    if (step.code == ScalarCode::EP_POSD || step.code == ScalarCode::PUSHRNDV) return false;
    const int place = size();
    // The deepest argument begins the value: in x 2 * 3 +, the sum at place 4 takes its first step
    // from the product at place 2, which has 0.
    const int first = step.arguments > 0 ? values_[stack[stack.size() - step.arguments]].first : place;
    stack.resize(stack.size() - step.arguments);
    stack.push_back(place);
    values_.push_back({step, first, start, position});
  }
  return stack.size() == 1;
}

std::vector<int> RowValues::argumentsOf(int place) const {
  const RowStep& step = values_[place].step;
  const bool isExtreme = step.code == ScalarCode::MAX || step.code == ScalarCode::MIN;
  std::vector<int> arguments;
  int next = place - 1;
  for (int missing = step.arguments; missing > 0; --missing) {
    if (isExtreme && values_[next].step.code == step.code) {
      // A nested extreme of the same kind gives way to its own arguments: for a b c MAX MAX, with
      // two arguments each, missing goes from 2 to 4 and the result is places 2, 1, 0.
      missing += values_[next--].step.arguments;
    } else {
      arguments.push_back(next);
      next = values_[next].first - 1;
    }
  }
  return arguments;
}

// The harm at this place has to be set before. Arguments of steps not listed here keep theirs,
// which is unknown after reading.
void RowValues::passHarm(int place) {
  const Harm harm = values_[place].harm;
  const std::vector<int> arguments = argumentsOf(place);
  switch (values_[place].step.code) {
    case ScalarCode::PLUS:
    case ScalarCode::SUM:
    case ScalarCode::AVG:
    case ScalarCode::POSATE:
    case ScalarCode::PERCENT:
      for (const int argument : arguments) values_[argument].harm = harm;
      break;
    case ScalarCode::NEGATE:
      values_[arguments[0]].harm = scaled(harm, -1);
      break;
    case ScalarCode::MINUS:
      values_[arguments[0]].harm = scaled(harm, -1);
      values_[arguments[1]].harm = harm;
      break;
    case ScalarCode::MULTIPLY:
      // Each factor is judged by the other one: if x * -2 harms by being larger, x harms by being
      // smaller, and the harm of -2 is unknown because x is no constant.
      values_[arguments[0]].harm = scaled(harm, constant(arguments[1]));
      [[fallthrough]];
    case ScalarCode::DIVIDE:
      values_[arguments[1]].harm = scaled(harm, constant(arguments[0]));
  }
}

std::vector<int> RowValues::wordsOf(int place) const {
  const int first = values_[place].first;
  std::vector<int> replacement(place + 1 - first, -1);  // by first step: the largest value that has words
  for (int i = first; i <= place; ++i)
    if (!values_[i].words.empty()) replacement[values_[i].first - first] = i;
  std::vector<int> words;
  for (int i = first; i <= place; ++i) {
    // Words replace the whole value, so the loop goes on behind its last step and skips
    // replacements further inside.
    if (const int replaced = replacement[i - first]; replaced >= 0) {
      words.insert(words.end(), values_[replaced].words.begin(), values_[replaced].words.end());
      i = replaced;
    } else {
      words.insert(words.end(), code_.begin() + values_[i].start, code_.begin() + values_[i].end);
    }
  }
  return words;
}

std::optional<LinearExpression> RowValues::readLinear(std::span<const int> code) const {
  TermReader reader(data_.code.numbers, data_.columns);
  if (reader.read(code) != RowKind::Linear) return {};
  return LinearExpression{std::move(reader.linear), reader.constant};
}

std::optional<LinearExpression> RowValues::linear(int place) const {
  return readLinear(wordsOf(place));
}

double RowValues::constant(int place) const {
  const int first = values_[place].first;
  for (int i = first; i <= place; ++i)
    if (values_[i].step.code == ScalarCode::PUSHVAR) return std::nan("");
  const int start = values_[first].start;
  // Reads the code as it was given, whatever words have taken its place. Code that isn't linear to
  // the reader gives NaN too, which makes a harm scaled by it unknown.
  const std::optional<LinearExpression> value = readLinear(code_.subspan(start, values_[place].end - start));
  return value ? value->constant : std::nan("");
}

double RowValues::valueAt(int place, std::span<const double> point) const {
  std::vector<double> stack;
  for (int i = values_[place].first; i <= place; ++i) {
    RowStep step = values_[i].step;
    double value = 0;
    if (step.code == ScalarCode::PUSHNUM) {
      value = data_.code.numbers[step.operands[0]];
    } else if (step.code == ScalarCode::PUSHVAR) {
      // A single value stands for whichever column the code names.
      value = point.size() == 1 ? point[0] : point[step.operands[0]];
    } else {
      if (!step.function) step.function = findByScalarCode(step.code);
      const auto first = stack.end() - step.arguments;
      value = step.code == ScalarCode::SUM ? std::accumulate(first, stack.end(), 0.0)
              : step.function              ? valueOfConstants(step, {first, stack.end()})
                                           : std::nan("");
      stack.erase(first, stack.end());
    }
    stack.push_back(value);
  }
  return stack.back();
}

}  // namespace karst::nimba
