#include "links/nimba/global/local_search_heuristic.h"

#include <cmath>

#include "fast_paths/fast_paths.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/nonlinear/multistart.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {
namespace {

constexpr int LEAST_STARTS = 16;
constexpr size_t MOST_SUGGESTED = 16;  // older ones are forgotten
constexpr double HEAD_START = 0.01;    // seconds: small problems are solved before they need it
constexpr double FIRST_SHARE = 0.5, LATER_SHARE = 0.25;  // of the work

}  // namespace

LocalSearchHeuristic::LocalSearchHeuristic(const NBmodel& model, const ModelData& data, GlobalIncumbent& best)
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
  if (!hasBegun_ && !std::isfinite(best_.objective())) {
    hasBegun_ = true;
    return startingPoint(data_);
  }
  if (started_ < starts_ && (started_ % 2 == 0 || suggested_.empty()))
    return Multistart(data_).at(started_++);
  if (suggested_.empty()) return {};
  std::vector<double> point = std::move(suggested_.back());
  suggested_.pop_back();
  ++started_;
  return point;
}

void LocalSearchHeuristic::takeTurn(NBmodel& model, RunWatch& watch) {
  const double before = watch.workUsed(), share = started_ < starts_ ? FIRST_SHARE : LATER_SHARE;
  if (!enabled(FastPath::LocalSearchHeuristic) || before < HEAD_START || work_ > share * before) return;
  const std::vector<double> point = nextPoint();
  if (point.empty()) return;
  try {
    best_.searchFrom(model, watch, point);
  } catch (...) {  // the search goes on without this one
  }
  work_ += watch.workUsed() - before;
}

}  // namespace karst::nimba
