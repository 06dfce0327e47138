/*
 * Holds the best point found so far and finds better ones. A candidate comes in through offer,
 * which judges the point itself, or searchFrom, which lets the local solver improve it. Both end
 * in keep, which compares and stores under the lock that takeNews and solution also take to copy
 * the result out.
 */
#include "links/nimba/global/best_solution.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/local_solver.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {
BestSolution::BestSolution(const NBmodel& model, const ModelData& data, const RunWatch& watch)
    : data_(data),
      watch_(watch),
      tolerance_(std::clamp(realParameter(model, Parameter::NonlinearFeasibility), 1e-9, 1e-6)),
      continuous_(std::count(data.columnType.begin(), data.columnType.end(), 'C') > 0),
      objective_(std::numeric_limits<double>::infinity()) {}

// Written as a negation so that a NaN infeasibility is refused too. With sense -1, objective 12
// and constant 2 the value compared is -10; equal values don't replace what is stored.
bool BestSolution::keep(Solution found) {
  // Where values are large, what is little beside them may still be a way around the row.
  if (!(found.infeasibility <= tolerance_ || found.relativeInfeasibility <= 1e-5 * tolerance_)) return false;
  const std::lock_guard lock(guard_);
  const double objective = data_.sense * (found.objective - data_.constant);
  if (!(objective < objective_)) return false;
  objective_ = objective;
  best_ = std::move(found);
  isNews_ = true;
  return true;
}

bool BestSolution::offer(NBmodel& model, std::vector<double> values) {
  Solution found;
  values.resize(data_.columns);
  for (int j = 0; j < data_.columns; ++j) {
    values[j] = std::clamp(values[j], data_.lower[j], data_.upper[j]);
    if (data_.columnType[j] != 'C') values[j] = std::round(values[j]);
  }
  found.primal = std::move(values);
  return describePoint(model, data_, found) && keep(std::move(found));
}

int BestSolution::searchFrom(NBmodel& model, const std::vector<double>& point, double mostSeconds) {
  // Once whole numbers are rounded, a local search would have no column left to move.
  if (!continuous_) return offer(model, point) ? NB_STATUS_FEASIBLE : NB_STATUS_UNKNOWN;
  ModelData region = data_;
  region.start.assign(point.begin(), point.begin() + data_.columns);
  for (int j = 0; j < data_.columns; ++j) {
    double& start = region.start[j];
    start = std::clamp(start, data_.lower[j], data_.upper[j]);
    // Equal bounds leave the solver the continuous columns only.
    if (data_.columnType[j] != 'C') region.lower[j] = region.upper[j] = start = std::round(start);
  }
  const double seconds = std::min(mostSeconds, watch_.secondsLeft());
  // No limit is passed as 0, so time that has run out becomes 0.01 instead.
  RunWatch watch(model, seconds < NB_INFINITY ? std::max(seconds, 0.01) : 0);
  Solution found;
  solveLocally(model, region, 1, watch, found, Effort::Quick);
  const int status = found.status;
  if (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_FEASIBLE)
    keep(std::move(found));
  return status;
}

bool BestSolution::takeNews(Solution& solution) {
  const std::lock_guard lock(guard_);
  if (!isNews_) return false;
  isNews_ = false;
  solution = best_;
  return true;
}

Solution BestSolution::solution() const {
  const std::lock_guard lock(guard_);
  return best_;
}

}  // namespace karst::nimba
