/*
 * Reads status, objective, bound and other figures of a solve from the solver library into the
 * kernel state. fetchSolveInformation drives this: it takes the status first, then the objective,
 * which a stochastic model replaces with that of its expected plan, then the bound, infeasibility
 * and iterations, and at last has the progress shown. Real figures that the library can't give
 * become minus infinity, so later steps can test for that one value.
 */
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// A double of the solver library, minus infinity when it has none.
double information(KSTTYPE& ks, int item, NBmodel* model = nullptr) {
  double value = 0;
  if (model == nullptr) model = ks.objects->solverModel;
  return NBgetInfo(model, item, &value) == 0 ? value : ks.run.minusInfinity;
}

/// The same for a stochastic model.
double expectation(KSTTYPE& ks, int item) {
  // An answer of this magnitude or more counts as none: 1e30 becomes minus infinity, while -5e28
  // passes.
  constexpr double unbounded = 1e29;
  double value = 0;
  const int code = NBgetStocInfo(ks.objects->solverModel, item, 0, &value);
  return code == 0 && std::abs(value) < unbounded ? value : ks.run.minusInfinity;
}

// Returns the library's error code and leaves the status in the argument.
int stochasticStatus(KSTTYPE& ks, int& status) {
  NBmodel* const model = ks.objects->solverModel;
  if (const int code = NBgetStocInfo(model, NB_STOC_STATUS, 0, &status)) return code;
  int& scenario = ks.objects->stochasticModel->infeasibleScenario;
  // Cleared before the query, so that the scenario of an earlier solve doesn't linger when this
  // one has none.
  scenario = -1;
  int index = 0;
  // The scenario is asked for only after a failing status. Its index is shifted by one, so index 0
  // is kept as 1, and a negative index as 0 at the least.
  if ((status == NB_STATUS_INFEASIBLE || status == NB_STATUS_UNBOUNDED ||
       status == NB_STATUS_LOCAL_INFEASIBLE) &&
      NBgetStocInfo(model, NB_STOC_INFEASIBLE_SCENARIO, 0, &index) == 0)
    scenario = std::max(index + 1, 0);
  return 0;
}

/// The expected objective of the stochastic solution and those that it is compared with.
void fetchExpectedValues(KSTTYPE& ks) {
  const double none = ks.run.minusInfinity;
  // The stage count leaves out the first stage, so 1 means two stages and 0 means one.
  const bool compares = integerOption(ks, opt::SPEXPV) >= 1, twoStages = ks.stochastic.stageCount == 1;
  const auto compared = [&](int item, bool wanted) { return wanted ? expectation(ks, item) : none; };
  // The absolute value of minus infinity would pass for a huge real figure, so none is handed
  // through as it is.
  const auto magnitude = [&](double value) { return value == none ? none : std::abs(value); };
  // An item that isn't wanted is never asked for and stays none. With the option below 1, only the
  // first of the five is fetched.
  ks.objects->stochasticModel->expected = {
      expectation(ks, NB_STOC_EXPECTED), compared(NB_STOC_WAIT_AND_SEE, compares),
      magnitude(compared(NB_STOC_PERFECT_INFORMATION, compares)),
      compared(NB_STOC_MEAN_PLAN, compares && twoStages),
      magnitude(compared(NB_STOC_MODELLING_UNCERTAINTY, compares && twoStages))};
}

/// Sizes of a stochastic model's deterministic equivalent: each is the sum of some numbers of the solver
/// library, which has numbers of their own for models of one stage.
void fetchEquivalentSizes(KSTTYPE& ks) {
  // Places left out of an array are zero, so {13236} holds 13236, 0, 0, and the loop skips the
  // zeros.
  constexpr struct {
    int ModelSizes::*size;
    std::array<int, 3> items, itemsOfOneStage;
  } sums[] = {
      {&ModelSizes::variables, {13236}, {13323}},
      {&ModelSizes::nonlinearVariables, {13234}, {13324}},
      {&ModelSizes::integers, {13260, 13261}, {13325, 13319}},
      {&ModelSizes::constraints, {13292, 13256}, {13328, 13326}},
      {&ModelSizes::nonlinearConstraints, {13293, 13252}, {13314, 13327}},
      {&ModelSizes::nonzeros, {13259, 13329}, {13318, 13320}},
      {&ModelSizes::nonlinearNonzeros, {13263, 13264, 13265}, {13321, 13312, 13313}},
  };
  for (const auto& [size, items, itemsOfOneStage] : sums) {
    int& sum = ks.solver.equivalent.*size = 0;
    for (const int item : ks.stochastic.stageCount > 0 ? items : itemsOfOneStage) {
      int value = 0;
      if (item == 0 || sum < 0) continue;
      // One failed item makes the whole sum -1, and the test above keeps later items from adding
      // to it: 40 followed by a failure gives -1, not a partial 40.
      sum = NBgetStocInfo(ks.objects->solverModel, item, 0, &value) == 0 ? sum + value : -1;
    }
  }
}

/// That of a stochastic model belongs to its deterministic equivalent.
double bestBound(KSTTYPE& ks) {
  NBmodel* model = ks.objects->solverModel;
  if (ks.stochastic.stageCount >= 0) {
    int code = 0;
    model = NBgetDeteqModelPtr(model, 1, &code);
    if (code != 0 || model == nullptr) return ks.run.minusInfinity;
  }
  // Other solver types prove no bound here and get none.
  switch (ks.solver.type) {
    case SOLVER_GLOBAL:
      return information(ks, NB_INFO_GLOBAL_BOUND, model);
    case SOLVER_BRANCHING:
    case SOLVER_BRANCH_PRICE:
      return information(ks, NB_INFO_MIP_BOUND, model);
    default:
      return ks.run.minusInfinity;
  }
}

double infeasibility(KSTTYPE& ks) {
  if (ks.stochastic.stageCount >= 0) return expectation(ks, NB_STOC_INFEASIBILITY);
  if (!isDiscrete(ks)) return information(ks, NB_INFO_INFEASIBILITY);
  // Rows and integrality are measured apart for a discrete model. The sum is given only if both
  // are known, since adding to minus infinity would hide that one is missing.
  const double rows = information(ks, NB_INFO_MIP_ROW_INFEASIBILITY);
  const double integers = information(ks, NB_INFO_MIP_INT_INFEASIBILITY);
  return rows == ks.run.minusInfinity || integers == ks.run.minusInfinity ? ks.run.minusInfinity
                                                                          : rows + integers;
}

}  // namespace

int librarySolutionStatus(KSTTYPE& ks, int& status) {
  // The global solver is tested first, so a discrete model that it solves is still asked for the
  // global status.
  const int item = ks.solver.type == SOLVER_GLOBAL ? NB_INFO_GLOBAL_STATUS
                   : isDiscrete(ks)                ? NB_INFO_MIP_STATUS
                                                   : NB_INFO_STATUS;
  const int code = NBgetInfo(ks.objects->solverModel, item, &status);
  if (code != 0) status = NB_STATUS_UNKNOWN;
  return code;
}

// Turns the library's status into the one that the rest of the program works with. On an error it
// returns the code before storing anything, and the caller decides what the status becomes.
int fetchSolveStatus(KSTTYPE& ks) {
  int status = NB_STATUS_FEASIBLE;  // of a model without rows and columns
  if (ks.generated.rows != 0 || ks.generated.columns != 0) {
    const int code =
        ks.stochastic.stageCount >= 0 ? stochasticStatus(ks, status) : librarySolutionStatus(ks, status);
    if (code != 0) return code;
    const bool continuous = ks.solver.type == SOLVER_MULTISTART || ks.solver.type == SOLVER_CONTINUOUS;
    // This must come before the next step: a model that is merely loaded also ends as unknown
    // there, and mustn't be called locally infeasible.
    if (status == NB_STATUS_UNKNOWN && ks.generated.nonlinearRows > 0 && !isDiscrete(ks) && continuous)
      status = NB_STATUS_LOCAL_INFEASIBLE;
    if (status == NB_STATUS_UNLOADED || status == NB_STATUS_LOADED) status = NB_STATUS_UNKNOWN;
    if (status == NB_STATUS_BASIC_OPTIMAL || status == NB_STATUS_NEAR_OPTIMAL) status = NB_STATUS_OPTIMAL;
    // Without an objective row nothing was optimized, so optimal is lowered to feasible. It
    // follows the line above, so that a basic or near optimum is lowered as well.
    if (ks.rows.objectiveRow == 0 && (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL))
      status = NB_STATUS_FEASIBLE;
  }
  ks.model.solutionStatus = ks.solver.integers[SolverProgress::Status] = status;
  return 0;
}

void fetchSolveInformation(KSTTYPE& ks) {
  SolverResults& s = ks.solver;
  if (fetchSolveStatus(ks) > 0) ks.model.solutionStatus = NB_STATUS_UNKNOWN;
  const bool branching = s.type == SOLVER_BRANCHING || s.type == SOLVER_BRANCH_PRICE;
  s.objective = information(ks, branching                 ? NB_INFO_MIP_OBJECTIVE
                                : s.type == SOLVER_GLOBAL ? NB_INFO_GLOBAL_OBJECTIVE
                                                          : NB_INFO_OBJECTIVE);
  if (ks.stochastic.stageCount >= 0) {
    fetchExpectedValues(ks);
    fetchEquivalentSizes(ks);
    // Replaces the objective read above, which isn't the expected one.
    s.objective = ks.objects->stochasticModel->expected.plan;
  }
  s.bestBound = bestBound(ks);
  s.infeasibility = infeasibility(ks);
  NBgetInfo(ks.objects->solverModel, NB_INFO_NOW_ITERATIONS, &s.integers[SolverProgress::Iterations]);
  s.iterations = s.integers[SolverProgress::Iterations];
  s.reals[SolverProgress::Infeasibility] = s.infeasibility;
  s.reals[SolverProgress::Objective] = s.objective;
  s.reals[SolverProgress::Bound] = s.bestBound;
  if (s.type != SOLVER_CONTINUOUS) s.reals[SolverProgress::Best] = s.objective;
  if (s.type == SOLVER_MULTISTART) {
    int step = 0;
    // The library counts the starts from 0, so step 0 is kept as 1, and 0 is left to mean that the
    // best start isn't known.
    s.bestStart = NBgetInfo(ks.objects->solverModel, NB_INFO_BEST_START, &step) == 0 ? step + 1 : 0;
  }
  s.integers[SolverProgress::Type] = s.type;
  // The mark is set only around this one display call, so that later progress isn't taken for the
  // end of a solve.
  s.integers[SolverProgress::Final] = 1;
  s.integers[SolverProgress::Hold] = 0;
  postSolveStatus(ks);
  s.integers[SolverProgress::Final] = 0;
}

void postSolveStatus(KSTTYPE& ks) {
  showSolveProgress(ks);
}

// Feasible counts as success only without an objective row, which matches how fetchSolveStatus
// lowers an optimum there.
bool foundOptimum(KSTTYPE& ks) {
  const int status = ks.model.solutionStatus;
  return status == NB_STATUS_OPTIMAL || status == NB_STATUS_BASIC_OPTIMAL ||
         status == NB_STATUS_LOCAL_OPTIMAL || (status == NB_STATUS_FEASIBLE && ks.rows.objectiveRow == 0);
}

}  // namespace karst
