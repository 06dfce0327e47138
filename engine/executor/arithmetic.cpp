#include <cmath>

#include "engine/executor/date_functions.h"
#include "engine/executor/interpreter.h"

namespace karst {

/// Replaces the last `count` entries by one for their result. True when that is to be computed: the values
/// still stand on the stack, the first one in the result's place.
bool Interpreter::merge(int count) {
  top_ -= count - 1;
  Entry* const first = &top();
  int error = 0;
  bool known = true;
  constants_ = 0;
  for (int k = 0; k < count; ++k) {
    Entry& e = first[k];
    need(e);
    if (!isNumber(e)) {
      if (e.kind != Kind::Undetermined) end(BadTextArithmetic);
      error = std::max(error, e.reference);
    }
    known = known && e.known;
    if (k < 32 && isConstant(e)) constants_ |= 1u << k;
  }
  if (error > 0) {
    *first = {first->value, error, Kind::Undetermined, true};
    return false;
  }
  *first = {first->value, -1, Kind::Number, known};
  return computes(known);
}

void Interpreter::binary(Op op) {
  if (op == Op::SUB && mode_ == Mode::Statements && assigns()) return;
  Entry& x = stack_[top_ - 2];
  need(x);
  need(top());
  const Entry y = top();
  if (isNumber(x) && isNumber(y)) {
    --top_;
    constants_ = isConstant(x) | isConstant(y) << 1;
    x = {x.value, -1, Kind::Number, x.known && y.known};
    if (!computes(x.known)) return;
  } else if (combineTexts(op) || !merge(2)) {
    return;
  }
  double value;
  switch (op) {
    case Op::ADD:
      value = x.value + y.value;
      break;
    case Op::SUB:
      value = x.value - y.value;
      break;
    case Op::MUL:
      value = x.value * y.value;
      break;
    case Op::CMPEQ:
      value = x.value == y.value;
      break;
    case Op::CMPNE:
      value = x.value != y.value;
      break;
    case Op::CMPLE:
      value = x.value <= y.value;
      break;
    case Op::CMPGE:
      value = x.value >= y.value;
      break;
    case Op::CMPLT:
      value = x.value < y.value;
      break;
    case Op::CMPGT:
      value = x.value > y.value;
      break;
    case Op::MAX:
      value = std::max(x.value, y.value);
      break;
    default:
      value = std::min(x.value, y.value);
  }
  if (std::isfinite(value))
    x.value = value;
  else
    undefined(constants_ == 3, -1);
}

/// The operands that merge has left standing.
const double* Interpreter::gather(int count) {
  for (int k = 0; k < count; ++k) operands_[k] = stack_[top_ - 1 + k].value;
  return operands_.data();
}

void Interpreter::store(const NumericResult& result) {
  if (result.ok())
    top().value = result.value;
  else
    undefined((result.culprits & ~constants_) == 0, result.violation);
}

void Interpreter::function(const NumericFunction& f, int count) {
  if (count == 0) return push(f.value(nullptr, 0).value);
  const bool computes = merge(count);
  if (top().kind == Kind::Undetermined) return;
  const double* const arguments = gather(count);
  if (f.declared != nullptr && mode_ != Mode::Evaluation) {
    const RefusedArgument refused = refusedArgument(f, arguments, constants_);
    if (refused.undefined) return undefined(true);
    if (refused.index >= 0) end(BadDistributionParameter, {{}, {arguments[refused.index]}, {}, {}});
  }
  if (!computes) return;
  NumericResult result = f.value(arguments, count);
  // While an equation is solved, @EXP may overflow at a trial point; its value there leads the root search
  // back.
  if (mode_ == Mode::Evaluation && f.operation == static_cast<int>(Op::EXP)) result.violation = 0;
  store(result);
}

void Interpreter::userFunction(int count) {
  if (!merge(count)) return;
  const double* const given = gather(count);
  std::vector<double> arguments(given, given + count);  // the user's function may write into them
  top().value = callUserFunction(ks_, arguments);
}

void Interpreter::dates(Op op) {
  const int count = operationOf(op).takes;
  if (count == 0) return push(dateFunction(ks_, op, nullptr).value);
  if (merge(count)) store(dateFunction(ks_, op, gather(count)));
}

/// @IF: all three arguments are there; errors of the one not chosen are forgotten.
void Interpreter::choose() {
  top_ -= 2;
  Entry& condition = top();
  need(condition);
  if (condition.kind == Kind::Undetermined) return;
  if (!isNumber(condition)) end(BadTextArithmetic);
  if (!computes(condition.known)) {
    condition = {0, -1, Kind::Number, false};
    return;
  }
  const Entry then = stack_[top_], otherwise = stack_[top_ + 1];
  const Entry& chosen = condition.value != 0 ? then : otherwise;
  const std::string text = chosen.kind == Kind::Text ? textOf(chosen) : std::string();
  for (const Entry& e : {otherwise, then})
    if (e.kind == Kind::Text) takeText(e);
  condition = chosen.kind == Kind::Text ? newText(text) : chosen;
}

/// #AND# and #OR# forget an error of the right side where the left one decides.
bool Interpreter::leftDecides(Op op) {
  if ((op != Op::AND && op != Op::OR) || top().kind != Kind::Undetermined) return false;
  Entry& left = stack_[top_ - 2];
  need(left);
  if (!isNumber(left) || (left.value != 0) != (op == Op::OR)) return false;
  left = {op == Op::OR ? 1.0 : 0.0, -1, Kind::Number, left.known};
  --top_;
  return true;
}

bool Interpreter::endsEquation(std::span<const int> words, int position, int last) {
  const auto wordAt = [&](int place) { return place <= last ? words[place - 1] : -1; };
  while (wordAt(position) == static_cast<int>(Op::LINEMARK)) position += 2;
  return wordAt(position) == static_cast<int>(Op::ENDROW) &&
         wordAt(position + 1) == static_cast<int>(Relation::Equal);
}

/// At the end of an equation in a statement, the subtraction of its sides is an assignment to the left one.
bool Interpreter::assigns() {
  if (top_ - frame_.firstEntry != 2 || !endsEquation(words_, position, frame_.last)) return false;

  const Entry& target = stack_[top_ - 2];
  Entry& source = top();
  if (target.kind == Kind::Submodel || source.kind == Kind::Submodel) end(BadSubmodelUse);
  if (source.kind == Kind::Undetermined) raise(source);
  if (target.kind > Kind::Text) end(BadCalcStatement);  // a whole object
  if (target.kind != Kind::Variable || !isNumber(source)) return false;
  need(source);
  assigned_ = target.reference;
  assignedValue_ = source.value;
  --top_;
  return true;
}

}  // namespace karst
