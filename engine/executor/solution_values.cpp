#include "engine/commands/commands.h"
#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"
#include "engine/functions/functions.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"

// What statements ask about the last solution.

namespace karst {

/// A named row with its subscripts. Statements mean the generated row; declarations about rows want the name,
/// with the subscripts below it.
void Interpreter::rowReference(int name) {
  const int dimension = at(ks_, ks_.compiler.rowIndexCount, name);
  std::array<int, SetLoops::mostIndices> members;
  if (rows_ != nullptr) {
    for (int k = 1; k <= dimension; ++k)
      if (!isNumber(stack_[top_ - k])) end(BadTextArithmetic);
    stack_[top_++] = {0, name, Kind::Row, true};
    return;
  }
  if (dimension == 0)
    push(0);
  else if (!merge(dimension))
    return;
  for (int k = 0; k < dimension; ++k) members[k] = static_cast<int>(stack_[top_ - 1 + k].value);
  const int row = findRowInstance(ks_, name, {members.data(), static_cast<std::size_t>(dimension)});
  refresh();
  if (row < 1) return defer(ReferenceExpectedBy, true, {});
  top() = {reportedRow(ks_, row, false).value, row, Kind::Row, true};
}

void Interpreter::dualValue() {
  constexpr int function = 1;  // of those that message 222 names
  Entry& e = top();
  if (e.kind == Kind::Undetermined) return;
  if (e.kind == Kind::Text) end(BadTextArithmetic);
  if (integerOption(ks_, opt::DUALCO) < 1) end(DualsDisabled);
  if (e.kind == Kind::Variable)
    e = {reportedVariable(ks_, e.reference, false).dual, -1, Kind::Number, true};
  else if (e.kind == Kind::Row)
    e = {reportedRow(ks_, e.reference, false).dual, -1, Kind::Number, true};
  else
    defer(ReferenceExpectedBy, true, {{function}, {}, {}, {}});
}

void Interpreter::allowedRange(Op op) {
  constexpr int withRanges = 2;  // DUALCO
  Entry& e = top();
  if (e.kind == Kind::Undetermined) return;
  if (ks_.generated.integers >= 1) end(RangesOfIntegerModel);
  if (integerOption(ks_, opt::DUALCO) != withRanges) return defer(RangeValuesDisabled, true, {});
  const int function = op == Op::RANGEU ? 2 : 3;
  if (e.kind != Kind::Variable && e.kind != Kind::Row)
    return defer(ReferenceExpectedBy, true, {{function}, {}, {}, {}});
  const AllowedRange range =
      e.kind == Kind::Variable ? costRange(ks_, e.reference) : rightSideRange(ks_, e.reference);
  e = {op == Op::RANGEU ? range.increase : range.decrease, -1, Kind::Number, true};
}

void Interpreter::solutionNumber(Op op) {
  switch (op) {
    case Op::STATUS:
      return push(SOLSTATUS(ks_));
    case Op::ITERS:
      return push(ks_.solver.iterations);
    case Op::OBJBND:
      return push(ks_.solver.bestBound);
    default:
      return push(CLOCKGETRUNTIME(ks_));
  }
}

}  // namespace karst
