/*
 * Lets statements read what the last solve left behind: row values, duals, ranges, counts and
 * scenario figures. The operand is the entry on top of the stack, and an answer takes its place.
 * rowReference leaves the row's number in the entry, and dualValue, allowedRange and
 * scenarioStatistic use that number to find their figure. An operand that is still undetermined
 * normally stays as it is, so its error is dealt with later.
 */
#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

// What statements ask about the last solution.

namespace karst {
namespace {

// Clamped before the cast, because converting a double outside the range of int is undefined:
// 1e300 becomes LARGEST_CAPACITY.
int wholeNumber(double x) {
  return static_cast<int>(std::clamp<double>(x, -LARGEST_CAPACITY, LARGEST_CAPACITY));
}

}  // namespace

/// A named row with its subscripts. Statements mean the generated row; declarations about rows want the name,
/// with the subscripts below it.
void Interpreter::rowReference(int name) {
  const int dimension = at(ks_, ks_.compiler.rowIndexCount, name);
  std::array<int, SetLoops::MOST_INDICES> members;
  if (rows_ != nullptr) {
    for (int k = 1; k <= dimension; ++k)
      if (!isNumber(stack_[top_ - k])) end(BadTextArithmetic);
    stack_[top_++] = {0, name, Kind::Row, true};
    return;
  }
  // Without subscripts, a 0 is pushed to make the entry that the result overwrites.
  if (dimension == 0)
    push(0);
  else if (!merge(dimension))
    return;
  // merge leaves the first subscript on top and the others in the places above it: two of them are
  // in stack_[top_ - 1] and stack_[top_]. They must be read before anything else is pushed.
  for (int k = 0; k < dimension; ++k) members[k] = static_cast<int>(stack_[top_ - 1 + k].value);
  const int row = findRowInstance(ks_, name, {members.data(), static_cast<std::size_t>(dimension)});
  refresh();
  if (row < 1) return defer(RowInstanceNotFound, true, {{name}, {}, {}, {}});
  top() = {reportedRow(ks_, row, false).value, row, Kind::Row, true};
}

void Interpreter::dualValue() {
  constexpr int function = 1;  // of those that message 222 names
  Entry& e = top();
  if (e.kind == Kind::Undetermined) return;
  if (e.kind == Kind::Text) end(BadTextArithmetic);
  if (integerOption(ks_, opt::DUALCO) < 1) end(DualsDisabled);
  // Only an entry that still refers to a variable or a row has a dual; a computed number gets a
  // deferred error instead.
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
  // Integer variables end the run at once, while a wrong option or operand further down only
  // defers an error.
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
      return push(statusOfSolve(ks_));
    case Op::ITERS:
      return push(ks_.solver.iterations);
    case Op::OBJBND:
      return push(ks_.solver.bestBound);
    case Op::SPNMSCEN:
      // Only statements insist on a stochastic model; in other modes the count is pushed as it
      // stands.
      if (mode_ == Mode::Statements && ks_.stochastic.stageCount < 1)
        end(BadDomainDeclaration, {{0, 0, at_}, {}, {}, {}});
      return push(ks_.solver.scenarios);
    default:
      return push(runSeconds(ks_));
  }
}

/// @SPPRBSCENE
void Interpreter::scenarioProbability() {
  Entry& e = top();
  if (e.kind == Kind::Undetermined) return;
  if (e.kind == Kind::Text) end(BadTextArithmetic);
  const StochasticModel* const model = ks_.objects->stochasticModel.get();
  const double scenario = std::trunc(e.value);
  // The test for null must come before keptScenarios is read. Outside of statements an unknown
  // scenario is no error, and its probability is 0.
  const bool known = ks_.stochastic.stageCount > 0 && model != nullptr && scenario >= 1 &&
                     scenario <= model->keptScenarios && fitsInteger(e.value);
  if (!known && mode_ == Mode::Statements) end(ScenarioOutOfRange, {{wholeNumber(scenario)}, {}, {}, {}});
  double probability = 0;
  // Scenarios count from 1 here and from 0 in the solver library, so scenario 3 is asked for as 2.
  if (known)
    NBgetStocParOutcomes(ks_.objects->solverModel, static_cast<int>(scenario) - 1, nullptr, &probability);
  e = {probability, -1, Kind::Number, true};
}

/// @SPLOADSCENE
void Interpreter::loadScenario() {
  const StochasticModel* const model = ks_.objects->stochasticModel.get();
  if (ks_.stochastic.stageCount < 1 || model == nullptr || ks_.solver.scenarios < 1) end(BadScenarioIndex);
  Entry& e = top();
  if (e.kind == Kind::Text) end(BadTextArithmetic);
  if (e.kind == Kind::Undetermined) return;
  if (!isNumber(e) || !fitsInteger(e.value)) end(BadScenarioIndex);
  const int scenario = wholeNumber(e.value);
  --top_;
  if (scenario < 1 || scenario > model->keptScenarios) end(ScenarioOutOfRange, {{scenario}, {}, {}, {}});
  const int message = fetchScenario(ks_, scenario);
  refresh();
  // A fetch that gives no message still counts as failed when no values are known after it.
  if (message != 0 || ks_.solver.valuesKnown == 0) end(ScenarioNotLoaded, {{scenario}, {}, {}, {}});
}

/// @SPMEAN, @SPSTDDEV, @SPMIN and @SPMAX
void Interpreter::scenarioStatistic(Op op) {
  // Relies on the order of Op: SPMEAN gives 5 and the operation right after it 6, so moving one of
  // them changes the function that the message names.
  const int function = 5 + static_cast<int>(op) - static_cast<int>(Op::SPMEAN);  // as message 222 names them
  Entry& e = top();
  if (e.kind == Kind::Text || ks_.stochastic.stageCount < 0)
    return defer(ReferenceExpectedBy, true, {{function}, {}, {}, {}});
  if (e.kind == Kind::Undetermined) return;
  if (e.kind != Kind::Row && e.kind != Kind::Variable) end(ReferenceExpectedBy, {{function}, {}, {}, {}});
  ScenarioStatistics found{};
  const int message = e.kind == Kind::Row ? rowStatistics(ks_, e.reference, found)
                                          : variableStatistics(ks_, e.reference, found);
  refresh();
  // A failure of the solver library keeps its own status; other messages are reported as undefined
  // arithmetic at this instruction.
  if (message == msg::SolverLibraryFailed) end(SolverLibraryFailed);
  if (message != 0) end(UndefinedArithmetic, {{at_, 0, at_, 0}, {}, {}, {}});
  top() = {op == Op::SPMEAN     ? found.mean
           : op == Op::SPSTDDEV ? found.deviation
           : op == Op::SPMIN    ? found.least
                                : found.greatest,
           -1, Kind::Number, true};
}

}  // namespace karst
