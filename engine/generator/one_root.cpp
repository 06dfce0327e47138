/*
 * Tries to prove that a row has at most one root in one variable, by running its scalar code on
 * intervals instead of numbers. hasOneRoot turns the row into code, and RowCourse walks that code
 * with a stack of Courses. The chosen variable enters as its whole range with slope 1, other
 * variables as their present values. The slope interval left at the end decides, as it must not
 * reach to both sides of 0. A false answer only means that no proof was found.
 */
#include "engine/generator/one_root.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "numerics/functions.h"
#include "numerics/rounding.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

/// Interval bounds of a value and its derivative, while one variable runs over its range.
struct Course {
  Interval value, slope;
  bool isWhole = false;  // all along

  // A single point with slope 0 doesn't depend on the variable, so it may go through the ordinary
  // numeric functions.
  bool isNumber() const { return value.isNumber() && slope.low == 0 && slope.high == 0; }
};

Course number(double value) {
  return {{value, value}, {0, 0}, isWhole(value)};
}

Course sum(const Course& a, const Course& b) {
  constexpr double rounding = 1e-12;  // what is left of 0.1*X + 0.2*X - 0.3*X is no slope
  Interval slope = a.slope + b.slope;
  // Only a slope that is a single point is cut to 0. Without this, a remainder such as 5.6e-17
  // after 0.3 - 0.3 would pass for a strictly positive slope.
  if (slope.isNumber() && std::abs(slope.low) <= rounding * std::abs(a.slope.low)) slope = {0, 0};
  return {a.value + b.value, slope, a.isWhole && b.isWhole};
}

Course product(const Course& a, const Course& b) {
  return {a.value * b.value, a.slope * b.value + a.value * b.slope, a.isWhole && b.isWhole};
}

Course quotient(const Course& a, const Course& b) {
  const Interval value = a.value / b.value;
  // The quotient rule, written with the quotient itself: (a' - (a/b) * b') / b. isWhole stays
  // false, since whole numbers needn't have a whole quotient.
  return {value, (a.slope - value * b.slope) / b.value};
}

Course power(const Course& base, double exponent) {
  if (exponent < 0) return quotient(number(1), power(base, -exponent));
  // The chain rule: a square over the base range [1, 3] with slope 1 gets the slope 2 * [1, 3] =
  // [2, 6].
  return {power(base.value, exponent), exponent * (power(base.value, exponent - 1) * base.slope)};
}

/// For functions that increase wherever they are defined; `value` is their range.
Course rising(const Course& x, const Interval& value) {
  // The derivative may be anything from 0 up, so only the direction of x's slope survives. A slope
  // with both signs keeps both and proves nothing later.
  return {value, Interval{0, UNLIMITED} * x.slope};
}

/// Interval arithmetic on a row's code. Accepts only smooth functions that are flat at single points at most.
class RowCourse {
 public:
  RowCourse(KSTTYPE& ks, int slot) : ks_(ks), slot_(slot), range_(rangeOf(ks, slot)) {}

  bool isOneWay(const ScalarRow& row) {
    for (std::size_t i = 0; i < row.code.size();) {
      const ScalarInstruction instruction = readScalarInstruction(row.code, i);
      if (!step(instruction, row.numbers)) return false;
      i = instruction.next();
    }
    if (stack_.size() != 1) return false;
    const Interval& slope = stack_[0].slope;
    // Slopes [0, 5] and [-5, 0] pass, [-1, 5] and [0, 0] fail. A bound of 0 is no obstacle,
    // because step refuses functions that are flat over a stretch.
    return slope.low >= 0 ? slope.high > 0 : slope.high <= 0;
  }

 private:
  bool step(const ScalarInstruction& i, const std::vector<double>& numbers);
  bool apply(ScalarCode code, Course* arguments);

  KSTTYPE& ks_;
  const int slot_;
  const Interval range_;
  std::vector<Course> stack_;
  std::vector<double> known_;
};

bool RowCourse::step(const ScalarInstruction& i, const std::vector<double>& numbers) {
  if (i.code == ScalarCode::MARKER) return true;
  if (i.code == ScalarCode::PUSHNUM || i.code == ScalarCode::PUSHVAR) {
    const int place = i.operands[0];
    const bool isNumber = i.code == ScalarCode::PUSHNUM;
    // Other variables are constants here, so the answer holds for their present values only.
    stack_.push_back(!isNumber && place == slot_
                         ? Course{range_, {1, 1}, at(ks_, ks_.vars.isInteger, slot_) == 1}
                         : number(isNumber ? numbers[place] : at(ks_, ks_.vars.variableValue, place)));
    return true;
  }
  const NumericFunction* const f = findByScalarCode(static_cast<int>(i.code));
  const bool isUser = i.code == ScalarCode::USER;
  if (f == nullptr && !isUser) return false;
  // USER and functions with a negative argCount carry their number of arguments as an operand in
  // the code.
  const std::size_t count = isUser || f->argCount < 0 ? i.operands[0] : f->argCount;
  if (stack_.size() < count) return false;
  const std::size_t first = stack_.size() - count;
  known_.clear();
  // Stops at the first argument that varies, so known_ reaches `count` entries only when all
  // arguments are numbers.
  for (std::size_t k = first; k < stack_.size() && stack_[k].isNumber(); ++k)
    known_.push_back(stack_[k].value.low);
  stack_.resize(std::max(stack_.size(), first + 1));  // a function without arguments leaves a value too
  if (known_.size() == count) {
    const NumericResult result = isUser ? NumericResult{callUserFunction(ks_, known_)}
                                        : f->value(known_.data(), static_cast<int>(count));
    stack_[first] = number(result.value);
    if (!result.ok()) return false;
  } else if (!apply(i.code, &stack_[first])) {
    return false;
  }
  stack_.resize(first + 1);
  return true;
}

/// Leaves the result in place of the first argument; false for functions that may be flat, turn or jump.
bool RowCourse::apply(ScalarCode code, Course* arguments) {
  Course& x = arguments[0];
  const auto negative = [](const Course& c) { return product(number(-1), c); };
  switch (code) {
    case ScalarCode::PLUS:
      x = sum(x, arguments[1]);
      return true;
    case ScalarCode::MINUS:
      x = sum(x, negative(arguments[1]));
      return true;
    case ScalarCode::NEGATE:
      x = negative(x);
      return true;
    case ScalarCode::MULTIPLY:
      x = product(x, arguments[1]);
      return true;
    case ScalarCode::DIVIDE:
      x = quotient(x, arguments[1]);
      return true;
    case ScalarCode::SQR:
      x = power(x, 2);
      return true;
    case ScalarCode::POWER:
      if (arguments[1].isNumber()) {
        x = power(x, arguments[1].value.low);
        return true;
      }
      // A constant base a is treated as exp(log(a) * exponent), which needs a > 0. For a = 0.5 the
      // logarithm is negative and turns the slope round.
      if (!x.isNumber() || x.value.low <= 0) return false;
      x = rising(product(number(std::log(x.value.low)), arguments[1]), {0, UNLIMITED});
      return true;
    case ScalarCode::EXP:
    case ScalarCode::SQRT:
      x = rising(x, {0, UNLIMITED});
      return true;
    case ScalarCode::PSN:
      x = rising(x, {0, 1});
      return true;
    case ScalarCode::IF:
      // With a varying condition the value could jump from one branch to the other.
      if (!x.isNumber()) return false;
      x = arguments[x.value.low != 0 ? 1 : 2];
      return true;
    case ScalarCode::INT:
    case ScalarCode::FLOOR:
      // Rounding leaves an argument alone that is whole all along; any other would turn into
      // steps.
      return x.isWhole;
    case ScalarCode::LN:
    case ScalarCode::LOG10:
    case ScalarCode::SINH:
    case ScalarCode::ASINH:
    case ScalarCode::ATAN:
    case ScalarCode::NORMSINV:
      x = rising(x, {});
      return true;
    default:
      return false;
  }
}

}  // namespace

Interval rangeOf(KSTTYPE& ks, int slot) {
  const double lower = at(ks, ks.vars.lowerBound, slot), upper = at(ks, ks.vars.upperBound, slot);
  const double infinity = ks.run.infinity;
  if (lower == 0 && upper == -infinity) return {};  // the mark of a free variable
  const Interval range{lower <= -infinity ? -UNLIMITED : lower, upper >= infinity ? UNLIMITED : upper};
  if (at(ks, ks.vars.isInteger, slot) != 1) return range;
  return {integerAbove(range.low), integerBelow(range.high)};
}

bool hasOneRoot(KSTTYPE& ks, int row, int slot) {
  ScalarRow code;
  // The last argument makes PUSHVAR operands slots, which RowCourse compares with its own slot.
  return scalarizeRow(ks, at(ks, ks.rows.firstCodeWord, row), rowFrame(ks, row), code, true) == 0 &&
         RowCourse(ks, slot).isOneWay(code);
}

}  // namespace karst
