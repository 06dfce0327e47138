#include "links/nimba/conic/conic_solver.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/conic/conic_form.h"
#include "links/nimba/conic/mirrored_columns.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/quadratic/recession.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/runs/solver_lock.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double AT_BOUND = 1e-8;   // a value this close to a bound, relative to it, is set to it
constexpr double FAR_LIMIT = 1e10;  // relative to it, other rows' numbers are lost in rounding
// The most rows and columns, without matrices and with them, that are solved without a child process. One
// step on a larger problem may take longer than a user wants to wait, and only a process can be stopped then.
constexpr int MOST_LINES = 2000, MOST_LINES_WITH_MATRICES = 1000;

ConeProgram withoutObjective(ConeProgram program) {
  std::fill(program.cost.begin(), program.cost.end(), 0.0);
  program.quadratic.clear();
  return program;
}

// Gives the solution all but its status.
void takePoint(NBmodel& model, const ModelData& given, const std::optional<MirroredColumns>& mirrored,
               const ConicForm& form, ConePoint point, Solution& solution) {
  const ModelData& data = mirrored ? mirrored->data : given;
  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (isNear(point.values[j], bound, AT_BOUND)) point.values[j] = bound;
  solution.primal = point.values;
  if (mirrored) mirrored->completeValues(solution.primal);
  describePoint(model, given, solution);
  form.readDuals(point, solution);
  if (mirrored) mirrored->completeDuals(given, solution);
  solution.infeasibility = std::max(solution.infeasibility, form.missingBy(point));
  solution.bound = data.sense * point.bound + data.constant;
}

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
    ConePoint found = solve(withoutObjective(form->program()));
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

  const bool isOptimal = point.outcome == ConeOutcome::Optimal;
  takePoint(model, given, mirrored, *form, std::move(point), solution);
  if (solution.status != NB_STATUS_UNBOUNDED)
    solution.status = isOptimal ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
  // Rounding makes a flat objective look unbounded, and keeps an unbounded one from being found so.
  const bool isInDoubt = solution.status == NB_STATUS_FEASIBLE ||
                         (solution.status == NB_STATUS_UNBOUNDED && !form->hasConeRows());
  if (isInDoubt && data.cones.empty() && data.matrices.empty())
    solution.status = hasRecessionDirection(model, data, watch) ? NB_STATUS_UNBOUNDED : NB_STATUS_FEASIBLE;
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

int solveConicRelaxation(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution) {
  return solveRelaxed(model, data, watch, solution);
}

}  // namespace karst::nimba
