/*
 * Runs the local solver from single points in turns with the global search and offers what it
 * finds to the shared incumbent. A turn first checks its work budget, then takes a point: the
 * model's own start while there is no incumbent, then multistart points mixed with suggested ones,
 * and suggestions alone once the starts are used up.
 */
#include "links/nimba/global/local_search_heuristic.h"

#include "fast_paths/fast_paths.h"
#include "links/nimba/nonlinear/multistart.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"

namespace karst::nimba {
namespace {

constexpr int LEAST_STARTS = 16;
constexpr size_t MOST_SUGGESTED = 16;  // older ones are forgotten
constexpr double HEAD_START = 0.01;    // seconds: small problems are solved before they need it
constexpr double FIRST_SHARE = 0.5, LATER_SHARE = 0.25;  // of the work

}  // namespace

int searchFrom(NBmodel& model, const ModelData& data, const std::vector<double>& point, Effort effort,
               RunWatch& watch, Incumbent& best) {
  ModelData region = fixIntegers(data, point);
  region.start.assign(point.begin(), point.begin() + data.columns);
  // Without continuous columns the region is a single point, so its lower limits are the whole
  // candidate.
  if (std::ranges::count(data.columnType, 'C') == 0)
    return best.offer(region.lower) ? NB_STATUS_FEASIBLE : NB_STATUS_UNKNOWN;
  Solution found;
  const int starts = effort == Effort::Full ? intParameter(model, Parameter::Starts) : 1;
  solveLocally(model, region, starts, watch, found, effort);
  const int status = found.status;
  if (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_FEASIBLE)
    best.offer(std::move(found.primal));
  return status;
}

LocalSearchHeuristic::LocalSearchHeuristic(const NBmodel& model, const ModelData& data, Incumbent& best)
    : data_(data),
      best_(best),
      // Random integer assignments are rarely feasible.
      starts_(isDiscrete(data) ? 0 : std::max(LEAST_STARTS, intParameter(model, Parameter::Starts))) {}

void LocalSearchHeuristic::suggest(const std::vector<double>& point) {
  if (suggested_.size() == MOST_SUGGESTED) suggested_.pop_front();
  suggested_.push_back(point);
}

// Empty when there is none.
std::vector<double> LocalSearchHeuristic::nextPoint() {
  if (!hasBegun_ && best_.isEmpty()) {
    hasBegun_ = true;
    return startingPoint(data_);
  }
  // While suggestions wait, even counts take a multistart point and odd counts the newest
  // suggestion, so both share the budget of `starts_`.
  if (started_ < starts_ && (started_ % 2 == 0 || suggested_.empty()))
    return multistartPoint(data_, started_++);
  if (suggested_.empty()) return {};
  std::vector<double> point = std::move(suggested_.back());
  suggested_.pop_back();
  ++started_;
  return point;
}

void LocalSearchHeuristic::takeTurn(NBmodel& model, RunWatch& watch) {
  // If 2 units of work are used, the later share lets a turn begin while `work_` is at most 0.5. A
  // running turn isn't cut off by this.
  const double before = watch.workUsed(), share = started_ < starts_ ? FIRST_SHARE : LATER_SHARE;
  if (!enabled(FastPath::LocalSearchHeuristic) || before < HEAD_START || work_ > share * before) return;
  const std::vector<double> point = nextPoint();
  if (point.empty()) return;
  try {
    searchFrom(model, data_, point, Effort::Quick, watch, best_);
  } catch (...) {  // the search goes on without this one
  }
  // Failed searches count as well.
  work_ += watch.workUsed() - before;
}

}  // namespace karst::nimba
