#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"

// Variables, elements of attributes and their subscripts.

namespace karst {

void Interpreter::variable(Entry& e, int slot) {
  const int status = status_[slot];
  const bool known = status >= VARIABLE_FIXED;
  e = {values_[slot], slot, Kind::Variable, known};
  if (rows_ != nullptr)
    rows_->meet(slot, status, source_[slot]);
  else if (!known)
    decision = true;
}

/// Builds a set that has no members yet. Generation has built all sets of the model before it looks for rows.
void Interpreter::build(int set) {
  if (mode_ == Mode::Rows || built_[set] >= 1) return;
  const int status = buildSet(ks_, set);
  refresh();
  if (status != 0) end(RunStatus{status}, {{0, set}, {}, {}, {}});
}

/// Replaces the subscripts on top by one entry for what they name. False when an error or, while rows are
/// analysed, a decision variable among them decides what that is.
bool Interpreter::subscripts(int set, int dimension, double* values) {
  Entry* const given = &stack_[top_ - dimension];
  for (int i = dimension - 1; i >= 0; --i) {
    if (given[i].kind != Kind::Text) continue;
    const int member = memberNamed(ks_, takeText(given[i]), indexSet(ks_, set, i));
    given[i] = {double(member), -1, Kind::Number, true};
  }
  const bool computes = merge(dimension);
  for (int i = 0; i < dimension; ++i) values[i] = given[i].value;
  return computes;
}

void Interpreter::element(int place, int set) {
  build(set);
  const int dimension = dimensionOf(ks_, set);
  std::array<double, SetLoops::MOST_INDICES> values;
  if (!subscripts(set, dimension, values.data())) {
    if (rows_ != nullptr && !top().known) rows_->wait(at_);
    return;
  }
  const int member = loops.member(ks_, set, {values.data(), static_cast<std::size_t>(dimension)});
  if (member >= 1) return variable(top(), elementSlot(ks_, set, place, member));

  constexpr int mostShown = 5;
  RunErrorArguments arguments{{set, place, at_, dimension <= mostShown}, {}, {}, {}};
  if (dimension <= mostShown) std::copy_n(values.begin(), dimension, arguments.reals.begin());
  defer(AttributeSubscriptOutOfRange, true, arguments);
}

}  // namespace karst
