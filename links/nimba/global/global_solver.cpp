#include "links/nimba/global/global_solver.h"

#include <cmath>
#include <utility>

#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/global/local_search_heuristic.h"
#include "links/nimba/global/spatial_search.h"
#include "links/nimba/integer/integer_enumeration.h"
#include "links/nimba/integer/nonlinear_integer.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/nonlinear/unbounded_objective.h"
#include "links/nimba/parameters.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

// Solves again with the integers fixed, for exact values, unless the local solver ends at a worse
// solution.
void settle(NBmodel& model, RunWatch& whole, Solution& solution) {
  // Where the optimum is a kink, the local solver may go on for long without a gain.
  RunWatch watch(model, whole, 1 + 0.2 * whole.workUsed());
  Solution settled = solution;
  if (solveWithFixedIntegers(model, watch, settled) != NB_OK) return;
  const double loss = model.data.sense * (settled.objective - solution.objective),
               room = realParameter(model, Parameter::GlobalOptimality) * std::abs(solution.objective);
  if (loss <= std::max(room, 1e-7)) solution = std::move(settled);
}

// Whether the objective is unbounded from a feasible point on.
bool isUnbounded(NBmodel& model, const Solution& solution) {
  ModelData region = model.data;
  restrictToDomains(model, region);  // poles lie at the ends of functions' domains
  return improvesAtHugeValues(model, region, solution) || improvesAtPole(model, region, solution);
}

int search(NBmodel& model, const ModelData& data, const Relations& form, RunWatch& watch, Solution& solution,
           double patience) {
  Incumbent best(model, Incumbent::Use::GlobalSearch);
  model.progress.best = model.progress.objective = model.data.sense * NB_INFINITY;
  model.progress.bound = -model.progress.best;
  // An incumbent saves many nodes; if finding one takes long, LocalSearchHeuristic goes on during the search.
  RunWatch brief(model, watch, 1);
  const std::vector<double> start = startingPoint(data);
  const bool startsAtOptimum = patience < NB_INFINITY && best.offer(start);
  if (!startsAtOptimum && (searchFrom(model, data, start, Effort::Full, brief, best) == NB_STATUS_UNBOUNDED ||
                           (!best.isEmpty() && isUnbounded(model, best.solution())))) {
    solution.status = NB_STATUS_UNBOUNDED;
    return watch.reason();
  }
  const double firstObjective = best.objective();
  SpatialResult result = searchSpatially(model, data, form, best, watch, StallLimit(patience));
  if (!form.isComplete) result.finished = false, result.bound = -UNLIMITED;
  const int stopped = watch.reason();
  const bool found = !best.isEmpty();
  if (found) {
    best.copyTo(solution);
    if (!stopped && !(startsAtOptimum && best.objective() == firstObjective)) settle(model, watch, solution);
  }
  solution.status = found ? (result.finished ? NB_STATUS_OPTIMAL
                             : stopped       ? NB_STATUS_FEASIBLE
                                             : NB_STATUS_LOCAL_OPTIMAL)
                          : (result.finished ? NB_STATUS_INFEASIBLE : NB_STATUS_UNKNOWN);
  if (found && ((model.data.sense * best.objective() < -BEYOND_ALL_VALUES && mayBeUnbounded(model, data)) ||
                (!result.finished && isUnbounded(model, solution))))
    solution.status = NB_STATUS_UNBOUNDED;
  const double bound = model.data.sense * result.bound + model.data.constant;
  solution.bound = !std::isfinite(bound)  ? -model.data.sense * NB_INFINITY
                   : !found               ? bound
                   : model.data.sense > 0 ? std::min(bound, solution.objective)
                                          : std::max(bound, solution.objective);
  solution.nodes = result.nodes;
  solution.simplexIterations = static_cast<int>(std::min<long>(result.iterations, 2147483647));
  return stopped;
}

}  // namespace

int solveGlobally(NBmodel& model, RunWatch& watch, Solution& solution, double patience) {
  const double none = -model.data.sense * NB_INFINITY;
  solution = {{.solved = true, .integer = isDiscrete(model.data), .bound = none}};
  ModelData data;
  if (const int code = writeOutDecisions(model, data)) return code;
  const std::optional<Relations> form = makeRelations(model, data);
  if (!form) return NB_ERR_GLOBAL_FUNCTION;
  if (!mayHavePoint(model, data)) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  // For convex models, and integer ones small enough for enumeration, the other solvers prove the global
  // optimum, even if columns are unbounded.
  if (isConvex(model) || (solution.integer && canEnumerateIntegers(model))) {
    const int code = solution.integer ? solveNonlinearInteger(model, watch, solution)
                                      : solveLocally(model, data, 1, watch, solution);
    if (solution.status != NB_STATUS_OPTIMAL)
      solution.bound = -model.data.sense * NB_INFINITY;
    else if (!solution.integer)
      solution.bound = solution.objective;
    if (code != NB_OK || solution.status == NB_STATUS_OPTIMAL || solution.status == NB_STATUS_UNBOUNDED)
      return code;
  }
  const int code = runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution,
                                    [&] { return search(model, data, *form, watch, solution, patience); });
  // A process that crashed has already reported its incumbent.
  return code == NB_ERR_SOLVER && !solution.primal.empty() ? int{NB_OK} : code;
}

}  // namespace karst::nimba
