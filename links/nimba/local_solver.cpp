#include "links/nimba/local_solver.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "links/nimba/function_bounds.h"
#include "links/nimba/interior_run.h"
#include "links/nimba/parameters.h"
#include "links/nimba/search_process.h"

namespace karst::nimba {
namespace {

constexpr double kBeyondAllValues = 1e20;  // objectives better than this have no bound
// Of one run, unless the caller has a limit: the first may take its time.
constexpr int kMostIterations = 5000;
// Further starts that need many more iterations than the first one rarely lead anywhere.
constexpr int kFurtherPatience = 4, kLeastFurtherIterations = 60, kMostFurtherIterations = 300;
// Rows and columns. One step on a larger problem may take longer than a user wants to wait.
constexpr int kLargestCalmProblem = 1000;
constexpr double kReach = 1e6;
constexpr int kRescueStarts = 4,
              kQuickRescueStarts = 2;  // further start points after a run that ended nowhere

// The point's own figures: objective, slacks, duals and reduced costs with the signs of nimba.h. False where
// it can't be computed.
bool describe(const ModelData& data, ProblemEvaluation& evaluation, const std::vector<double>& multipliers,
              Solution& solution) {
  const double* x = solution.primal.data();
  std::vector<double> slopes(data.columns), rows(data.rows), jacobian(evaluation.jacobianPlaces().size());
  if (!evaluation.objective(x, solution.objective) || !evaluation.rows(x, rows.data()) ||
      !evaluation.objectiveGradient(x, slopes.data()) || !evaluation.jacobian(x, jacobian.data()))
    return false;
  solution.objective = data.sense * solution.objective + data.constant;
  solution.infeasibility = solution.relativeInfeasibility = 0;
  const auto addViolation = [&](double violation, double size) {
    if (violation <= 0) return;
    solution.infeasibility += violation;
    solution.relativeInfeasibility = std::max(solution.relativeInfeasibility, violation / size);
  };
  std::vector<double> sizes(data.rows);  // of what a row adds up
  for (int i = 0; i < data.rows; ++i) sizes[i] = std::max(1.0, std::abs(data.rhs[i]));
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      double& size = sizes[data.matrix.row[k]];
      size = std::max(size, std::abs(data.matrix.value[k] * x[j]));
    }
  solution.slack.resize(data.rows);
  solution.dual.resize(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    double& slack = solution.slack[i];
    slack = data.rhs[i] - rows[i];
    if (std::abs(slack) < 1e-9 * std::max(1.0, std::abs(data.rhs[i]))) slack = 0;
    if (data.rowType[i] != 'G') addViolation(-slack, sizes[i]);
    if (data.rowType[i] != 'L') addViolation(slack, sizes[i]);
    // The interior method leaves traces of a multiplier on rows that don't bind.
    const bool binds =
        data.rowType[i] == 'E' || std::abs(slack) < 1e-6 * std::max(1.0, std::abs(data.rhs[i]));
    const double dual = i < static_cast<int>(multipliers.size()) ? -data.sense * multipliers[i] : 0;
    solution.dual[i] = !binds && std::abs(dual) < 1e-5 ? 0 : dual;
  }
  solution.reducedCost.resize(data.columns);
  for (int j = 0; j < data.columns; ++j) {
    solution.reducedCost[j] = data.sense * slopes[j];
    addViolation(std::max(data.lower[j] - x[j], x[j] - data.upper[j]), std::max(1.0, std::abs(x[j])));
  }
  for (size_t k = 0; k < jacobian.size(); ++k)
    solution.reducedCost[evaluation.jacobianPlaces()[k].column] -=
        solution.dual[evaluation.jacobianPlaces()[k].row] * jacobian[k];
  for (int j = 0; j < data.columns; ++j) {
    const double room = 1e-6 * std::max(1.0, std::abs(x[j]));
    const bool between = x[j] > data.lower[j] + room && x[j] < data.upper[j] - room;
    if (between && std::abs(solution.reducedCost[j]) < 1e-5) solution.reducedCost[j] = 0;
  }
  return true;
}

// The interior method stops a hair's breadth from the bounds: puts such values onto them if the rows allow
// it.
void moveOntoBounds(const ModelData& data, ProblemEvaluation& evaluation,
                    const std::vector<double>& multipliers, Solution& solution) {
  Solution moved = solution;
  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (!isInfinite(bound) && std::abs(moved.primal[j] - bound) < 1e-7 * std::max(1.0, std::abs(bound)))
        moved.primal[j] = bound;
  if (moved.primal != solution.primal && describe(data, evaluation, multipliers, moved) &&
      moved.infeasibility <= solution.infeasibility + 1e-8)
    solution = std::move(moved);
}

// A point between the bounds, or near the finite one; wide ranges are searched from small values to large
// ones.
std::vector<double> furtherStart(const ModelData& data, std::mt19937& random) {
  std::uniform_real_distribution<double> part(0, 1);
  std::vector<double> start(data.columns);
  const double reach = std::pow(10, 3 * part(random));
  for (int j = 0; j < data.columns; ++j) {
    const bool fromBelow = !isInfinite(data.lower[j]), fromAbove = !isInfinite(data.upper[j]);
    double low = data.lower[j], high = data.upper[j];
    if (!fromBelow) low = fromAbove ? high - reach : -reach;
    if (!fromAbove) high = fromBelow ? low + reach : reach;
    start[j] = low + part(random) * (high - low);
  }
  return start;
}

// Moves a point at which the problem can't be computed to one where it can: nearer to 0, or farther away.
void findDefinedPoint(const ModelData& data, ProblemEvaluation& evaluation, std::vector<double>& start) {
  constexpr int kMostHalvings = 10;
  std::vector<double> slopes(data.columns), rows(data.rows), jacobian(evaluation.jacobianPlaces().size());
  double value = 0;
  const auto isDefined = [&](const std::vector<double>& x) {
    return evaluation.objective(x.data(), value) && evaluation.rows(x.data(), rows.data()) &&
           evaluation.objectiveGradient(x.data(), slopes.data()) &&
           evaluation.jacobian(x.data(), jacobian.data());
  };
  if (isDefined(start)) return;
  std::vector<double> moved(data.columns);
  for (int k = 1; k <= kMostHalvings; ++k)
    for (const double factor : {std::ldexp(1, -k), std::ldexp(1, k)}) {
      for (int j = 0; j < data.columns; ++j)
        moved[j] = std::clamp(factor * start[j], data.lower[j], data.upper[j]);
      if (isDefined(moved)) return start.swap(moved);
    }
}

int statusOf(const NBmodel& model, const ModelData& data, const RunResult& run, const Solution& solution,
             bool gained, bool convex) {
  const bool feasible =
      solution.relativeInfeasibility <= 10 * realParameter(model, Parameter::NonlinearFeasibility);
  if (feasible && data.sense * solution.objective < -kBeyondAllValues) return NB_STATUS_UNBOUNDED;
  switch (run.status) {
    case Ipopt::Solve_Succeeded:
    case Ipopt::Solved_To_Acceptable_Level:
      return !feasible ? NB_STATUS_UNKNOWN : convex ? NB_STATUS_OPTIMAL : NB_STATUS_LOCAL_OPTIMAL;
    case Ipopt::Infeasible_Problem_Detected:
      return convex ? NB_STATUS_INFEASIBLE : NB_STATUS_LOCAL_INFEASIBLE;
    case Ipopt::Restoration_Failed:  // the rows' violation couldn't be lowered any more
      return feasible ? NB_STATUS_FEASIBLE : NB_STATUS_LOCAL_INFEASIBLE;
    case Ipopt::Diverging_Iterates:
      if (!feasible) return NB_STATUS_LOCAL_INFEASIBLE;
      // Where bends lead the solver astray, it runs away without any gain.
      return gained ? NB_STATUS_UNBOUNDED : NB_STATUS_FEASIBLE;
    case Ipopt::Invalid_Number_Detected:
      return NB_STATUS_NUMERIC_ERROR;
    default:
      return feasible ? NB_STATUS_FEASIBLE : run.stuck ? NB_STATUS_LOCAL_INFEASIBLE : NB_STATUS_UNKNOWN;
  }
}

bool hasPoint(int status) {
  return status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_FEASIBLE ||
         status == NB_STATUS_UNBOUNDED;
}

// Whether the first solution is the one to keep.
bool isBetter(const ModelData& data, const Solution& one, const Solution& other) {
  if (hasPoint(one.status) != hasPoint(other.status)) return hasPoint(one.status);
  if (!hasPoint(one.status)) return false;
  if ((one.status == NB_STATUS_UNBOUNDED) != (other.status == NB_STATUS_UNBOUNDED))
    return one.status == NB_STATUS_UNBOUNDED;
  return data.sense * (other.objective - one.objective) > 1e-9 * std::max(1.0, std::abs(other.objective));
}

// The interior method stops short of whatever binds. Solves once more with binding rows and bounds taken as
// equations, which gives exact figures; keeps them if they belong to the same solution.
void sharpen(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
             Solution& solution) {
  ModelData exact = data;
  const auto binds = [](double distance, double price, double size) {
    return std::abs(distance) < 1e-4 * (1 + std::abs(size)) && std::abs(price) > 10 * std::abs(distance);
  };
  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (!isInfinite(bound) && binds(solution.primal[j] - bound, solution.reducedCost[j], bound))
        exact.lower[j] = exact.upper[j] = bound;
  for (int i = 0; i < data.rows; ++i)
    if (binds(solution.slack[i], solution.dual[i], data.rhs[i])) exact.rowType[i] = 'E';
  const RunResult run = runInterior(model, exact, evaluation, watch, solution.primal, 50, 1e-12);
  Solution sharp = solution;
  sharp.primal = run.values;
  if (run.values.empty() || !describe(data, evaluation, run.multipliers, sharp)) return;
  const double size = 1 + std::abs(solution.objective);
  bool same = sharp.infeasibility <= std::max(solution.infeasibility, 1e-9) &&
              std::abs(sharp.objective - solution.objective) <= 1e-5 * size;
  for (int i = 0; i < data.rows; ++i) same &= std::abs(sharp.dual[i] - solution.dual[i]) <= 1e-3 * size;
  for (int j = 0; j < data.columns; ++j)
    same &= std::abs(sharp.reducedCost[j] - solution.reducedCost[j]) <= 1e-3 * size;
  if (same) solution = std::move(sharp);
}

// Columns that occur nowhere would drift about: they stay at 0, or at the bound next to it.
ModelData holdIdleColumns(const ModelData& data, const ProblemEvaluation& evaluation,
                          const std::vector<int>& nonlinear) {
  std::vector<bool> used(data.columns);
  for (int j = 0; j < data.columns; ++j) used[j] = data.cost[j] != 0;
  for (const Position& place : evaluation.jacobianPlaces()) used[place.column] = true;
  for (const int column : nonlinear) used[column] = true;
  ModelData held = data;
  for (int j = 0; j < data.columns; ++j)
    if (!used[j]) held.lower[j] = held.upper[j] = std::min(std::max(0.0, data.lower[j]), data.upper[j]);
  return held;
}

// The problem with all columns between -reach and reach.
ModelData withinReach(const ModelData& data, double reach) {
  ModelData near = data;
  for (int j = 0; j < data.columns; ++j) {
    near.lower[j] = std::max(data.lower[j], std::min(-reach, data.upper[j]));
    near.upper[j] = std::min(data.upper[j], std::max(reach, data.lower[j]));
  }
  return near;
}

int searchLocally(NBmodel& model, const ModelData& data, int starts, RunWatch& watch, Solution& solution,
                  Effort effort) {
  ProblemEvaluation evaluation(model, data);
  const ModelData held = holdIdleColumns(data, evaluation, nonlinearColumns(model));
  // A search that starts where the rows allow doesn't stray to where the functions are undefined.
  ModelData region = held;
  region.columnType.assign(data.columns, 'C');
  if (!narrowByFunctions(model, region)) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  const double limitOfAll = objectiveLimit(model, region);
  const bool convex = isConvex(model);
  if (convex) starts = 1;
  const int limit = intParameter(model, Parameter::NonlinearIterationLimit);
  const bool hurdle = intParameter(model, Parameter::UseStartsHurdle) != 0;
  int iterations = 0;
  const double tolerance = std::clamp(realParameter(model, Parameter::NonlinearOptimality) / 10, 1e-12, 1e-2);
  // Gives the point at which the solver ended, with what is known of it.
  const bool isBounded = std::none_of(held.lower.begin(), held.lower.end(), isInfinite) &&
                         std::none_of(held.upper.begin(), held.upper.end(), isInfinite);
  bool ranAway = false;
  const auto searchFrom = [&](const ModelData& bounds, const std::vector<double>& start, int most,
                              Descent descent) {
    const RunResult run = runInterior(model, bounds, evaluation, watch, start, most, tolerance, descent);
    iterations += run.iterations;
    Solution found;
    found.solved = true;
    found.primal = run.values;
    const bool computed = run.values.size() == static_cast<size_t>(data.columns) &&
                          describe(data, evaluation, run.multipliers, found);
    if (computed)
      moveOntoBounds(data, evaluation, run.multipliers, found);
    else
      found.primal.clear();
    double before = 0;
    const bool gained = computed && (!evaluation.objective(start.data(), before) ||
                                     data.sense * (found.objective - data.constant) < before);
    found.status = computed ? statusOf(model, data, run, found, gained, convex)
                   : run.status == Ipopt::Infeasible_Problem_Detected ? NB_STATUS_LOCAL_INFEASIBLE
                                                                      : NB_STATUS_NUMERIC_ERROR;
    if (found.status == NB_STATUS_UNKNOWN && held.lower == held.upper) found.status = NB_STATUS_INFEASIBLE;
    ranAway = run.status == Ipopt::Diverging_Iterates && !hasPoint(found.status);
    if (watch.reason() != NB_OK && !hasPoint(found.status)) found.status = NB_STATUS_UNKNOWN;
    if (found.status == NB_STATUS_NUMERIC_ERROR) found.errorRow = evaluation.errorRow();
    return found;
  };
  std::mt19937 random(1);
  int most = effort == Effort::Full ? kMostIterations : kMostFurtherIterations;
  const int rescueStarts = effort == Effort::Full ? kRescueStarts : kQuickRescueStarts;
  for (int attempt = 0; attempt < starts || (!hasPoint(solution.status) && attempt < starts + rescueStarts);
       ++attempt) {
    const auto left = [&] { return limit >= 0 ? limit - iterations : most; };
    if (left() <= 0 || watch.shallStop()) break;
    std::vector<double> start = attempt == 0 ? startingPoint(region) : furtherStart(region, random);
    findDefinedPoint(region, evaluation, start);
    Solution found = searchFrom(held, start, left(), Descent::Adaptive);
    if ((ranAway || found.status == NB_STATUS_FEASIBLE) && !isBounded && left() > 0 && !watch.shallStop()) {
      // Far out, rounding swallows what the rows say. What goes on growing between wider and wider limits has
      // no end.
      Solution near = searchFrom(withinReach(held, kReach), start, left(), Descent::Adaptive);
      if (hasPoint(near.status) && near.status != NB_STATUS_UNBOUNDED) {
        near.status = NB_STATUS_FEASIBLE;
        if (data.sense * near.objective < 0 && left() > 0) {
          const Solution far =
              searchFrom(withinReach(held, 100 * kReach), near.primal, left(), Descent::Adaptive);
          if (hasPoint(far.status) && data.sense * far.objective <= data.sense * 10 * near.objective)
            near.status = NB_STATUS_UNBOUNDED;
        }
      }
      if (isBetter(data, near, found)) found = std::move(near);
    }
    if (attempt == 0) {
      if (!hasPoint(found.status) && found.status != NB_STATUS_INFEASIBLE && left() > 0 && !watch.shallStop())
        if (Solution steady = searchFrom(held, start, left(), Descent::Steady); hasPoint(steady.status))
          found = std::move(steady);
      most = std::clamp(kFurtherPatience * iterations, kLeastFurtherIterations, kMostFurtherIterations);
    }
    found.bestStart = attempt;
    if (attempt == 0 || isBetter(data, found, solution)) {
      solution = std::move(found);
      // Below an integer search this is no solution yet.
      if (hasPoint(solution.status) && !isDiscrete(model.data)) {
        keepSolution(solution);
        model.progress.best = solution.objective;
        model.progress.steps = attempt;
        if (starts > 1 && callbackStops(model, NB_AT_BETTER_START)) watch.stop(NB_ERR_INTERRUPTED);
      }
    }
    // What no point could beat is the global optimum, even where the solver sees none because a slope has no
    // end.
    if ((solution.status == NB_STATUS_LOCAL_OPTIMAL || solution.status == NB_STATUS_FEASIBLE) &&
        data.sense * (solution.objective - limitOfAll) <= 1e-9 * std::max(1.0, std::abs(limitOfAll)))
      solution.status = NB_STATUS_OPTIMAL;
    if (solution.status == NB_STATUS_OPTIMAL) break;
    if (hurdle && hasPoint(solution.status) &&
        data.sense * (solution.objective - realParameter(model, Parameter::StartsHurdle)) <= 0)
      break;
    if (solution.status == NB_STATUS_INFEASIBLE) break;
  }
  const int stopped = watch.reason();
  if (effort == Effort::Full &&
      (solution.status == NB_STATUS_OPTIMAL || solution.status == NB_STATUS_LOCAL_OPTIMAL))
    sharpen(model, held, evaluation, watch, solution);
  solution.nonlinearIterations = iterations;
  solution.nodes = std::max(starts - 1, 0);
  if (stopped != NB_OK) return stopped;
  if (limit >= 0 && iterations >= limit) return NB_ERR_ITERATION_LIMIT;
  return NB_OK;
}

}  // namespace

std::vector<double> startingPoint(const ModelData& data) {
  std::vector<double> start(data.columns, std::nan(""));
  if (data.start.size() == start.size()) start = data.start;
  for (int j = 0; j < data.columns; ++j) {
    if (!std::isfinite(start[j])) start[j] = 1;
    start[j] = std::min(std::max(start[j], data.lower[j]), data.upper[j]);
  }
  return start;
}

bool describePoint(NBmodel& model, const ModelData& data, Solution& solution) {
  ProblemEvaluation evaluation(model, data);
  std::vector<double> multipliers = solution.dual;
  for (double& multiplier : multipliers) multiplier *= -data.sense;
  const bool defined = describe(data, evaluation, multipliers, solution);
  if (multipliers.empty()) {
    solution.dual.clear();
    solution.reducedCost.clear();
  }
  return defined;
}

int solveLocally(NBmodel& model, const ModelData& data, int starts, RunWatch& watch, Solution& solution,
                 Effort effort) {
  solution = {};
  solution.solved = true;
  solution.status = NB_STATUS_UNKNOWN;
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j]) {
      solution.status = NB_STATUS_INFEASIBLE;
      return NB_OK;
    }
  const auto search = [&] { return searchLocally(model, data, starts, watch, solution, effort); };
  if (data.rows + data.columns > kLargestCalmProblem)
    return runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution, search);
  const SolverTurn turn(SharedState::NonlinearAlgebra, watch);
  return turn ? search() : watch.reason();
}

}  // namespace karst::nimba
