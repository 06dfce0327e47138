#include "links/nimba/integer/nonlinear_integer.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/integer_enumeration.h"
#include "links/nimba/integer/relaxation_search.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/nonlinear/unbounded_objective.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/quadratic/outer_approximation.h"
#include "links/nimba/quadratic/quadratic_search.h"
#include "links/nimba/quadratic/square_sums.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double BRIEFLY = 0.3;   // seconds
constexpr double FARTHEST = 1e7;  // bound for unbounded columns
constexpr int LEAST_STARTS = 3;   // for the relaxation, unless it is convex

// Gives the integer columns the bounds that follow from the rows.
void boundIntegers(const NBmodel& model, ModelData& data) {
  ModelData region = data;
  if (!tightenByFunctions(model, region)) return;
  for (int j = 0; j < data.columns; ++j) {
    if (data.columnType[j] == 'C') continue;
    data.lower[j] = region.lower[j];
    data.upper[j] = region.upper[j];
  }
}

// Rounding heuristic: rounds the relaxation's integers and solves for the other columns; empty if that is
// infeasible.
std::vector<double> roundedSolution(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                    RunWatch& watch) {
  Solution rounded;
  if (relaxed.primal.empty() ||
      solveLocally(model, fixIntegers(data, relaxed.primal), 1, watch, rounded, Effort::Quick) != NB_OK ||
      (rounded.status != NB_STATUS_OPTIMAL && rounded.status != NB_STATUS_LOCAL_OPTIMAL))
    return {};
  return rounded.primal;
}

// Branch and bound on local optima. Only where the model is convex do they bound their nodes; elsewhere a
// node without a solution may have one all the same. There the point counts, too, at which the local solver
// gives up, as it does where a slope is infinite: else such nodes would never be pruned.
TreeEnd searchTree(NBmodel& model, const ModelData& data, RunWatch& watch, Incumbent& best) {
  const bool convex = isConvex(model);
  const auto relax = [&](const ModelData& node, Solution& relaxed) {
    const int code = solveLocally(model, node, 1, watch, relaxed, Effort::Quick);
    if (relaxed.status == NB_STATUS_LOCAL_OPTIMAL || (relaxed.status == NB_STATUS_FEASIBLE && !convex))
      relaxed.status = NB_STATUS_OPTIMAL;
    if (relaxed.status == NB_STATUS_LOCAL_INFEASIBLE || relaxed.status == NB_STATUS_NUMERIC_ERROR)
      relaxed.status = NB_STATUS_INFEASIBLE;
    relaxed.bound = relaxed.objective;
    return code;
  };
  const auto keep = [&](const Solution& found) { return best.offer(found.primal); };
  const double cutoff = best.isEmpty() ? NB_INFINITY : data.sense * (best.objective() - data.constant);
  return searchByRelaxations(model, data, cutoff, {relax, keep}, watch);
}

// The search where there are too many integer assignments to enumerate.
class NonlinearIntegerSearch {
 public:
  NonlinearIntegerSearch(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution)
      : model_(model), data_(data), watch_(watch), solution_(solution), best_(model, watch) {
    boundIntegers(model, data_);
    restrictToDomains(model, data_);
    if (!data.start.empty()) best_.offer(data.start);
  }

  int run() {
    if (const std::optional<int> ended = relax()) return *ended;
    const TreeEnd end = searchFromOptimum();
    solution_.nodes = end.nodes;
    solution_.nonlinearIterations += end.iterations;
    if (end.unbounded) solution_.status = NB_STATUS_UNBOUNDED;
    return describe(end);
  }

 private:
  // Solves the relaxation first: it tells where nothing can be found, and the search starts from its optimum.
  // Gives the code with which the run ends, if it does.
  std::optional<int> relax() {
    const int starts = std::max(intParameter(model_, Parameter::Starts), LEAST_STARTS);
    int code = solveLocally(model_, data_, starts, watch_, relaxed_);
    if (code == NB_OK && relaxed_.status == NB_STATUS_UNBOUNDED && !isIntegerProblemUnbounded()) {
      data_ = withArtificialBounds(data_, FARTHEST);
      code = solveLocally(model_, data_, starts, watch_, relaxed_);
    }
    solution_.nonlinearIterations = relaxed_.nonlinearIterations;
    solution_.errorRow = relaxed_.errorRow;
    const int status = relaxed_.status;
    convex_ = isConvex(model_) && status != NB_STATUS_LOCAL_OPTIMAL;
    // The relaxation's optimum is a bound if it is a global one.
    bound_ = convex_ && status == NB_STATUS_OPTIMAL ? relaxed_.objective : -data_.sense * NB_INFINITY;
    if (code == NB_OK && status != NB_STATUS_INFEASIBLE && status != NB_STATUS_LOCAL_INFEASIBLE &&
        status != NB_STATUS_NUMERIC_ERROR && status != NB_STATUS_UNBOUNDED)
      return std::nullopt;
    if (best_.isEmpty() || (code == NB_OK && status == NB_STATUS_UNBOUNDED)) {
      if (code == NB_OK) solution_.status = status;
    } else {
      best_.copyTo(solution_);
      solution_.status = NB_STATUS_FEASIBLE;
      solution_.bound = -data_.sense * NB_INFINITY;
    }
    return code;
  }

  // Whether the integer problem itself is unbounded, which an unbounded relaxation doesn't prove: looks for
  // ever better integer solutions within growing bounds.
  bool isIntegerProblemUnbounded() {
    for (const double reach : {1e-4 * FARTHEST, 1e-2 * FARTHEST, FARTHEST}) {
      const bool isFirst = best_.isEmpty();
      const double before = best_.objective();
      const ModelData near = withArtificialBounds(data_, reach);
      Solution relaxed;
      solveLocally(model_, near, 1, watch_, relaxed, Effort::Quick);
      if (const std::vector<double> rounded = roundedSolution(model_, near, relaxed, watch_);
          !rounded.empty())
        best_.offer(rounded);
      if (!isFirst && data_.sense * (best_.objective() - before) < 0) return true;
    }
    return false;
  }

  TreeEnd searchFromOptimum() {
    if (const std::vector<double> rounded = roundedSolution(model_, data_, relaxed_, watch_);
        !rounded.empty())
      best_.offer(rounded);
    if (const auto quick = convex_ ? searchConvex() : std::nullopt) return *quick;
    if (!relaxed_.primal.empty()) data_.start = relaxed_.primal;
    TreeEnd end = searchTree(model_, data_, watch_, best_);
    if (!convex_ || !end.finished) end.bound = bound_;
    return end;
  }

  // Tries branch and bound on the quadratic program for 0.3 s, then outer approximation.
  std::optional<TreeEnd> searchConvex() {
    RunWatch brief(model_, watch_, BRIEFLY);
    const auto small = searchQuadratic(model_, data_, relaxed_, brief, best_);
    if (watch_.shallStop() || (small && small->finished)) return small;
    if (!small || !isTangled())
      if (const auto found = solveByOuterApproximation(model_, data_, relaxed_, watch_, best_)) return found;
    return small ? searchQuadratic(model_, data_, relaxed_, watch_, best_) : std::nullopt;
  }

  // Whether columns are in many products, and also in many squares when these are written as such: the cuts
  // of outer approximation are weak there.
  bool isTangled() const {
    const size_t many = 2 * static_cast<size_t>(data_.columns);
    if (data_.quadratic.size() <= many) return false;
    const auto squares = squareSums(data_.quadratic, data_.sense, std::vector<bool>(data_.columns));
    size_t places = 0;
    if (squares)
      for (const auto* sums : {&squares->sums, &squares->rest})
        for (const std::vector<LinearTerm>& sum : *sums) places += sum.size();
    return !squares || places > many;
  }

  int describe(const TreeEnd& end) {
    const int stopped = watch_.reason();
    if (!best_.isEmpty()) {
      best_.copyTo(solution_);
      if (!stopped) solveWithFixedIntegers(model_, watch_, solution_);
      solution_.status = stopped || !end.finished ? NB_STATUS_FEASIBLE
                         : convex_                ? NB_STATUS_OPTIMAL
                                                  : NB_STATUS_LOCAL_OPTIMAL;
      solution_.bound = data_.sense * std::min(data_.sense * solution_.objective, data_.sense * end.bound);
    } else if (end.finished && !stopped) {
      solution_.status = convex_ ? NB_STATUS_INFEASIBLE : NB_STATUS_LOCAL_INFEASIBLE;
    }
    return stopped;
  }

  NBmodel& model_;
  ModelData data_;
  RunWatch& watch_;
  Solution& solution_;
  Incumbent best_;
  Solution relaxed_;
  bool convex_ = false;  // the relaxation's optimum is a global one
  double bound_ = 0;
};

int search(NBmodel& model, RunWatch& watch, Solution& solution) {
  ModelData data = model.data;
  if (!canEnumerateIntegers(model))
    if (const int code = writeOutDecisions(model, data)) return code;
  if (!mayHavePoint(model, data)) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  if (!enumerateIntegers(model, data, watch, solution))
    return NonlinearIntegerSearch(model, data, watch, solution).run();
  if (solution.primal.empty()) return watch.reason();
  solution.primal.resize(model.data.columns);
  roundIntegers(model.data, solution.primal);
  if (!describePoint(model, model.data, solution)) return NB_ERR_NUMERIC;
  if (watch.reason() == NB_OK) solveWithFixedIntegers(model, watch, solution);
  solution.bound = solution.status == NB_STATUS_OPTIMAL ? solution.objective : -data.sense * NB_INFINITY;
  return watch.reason();
}

}  // namespace

int solveNonlinearInteger(NBmodel& model, RunWatch& watch, Solution& solution) {
  solution = {{.solved = true, .integer = true}};
  const int code = runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution,
                                    [&] { return search(model, watch, solution); });
  const bool isProven = solution.status == NB_STATUS_OPTIMAL;
  if (!isProven && !solution.primal.empty() && improvesAtHugeValues(model, model.data, solution))
    solution.status = NB_STATUS_UNBOUNDED;
  // A search that crashed has left its incumbent.
  return code == NB_ERR_SOLVER && !solution.primal.empty() ? int{NB_OK} : code;
}

int solveWithFixedIntegers(NBmodel& model, RunWatch& watch, Solution& solution) {
  ModelData fixed = fixIntegers(model.data, solution.primal);
  fixed.start = solution.primal;
  Solution settled;
  if (const int code = solveLocally(model, fixed, 1, watch, settled)) return code;
  if (settled.status != NB_STATUS_OPTIMAL && settled.status != NB_STATUS_LOCAL_OPTIMAL)
    return NB_ERR_NO_SOLUTION;
  // The local solver may end at a worse local optimum, or cross the discontinuity of a condition.
  constexpr double mostLoss = 1e-5;
  if (!(model.data.sense * (settled.objective - solution.objective) <=
        mostLoss * scaleOf(solution.objective)))
    return NB_ERR_NO_SOLUTION;
  solution.primal = std::move(settled.primal);
  solution.slack = std::move(settled.slack);
  solution.dual = std::move(settled.dual);
  solution.reducedCost = std::move(settled.reducedCost);
  solution.objective = settled.objective;
  solution.infeasibility = settled.infeasibility;
  return NB_OK;
}

}  // namespace karst::nimba
