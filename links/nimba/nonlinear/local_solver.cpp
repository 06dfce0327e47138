#include "links/nimba/nonlinear/local_solver.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/nonlinear/coordinate_sampling.h"
#include "links/nimba/nonlinear/interior_point.h"
#include "links/nimba/nonlinear/least_squares.h"
#include "links/nimba/nonlinear/multistart.h"
#include "links/nimba/nonlinear/optimum_finish.h"
#include "links/nimba/nonlinear/unbounded_objective.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/quadratic/recession.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Of one run, unless the caller has a limit: the first may take its time.
constexpr int MOST_ITERATIONS = 5000;
// Further starts that need many more iterations than the first one rarely lead anywhere.
constexpr int FURTHER_PATIENCE = 4, LEAST_FURTHER_ITERATIONS = 60, MOST_FURTHER_ITERATIONS = 300;
// The most rows and columns that are solved without a child process. One step on a larger problem may take
// longer than a user wants to wait, and only a process can be stopped then.
constexpr int MOST_LINES = 1000;
constexpr double ARTIFICIAL_BOUND = 1e6, HUGE_VALUE = 1e5, HUGE_BOUND = 1e8;
constexpr double NOTABLE_GAIN = 1e-9;  // relative to the objective
// Seconds that all starts together must need before they run in processes of their own.
constexpr double WORTH_PROCESSES = 0.5;
constexpr int PARTS_OF_THREAD = 2;  // so that a slow one doesn't hold up the others
constexpr int RESCUE_STARTS = 4,
              QUICK_RESCUE_STARTS = 2;  // further start points if no run has found a feasible one

bool hasHugeValues(const Solution& solution) {
  return std::any_of(solution.primal.begin(), solution.primal.end(),
                     [](double value) { return std::abs(value) > HUGE_VALUE; });
}

int statusOf(const NBmodel& model, const ModelData& data, const RunResult& run, const Solution& solution,
             bool gained, bool convex) {
  const bool feasible =
      solution.relativeInfeasibility <= 10 * realParameter(model, Parameter::NonlinearFeasibility);
  if (feasible && (run.unbounded || data.sense * solution.objective < -BEYOND_ALL_VALUES))
    return NB_STATUS_UNBOUNDED;
  switch (run.end) {
    case RunEnd::Solved:
      return !feasible ? NB_STATUS_UNKNOWN : convex ? NB_STATUS_OPTIMAL : NB_STATUS_LOCAL_OPTIMAL;
    case RunEnd::Infeasible:
      // At huge values, rounding alone may violate the rows.
      return convex && !hasHugeValues(solution) ? NB_STATUS_INFEASIBLE : NB_STATUS_LOCAL_INFEASIBLE;
    case RunEnd::RestorationFailed:
      return feasible ? NB_STATUS_FEASIBLE : NB_STATUS_LOCAL_INFEASIBLE;
    case RunEnd::Diverged:
      if (!feasible) return NB_STATUS_LOCAL_INFEASIBLE;
      // Kinks can make the iterates diverge without any gain.
      return gained ? NB_STATUS_UNBOUNDED : NB_STATUS_FEASIBLE;
    case RunEnd::Undefined:
      return NB_STATUS_NUMERIC_ERROR;
    case RunEnd::Unfinished:
      break;
  }
  return feasible ? NB_STATUS_FEASIBLE : run.stalled ? NB_STATUS_LOCAL_INFEASIBLE : NB_STATUS_UNKNOWN;
}

bool hasPoint(int status) {
  return status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_FEASIBLE ||
         status == NB_STATUS_UNBOUNDED;
}

// Whether the linearised rows of a convex problem are infeasible, with a tolerance for rounding.
bool isProvedInfeasible(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                        const Solution& point) {
  if (point.primal.empty()) return false;
  std::optional<ModelData> tangent = tangentProblem(data, evaluation, point);
  if (!tangent) return false;
  std::fill(tangent->cost.begin(), tangent->cost.end(), 0.0);
  for (int i = 0; i < data.rows; ++i) {
    const double tolerance = REACHED * scaleOf(data.rhs[i]);
    if (data.rowType[i] == 'L') tangent->rhs[i] += tolerance;
    if (data.rowType[i] == 'G') tangent->rhs[i] -= tolerance;
  }
  Solution found;
  std::vector<unsigned char> basis;
  return solveLinear(model, *tangent, NB_METHOD_FREE, watch, found, basis) == NB_OK &&
         found.status == NB_STATUS_INFEASIBLE;
}

// Whether duals and reduced costs show that the objective can still improve: then the point is no optimum,
// and the problem may have none. Nothing where the point has no slopes.
std::optional<bool> canImprove(const ModelData& data, ProblemEvaluation& evaluation,
                               const Solution& solution) {
  constexpr double leastGain = 1e-5;
  std::vector<double> reducedCosts(data.columns), jacobian(evaluation.jacobianPlaces().size());
  if (!evaluation.objectiveGradient(solution.primal.data(), reducedCosts.data()) ||
      !evaluation.jacobian(solution.primal.data(), jacobian.data()) ||
      evaluation.hasInfiniteSlope(solution.primal.data()))
    return {};
  for (size_t k = 0; k < jacobian.size(); ++k) {
    const Position& place = evaluation.jacobianPlaces()[k];
    reducedCosts[place.column] -= data.sense * solution.dual[place.row] * jacobian[k];
  }
  double gain = 0;
  for (int j = 0; j < data.columns; ++j) {
    const double value = solution.primal[j], bound = reducedCosts[j] < 0 ? data.upper[j] : data.lower[j];
    const bool isOpen = isInfinite(bound) || (std::abs(bound) > HUGE_BOUND && std::abs(value) <= HUGE_VALUE);
    gain += std::abs(reducedCosts[j]) * (isOpen ? scaleOf(value) : std::abs(value - bound));
  }
  for (int i = 0; i < data.rows; ++i)
    if (data.rowType[i] != 'E') gain += std::abs(solution.dual[i] * solution.slack[i]);
  return gain > leastGain * scaleOf(solution.objective);
}

// The bounds for the solver. Columns that occur nowhere would diverge, so they are fixed at 0 or at the bound
// next to it.
ModelData fixUnusedColumns(const NBmodel& model, const ModelData& data, const ProblemEvaluation& evaluation) {
  std::vector<bool> used(data.columns);
  for (int j = 0; j < data.columns; ++j) used[j] = data.cost[j] != 0;
  for (const Position& place : evaluation.jacobianPlaces()) used[place.column] = true;
  for (const int column : nonlinearColumns(model)) used[column] = true;
  ModelData fixed = data;
  restrictToDomains(model, fixed);
  for (int j = 0; j < data.columns; ++j)
    if (!used[j]) fixed.lower[j] = fixed.upper[j] = std::min(std::max(0.0, data.lower[j]), data.upper[j]);
  return fixed;
}

// Whether no further start is wanted after such a solution.
bool isGoodEnough(const NBmodel& model, double objective) {
  return intParameter(model, Parameter::UseStartsHurdle) != 0 &&
         model.data.sense * (objective - realParameter(model, Parameter::StartsHurdle)) <= 0;
}

// Searches one problem from one start point after the other.
class LocalSearch {
 public:
  LocalSearch(NBmodel& model, const ModelData& data, RunWatch& watch, Effort effort, Solution& best)
      : model_(model),
        data_(data),
        watch_(watch),
        effort_(effort),
        best_(best),
        evaluation_(model, data),
        problem_(fixUnusedColumns(model, data, evaluation_)),
        tightened_(problem_),
        convex_(isConvex(model)),
        isBounded_(std::none_of(problem_.lower.begin(), problem_.lower.end(), isInfinite) &&
                   std::none_of(problem_.upper.begin(), problem_.upper.end(), isInfinite)),
        limit_(intParameter(model, Parameter::NonlinearIterationLimit)),
        tolerance_(std::clamp(realParameter(model, Parameter::NonlinearOptimality) / 10, 1e-12, 1e-2)),
        most_(effort == Effort::Full ? MOST_ITERATIONS : MOST_FURTHER_ITERATIONS) {}

  int run(int starts) {
    if (convex_ && !model_.nonlinear && (solveLeastSquares() || solveQuadratic())) return watch_.reason();
    // Start points lie within the bounds that follow from the rows: from there the solver rarely gets to
    // where functions are undefined.
    tightened_.columnType.assign(data_.columns, 'C');
    if (!tightenByFunctions(model_, tightened_)) {
      best_.status = NB_STATUS_INFEASIBLE;
      return NB_OK;
    }
    objectiveBound_ = objectiveLimit(model_, tightened_);
    if (convex_) starts = 1;
    tryStarts(starts);
    if (effort_ == Effort::Full) leaveNonoptimalPoint(starts);
    if (effort_ == Effort::Full && intParameter(model_, Parameter::GlobalLook) != 0) searchBelowSamples();
    if (hasPoint(best_.status) && best_.status != NB_STATUS_UNBOUNDED && isInfinite(objectiveBound_) &&
        (improvesAtPole(model_, tightened_, best_) ||
         (hasHugeValues(best_) && (hasRecessionDirection(model_, problem_, watch_) ||
                                   improvesAtHugeValues(model_, tightened_, best_)))))
      best_.status = NB_STATUS_UNBOUNDED;
    const int stopped = watch_.reason();
    if (effort_ == Effort::Full &&
        (best_.status == NB_STATUS_OPTIMAL || best_.status == NB_STATUS_LOCAL_OPTIMAL)) {
      goOnWhereItEnded();
      solveWithActiveSet(model_, problem_, evaluation_, watch_, best_);
      if (best_.status == NB_STATUS_OPTIMAL && !attainsBound() &&
          canImprove(problem_, evaluation_, best_).value_or(false))
        best_.status = NB_STATUS_LOCAL_OPTIMAL;
      reoptimizeLinearColumns(model_, problem_, evaluation_, watch_, best_);
    }
    best_.nonlinearIterations = iterations_;
    best_.nodes = std::max(tried_ - 1, 0);
    if (stopped != NB_OK) return stopped;
    return limit_ >= 0 && iterations_ >= limit_ ? NB_ERR_ITERATION_LIMIT : NB_OK;
  }

 private:
  bool attainsBound() const {
    return sureObjective(data_, best_) - data_.sense * objectiveBound_ <= ALLOWED * scaleOf(objectiveBound_);
  }
  int iterationsLeft() const { return limit_ >= 0 ? limit_ - iterations_ : most_; }
  bool shallStop() { return iterationsLeft() <= 0 || watch_.shallStop(); }

  void tryStarts(int starts) {
    const int rescueStarts = effort_ == Effort::Full ? RESCUE_STARTS : QUICK_RESCUE_STARTS;
    const int threads = effort_ == Effort::Full ? intParameter(model_, Parameter::Threads) : 1;
    for (int attempt = 0; attempt < starts + rescueStarts; ++attempt) {
      if (shallStop() || (attempt >= starts && hasPoint(best_.status))) return;
      if (attempt == 1 && starts > 2 && threads > 1 && watch_.workUsed() * starts > WORTH_PROCESSES) {
        if (!tryStartsSideBySide(starts, threads)) return;
        attempt = starts - 1;
        continue;
      }
      if (attempt >= starts) barrierUpdate_ = BarrierUpdate::Monotone;
      if (!keep(solutionFrom(startOf(attempt, starts), attempt), attempt, starts)) return;
    }
  }

  // Columns that all start at the same value, as places on a map do, may keep the solver at a point where
  // rows have no slopes, or where it gives up. Then one further start is hardly ever the best.
  void leaveNonoptimalPoint(int starts) {
    constexpr int further = 8;
    constexpr double longest = 1;  // seconds
    if (!hasPoint(best_.status) || best_.status == NB_STATUS_UNBOUNDED || best_.status == NB_STATUS_OPTIMAL ||
        (best_.status == NB_STATUS_LOCAL_OPTIMAL && !canImprove(problem_, evaluation_, best_).value_or(true)))
      return;
    const double end = watch_.workUsed() + longest;
    for (int attempt = starts; attempt < starts + further; ++attempt)
      if (shallStop() || watch_.workUsed() > end ||
          !keep(solutionFrom(multistartPoint(tightened_, attempt - 1), attempt), attempt, starts))
        return;
  }

  // The solver's tolerance is for slopes near 1. In large units they are far smaller, and it ends too early.
  void goOnWhereItEnded() {
    constexpr int mostRounds = 5;
    constexpr double stricter = 1e-3;
    for (int round = 0; round < mostRounds && !attainsBound() && !shallStop(); ++round) {
      if (!canImprove(problem_, evaluation_, best_).value_or(false)) return;
      tolerance_ *= stricter;
      Solution next = searchFrom(problem_, best_.primal);
      next.bestStart = best_.bestStart;
      if (!isBetter(data_, next, best_)) return;
      best_ = std::move(next);
    }
  }

  // Linear least squares are solved directly, unless a row or limit is in the way.
  bool solveLeastSquares() {
    Solution found{{.solved = true}};
    found.primal = leastSquares(data_, startingPoint(tightened_));
    if (found.primal.empty() || !describeValues(data_, evaluation_, found) || found.infeasibility > 0)
      return false;
    best_ = std::move(found);
    best_.status = NB_STATUS_OPTIMAL;
    best_.bestStart = 0;
    return true;
  }

  // The conic solver is faster at convex quadratic problems and doesn't depend on their units, but may fail
  // on some that have no interior.
  bool solveQuadratic() {
    constexpr double mostViolated = 1e-7;
    Solution found;
    if (solveConicRelaxation(model_, problem_, watch_, found) != NB_OK ||
        found.relativeInfeasibility > mostViolated ||
        (found.status != NB_STATUS_OPTIMAL && found.status != NB_STATUS_INFEASIBLE &&
         found.status != NB_STATUS_UNBOUNDED))
      return false;
    best_ = std::move(found);
    best_.bestStart = 0;
    best_.nonlinearIterations = best_.barrierIterations;
    best_.barrierIterations = 0;
    if (effort_ == Effort::Full && best_.status == NB_STATUS_OPTIMAL)
      reoptimizeLinearColumns(model_, problem_, evaluation_, watch_, best_);
    return true;
  }

  // A local search from a sample that is better than the local optimum ends at a better one.
  void searchBelowSamples() {
    constexpr int mostRounds = 5;
    for (int round = 0; round < mostRounds; ++round) {
      if (best_.status != NB_STATUS_LOCAL_OPTIMAL && best_.status != NB_STATUS_FEASIBLE) return;
      const double before = best_.objective;
      for (const std::vector<double>& point : sampleCoordinates(model_, tightened_, evaluation_, best_))
        if (shallStop() || !keep(solutionFrom(point, tried_), tried_, 1)) return;
      if (best_.objective == before) return;
    }
  }

  // Runs the starts in processes, since the solver can't run on several threads. False when no further start
  // is worth a try.
  bool tryStartsSideBySide(int starts, int threads) {
    const int parts = std::min(starts - 1, PARTS_OF_THREAD * threads);
    bool goOn = true;
    runSideBySide(
        model_, watch_, SharedState::NonlinearAlgebra, parts, threads,
        [&](int part, Solution& found) {
          best_ = {};
          iterations_ = tried_ = 0;
          for (int attempt = 1 + part; attempt < starts && !shallStop(); attempt += parts)
            if (!keep(solutionFrom(multistartPoint(tightened_, attempt - 1), attempt), attempt, 1)) break;
          found = std::move(best_);
          found.nonlinearIterations = iterations_;
          found.nodes = tried_;
          return watch_.reason();
        },
        [&](int, int, Solution& found) {
          iterations_ += found.nonlinearIterations;
          tried_ += found.nodes;
          const int attempt = found.bestStart;
          return goOn = keep(std::move(found), attempt, starts) && iterationsLeft() > 0;
        });
    return goOn;
  }

  // Keeps the better solution. False when nothing better can come, or nothing better is wanted.
  bool keep(Solution found, int attempt, int starts) {
    found.bestStart = attempt;
    if (best_.bestStart < 0 || isBetter(data_, found, best_, NOTABLE_GAIN)) {
      best_ = std::move(found);
      // Within an integer or global search this point isn't a solution of the whole model yet.
      if (hasPoint(best_.status) && !isDiscrete(model_.data) && effort_ == Effort::Full) {
        sendIncumbent(best_);
        model_.progress.best = best_.objective;
        model_.progress.steps = attempt;
        if (starts > 1 && callbackStops(model_, NB_AT_BETTER_START)) watch_.stop(NB_ERR_INTERRUPTED);
      }
    }
    // A solution that attains the objective's bound is the global optimum, even if the solver can't confirm
    // it because a slope is infinite there.
    if ((best_.status == NB_STATUS_LOCAL_OPTIMAL || best_.status == NB_STATUS_FEASIBLE) && attainsBound())
      best_.status = NB_STATUS_OPTIMAL;
    return best_.status != NB_STATUS_OPTIMAL && best_.status != NB_STATUS_INFEASIBLE &&
           !(hasPoint(best_.status) && isGoodEnough(model_, best_.objective));
  }

  // At the edge of a function's domain slopes may be infinite, so the search starts up to 1 inside.
  std::vector<double> firstPoint() const {
    std::vector<double> start = startingPoint(tightened_);
    for (int j = 0; j < data_.columns; ++j) {
      const double lower = tightened_.lower[j], upper = tightened_.upper[j],
                   margin = std::min(1.0, (upper - lower) / 2);
      if (problem_.lower[j] > data_.lower[j]) start[j] = std::max(start[j], lower + margin);
      if (problem_.upper[j] < data_.upper[j]) start[j] = std::min(start[j], upper - margin);
    }
    return start;
  }

  std::vector<double> startOf(int attempt, int starts) const {
    if (attempt == 0) return firstPoint();
    if (attempt != starts) return multistartPoint(tightened_, attempt - 1);
    // After all starts have failed: 0, or the bound next to it. Large systems of equations can rarely be
    // solved from an arbitrary point.
    std::vector<double> start(data_.columns);
    for (int j = 0; j < data_.columns; ++j)
      start[j] = std::min(std::max(0.0, tightened_.lower[j]), tightened_.upper[j]);
    return start;
  }

  Solution solutionFrom(const std::vector<double>& start, int attempt) {
    ++tried_;
    Solution found = searchFrom(problem_, start);
    if ((diverged_ || found.status == NB_STATUS_FEASIBLE) && !isBounded_ && !shallStop())
      if (Solution near = searchWithinArtificialBounds(start); isBetter(data_, near, found, NOTABLE_GAIN))
        found = std::move(near);
    if (attempt == 0)
      most_ = std::clamp(FURTHER_PATIENCE * iterations_, LEAST_FURTHER_ITERATIONS, MOST_FURTHER_ITERATIONS);
    if (found.status == NB_STATUS_UNBOUNDED && !isReallyUnbounded(found, start))
      found.status = NB_STATUS_LOCAL_INFEASIBLE;
    return found;
  }

  // Checks whether a problem is really unbounded if the point violates rows, which rounding at huge values
  // hides. If it is, there are ever better feasible points within growing bounds.
  bool isReallyUnbounded(const Solution& found, std::vector<double> start) {
    constexpr double tolerance = 1e-5;
    if (found.infeasibility <= tolerance) return true;
    double before = NB_INFINITY;
    for (const double reach : {1e-3 * ARTIFICIAL_BOUND, 0.1 * ARTIFICIAL_BOUND, 10 * ARTIFICIAL_BOUND}) {
      if (shallStop()) return false;
      Solution near = searchFrom(withArtificialBounds(problem_, reach), start);
      if (!hasPoint(near.status) || near.infeasibility > tolerance) continue;
      const double objective = data_.sense * near.objective;
      if (objective < before && before < NB_INFINITY) return true;
      before = objective;
      start = std::move(near.primal);
    }
    return false;
  }

  // Solves within artificial bounds. If the objective grows tenfold when these are a hundred times as wide,
  // the problem is unbounded.
  Solution searchWithinArtificialBounds(const std::vector<double>& start) {
    Solution near = searchFrom(withArtificialBounds(problem_, ARTIFICIAL_BOUND), start);
    if (!hasPoint(near.status) || near.status == NB_STATUS_UNBOUNDED) return near;
    near.status = NB_STATUS_FEASIBLE;
    if (data_.sense * near.objective < 0 && iterationsLeft() > 0 && mayBeUnbounded(model_, data_)) {
      const Solution far = searchFrom(withArtificialBounds(problem_, 100 * ARTIFICIAL_BOUND), near.primal);
      if (hasPoint(far.status) && data_.sense * far.objective <= data_.sense * 10 * near.objective)
        near.status = NB_STATUS_UNBOUNDED;
    }
    return near;
  }

  // One run of the solver: the point at which it ended, with its status.
  Solution searchFrom(const ModelData& bounds, const std::vector<double>& start) {
    const RunResult run = searchLibrary().runInterior(model_, bounds, evaluation_, watch_, start,
                                                      iterationsLeft(), tolerance_, barrierUpdate_);
    iterations_ += run.iterations;
    Solution found;
    found.solved = true;
    found.primal = run.values;
    const bool computed = run.values.size() == static_cast<size_t>(data_.columns) &&
                          (describePoint(data_, evaluation_, run.multipliers, found) ||
                           describeValues(data_, evaluation_, found));
    if (computed)
      moveOntoBounds(problem_, evaluation_, run.multipliers, found);
    else
      found.primal.clear();
    double before = 0;
    const bool gained = computed && (!evaluation_.objective(start.data(), before) ||
                                     data_.sense * (found.objective - data_.constant) < before);
    found.status = computed                        ? statusOf(model_, data_, run, found, gained, convex_)
                   : run.end == RunEnd::Infeasible ? NB_STATUS_LOCAL_INFEASIBLE
                                                   : NB_STATUS_NUMERIC_ERROR;
    if (found.status == NB_STATUS_UNKNOWN && problem_.lower == problem_.upper)
      found.status = NB_STATUS_INFEASIBLE;
    if (found.status == NB_STATUS_UNBOUNDED &&
        (!isInfinite(objectiveBound_) || !mayBeUnbounded(model_, data_)))
      found.status = run.end == RunEnd::Solved ? NB_STATUS_LOCAL_OPTIMAL : NB_STATUS_FEASIBLE;
    if (found.status == NB_STATUS_INFEASIBLE && problem_.lower != problem_.upper &&
        !isProvedInfeasible(model_, problem_, evaluation_, watch_, found))
      found.status = NB_STATUS_LOCAL_INFEASIBLE;
    diverged_ = run.end == RunEnd::Diverged && !hasPoint(found.status);
    if (watch_.reason() != NB_OK && !hasPoint(found.status)) found.status = NB_STATUS_UNKNOWN;
    if (found.status == NB_STATUS_NUMERIC_ERROR) found.errorRow = evaluation_.errorRow();
    return found;
  }

  NBmodel& model_;
  const ModelData& data_;
  RunWatch& watch_;
  const Effort effort_;
  Solution& best_;
  ProblemEvaluation evaluation_;
  const ModelData problem_;
  ModelData tightened_;
  const bool convex_, isBounded_;
  const int limit_;
  double tolerance_;
  double objectiveBound_ = 0;
  BarrierUpdate barrierUpdate_ = BarrierUpdate::Adaptive;
  int most_;  // iterations of one run, unless the caller has a limit
  int iterations_ = 0, tried_ = 0;
  bool diverged_ = false;
};

}  // namespace

ModelData withArtificialBounds(const ModelData& data, double reach) {
  ModelData near = data;
  for (int j = 0; j < data.columns; ++j) {
    near.lower[j] = std::max(data.lower[j], std::min(-reach, data.upper[j]));
    near.upper[j] = std::min(data.upper[j], std::max(reach, data.lower[j]));
  }
  return near;
}

std::vector<double> startingPoint(const ModelData& data) {
  std::vector<double> start(data.columns, std::nan(""));
  if (data.start.size() == start.size()) start = data.start;
  for (int j = 0; j < data.columns; ++j) {
    if (!std::isfinite(start[j])) start[j] = 1;
    start[j] = std::min(std::max(start[j], data.lower[j]), data.upper[j]);
  }
  return start;
}

int solveLocally(NBmodel& model, const ModelData& data, int starts, RunWatch& watch, Solution& solution,
                 Effort effort) {
  solution = {{.solved = true}};
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j]) {
      solution.status = NB_STATUS_INFEASIBLE;
      return NB_OK;
    }
  const auto search = [&] { return LocalSearch(model, data, watch, effort, solution).run(starts); };
  if (data.rows + data.columns > MOST_LINES)
    return runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution, search);
  const SolverLock lock(SharedState::NonlinearAlgebra, watch);
  return lock ? search() : watch.reason();
}

}  // namespace karst::nimba
