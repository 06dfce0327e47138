/*
 * Runs several solvers in rounds on one model, handing each the incumbent as its start and
 * doubling their time after every round. What a turn leaves in model.solution is moved out and
 * merged into `best`, so turns share nothing but the start values. At the end the caller's start
 * is put back and `best` becomes the model's solution.
 */
#include "links/nimba/integer/time_slices.h"

#include <utility>

#include "links/nimba/incumbent.h"

namespace karst::nimba {
namespace {

constexpr double FIRST_TURN = 1;  // second

}  // namespace

int searchInTimeSlices(NBmodel& model, RunWatch& watch, double patience, std::vector<TimedSearch> ways) {
  const std::vector<double> start = model.data.start;
  Solution best;
  best.bound = -model.data.sense * NB_INFINITY;
  int result = NB_OK;
  bool isOver = false, hasGained = true;
  for (double work = FIRST_TURN; !isOver && !ways.empty(); work *= 2) {
    // With patience 10 the rounds last 1, 2, 4 and 8; before the one of 16 the search ends if that
    // of 8 gained nothing.
    if (!hasGained && !best.primal.empty() && work > patience) {
      best.status = NB_STATUS_LOCAL_OPTIMAL;
      result = NB_OK;
      break;
    }
    hasGained = false;
    for (size_t i = 0; i < ways.size() && !isOver;) {
      result = ways[i](work);
      Solution found = std::exchange(model.solution, {});
      // The status of a search that was stopped isn't proved.
      const bool isProven =
          result == NB_OK && (found.status == NB_STATUS_OPTIMAL || found.status == NB_STATUS_INFEASIBLE ||
                              found.status == NB_STATUS_UNBOUNDED);
      isOver = isProven || result == NB_ERR_INTERRUPTED || watch.isOver();
      if (isProven && best.primal.empty()) {
        best = std::move(found);
      } else {
        // Taken before the move below, which would overwrite best.bound. When minimising, the
        // larger bound is the tighter one, so the start value of minus infinity gives way to any
        // finite one.
        const bool knowsBound = !found.primal.empty() && model.data.sense * (found.bound - best.bound) > 0;
        const double bound = knowsBound ? found.bound : best.bound;
        if (isBetter(model.data, found, best)) {
          best = std::move(found);
          hasGained = true;
        }
        best.status = isProven              ? NB_STATUS_OPTIMAL
                      : best.primal.empty() ? NB_STATUS_UNKNOWN
                                            : NB_STATUS_FEASIBLE;
        best.bound = bound;
        model.data.start = best.primal.empty() ? start : best.primal;
      }
      if (result == NB_ERR_TIME_LIMIT)
        ++i;
      else  // it can't do better
        ways.erase(ways.begin() + static_cast<long>(i));
    }
  }
  model.data.start = start;
  model.solution = std::move(best);
  return isOver || model.solution.primal.empty() ? result : int{NB_OK};
}

}  // namespace karst::nimba
