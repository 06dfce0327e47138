/*
 * Tests proposed points against the original model and keeps the best one that passes.
 * Incumbent::offer sends values through evaluate, which rounds integer columns, gets objective and
 * violations from describe and then applies the row tolerance, keepsSets and isExcluded. For a
 * nonlinear model, or after a failure, the values get a second trial as reports display them. What
 * passes goes on to take, which compares sureObjective with that of the best so far and, where the
 * incumbent has a watch, hands a real gain to showIncumbent.
 */
#include "links/nimba/incumbent.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Limits are tried first, then integers, then zero to five decimals. A third keeps its value: at
// digits = 1e5 the candidate 0.33333 is 3.3e-6 away, while 0.01 / 1e5 permits only 1e-7.
double displayed(const ModelData& data, int column, double value) {
  const double tolerance = ALLOWED * scaleOf(value);
  for (const double limit : {data.lower[column], data.upper[column]})
    if (std::abs(value - limit) <= tolerance) return limit;
  // Integer columns never get to the decimals: farther than 1e-5 from an integer, the value stays
  // unaltered for the test in evaluate.
  if (data.columnType[column] != 'C') return isNearInteger(value, 1e-5) ? std::round(value) : value;
  // A number with five decimals is always near, so the more decimals, the closer the value must be to be
  // rounded to them.
  for (double digits = 1; digits <= 1e5; digits *= 10) {
    const double shown = std::round(value * digits) / digits;
    if (std::abs(value - shown) <= std::min(tolerance, 0.01 / digits)) return shown;
  }
  return value;
}

// The values as reports display them: a value that differs from a limit or a short decimal by less than
// anybody sees there becomes that number.
std::vector<double> asDisplayed(const ModelData& data, std::vector<double> values) {
  for (size_t j = 0; j < values.size(); ++j) values[j] = displayed(data, static_cast<int>(j), values[j]);
  return values;
}

}  // namespace

bool hasPoint(const Solution& solution) {
  const int status = solution.status;
  return !solution.primal.empty() && (status == NB_STATUS_OPTIMAL || status == NB_STATUS_BASIC_OPTIMAL ||
                                      status == NB_STATUS_NEAR_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL ||
                                      status == NB_STATUS_FEASIBLE);
}

bool isBetter(const ModelData& data, const Solution& one, const Solution& other, double gap) {
  // An unbounded result with values may compete although hasPoint denies it a point. If the other
  // one is unbounded, nothing replaces it.
  const bool isUnbounded = one.status == NB_STATUS_UNBOUNDED && !one.primal.empty();
  if ((!hasPoint(one) && !isUnbounded) || other.status == NB_STATUS_UNBOUNDED) return false;
  // The comparison is strict, so with gap = 0 a tie isn't better.
  return !hasPoint(other) ||
         sureObjective(data, other) - sureObjective(data, one) > gap * scaleOf(one.objective);
}

bool keepsSets(const ModelData& data, const std::vector<double>& values) {
  const auto isZero = [&](int column) { return std::abs(values[column]) <= NEGLIGIBLE; };
  for (const SemiContinuous& semi : data.semiContinuous) {
    // Zero is always allowed. With limits 2 and 5, the values 0 and 3 pass, but 1 fails.
    const double value = values[semi.column], room = NEGLIGIBLE * scaleOf(value);
    if (!isZero(semi.column) && (value < semi.lower - room || value > semi.upper + room)) return false;
  }
  for (const SpecialSet& set : data.sets) {
    const auto first = std::find_if_not(set.columns.begin(), set.columns.end(), isZero);
    // base() points one behind the last nonzero member, so last - first is the length of the
    // stretch, zeros inside it included. The values 0, 3, 0, 4 give 4 - 1 = 3, too long for a set
    // of type 2 though only two are nonzero.
    const auto last = std::find_if_not(set.columns.rbegin(), set.columns.rend(), isZero).base();
    const auto others = set.columns.size() - std::count_if(set.columns.begin(), set.columns.end(), isZero);
    // Type 3 needs exactly one nonzero member, and that must be 1. The count is tested first
    // because `first` points at no member when all are zero.
    if (set.type == 3   ? others != 1 || std::abs(values[*first] - 1) > NEGLIGIBLE
        : set.type == 4 ? static_cast<int>(others) > set.cardinality
                        : others > 0 && last - first > set.type)
      return false;
  }
  for (const AllDifferent& set : data.allDifferent) {
    // Rounding makes exact comparison valid, and sorting brings equal values together: 3, 1, 3
    // becomes 1, 3, 3 and fails.
    std::vector<double> taken;
    for (const int column : set.columns) taken.push_back(std::round(values[column]));
    std::sort(taken.begin(), taken.end());
    if (std::adjacent_find(taken.begin(), taken.end()) != taken.end()) return false;
  }
  return true;
}

bool isExcluded(const NBmodel& model, const std::vector<double>& values) {
  return std::any_of(model.excluded.begin(), model.excluded.end(), [&](const std::vector<double>& solution) {
    // Only the stored solution is rounded here, so `values` must have exact integers already, as
    // evaluate provides. Continuous columns don't count: solutions that differ only in them are
    // the same.
    for (int j = 0; j < model.data.columns; ++j)
      if (model.data.columnType[j] != 'C' && std::round(solution[j]) != values[j]) return false;
    return true;
  });
}

bool isProved(const NBmodel& model, const Solution& solution) {
  if (solution.status != NB_STATUS_OPTIMAL || !solution.integer) return true;
  // The widest gap decides, since a search may have ended at any of them. Even with all four
  // parameters at 0 a relative gap of 1e-4 is accepted.
  double relative = 1e-4, absolute = 0;
  for (const Parameter gap : {Parameter::MipRelativeGap, Parameter::GlobalOptimality})
    relative = std::max(relative, realParameter(model, gap));
  for (const Parameter gap : {Parameter::MipAbsoluteGap, Parameter::GlobalDelta})
    absolute = std::max(absolute, realParameter(model, gap));
  return std::abs(solution.objective - solution.bound) <= absolute + relative * scaleOf(solution.objective);
}

Incumbent::Incumbent(NBmodel& model, Use use) : model_(model), use_(use), isLinear_(!isNonlinear(model)) {
  // Linear models leave evaluation_ empty, and describe then adds up the rows itself.
  if (!isLinear_) evaluation_.emplace(model, model.data);
}

Incumbent::Incumbent(NBmodel& model, RunWatch& watch) : Incumbent(model) {
  watch_ = &watch;
}

bool Incumbent::describe(Solution& point) {
  const ModelData& data = model_.data;
  if (!isLinear_) return describeValues(data, *evaluation_, point);
  // The matrix is stored by columns, so one pass over the columns gathers all row sums, starting
  // from 0. Violations can be measured only after the last column.
  std::vector<double> rows(data.rows);
  point.objective = data.constant;
  for (int j = 0; j < data.columns; ++j) {
    point.objective += data.cost[j] * point.primal[j];
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      rows[data.matrix.row[k]] += data.matrix.value[k] * point.primal[j];
  }
  measureViolations(data, rows, point);
  return true;
}

bool Incumbent::isFeasible(const Solution& point) const {
  if (use_ != Use::GlobalSearch) return point.relativeInfeasibility <= feasibilityTolerance(model_);
  // A violation of 10 among terms of 1e9 is 1e-8 relative and passes the usual check, which allows
  // at least 1e-6. Here it fails both tests: 1e-8 exceeds 1e-11, and 10 exceeds the absolute limit
  // of at most 1e-6.
  constexpr double rounding = 1e-11;
  return point.relativeInfeasibility <= rounding ||
         point.infeasibility <=
             std::clamp(realParameter(model_, Parameter::NonlinearFeasibility), 1e-9, 1e-6);
}

// False where the values are no solution.
bool Incumbent::evaluate(std::vector<double> values, Solution& point) {
  const ModelData& data = model_.data;
  // Must come before the rounding, which would turn 0.4 into 0 and hide that the point isn't
  // integral.
  if (!isIntegral(data, values) || !std::ranges::all_of(values, [](double x) { return std::isfinite(x); }))
    return false;
  roundIntegers(data, values);
  point.primal = std::move(values);
  if (!describe(point)) return false;
  // The tests below judge the point as it is after this step.
  if (use_ == Use::GlobalSearch && evaluation_) moveIntoRows(data, *evaluation_, point);
  return isFeasible(point) && keepsSets(data, point.primal) && !isExcluded(model_, point.primal);
}

bool Incumbent::offer(std::vector<double> values) {
  // Cuts off values behind the model's columns; a vector that is too short is filled up with
  // zeros.
  values.resize(model_.data.columns);
  Solution point;
  const bool holds = evaluate(values, point);
  if (!isLinear_ || !holds) {
    // Where a function jumps, a row's tolerance may be all that keeps the point on the better side: then the
    // objective at the displayed values counts. But a global search would never end there, since its bounds
    // allow for that tolerance.
    const double rounding = use_ == Use::GlobalSearch ? NB_INFINITY : 1e-14;
    Solution shown;
    if (evaluate(asDisplayed(model_.data, values), shown) &&
        (!holds || !isNear(shown.objective, point.objective, REACHED))) {
      const bool isWorse = model_.data.sense * (shown.objective - point.objective) > 0;
      // A displayed point that is no worse wins at once. A worse one wins only if the first
      // violates a row by more than `rounding`, which is infinite in a global search, so there it
      // never does.
      if (!holds || !isWorse || point.relativeInfeasibility > rounding) point = std::move(shown);
    } else if (!holds) {
      return false;
    }
  }
  return take(std::move(point));
}

bool Incumbent::take(Solution found) {
  const double gain =
      isEmpty() ? NB_INFINITY : sureObjective(model_.data, best_) - sureObjective(model_.data, found);
  // Written this way round, the test also refuses a gain that is NaN. A tie replaces the best
  // solution but isn't shown.
  if (!(gain >= 0)) return false;
  best_ = std::move(found);
  if (watch_ && gain > 0) showIncumbent(model_, *watch_, best_);
  return true;
}

void Incumbent::copyTo(Solution& solution) const {
  solution.primal = best_.primal;
  solution.slack = best_.slack;
  solution.objective = best_.objective;
  solution.objectiveError = best_.objectiveError;
  solution.infeasibility = best_.infeasibility;
  solution.relativeInfeasibility = best_.relativeInfeasibility;
}

void showIncumbent(NBmodel& model, RunWatch& watch, Solution found) {
  const ModelData& data = model.data;
  Progress& now = model.progress;
  now.best = now.objective = found.objective;
  now.infeasibility = found.infeasibility;
  now.status = found.status = NB_STATUS_FEASIBLE;
  found.solved = true;
  found.integer = isDiscrete(data);
  found.bound = now.bound;
  found.nodes = now.steps;
  found.primal.resize(data.columns);
  found.slack.resize(data.rows);
  found.dual.clear();
  found.reducedCost.clear();
  sendIncumbent(found);
  if (!model.mipCallback) return;
  // The callback gets the values as toHost leaves them, while sendIncumbent above has had the
  // model's own.
  if (model.toHost) model.toHost(found.primal);
  if (model.mipCallback(&model, model.mipCallbackData, found.objective, found.primal.data()) < 0)
    watch.stop(NB_ERR_INTERRUPTED);
}

double feasibilityTolerance(const NBmodel& model) {
  return 10 * std::max({1e-7, realParameter(model, Parameter::LinearFeasibility),
                        realParameter(model, Parameter::NonlinearFeasibility)});
}

void noteRefusal() {
#ifdef KARST_PLAIN_WAYS
  std::fprintf(stderr, "A solution was refused: it violates a row or isn't worth what its search said.\n");
  std::abort();
#endif
}

}  // namespace karst::nimba
