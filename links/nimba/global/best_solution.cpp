#include "links/nimba/global/best_solution.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/local_solver.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {
namespace {

constexpr double kShareOfTime = 0.1;  // for local searches below the top

}  // namespace

BestSolution::BestSolution(const NBmodel& model, const ModelData& data, const RunWatch& watch)
    : data_(data),
      watch_(watch),
      tolerance_(std::clamp(realParameter(model, Parameter::NonlinearFeasibility), 1e-9, 1e-6)),
      continuous_(std::count(data.columnType.begin(), data.columnType.end(), 'C') > 0),
      objective_(std::numeric_limits<double>::infinity()) {}

bool BestSolution::keep(Solution found) {
  if (!(found.relativeInfeasibility <= tolerance_)) return false;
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

bool BestSolution::searchFrom(NBmodel& model, const std::vector<double>& point, const std::vector<double>& lower,
                              const std::vector<double>& upper) {
  if (!continuous_) return offer(model, point);
  ModelData region = data_;
  region.start.assign(point.begin(), point.begin() + data_.columns);
  for (int j = 0; j < data_.columns; ++j) {
    region.lower[j] = std::max(data_.lower[j], lower[j]);
    region.upper[j] = std::min(data_.upper[j], upper[j]);
    if (data_.columnType[j] != 'C')
      region.lower[j] = region.upper[j] = std::clamp(std::round(point[j]), region.lower[j], region.upper[j]);
    if (region.lower[j] > region.upper[j]) return false;
    region.start[j] = std::clamp(region.start[j], region.lower[j], region.upper[j]);
  }
  RunWatch watch(model, std::isfinite(watch_.secondsLeft()) && watch_.secondsLeft() < NB_INFINITY
                            ? std::max(watch_.secondsLeft(), 0.01)
                            : 0);
  Solution found;
  solveLocally(model, region, 1, watch, found, Effort::Quick);
  if (found.status != NB_STATUS_OPTIMAL && found.status != NB_STATUS_LOCAL_OPTIMAL &&
      found.status != NB_STATUS_FEASIBLE)
    return false;
  return keep(std::move(found));
}

void BestSolution::searchNowAndThen(NBmodel& model, const std::vector<double>& point,
                                    const std::vector<double>& lower, const std::vector<double>& upper) {
  const std::unique_lock turn(turn_, std::try_to_lock);
  if (!turn || secondsSearched_ > kShareOfTime * watch_.secondsUsed()) return;
  const double start = watch_.secondsUsed();
  searchFrom(model, point, lower, upper);
  secondsSearched_ += watch_.secondsUsed() - start;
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
