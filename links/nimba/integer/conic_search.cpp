/*
 * Searches a tree whose nodes are conic relaxations. searchConic writes the decisions out into
 * separate data and runs searchTree through runSearchProcess. searchTree gives searchByRelaxations
 * two functions, one that solves a node and one that judges and stores a point, and afterwards
 * turns the way the tree ended into status and bound.
 */
#include "links/nimba/integer/conic_search.h"

#include <algorithm>

#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/relaxation_search.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

int searchTree(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& best) {
  const auto relax = [&](const ModelData& node, Solution& relaxed) {
    return solveConicRelaxation(model, node, watch, relaxed);
  };
  // Refuses a point that misses by more than ALLOWED_MISS; otherwise it becomes the incumbent and
  // is shown at once.
  const auto keep = [&](Solution& found) {
    if (found.infeasibility > ALLOWED_MISS) return false;
    best = std::move(found);
    best.integer = true;
    best.status = NB_STATUS_FEASIBLE;
    // The written-out problem may have more columns and rows than the model; only the model's own,
    // which come first, are kept.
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
    // Row -1 marks the objective, so products in rows stay and the feasible points are the same.
    std::erase_if(anyPoint.quadratic, [](const QuadraticTerm& term) { return term.row < 0; });
    // Goes one level deep, since a zero objective can't be unbounded. Without a point, the status
    // this call has set stands.
    const int code = searchTree(model, anyPoint, watch, best);
    if (best.primal.empty()) return code;
    // The point was found with zero costs, so its objective has to be worked out from the real
    // model.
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
