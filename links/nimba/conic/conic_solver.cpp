#include "links/nimba/conic/conic_solver.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/conic/conic_form.h"
#include "links/nimba/conic/mirrored_columns.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/relaxation_search.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/quadratic/recession.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/runs/solver_lock.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double AT_BOUND = 1e-8;      // a value this close to a bound, relative to it, is set to it
constexpr double ALLOWED_MISS = 1e-6;  // violation that a feasible point may have
constexpr double FAR_LIMIT = 1e10;     // relative to it, other rows' numbers are lost in rounding
// The most rows and columns, without matrices and with them, that are solved without a child process. One
// step on a larger problem may take longer than a user wants to wait, and only a process can be stopped then.
constexpr int MOST_LINES = 2000, MOST_LINES_WITH_MATRICES = 1000;

// Solves the relaxation of `given`. Limits beyond `farthest` are left out at first, and only come back if the
// solution without them may violate them.
int solveRelaxed(NBmodel& model, const ModelData& given, RunWatch& watch, Solution& solution,
                 double farthest = FAR_LIMIT) {
  const std::optional<MirroredColumns> mirrored = MirroredColumns::find(given);
  const ModelData& data = mirrored ? mirrored->data : given;
  solution = {{.solved = true}};
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j] || data.lower[j] >= NB_INFINITY || data.upper[j] <= -NB_INFINITY) {
      solution.status = NB_STATUS_INFEASIBLE;
      return NB_OK;
    }
  std::optional<ConicForm> form = ConicForm::write(data, farthest);
  if (!form || model.nonlinear) return NB_ERR_CONE_ROWS;
  const SolverLock lock(SharedState::NonlinearAlgebra, watch);
  if (!lock) return watch.reason();
  const auto solve = [&](const ConeProgram& program) {
    const int left = intParameter(model, Parameter::BarrierIterationLimit) - solution.barrierIterations;
    ConePoint point = searchLibrary().solveConeProgram(program, watch, model.progress, left);
    solution.barrierIterations += point.iterations;
    return point;
  };
  ConePoint point = solve(form->program());
  if (!form->keepsFarLimits(point)) return solveRelaxed(model, given, watch, solution, NB_INFINITY);
  // A run that was stopped early may have a feasible point all the same.
  const bool lacksPoint =
      point.outcome == ConeOutcome::Failed && (point.values.empty() || form->missingBy(point) > ALLOWED_MISS);
  if (lacksPoint && watch.reason() != NB_OK) return watch.reason();
  if (point.outcome == ConeOutcome::Unbounded || lacksPoint) {
    // An unbounded ray doesn't prove that there is a feasible point, so one is searched for without
    // objective. And where rows contradict each other, a quadratic objective can keep the method from
    // detecting it.
    ConeProgram anyPoint = form->program();
    std::fill(anyPoint.cost.begin(), anyPoint.cost.end(), 0.0);
    anyPoint.quadratic.clear();
    ConePoint found = solve(anyPoint);
    const bool isKnown = found.outcome != ConeOutcome::Failed;
    if (found.outcome == ConeOutcome::Infeasible) {
      point.outcome = ConeOutcome::Infeasible;
    } else if (lacksPoint) {
      if (!isKnown) return watch.reason() != NB_OK ? watch.reason() : int{NB_ERR_SOLVER};
      point = std::move(found);
      point.outcome = ConeOutcome::Feasible;
      point.bound = -NB_INFINITY;
    } else {
      point = std::move(found);
      solution.status = isKnown ? NB_STATUS_UNBOUNDED : NB_STATUS_INFEASIBLE_OR_UNBOUNDED;
      if (!isKnown) return watch.reason();
    }
  }
  if (point.outcome == ConeOutcome::Infeasible) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }

  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (isNear(point.values[j], bound, AT_BOUND)) point.values[j] = bound;
  solution.primal = point.values;
  if (mirrored) mirrored->completeValues(solution.primal);
  describePoint(model, given, solution);
  form->readDuals(point, solution);
  if (mirrored) mirrored->completeDuals(given, solution);
  solution.infeasibility = std::max(solution.infeasibility, form->missingBy(point));
  solution.bound = data.sense * point.bound + data.constant;
  if (solution.status != NB_STATUS_UNBOUNDED)
    solution.status = point.outcome == ConeOutcome::Optimal ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
  // Rounding makes a flat objective look unbounded, and keeps an unbounded one from being found so.
  const bool isInDoubt = solution.status == NB_STATUS_FEASIBLE ||
                         (solution.status == NB_STATUS_UNBOUNDED && !form->hasConeRows());
  if (isInDoubt && data.cones.empty() && data.matrices.empty())
    solution.status = hasRecessionDirection(model, data, watch) ? NB_STATUS_UNBOUNDED : NB_STATUS_FEASIBLE;
  return watch.reason();
}

int searchTree(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& best) {
  const auto relax = [&](const ModelData& node, Solution& relaxed) {
    return solveRelaxed(model, node, watch, relaxed);
  };
  const auto keep = [&](Solution& found) {
    if (found.infeasibility > ALLOWED_MISS) return false;
    best = std::move(found);
    best.integer = true;
    best.status = NB_STATUS_FEASIBLE;
    best.primal.resize(model.data.columns);
    best.reducedCost.resize(model.data.columns);
    best.slack.resize(model.data.rows);
    best.dual.resize(model.data.rows);
    showIncumbent(model, watch, best);
    return true;
  };
  const TreeEnd end = searchByRelaxations(model, data, userCutoff(model), {relax, keep}, watch);
  if (end.error != NB_OK) return end.error;
  if (end.unbounded) {
    // So is the problem if an integer feasible point exists, which a search without objective looks for.
    ModelData anyPoint = data;
    std::fill(anyPoint.cost.begin(), anyPoint.cost.end(), 0.0);
    std::erase_if(anyPoint.quadratic, [](const QuadraticTerm& term) { return term.row < 0; });
    const int code = searchTree(model, anyPoint, watch, best);
    if (best.primal.empty()) return code;
    describePoint(model, model.data, best);
    best.status = NB_STATUS_UNBOUNDED;
    return code;
  }
  best.nodes = end.nodes;
  best.barrierIterations = end.iterations;
  if (!best.primal.empty()) {
    best.status = end.finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    best.bound = end.bound;
  } else if (end.finished) {
    best.status = NB_STATUS_INFEASIBLE;
  }
  return watch.reason();
}

}  // namespace

int solveConic(NBmodel& model, RunWatch& watch, Solution& solution) {
  const auto solve = [&] { return solveRelaxed(model, model.data, watch, solution); };
  const int mostLines = model.data.matrices.empty() ? MOST_LINES : MOST_LINES_WITH_MATRICES;
  if (model.data.rows + model.data.columns <= mostLines) return solve();
  solution = {{.solved = true}};
  return runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution, solve);
}

int solveConvexQuadratic(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution) {
  return solveRelaxed(model, data, watch, solution);
}

int searchConic(NBmodel& model, RunWatch& watch, Solution& solution) {
  solution = {{.solved = true, .integer = true}};
  ModelData data;
  if (const int code = writeOutDecisions(model, data)) return code;
  const int code = runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution,
                                    [&] { return searchTree(model, data, watch, solution); });
  // A search that crashed has left its incumbent.
  return code == NB_ERR_SOLVER && !solution.primal.empty() ? int{NB_OK} : code;
}

}  // namespace karst::nimba
