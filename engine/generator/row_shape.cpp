/*
 * Answers questions about a row as a function of one variable by running its scalar code on
 * something other than plain numbers. RowReader does the walk, the stack and the arithmetic on
 * known values, while its Value type decides what is tracked. SlopeBounds carries intervals for
 * value and derivative and serves isMonotoneIn; Term carries a degree with a linear form and
 * serves isLinearIn. An unknown function or a failed calculation ends the reading without a value,
 * and the answer is then false.
 */
#include "engine/generator/row_shape.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"
#include "numerics/functions.h"
#include "numerics/rounding.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

/// Reads a row's code with values that tell what is known of them while one variable runs over its range.
/// `Value` has the operators + * /; its `apply` leaves what another function makes of its arguments in place
/// of the first, and is false for those that it doesn't know.
template <class Value>
class RowReader {
 public:
  RowReader(KSTTYPE& ks, int slot) : ks_(ks), slot_(slot) {}

  // Empty unless the code runs through and leaves exactly one value. The stack isn't cleared at
  // the start, so each reader is good for one row.
  std::optional<Value> read(int row) {
    ScalarRow scalar;
    const int start = at(ks_, ks_.rows.firstCodeWord, row);
    if (scalarizeRow(ks_, start, rowFrame(ks_, row), scalar, true) != 0) return {};
    for (std::size_t i = 0; i < scalar.code.size();) {
      const ScalarInstruction instruction = readScalarInstruction(scalar.code, i);
      if (!step(instruction, scalar.numbers)) return {};
      i = instruction.next();
    }
    return stack_.size() == 1 ? std::optional(stack_[0]) : std::nullopt;
  }

 private:
  bool step(const ScalarInstruction& i, const std::vector<double>& numbers) {
    if (i.code == ScalarCode::MARKER) return true;
    if (i.code == ScalarCode::PUSHNUM || i.code == ScalarCode::PUSHVAR) {
      const int place = i.operands[0];
      // Numbers, the chosen variable and all other variables enter through separate functions,
      // since the Value types differ in what they take as known about the others.
      stack_.push_back(i.code == ScalarCode::PUSHNUM ? Value::number(numbers[place])
                       : place == slot_              ? Value::variable(ks_, place)
                                                     : Value::other(ks_, place));
      return true;
    }
    const NumericFunction* const f = findByScalarCode(static_cast<int>(i.code));
    const bool isUser = i.code == ScalarCode::USER;
    if (f == nullptr && !isUser) return false;
    // USER and functions with a negative argCount carry their number of arguments as an operand.
    const std::size_t count = isUser || f->argCount < 0 ? i.operands[0] : f->argCount;
    if (stack_.size() < count) return false;
    const std::size_t first = stack_.size() - count;
    known_.clear();
    // Ends at the first argument that isn't a known number, so known_ is complete only if all of
    // them are.
    for (std::size_t k = first; k < stack_.size() && stack_[k].isNumber(); ++k)
      known_.push_back(stack_[k].asNumber());
    stack_.resize(std::max(stack_.size(), first + 1));  // a function without arguments leaves a value too
    // With known arguments any function can be evaluated exactly, even one that `calculate` and
    // `apply` would refuse, such as a rounding.
    if (known_.size() == count) {
      const NumericResult result = isUser ? NumericResult{callUserFunction(ks_, known_)}
                                          : f->value(known_.data(), static_cast<int>(count));
      stack_[first] = Value::number(result.value);
      if (!result.ok()) return false;
    } else if (!calculate(i.code, &stack_[first]) && !Value::apply(i.code, &stack_[first], count)) {
      return false;
    }
    stack_.resize(first + 1);
    return true;
  }

  // Holds what is the same for each Value type. Subtraction and negation are built from a product
  // with -1, so the types need no operators for them.
  static bool calculate(ScalarCode code, Value* arguments) {
    Value& x = arguments[0];
    const Value minusOne = Value::number(-1);
    switch (code) {
      case ScalarCode::PLUS:
        x = x + arguments[1];
        return true;
      case ScalarCode::MINUS:
        x = x + minusOne * arguments[1];
        return true;
      case ScalarCode::NEGATE:
        x = minusOne * x;
        return true;
      case ScalarCode::MULTIPLY:
        x = x * arguments[1];
        return true;
      case ScalarCode::DIVIDE:
        x = x / arguments[1];
        return true;
      case ScalarCode::IF:
        // Which branch counts must be certain; otherwise the row might switch between them within
        // the range.
        if (!x.isNumber()) return false;
        x = arguments[x.asNumber() != 0 ? 1 : 2];
        return true;
      default:
        return false;
    }
  }

  KSTTYPE& ks_;
  const int slot_;
  std::vector<Value> stack_;
  std::vector<double> known_;
};

/// Interval bounds of a value and its derivative.
struct SlopeBounds {
  Interval value, slope;
  bool isIntegral = false;  // all along

  static SlopeBounds number(double value) { return {{value, value}, {0, 0}, isWhole(value)}; }
  static SlopeBounds variable(KSTTYPE& ks, int slot) {
    return {rangeOf(ks, slot), {1, 1}, at(ks, ks.vars.isInteger, slot) == 1};
  }
  static SlopeBounds other(KSTTYPE& ks, int slot) { return number(at(ks, ks.vars.variableValue, slot)); }
  static bool apply(ScalarCode code, SlopeBounds* arguments, std::size_t count);

  // A known number is a single point that doesn't move with the variable. A point value with a
  // slope other than 0 isn't one.
  bool isNumber() const { return value.isNumber() && slope.low == 0 && slope.high == 0; }
  double asNumber() const { return value.low; }
};

SlopeBounds operator+(const SlopeBounds& a, const SlopeBounds& b) {
  constexpr double rounding = 1e-12;  // what is left of 0.1*X + 0.2*X - 0.3*X is no slope
  Interval slope = a.slope + b.slope;
  // Compared with a's slope, so that the limit scales with the terms: slopes near 0.3 are cut to 0
  // below about 3e-13.
  if (slope.isNumber() && std::abs(slope.low) <= rounding * std::abs(a.slope.low)) slope = {0, 0};
  return {a.value + b.value, slope, a.isIntegral && b.isIntegral};
}

SlopeBounds operator*(const SlopeBounds& a, const SlopeBounds& b) {
  return {a.value * b.value, a.slope * b.value + a.value * b.slope, a.isIntegral && b.isIntegral};
}

SlopeBounds operator/(const SlopeBounds& a, const SlopeBounds& b) {
  const Interval value = a.value / b.value;
  // The quotient rule in terms of the quotient: (a' - (a/b) * b') / b. isIntegral stays false, as
  // 1/2 shows.
  return {value, (a.slope - value * b.slope) / b.value};
}

SlopeBounds power(const SlopeBounds& base, double exponent) {
  // Turns x^-2 into 1 / x^2, so that the line below sees no exponent under 0.
  if (exponent < 0) return SlopeBounds::number(1) / power(base, -exponent);
  return {power(base.value, exponent), exponent * (power(base.value, exponent - 1) * base.slope)};
}

/// For functions that increase wherever they are defined; `value` is their range.
SlopeBounds increasing(const SlopeBounds& x, const Interval& value) {
  // Only the sign of the slope is kept, because the derivative of the function may be anything
  // from 0 up.
  return {value, Interval{0, UNLIMITED} * x.slope};
}

/// Knows only smooth functions that are flat at single points at most: none that may be flat, turn or jump.
bool SlopeBounds::apply(ScalarCode code, SlopeBounds* arguments, std::size_t) {
  SlopeBounds& x = arguments[0];
  switch (code) {
    case ScalarCode::SQR:
      x = power(x, 2);
      return true;
    case ScalarCode::POWER:
      if (arguments[1].isNumber()) {
        x = power(x, arguments[1].value.low);
        return true;
      }
      if (!x.isNumber() || x.value.low <= 0) return false;
      // a^x is exp(log(a) * x). A base below 1 has a negative logarithm, so the slope changes its
      // direction before `increasing` is applied.
      x = increasing(number(std::log(x.value.low)) * arguments[1], {0, UNLIMITED});
      return true;
    case ScalarCode::EXP:
    case ScalarCode::SQRT:
      x = increasing(x, {0, UNLIMITED});
      return true;
    case ScalarCode::PSN:
      x = increasing(x, {0, 1});
      return true;
    case ScalarCode::INT:
    case ScalarCode::FLOOR:
      // An integral argument passes unchanged, as rounding down does nothing to it. Others would
      // give a staircase, which is flat between its steps.
      return x.isIntegral;
    case ScalarCode::LN:
    case ScalarCode::LOG10:
    case ScalarCode::SINH:
    case ScalarCode::ASINH:
    case ScalarCode::ATAN:
    case ScalarCode::NORMSINV:
      x = increasing(x, {});
      return true;
    default:
      return false;
  }
}

// Slopes and divisors smaller than this count as 0.
constexpr double NEGLIGIBLE = 1e-30;

/// How a value depends on the variable: not at all (degree 0), linearly (1), or in any other way.
struct Term {
  int degree;
  double value = NAN, slope = NAN;  ///< value + slope * variable; NaN where other unknown variables count

  static Term number(double value) { return {0, value, 0}; }
  static Term variable(KSTTYPE&, int) { return {1, 0, 1}; }
  static Term other(KSTTYPE& ks, int slot) {
    // A variable that isn't fixed yet has degree 0, as it doesn't depend on the chosen one, but
    // its value stays NaN. It thus never passes for a known number.
    return at(ks, ks.vars.variableStatus, slot) < VARIABLE_FIXED
               ? Term{0}
               : number(at(ks, ks.vars.variableValue, slot));
  }
  static bool apply(ScalarCode code, Term* arguments, std::size_t count);

  bool isNumber() const { return degree == 0 && !std::isnan(value); }
  double asNumber() const { return value; }
};

/// A sum or product of this degree, unless its slope vanishes or it overflows.
Term term(int degree, double value, double slope) {
  // Infinity gives up on linearity. NaN isn't infinite, so terms with unknown variables keep their
  // degree.
  if (std::isinf(value + slope)) return {2};
  // X - X has the slope 1 - 1 = 0 and drops to degree 0. A NaN slope fails the comparison and
  // leaves the degree as it is.
  return {degree == 1 && std::abs(slope) < NEGLIGIBLE ? 0 : degree, value, slope};
}

Term operator+(const Term& a, const Term& b) {
  return term(std::max(a.degree, b.degree), a.value + b.value, a.slope + b.slope);
}

Term operator*(const Term& a, const Term& b) {
  // Degrees add up, so X * X has degree 2. 3 * (2 + X) gives value 6 and slope 3 at degree 1, and
  // a product of X with another unknown variable has degree 1 too.
  return term(a.degree + b.degree, a.value * b.value, a.slope * b.value + a.value * b.slope);
}

Term operator/(const Term& a, const Term& b) {
  // Division by something that depends on the variable, or by almost 0, isn't linear. An unknown
  // divisor that doesn't depend on it has the value NaN, passes this test and keeps a's degree.
  return b.degree > 0 || std::abs(b.value) < NEGLIGIBLE ? Term{2} : a * Term{0, 1 / b.value, 0};
}

bool Term::apply(ScalarCode code, Term* arguments, std::size_t count) {
  const bool isPower = code == ScalarCode::POWER || code == ScalarCode::EP_SIGNPOWER;
  // The power 1 leaves its base as it is, so X^1 remains linear.
  if (isPower && arguments[1].isNumber() && arguments[1].value == 1) return true;
  if (code == ScalarCode::UNIFINV) {
    // This is linear in the first argument when the others don't depend on the variable: 0.25
    // between 2 and 6 gives 2 + 0.25 * 4 = 3.
    arguments[0] = arguments[1] + arguments[0] * (arguments[2] + number(-1) * arguments[1]);
    return true;
  }
  const bool depends = std::any_of(arguments, arguments + count, [](const Term& t) { return t.degree > 0; });
  // Any other function counts as nonlinear as soon as one argument depends on the variable.
  // Otherwise the result is unknown but independent, with NaN as its value.
  arguments[0] = {depends ? 2 : 0};
  return true;
}

}  // namespace

Interval rangeOf(KSTTYPE& ks, int slot) {
  const double lower = at(ks, ks.vars.lowerBound, slot), upper = at(ks, ks.vars.upperBound, slot);
  const double infinity = ks.run.infinity;
  if (lower == 0 && upper == -infinity) return {};  // the mark of a free variable
  const Interval range{lower <= -infinity ? -UNLIMITED : lower, upper >= infinity ? UNLIMITED : upper};
  if (at(ks, ks.vars.isInteger, slot) != 1) return range;
  // An integer variable takes only whole numbers, so its range is drawn in to them.
  return {integerAbove(range.low), integerBelow(range.high)};
}

bool isMonotoneIn(KSTTYPE& ks, int row, int slot) {
  const auto left = RowReader<SlopeBounds>(ks, slot).read(row);
  // Slope bounds [0, 5] and [-5, 0] pass, [-1, 5] and [0, 0] don't. A bound of 0 is acceptable as
  // `apply` knows no function that is flat over a stretch.
  return left && (left->slope.low >= 0 ? left->slope.high > 0 : left->slope.high <= 0);
}

bool isLinearIn(KSTTYPE& ks, int row, int slot) {
  const auto left = RowReader<Term>(ks, slot).read(row);
  // Degree 0 fails as well, since such a row doesn't depend on the variable.
  return left && left->degree == 1;
}

}  // namespace karst
