/*
 * Decides how a generated row depends on one variable, the target. dependenceOf() builds a
 * SymbolicRow, which runs the row's instructions on a stack of symbolic values: known numbers,
 * linear terms in the target, or bare kinds. Sums, products and quotients keep linearity where
 * they can; most other functions are computed when their arguments are constant and otherwise
 * reduce to a kind. Loops and jumps are really carried out, so a jump that hangs on an unknown
 * value ends the analysis early with a thrown Dependence. Otherwise the one value left at the
 * row's end gives the answer.
 */
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "engine/compiler/instruction_list.h"
#include "engine/executor/date_functions.h"
#include "engine/executor/executor.h"
#include "engine/executor/set_loops.h"
#include "engine/generator/generator.h"
#include "numerics/functions.h"

namespace karst {
namespace {

constexpr int MOST_VALUES = 512;
// Used twice: a constant divisor smaller than this counts as zero, and so does the target's final
// coefficient.
constexpr double NEGLIGIBLE = 1e-30;

/// How a value depends on the variable asked about, the target. What an operation makes of two values is
/// mostly the later one of their kinds.
enum class ValueKind : char {
  // The order matters: combine() and decide() take the larger kind as the result, and hasTarget()
  // tests the range from Linear to Nonlinear.
  Constant,
  Text,
  Other,      // depends on unknown variables, but not on the target
  Linear,     // value + coefficient * target
  Mixed,      // linear in the target, with other unknown variables
  Nonlinear,  // depends on the target in any other way
  Undefined   // has no value, whatever the unknown variables are
};

// value and coefficient count for Constant and Linear; for the kinds made by ofKind() they are
// just 0. text is an index into the row's texts_ and has meaning for Text alone.
struct SymbolicValue {
  double value;
  double coefficient;
  ValueKind kind;
  int text;
};

SymbolicValue number(double value) {
  return {value, 0, ValueKind::Constant, 0};
}
SymbolicValue ofKind(ValueKind kind) {
  return {0, 0, kind, 0};
}

bool isConstant(const SymbolicValue& e) {
  return e.kind == ValueKind::Constant;
}
bool hasTarget(const SymbolicValue& e) {
  return e.kind >= ValueKind::Linear && e.kind <= ValueKind::Nonlinear;
}
bool isLinear(const SymbolicValue& e) {
  return isConstant(e) || e.kind == ValueKind::Linear;
}

// Terms that cancel leave a constant: the target minus itself has coefficient 1 - 1 = 0. An
// overflow to infinity or a NaN becomes Undefined here, so it doesn't spread as a number.
SymbolicValue linear(double value, double coefficient) {
  if (!std::isfinite(value) || !std::isfinite(coefficient)) return ofKind(ValueKind::Undefined);
  return {value, coefficient, coefficient == 0 ? ValueKind::Constant : ValueKind::Linear, 0};
}

/// The result of an operation that preserves linearity.
SymbolicValue combine(const SymbolicValue& x, const SymbolicValue& y) {
  const auto [low, high] = std::minmax(x.kind, y.kind);
  // The one case where the later kind isn't the answer: the target plus or times another unknown
  // variable is still linear in the target, but its numbers are unknown.
  return ofKind(high == ValueKind::Linear && low == ValueKind::Other ? ValueKind::Mixed : high);
}

SymbolicValue negate(const SymbolicValue& x) {
  return {-x.value, -x.coefficient, x.kind, x.text};
}

SymbolicValue add(const SymbolicValue& x, const SymbolicValue& y) {
  return isLinear(x) && isLinear(y) ? linear(x.value + y.value, x.coefficient + y.coefficient)
                                    : combine(x, y);
}

SymbolicValue multiply(const SymbolicValue& x, const SymbolicValue& y) {
  // This test comes first because combine() would call the product of two linear values linear.
  // With a constant the numbers are kept: (2 + 3t) * 4 gives 8 + 12t.
  if (hasTarget(x) && hasTarget(y)) return ofKind(ValueKind::Nonlinear);
  if (isConstant(y) && isLinear(x)) return linear(x.value * y.value, x.coefficient * y.value);
  if (isConstant(x) && isLinear(y)) return linear(x.value * y.value, x.value * y.coefficient);
  return combine(x, y);
}

SymbolicValue divide(const SymbolicValue& x, const SymbolicValue& y) {
  if (hasTarget(y)) return ofKind(ValueKind::Nonlinear);
  if (isConstant(y) && isLinear(x)) {
    if (std::abs(y.value) < NEGLIGIBLE) return ofKind(ValueKind::Undefined);
    return linear(x.value / y.value, x.coefficient / y.value);
  }
  return combine(x, y);
}

/// Abstract interpretation of a generated row: its instructions work on kinds instead of values.
class SymbolicRow {
 public:
  SymbolicRow(KSTTYPE& ks, int slot)
      : ks_(ks),
        words_(view(ks, ks.code.words).data(), static_cast<std::size_t>(ks.code.words.count)),
        target_(slot) {}

  Dependence run(int row);

 private:
  SymbolicValue& top() { return stack_[top_ - 1]; }
  SymbolicValue pop() { return stack_[--top_]; }
  void push(const SymbolicValue& e) {
    // The exception leaves the whole run and is caught in dependenceOf(), which returns it as the
    // answer.
    if (top_ == MOST_VALUES) throw Dependence::Unclear;
    stack_[top_++] = e;
  }
  void pushNumber(double value) { push(number(value)); }

  SymbolicValue variable(int slot) const;
  bool member(int set, int& found);
  template <class Value>
  void apply(int count, Value value);
  void function(const Instruction& i);
  void choose();
  bool decide(int count);
  bool step(const Instruction& i);

  KSTTYPE& ks_;
  const std::span<const int> words_;
  const int target_;
  int position_ = 0;
  int top_ = 0;
  SetLoops loops_{Data::Settled};
  std::vector<std::string> texts_;
  std::array<SymbolicValue, MOST_VALUES> stack_;
};

SymbolicValue SymbolicRow::variable(int slot) const {
  // The target is tested before its status, so it counts as unknown even if it already has a fixed
  // value.
  if (slot == target_) return linear(0, 1);
  if (at(ks_, ks_.vars.variableStatus, slot) < VARIABLE_FIXED) return ofKind(ValueKind::Other);
  return number(at(ks_, ks_.vars.variableValue, slot));
}

/// Replaces the last entries by one for the result of a function that isn't linear in any of them. True when
/// all are constants, so that there is a value to compute: they still stand on the stack.
bool SymbolicRow::decide(int count) {
  // The result takes the place of the first argument, and the others stay readable above the top:
  // with 5 entries and a count of 3, top_ becomes 3 and the arguments are entries 2 to 4. They
  // must be read before the next push. An argument with the target makes the result Nonlinear,
  // even beside an Undefined one.
  top_ -= count - 1;
  ValueKind kind = ValueKind::Constant;
  bool constant = true, target = false;
  for (int k = 0; k < count; ++k) {
    const SymbolicValue& e = stack_[top_ - 1 + k];
    kind = std::max(kind, e.kind);
    constant = constant && isConstant(e);
    target = target || hasTarget(e);
  }
  if (!constant) top() = ofKind(target ? ValueKind::Nonlinear : kind);
  return constant;
}

/// A function of numbers: its value when all of them are known.
template <class Value>
void SymbolicRow::apply(int count, Value value) {
  // A function without arguments gets a placeholder, so that there is an entry for its result to
  // replace.
  if (count == 0) pushNumber(0);
  if (!decide(std::max(count, 1))) return;
  std::array<double, MOST_VALUES> arguments;
  for (int k = 0; k < count; ++k) arguments[k] = stack_[top_ - 1 + k].value;
  const NumericResult result = value(arguments.data());
  top() = result.ok() ? number(result.value) : ofKind(ValueKind::Undefined);
}

void SymbolicRow::function(const Instruction& i) {
  const NumericFunction* f = findByOperation(static_cast<int>(i.op));
  if (f == nullptr) throw Dependence::Unclear;
  // A negative argCount means that the number of arguments varies and stands in the instruction.
  const int count = f->argCount < 0 ? i.operands[0] : f->argCount;
  apply(count, [&](const double* arguments) { return f->value(arguments, count); });
}

void SymbolicRow::choose() {
  const SymbolicValue otherwise = pop(), then = pop(), condition = pop();
  // With a known condition the branch not taken has no influence, even if it is nonlinear or
  // undefined. With an unknown one, the target in any of the three makes the result Nonlinear, as
  // the value may jump.
  if (isConstant(condition)) return push(condition.value != 0 ? then : otherwise);
  if (hasTarget(condition) || hasTarget(then) || hasTarget(otherwise))
    return push(ofKind(ValueKind::Nonlinear));
  push(ofKind(condition.kind == ValueKind::Undefined ? ValueKind::Undefined : ValueKind::Other));
}

/// Replaces subscripts by one entry. True when they are constants; `found` is the member that they name, or
/// 0.
bool SymbolicRow::member(int set, int& found) {
  const int dimension = dimensionOf(ks_, set);
  std::array<double, SetLoops::MOST_INDICES> subscripts;
  for (int k = 0; k < dimension; ++k) {
    SymbolicValue& e = stack_[top_ - dimension + k];
    // Text names a member of the set at this position, so it is turned into that member's number
    // before decide() looks for constants.
    if (e.kind == ValueKind::Text) e = number(memberNamed(ks_, texts_[e.text], indexSet(ks_, set, k)));
  }
  if (!decide(dimension)) return false;
  for (int k = 0; k < dimension; ++k) subscripts[k] = stack_[top_ - 1 + k].value;
  found = memberAt(ks_, set, {subscripts.data(), static_cast<std::size_t>(dimension)});
  return true;
}

/// One instruction; false at the row's end.
bool SymbolicRow::step(const Instruction& i) {
  // Set before the instruction is carried out, so that a jump below can simply overwrite it.
  position_ = i.next();
  int found = 0;
  switch (i.op) {
    case Op::ENDROW:
      return false;
    case Op::PUSHN:
      pushNumber(i.number());
      break;
    case Op::PUSHV:
      push(variable(i.operands[0]));
      break;
    case Op::PUSHS:
      // Either way member() has left one entry in place of the subscripts, which is replaced here.
      // A subscript that isn't constant also gives Undefined, as the element can't be told.
      if (!member(i.operands[1], found) || found < 1)
        top() = ofKind(ValueKind::Undefined);
      else
        top() = variable(elementSlot(ks_, i.operands[1], i.operands[0], found));
      break;
    case Op::PUSHX:
      pushNumber(loops_.index(i.operands[0]));
      break;
    case Op::PUSHZ:
      for (int k = 0; k < i.operands[0]; ++k) pushNumber(0);
      break;
    case Op::PUSH_INF:
      pushNumber(ks_.run.infinity);
      break;
    case Op::PUSH_STR:
      // The text's index is the size of texts_ before the text is added, so the push must come
      // first.
      push({double(i.text().size()), 0, ValueKind::Text, static_cast<int>(texts_.size())});
      texts_.emplace_back(i.text());
      break;
    case Op::DUPETOS:
      push(top());
      break;

    case Op::SETUP:
      if (!loops_.open(ks_, i.operands[0], words_, position_)) throw Dependence::Unclear;
      break;
    case Op::GETNEXT:
      if (!loops_.next(ks_)) position_ = i.target();
      break;
    case Op::GOTO:
      position_ = i.target();
      break;
    case Op::IFGOTO: {
      const SymbolicValue condition = pop();
      // With an unknown condition there is no telling which instructions follow, so the run stops
      // here.
      if (!isConstant(condition)) throw hasTarget(condition) ? Dependence::Nonlinear : Dependence::Unclear;
      if (condition.value == 0) position_ = i.target();
      break;
    }
    case Op::POPSET:
      loops_.close();
      break;

    case Op::NEGATE:
      top() = negate(top());
      break;
    case Op::ADD: {
      const SymbolicValue y = pop();
      top() = add(top(), y);
      break;
    }
    case Op::SUB: {
      const SymbolicValue y = pop();
      top() = add(top(), negate(y));
      break;
    }
    case Op::MUL: {
      const SymbolicValue y = pop();
      top() = multiply(top(), y);
      break;
    }
    case Op::SQR:
      top() = multiply(top(), top());
      break;
    case Op::DIV: {
      const SymbolicValue y = pop();
      top() = divide(top(), y);
      break;
    }
    case Op::POW:
    case Op::POWFN:
    case Op::SIGNPOWER:
      // A power of 1 leaves the base as it is, and dropping the exponent keeps it linear. With any
      // other exponent, a base that has the target becomes Nonlinear in decide().
      if (hasTarget(stack_[top_ - 2]) && isConstant(top()) && top().value == 1)
        --top_;
      else
        function(i);
      break;
    case Op::UNIFINV: {  // linear between the bounds
      const SymbolicValue high = pop(), low = pop();
      // Computes low + p * (high - low): for p = 0.25 between 2 and 10 that is 4. With constant
      // bounds the result stays linear in p.
      top() = add(low, multiply(top(), add(high, negate(low))));
      break;
    }

    case Op::IF:
      choose();
      break;
    case Op::USER:
      apply(i.operands[0], [&](double* arguments) {
        return NumericResult{callUserFunction(ks_, {arguments, static_cast<std::size_t>(i.operands[0])})};
      });
      break;
    case Op::IN:
    case Op::INDEX:
      if (i.operands[0] < 1) {  // a name alone: the first primitive set that has it
        // If the subscripts aren't constant, member() returns false and the kind that decide() put
        // on the stack stands as the result.
        top() = number(memberNamed(ks_, texts_[top().text]));
      } else if (member(i.operands[0], found)) {
        top() = number(i.op == Op::IN ? found > 0 : found);
      }
      break;
    case Op::SIZE:
      if (buildSet(ks_, i.operands[0]) != 0) throw Dependence::Unclear;
      pushNumber(memberCount(ks_, i.operands[0]));
      break;

    case Op::CONVEXROW:
    case Op::QCONVEXROW:
    case Op::CONCAVEROW:
      break;
    default:
      if (isDateFunction(i.op))
        apply(operationOf(i.op).takes,
              [&](const double* arguments) { return dateFunction(ks_, i.op, arguments); });
      else if (static_cast<int>(i.op) > 0)  // those below frame and mark
        function(i);
  }
  return true;
}

Dependence SymbolicRow::run(int row) {
  if (!loops_.start(rowFrame(ks_, row))) return Dependence::Unclear;
  position_ = at(ks_, ks_.rows.firstCodeWord, row);
  while (step(readInstruction(words_, position_))) {
  }
  // A complete row leaves exactly one value; with any other number the result can't be read.
  if (top_ != 1) return Dependence::Unclear;
  switch (top().kind) {
    case ValueKind::Linear:
      return std::abs(top().coefficient) >= NEGLIGIBLE ? Dependence::Linear : Dependence::None;
    case ValueKind::Mixed:
      return Dependence::LinearAmong;
    case ValueKind::Nonlinear:
      return Dependence::Nonlinear;
    case ValueKind::Undefined:
      return Dependence::Undefined;
    // Constants, texts and values of other variables alone all mean that the target has no
    // influence.
    default:
      return Dependence::None;
  }
}

}  // namespace

Dependence dependenceOf(KSTTYPE& ks, int row, int slot) {
  try {
    return SymbolicRow(ks, slot).run(row);
  } catch (const Dependence early) {
    return early;
  }
}

}  // namespace karst
