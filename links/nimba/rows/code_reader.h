#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>
#include <vector>

#include "links/nimba/rows/row_code.h"

namespace karst::nimba {

struct LinearTerm {
  int column;
  double coefficient;
};

// The sum of numbers whose magnitudes add up to `size`. One as small as their rounding errors is 0: 0.1 + 0.2
// - 0.3 is no coefficient.
inline double settledSum(double sum, double size) {
  constexpr double rounding = 1e-15;
  return std::abs(sum) < rounding * size ? 0 : sum;
}

// Stands for a random parameter until its value is known: a number at which no term happens to vanish.
constexpr double UNKNOWN_OUTCOME = 1.2345678;

// What reading a row gives; the last two are errors.
enum class RowKind { Linear, Quadratic, Nonlinear, Malformed, NumericError };

// The library's code for an error, 0 for the other kinds.
int errorOf(RowKind kind);

// Runs postfix code. Every value on the stack is a constant plus a run of linear terms plus a run of other
// parts; the runs lie one behind the other in the order of the stack, so that adding two values joins their
// runs without moving a term. `Reader` derives from this class and has what products and functions become:
// multiplySums(), sumProducts(count, factors) and apply(step), which leave Linear where reading goes on.
template <class Reader, class Part>
class CodeReader {
 public:
  void setNumbers(std::span<const double> numbers) { numbers_ = numbers; }
  // The values of the random parameters; without them, each counts as UNKNOWN_OUTCOME.
  void setOutcomes(std::span<const double> outcomes) { outcomes_ = outcomes; }
  // Columns with these values count as constants, and the user's function has a value.
  void setPoint(std::span<const double> columns, std::function<double(std::span<const double>)> user) {
    point_ = columns;
    user_ = std::move(user);
  }

  std::vector<LinearTerm> linear;
  bool metRandom = false;  // a row so far had random parameters

 protected:
  struct Value {
    double constant;
    size_t linear, parts;  // where its terms begin
    int firstNode;
  };

  CodeReader(std::span<const double> numbers, int columns) : columns_(columns), numbers_(numbers) {}

  void push(double constant) { stack_.push_back({constant, linear.size(), parts_.size(), nodes_}); }

  size_t linearEnd(size_t place) const {
    return place + 1 == stack_.size() ? linear.size() : stack_[place + 1].linear;
  }
  size_t partsEnd(size_t place) const {
    return place + 1 == stack_.size() ? parts_.size() : stack_[place + 1].parts;
  }
  bool isConstant(size_t place) const {
    return linearEnd(place) == stack_[place].linear && partsEnd(place) == stack_[place].parts;
  }

  // The value at `place` and all above it.
  template <class Change>
  void change(size_t place, Change change) {
    change(stack_[place].constant);
    for (size_t i = stack_[place].linear; i < linear.size(); ++i) change(linear[i].coefficient);
    for (size_t i = stack_[place].parts; i < parts_.size(); ++i) change(parts_[i].coefficient);
  }
  void scale(size_t place, double factor) {
    change(place, [factor](double& number) { number *= factor; });
  }
  // Adds all values from `first` on.
  void join(size_t first) {
    double& sum = stack_[first].constant;
    for (size_t i = first + 1; i < stack_.size(); ++i)
      sum = settledSum(sum + stack_[i].constant, std::abs(sum) + std::abs(stack_[i].constant));
    stack_.resize(first + 1);
  }

  RowKind multiply() {
    const size_t top = stack_.size() - 1;
    const double left = stack_[top - 1].constant, right = stack_[top].constant;
    if (isConstant(top)) {
      stack_.pop_back();
      scale(top - 1, right);
    } else if (isConstant(top - 1)) {
      scale(top, left);
      stack_[top - 1].constant = stack_[top].constant;
      stack_.pop_back();
    } else {
      return reader().multiplySums();
    }
    return RowKind::Linear;
  }

  RowKind run(std::span<const int> code) {
    stack_.clear();
    linear.clear();
    parts_.clear();
    rowIsRandom_ = false;
    RowStep step;
    RowKind kind = RowKind::Linear;
    for (int position = 0; position < static_cast<int>(code.size()) && kind == RowKind::Linear;) {
      if (!readStep(code, position, step) || static_cast<size_t>(step.arguments) > stack_.size())
        return RowKind::Malformed;
      kind = take(step);
    }
    if (kind != RowKind::Linear) return kind;
    if (stack_.size() != 1) return RowKind::Malformed;
    return std::isfinite(stack_[0].constant) ? RowKind::Linear : RowKind::NumericError;
  }

  const int columns_;
  std::span<const double> numbers_, outcomes_;
  bool rowIsRandom_ = false;
  std::vector<Value> stack_;
  std::vector<Part> parts_;  // each with a coefficient
  int nodes_ = 0;            // that the reader has made

 private:
  Reader& reader() { return static_cast<Reader&>(*this); }

  RowKind take(const RowStep& step) {
    const size_t top = stack_.size() - 1, first = stack_.size() - step.arguments;
    const auto operand = [&] { return static_cast<size_t>(step.operands[0]); };  // huge if it is negative
    switch (step.code) {
      case ScalarCode::MARKER:
      case ScalarCode::POSATE:
        return RowKind::Linear;
      case ScalarCode::PUSHNUM:
        if (operand() >= numbers_.size()) return RowKind::Malformed;
        if (!std::isfinite(numbers_[operand()])) return RowKind::NumericError;
        push(numbers_[operand()]);
        return RowKind::Linear;
      case ScalarCode::PUSHVAR:
        if (operand() >= static_cast<size_t>(columns_)) return RowKind::Malformed;
        push(point_.empty() ? 0 : point_[operand()]);
        if (point_.empty()) linear.push_back({step.operands[0], 1});
        return RowKind::Linear;
      case ScalarCode::PUSHRNDV:
        if (step.operands[0] < 0 || (!outcomes_.empty() && operand() >= outcomes_.size()))
          return RowKind::Malformed;
        metRandom = rowIsRandom_ = true;
        push(outcomes_.empty() ? UNKNOWN_OUTCOME : outcomes_[operand()]);
        return RowKind::Linear;
      case ScalarCode::MINUS:
        scale(top, -1);
        [[fallthrough]];
      case ScalarCode::PLUS:
      case ScalarCode::SUM:
        join(first);
        return RowKind::Linear;
      case ScalarCode::AVG:
        join(first);
        scale(first, 1.0 / step.arguments);
        return RowKind::Linear;
      case ScalarCode::PERCENT:
        scale(top, 0.01);
        return RowKind::Linear;
      case ScalarCode::NEGATE:
        scale(top, -1);
        return RowKind::Linear;
      case ScalarCode::MULTIPLY:
        return multiply();
      case ScalarCode::SUMPROD:
        return reader().sumProducts(step.operands[0], step.operands[1]);
      default:
        break;
    }
    const bool areConstants = first == stack_.size() ||
                              (linear.size() == stack_[first].linear && parts_.size() == stack_[first].parts);
    if (areConstants && (step.function || (step.code == ScalarCode::USER && user_))) {
      arguments_.clear();
      for (size_t i = first; i < stack_.size(); ++i) arguments_.push_back(stack_[i].constant);
      stack_.resize(first);
      push(step.function ? valueOfConstants(step, arguments_) : user_(arguments_));
      return RowKind::Linear;
    }
    if (step.code == ScalarCode::POWER && isConstant(top) && stack_[top].constant == 1) {
      stack_.pop_back();
      return RowKind::Linear;
    }
    return reader().apply(step);
  }

  std::span<const double> point_;
  std::function<double(std::span<const double>)> user_;
  std::vector<double> arguments_;
};

}  // namespace karst::nimba
