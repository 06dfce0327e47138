/*
 * Runs several searches side by side, each with a share of the model's threads, and folds their
 * results into one solution. The first lambda starts a search from a blank solution. The second
 * takes its result, updates the solution, the bound and the code, and tells by its return value
 * whether the others go on.
 */
#include "links/nimba/integer/search_race.h"

#include <algorithm>
#include <utility>

#include "links/nimba/incumbent.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

// Divides the model's threads among several searches, until they are over.
class SharedThreads {
 public:
  // The parameters are copied before the change. With 8 threads, 3 searches get 2 each; the share
  // is never below 1.
  SharedThreads(NBmodel& model, int searches) : model_(model), before_(model.parameters) {
    const int all = intParameter(model, Parameter::Threads);
    model.parameters[static_cast<int>(Parameter::Threads)] = std::max(all / searches, 1);
  }
  ~SharedThreads() { model_.parameters = std::move(before_); }
  SharedThreads(const SharedThreads&) = delete;

 private:
  NBmodel& model_;
  ParameterValues before_;
};

}  // namespace

int runConcurrentSearches(NBmodel& model, RunWatch& watch, Solution& solution, int count,
                          const std::function<int(int, Solution&)>& search) {
  solution = {{.solved = true, .integer = true}};
  // Starts at the weakest bound for either sense. All searches bound the same optimum, so the
  // tightest one holds.
  double bound = -model.data.sense * NB_INFINITY;
  int code = NB_ERR_SOLVER;
  const SharedThreads sharing(model, count);
  runSideBySide(
      model, watch, SharedState::SearchOptions, count, count, Order::LeastWork,
      [&](int which, Solution& found) {
        found = {{.solved = true, .integer = true}};
        return search(which, found);
      },
      [&](int, int end, Solution& found) {
        const bool ended = end == NB_OK && found.status != NB_STATUS_UNKNOWN;
        if (found.status == NB_STATUS_FEASIBLE && !isInfinite(found.bound) &&
            model.data.sense * (found.bound - bound) > 0)
          bound = found.bound;
        if (ended || solution.primal.empty() || isBetter(model.data, found, solution))
          solution = std::move(found);
        if (ended || code == NB_ERR_SOLVER) code = end;
        return !ended;
      });
  if (solution.status == NB_STATUS_FEASIBLE) solution.bound = bound;
  return code;
}

}  // namespace karst::nimba
