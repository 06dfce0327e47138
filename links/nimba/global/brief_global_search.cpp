/*
 * Runs the global solver for a limited time, starting from the solution that an earlier search
 * left, and decides what to keep of its outcome. The caller sees the outcome in the known
 * solution, which is either replaced by a better point or stays and is marked with the proof.
 * Models that are convex, large or full of nonlinear terms are turned away before anything is
 * touched.
 */
#include "links/nimba/global/brief_global_search.h"

#include <algorithm>

#include "links/nimba/global/global_solver.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/nonlinear_integer.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

// Larger models hardly get anywhere in the time that there is.
constexpr int MOST_LINES = 5000;
constexpr size_t MOST_CURVED_COLUMNS = 500, MOST_STEPS = 20'000;  // of all functions

constexpr double LEAST_PATIENCE = 0.03, MOST_PATIENCE = 0.2;  // seconds

size_t stepsOf(const NBmodel& model) {
  size_t steps = 0;
  for (const RowFunction& function : rowFunctions(model)) steps += function.nodes.size();
  return steps;
}

// With huge terms a large violation passes the relative tolerance and fakes a better objective; such
// solutions are rejected by their absolute violation.
bool isMissing(const Solution& found, const Solution& known) {
  return !known.primal.empty() && found.infeasibility > std::max(1e-6, known.infeasibility);
}

}  // namespace

bool searchGloballyBriefly(NBmodel& model, double seconds, RunWatch& watch, Solution& known) {
  if (intParameter(model, Parameter::GlobalLook) == 0 || model.data.rows + model.data.columns > MOST_LINES ||
      nonlinearColumns(model).size() > MOST_CURVED_COLUMNS || stepsOf(model) > MOST_STEPS || isConvex(model))
    return false;
  std::vector<double> start = known.primal.empty() ? model.data.start : known.primal;
  // The known point serves as the start during the search. The second swap puts the model's own
  // start back, so nothing may return between the two.
  start.swap(model.data.start);
  RunWatch brief(model, watch, seconds);
  Solution found;
  constexpr int hurried = 1;
  const bool isSettled = intParameter(model, Parameter::GlobalLook) == hurried && !known.primal.empty() &&
                         known.status == NB_STATUS_LOCAL_OPTIMAL;
  // Work of 0.05 gives a patience of 0.1. Without a settled solution there is no such limit.
  const double patience =
      isSettled ? std::clamp(2 * watch.workUsed(), LEAST_PATIENCE, MOST_PATIENCE) : NB_INFINITY;
  const int result = solveGlobally(model, brief, found, patience);
  start.swap(model.data.start);

  const int status = found.status;
  const bool isProven = result == NB_OK && (status == NB_STATUS_OPTIMAL || status == NB_STATUS_UNBOUNDED);
  // Infeasibility counts only as long as no point is known, since a known point speaks against it.
  if (result == NB_OK && status == NB_STATUS_INFEASIBLE && known.primal.empty()) {
    known = std::move(found);
    return true;
  }
  if (isBetter(model.data, found, known, 1e-7)) {
    if (isMissing(found, known)) return false;
    known = std::move(found);
    if (!isProven && solveWithFixedIntegers(model, watch, known) == NB_OK)
      known.status = NB_STATUS_LOCAL_OPTIMAL;
  } else if (isProven) {
    // No better point came out, so the known one stays and takes over the proven status and the
    // bound.
    known.status = status;
    known.bound = found.bound;
  }
  return isProven;
}

}  // namespace karst::nimba
