#include "links/nimba/global/global_incumbent.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/displayed_values.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"

namespace karst::nimba {
GlobalIncumbent::GlobalIncumbent(NBmodel& model, const ModelData& data, const Relations& form)
    : data_(data),
      form_(form),
      evaluation_(model, data),
      tolerance_(std::clamp(realParameter(model, Parameter::NonlinearFeasibility), 1e-9, 1e-6)),
      continuous_(std::count(data.columnType.begin(), data.columnType.end(), 'C') > 0),
      objective_(std::numeric_limits<double>::infinity()) {}

// At huge values a large violation may be small relative to them, so the relative tolerance is stricter.
bool GlobalIncumbent::isFeasible(const Solution& found) const {
  return found.infeasibility <= tolerance_ || found.relativeInfeasibility <= 1e-5 * tolerance_;
}

// Recomputes columns that an equation determines from integer columns alone: with a rounding error, 1/X might
// have a value where it has none. True if that changes anything.
bool GlobalIncumbent::settleColumns(std::vector<double>& values) const {
  bool changed = false;
  for (const BoundedRow& row : form_.rows) {
    if (row.settled < 0) continue;
    const double value = settledValue(row, values);
    changed |= values[row.settled] != value;
    values[row.settled] = value;
  }
  return changed;
}

// Whether a value lies below an integer and is only rounded up to it by tolerance, so that the function is
// really one step lower.
bool GlobalIncumbent::isBeforeJump(std::vector<double> values) const {
  const auto jumps = [](const Relation& relation) { return relation.kind == Relation::Integral; };
  if (std::none_of(form_.relations.begin(), form_.relations.end(), jumps)) return false;
  completeValues(form_, values);
  return std::any_of(form_.relations.begin(), form_.relations.end(), [&](const Relation& relation) {
    if (!jumps(relation) || relation.optional) return false;
    const double whole = values[relation.result];
    return whole - values[relation.first] > 1e-14 * std::max(1.0, std::abs(whole));
  });
}

bool GlobalIncumbent::keep(Solution found) {
  if (!isFeasible(found) || isBeforeJump(found.primal)) return false;
  if (Solution settled = found; settleColumns(settled.primal)) {
    if (!describeValues(data_, evaluation_, settled) || !isFeasible(settled)) return false;
    found = std::move(settled);
  }
  const double objective = sureObjective(data_, found) - data_.sense * data_.constant;
  if (!(objective < objective_)) return false;
  objective_ = objective;
  best_ = std::move(found);
  isNews_ = true;
  return true;
}

bool GlobalIncumbent::offer(std::vector<double> values) {
  values.resize(data_.columns);
  for (int j = 0; j < data_.columns; ++j) values[j] = std::clamp(values[j], data_.lower[j], data_.upper[j]);
  roundIntegers(data_, values);
  const auto take = [&](std::vector<double> point) {
    Solution found;
    found.primal = std::move(point);
    return describeValues(data_, evaluation_, found) && keep(std::move(found));
  };
  // Tries the point with values snapped to bounds and short decimals, too: some conditions hold at the exact
  // value only.
  std::vector<double> read = asDisplayed(data_, values);
  const bool isOther = read != values, isTaken = take(std::move(values));
  return (isOther && take(std::move(read))) || isTaken;
}

void GlobalIncumbent::join(const GlobalIncumbent& other) {
  if (!(other.objective_ < objective_)) return;
  objective_ = other.objective_;
  best_ = other.best_;
  isNews_ = true;
}

int GlobalIncumbent::searchFrom(NBmodel& model, RunWatch& watch, const std::vector<double>& point,
                                Effort effort) {
  if (!continuous_) return offer(point) ? NB_STATUS_FEASIBLE : NB_STATUS_UNKNOWN;
  ModelData region = data_;
  region.start.assign(point.begin(), point.begin() + data_.columns);
  for (int j = 0; j < data_.columns; ++j) {
    double& start = region.start[j];
    start = std::clamp(start, data_.lower[j], data_.upper[j]);
    if (data_.columnType[j] != 'C') region.lower[j] = region.upper[j] = start = std::round(start);
  }
  Solution found;
  const int starts = effort == Effort::Full ? intParameter(model, Parameter::Starts) : 1;
  solveLocally(model, region, starts, watch, found, effort);
  const int status = found.status;
  if (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_FEASIBLE)
    keep(std::move(found));
  return status;
}

bool GlobalIncumbent::takeNews(Solution& solution) {
  if (!isNews_) return false;
  isNews_ = false;
  solution = best_;
  return true;
}

}  // namespace karst::nimba
