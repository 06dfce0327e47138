/*
 * Computes what a stochastic solution can be compared with: the expected objective when every
 * scenario is solved alone, and the first stage found with random parameters at their means. That
 * first stage can be passed to solveScenariosAlone to be held fixed there. Scenarios are solved as
 * subproblems when the model can be decomposed, otherwise each gets an equivalent of its own,
 * spread over threads.
 */
#include "links/nimba/stochastic/expected_values.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>

#include "links/nimba/parameters.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/runs/parallel.h"
#include "links/nimba/stochastic/benders.h"
#include "links/nimba/stochastic/deterministic_solver.h"

namespace karst::nimba {
namespace {

bool isOptimum(int found, int compared) {
  return found == NB_STATUS_OPTIMAL || (found == NB_STATUS_LOCAL_OPTIMAL && compared != NB_STATUS_OPTIMAL);
}

int solveAlone(NBmodel& model, const ScenarioLayout& layout, int scenario,
               const std::vector<double>* firstStage, DeterministicSolver& solver, SolutionFigures& found) {
  int code = NB_OK;
  // The subtree of a node at the last level holds a single scenario, so this equivalent has one
  // copy of each column.
  const auto alone =
      writeEquivalent(model, layout.on(layout.tree.subtree(layout.tree.levels() - 1, scenario)), code);
  if (code != NB_OK) return code;
  if (firstStage) {
    // First-stage columns stand at the front of the equivalent, and equal bounds fix them.
    std::copy(firstStage->begin(), firstStage->end(), alone->data.lower.begin());
    std::copy(firstStage->begin(), firstStage->end(), alone->data.upper.begin());
  }
  if (!model.nonlinear) {  // it shares the threads with the other scenarios
    alone->parameters[static_cast<int>(Parameter::Threads)] = 1;
    // Scenarios run side by side here, so their output is silenced instead of reaching the host's
    // log from several threads.
    alone->log = [](NBmodel*, char*, void*) { return 0; };
  }
  code = solver.solve(*alone);
  found = alone->solution;
  return code;
}

// The scenarios of a linear model, which differ in some numbers only.
int solveSubproblems(const NBmodel& model, Subproblems& subproblems, const std::vector<double>& firstStage,
                     RunWatch& watch, ScenariosAlone& result) {
  // Each task adds to its own entry, so the threads need no lock. The count of subproblems, one
  // beyond the last node, stands for no infeasible one.
  std::vector<double> expected(subproblems.tasks());
  std::vector<int> infeasible(subproblems.tasks(), subproblems.count());
  const int code = subproblems.solve(firstStage, 1, &watch, [&](int task, const Subproblems::Answer& answer) {
    const bool isSolved = answer.outcome == ComponentSolver::Outcome::Solved;
    // A single NaN carries through to the sum, so expected stays empty unless every subproblem is
    // solved.
    expected[task] += isSolved ? subproblems.probability(answer.node) * answer.value : std::nan("");
    if (answer.outcome == ComponentSolver::Outcome::Infeasible)
      infeasible[task] = std::min(infeasible[task], answer.node);
  });
  const ModelData& first = subproblems.firstStage();
  // The inner product runs over firstStage and adds nothing when that is empty.
  const double sum = std::accumulate(expected.begin(), expected.end(), first.constant) +
                     std::inner_product(firstStage.begin(), firstStage.end(), first.cost.begin(), 0.0);
  if (code == NB_OK && !std::isnan(sum)) result.expected = model.data.sense * sum;
  if (const int least = std::ranges::min(infeasible); least < subproblems.count()) result.infeasible = least;
  return code;
}

}  // namespace

int solveScenariosAlone(NBmodel& model, const ScenarioLayout& layout, const std::vector<double>* firstStage,
                        int status, RunWatch& watch, ScenariosAlone& result) {
  if (canDecompose(model))
    if (const auto subproblems =
            Subproblems::create(model, layout, layout.tree.levels() - 1, firstStage != nullptr))
      return solveSubproblems(model, *subproblems, firstStage ? *firstStage : std::vector<double>(), watch,
                              result);
  // The host's functions are called on its own thread only, and nonlinear solvers run one at a time anyway.
  const int threads = model.nonlinear ? 1 : std::max(intParameter(model, Parameter::Threads), 1);
  const int scenarios = layout.tree.scenarios();
  DeterministicSolver solver(model, watch);
  std::vector<SolutionFigures> found(scenarios);
  std::atomic<int> stopped = NB_OK;
  inParallel(scenarios, threads, [&](int scenario, int thread) {
    // Once a scenario has failed or the watch has stopped the run, those not yet begun are
    // skipped.
    if (stopped != NB_OK) return;
    const int code =
        guardedCall([&] { return solveAlone(model, layout, scenario, firstStage, solver, found[scenario]); });
    if (code != NB_OK) stopped = code;
    // Only thread 0 asks the watch; the others learn of its answer through stopped.
    if (thread == 0 && watch.shallStop()) stopped = watch.reason();
  });
  if (stopped != NB_OK) return stopped;
  double sum = 0;
  bool solved = true;
  // Runs backwards so that the lowest infeasible scenario is the one that remains in the result.
  // The sum is used only if all scenarios have an acceptable optimum.
  for (int scenario = scenarios - 1; scenario >= 0; --scenario) {
    if (found[scenario].status == NB_STATUS_INFEASIBLE) result.infeasible = scenario;
    solved &= isOptimum(found[scenario].status, status);
    sum += layout.tree.probability(scenario) * found[scenario].objective;
  }
  if (solved) result.expected = sum;
  return NB_OK;
}

std::optional<std::vector<double>> solveExpectedValueProblem(NBmodel& model, const ScenarioLayout& layout,
                                                             int status, const RunWatch& watch) {
  int code = NB_OK;
  // The averaged tree has as many levels as the original, so the same layout can be moved onto it.
  const auto mean = writeEquivalent(model, layout.on(layout.tree.average()), code);
  if (code != NB_OK || DeterministicSolver(model, watch).solve(*mean) != NB_OK ||
      !isOptimum(mean->solution.status, status))
    return std::nullopt;
  std::vector<double> firstStage = mean->solution.primal;
  firstStage.resize(layout.columns.membersAt(0));
  // Solvers return integers only within a tolerance. A value such as 2.9999997 becomes 3, as it
  // would otherwise be unreachable for an integer column once both its bounds are fixed there.
  for (size_t j = 0; j < firstStage.size(); ++j)
    if (mean->data.columnType[j] != 'C') firstStage[j] = std::round(firstStage[j]);
  return firstStage;
}

}  // namespace karst::nimba
