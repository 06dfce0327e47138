#include "links/nimba/linear/linear.h"

#include <ClpDualRowDantzig.hpp>
#include <ClpDualRowSteepest.hpp>
#include <ClpFactorization.hpp>
#include <ClpPrimalColumnSteepest.hpp>
#include <ClpSimplex.hpp>
#include <ClpSolve.hpp>
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "fast_paths/fast_paths.h"
#include "links/nimba/files/dual_model.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/linear/dual_basis.h"
#include "links/nimba/linear/method_choice.h"
#include "links/nimba/linear/solution_checks.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/tolerances.h"
#include "links/plain_numbers.h"

namespace karst::nimba {
namespace {

// The solver's own result codes.
enum ClpStatus { OPTIMAL = 0, INFEASIBLE = 1, UNBOUNDED = 2, UNDECIDED = 4 };
// Its secondary codes, from here on, tell that an optimum of the scaled problem violates the model's own.
constexpr int ONLY_WHEN_SCALED = 2;

class SimplexWatcher : public IterationCounter {
 public:
  // With a `choice`, the simplex method stops when the barrier method is due.
  SimplexWatcher(NBmodel& model, RunWatch& watch, MethodChoice* choice = nullptr)
      : nimba_(&model), watch_(&watch), choice_(choice) {}

  int event(Event what) override {
    IterationCounter::event(what);
    if (what != endOfIteration && what != endOfFactorization) return GO_ON;
    // At huge values it may factorise the same basis again and again, and never terminate.
    constexpr int mostWithoutIteration = 500;
    idle_ = what == endOfIteration ? 0 : idle_ + 1;
    if (idle_ > mostWithoutIteration) return STOP;
    if (!model_) {  // inside the barrier method
      countWork(barrierStep_);
      // Its last iterate would pass for an optimum once crossover has gone on from there.
      if (++barrierIterations_ > intParameter(*nimba_, Parameter::BarrierIterationLimit))
        watch_->stop(NB_ERR_ITERATION_LIMIT);
    } else {
      Progress& now = nimba_->progress;
      now.iterations = model_->numberIterations();
      now.infeasibility = isDual_ ? model_->sumDualInfeasibilities() : model_->sumPrimalInfeasibilities();
      now.objective =
          (isDual_ ? -1 : 1) * nimba_->data.sense * model_->objectiveValue() + nimba_->data.constant;
    }
    if (choice_ && model_ && what == endOfFactorization && choice_->shallChange()) return STOP;
    return watch_->shallStop() || workDone() >= barrierEnds_ ? STOP : GO_ON;
  }
  ClpEventHandler* clone() const override { return new SimplexWatcher(*this); }

  // The model is the dual of what is solved.
  void watchDual() { isDual_ = true; }

  void limitBarrier(double step, double work) {
    barrierStep_ = step;
    barrierEnds_ = workDone() + work;
  }

 private:
  NBmodel* nimba_;
  RunWatch* watch_;
  MethodChoice* choice_;
  bool isDual_ = false;
  int idle_ = 0;  // factorisations since the last iteration
  int barrierIterations_ = 0;
  double barrierStep_ = 0, barrierEnds_ = NB_INFINITY;
};

// Where a parameter leaves the choice to the solver, its own default stays.
void choosePricing(const NBmodel& model, ClpSimplex& simplex) {
  const int primal = intParameter(model, Parameter::PrimalPricing);
  if (primal >= 0) {
    enum { DEVEX = 0, PARTIAL_DEVEX = 2 };
    ClpPrimalColumnSteepest pricing(primal == 0 ? PARTIAL_DEVEX : DEVEX);
    simplex.setPrimalColumnPivotAlgorithm(pricing);
  }
  const int dual = intParameter(model, Parameter::DualPricing);
  if (dual == 0) {
    ClpDualRowDantzig pricing;
    simplex.setDualRowPivotAlgorithm(pricing);
  } else if (dual > 0) {
    enum { UNIT_WEIGHTS = 0, EXACT_WEIGHTS = 1, PARTIAL = 2 };
    ClpDualRowSteepest pricing(dual == 1 ? EXACT_WEIGHTS : dual == 2 ? UNIT_WEIGHTS : PARTIAL);
    simplex.setDualRowPivotAlgorithm(pricing);
  }
}

// Whether the barrier method is followed by crossover; always, unless the user asked for the barrier method
// and switched crossover off.
bool runsCrossover(const NBmodel& model, int method) {
  return method != NB_METHOD_BARRIER || intParameter(model, Parameter::Crossover) ||
         intParameter(model, Parameter::PrimalAfterBarrier);
}

// Whether a column is in very many equations with one other column each, as the mean of many values is:
// presolve then takes quadratic time, and no limit ends it.
bool hasLongChain(const ModelData& data) {
  constexpr int longColumn = 30000;
  std::vector<int> size(data.rows);
  for (const int row : data.matrix.row) ++size[row];
  for (int j = 0; j < data.columns; ++j) {
    const int first = data.matrix.start[j], end = data.matrix.start[j + 1];
    if (end - first < longColumn) continue;
    const auto isPair = [&](int row) { return size[row] == 2 && data.rowType[row] == 'E'; };
    if (std::count_if(data.matrix.row.begin() + first, data.matrix.row.begin() + end, isPair) >= longColumn)
      return true;
  }
  return false;
}

ClpSolve solveOptions(const NBmodel& model, const ModelData& data, int method, bool crossover) {
  ClpSolve options;
  // By default, the solver spends minutes on a starting point for a network that it then solves at once.
  enum { FOR_DUAL = 0, FOR_PRIMAL = 1, SIGNALS = 2, FOR_BARRIER = 4 };
  enum { CRASH = 1, NO_SEARCH_FOR_POINT = 5, LEFT_TO_HOST = 1, ORDER_FOR_LITTLE_FILL = 2048 };
  options.setSpecialOption(SIGNALS, LEFT_TO_HOST);
  options.setSpecialOption(FOR_BARRIER, ORDER_FOR_LITTLE_FILL);
  const bool crash = intParameter(model, Parameter::LinearCrash);
  if (crash) options.setSpecialOption(FOR_DUAL, CRASH);
  options.setSpecialOption(FOR_PRIMAL, crash ? CRASH : NO_SEARCH_FOR_POINT);
  switch (method) {
    case NB_METHOD_PRIMAL:
      options.setSolveType(ClpSolve::usePrimal);
      break;
    case NB_METHOD_DUAL:
      options.setSolveType(ClpSolve::useDual);
      break;
    case NB_METHOD_BARRIER:
      options.setSolveType(crossover ? ClpSolve::useBarrier : ClpSolve::useBarrierNoCross);
      break;
    default:
      options.setSolveType(ClpSolve::automatic);
  }
  const bool presolve = intParameter(model, Parameter::LinearPresolve) &&
                        !(enabled(FastPath::LongChains) && hasLongChain(data));
  options.setPresolveType(presolve ? ClpSolve::presolveOn : ClpSolve::presolveOff);
  options.setInfeasibleReturn(true);
  return options;
}

// Solves one linear program until its status is sure.
class LinearRun {
 public:
  LinearRun(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution,
            std::vector<unsigned char>& basis)
      : model_(model),
        data_(data),
        watch_(watch),
        solution_(solution),
        basis_(basis),
        log_(model, intParameter(model, Parameter::LinearLogLevel)),
        watcher_(model, watch) {}

  int run(int method);

 private:
  void prepare(const ModelData& data, ClpSimplex& simplex);
  void setLimits(ClpSimplex& simplex);
  void solveDual();
  void runSolver(int method);
  void changeMethod(const MethodChoice& choice);
  void barrierRun();
  void tellInfeasibleFromUnbounded();
  void primalRun();
  void dropArtificialBounds();
  void refine();
  void readSolution();
  bool runsCrossover() const { return nimba::runsCrossover(model_, solution_.method); }
  bool holds() const;
  bool hasImprovingRay() const;
  int finish();
  // The code of the limit or interrupt that ended the run.
  int stopCode() const;
  bool hasValues(const Solution& solution) const {
    return static_cast<int>(solution.primal.size()) == data_.columns;
  }

  NBmodel& model_;
  const ModelData& data_;
  RunWatch& watch_;
  Solution& solution_;
  std::vector<unsigned char>& basis_;
  CoinLog log_;
  SimplexWatcher watcher_;
  ClpSimplex simplex_;
  int iterations_ = 0;
  int mostIterations_ = INT_MAX;  // where the parameters set no limit
};

int LinearRun::run(int method) {
  solution_ = {};
  solution_.solved = true;
  solution_.method = method;
  solution_.status = NB_STATUS_UNKNOWN;
  if (isTriviallyInfeasible(data_, realParameter(model_, Parameter::LinearFeasibility))) {
    solution_.primal.resize(data_.columns);
    solution_.dual.resize(data_.rows);
    for (int j = 0; j < data_.columns; ++j)
      solution_.primal[j] = std::min(std::max(0.0, data_.lower[j]), std::max(0.0, data_.upper[j]));
    completeLinearSolution(data_, solution_);
    solution_.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  std::optional<PlainNumbers> plain;
  if (log_.logLevel() > 0) plain.emplace();
  prepare(data_, simplex_);
  if (enabled(FastPath::DualForm) && method == NB_METHOD_FREE && basis_.empty() && hasManyLongRows(data_)) {
    solveDual();
    if (!basis_.empty()) method = NB_METHOD_PRIMAL;  // stays feasible if a limit came first
  }
  method == NB_METHOD_BARRIER ? barrierRun() : runSolver(method);
  if (simplex_.status() == OPTIMAL && simplex_.secondaryStatus() >= ONLY_WHEN_SCALED) {
    primalRun();
    readSolution();
  }
  if (stopCode() == NB_OK && !(simplex_.status() == OPTIMAL && holds())) tellInfeasibleFromUnbounded();
  if (stopCode() == NB_OK && simplex_.status() == OPTIMAL) dropArtificialBounds();
  if (stopCode() == NB_OK && simplex_.status() == OPTIMAL) refine();
  return finish();
}

void LinearRun::prepare(const ModelData& data, ClpSimplex& simplex) {
  simplex.passInMessageHandler(&log_);
  fillSimplex(model_, data, simplex);
  simplex.passInEventHandler(&watcher_);
  choosePricing(model_, simplex);
  constexpr int solversChoice = 200;
  if (const int steps = intParameter(model_, Parameter::RefactorFrequency); steps != solversChoice)
    simplex.setFactorizationFrequency(std::max(steps, 1));
}

void LinearRun::setLimits(ClpSimplex& simplex) {
  const int most = intParameter(model_, Parameter::SimplexIterationLimit);
  simplex.setNumberIterations(0);
  simplex.setMaximumIterations(most >= 0 ? std::max(most - iterations_, 0) : mostIterations_);
  const double seconds = watch_.secondsLeft();
  simplex.setMaximumSeconds(seconds < NB_INFINITY ? std::max(seconds, 0.01) : -1);
}

// Solves the dual problem, which has far fewer rows and so faster iterations. Its basis gives the model's
// own: an optimum, or the best solution so far where a limit came first.
void LinearRun::solveDual() {
  // A column with one coefficient is only a bound in the dual, unless it has two bounds itself; the one that
  // its cost keeps it away from is left out.
  ModelData data = data_;
  for (int j = 0; j < data.columns; ++j) {
    if (data.matrix.start[j + 1] > data.matrix.start[j] + 1) continue;
    const double cost = data.sense * data.cost[j];
    if (cost > 0 && !isInfinite(data.lower[j])) data.upper[j] = NB_INFINITY;
    if (cost < 0 && !isInfinite(data.upper[j])) data.lower[j] = -NB_INFINITY;
  }
  const ModelData dual = dualOf(data);
  ClpSimplex simplex;
  prepare(dual, simplex);
  SimplexWatcher watcher = watcher_;
  watcher.watchDual();
  simplex.passInEventHandler(&watcher);
  setLimits(simplex);
  ClpSolve options = solveOptions(model_, dual, NB_METHOD_FREE, true);
  simplex.initialSolve(options);
  iterations_ += simplex.numberIterations();
  if (simplex.status() != INFEASIBLE && simplex.status() != UNBOUNDED)
    basis_ = basisFromDual(data, dual, simplex);
}

void LinearRun::runSolver(int method) {
  setLimits(simplex_);
  std::optional<MethodChoice> choice;
  if (method != NB_METHOD_BARRIER && !basis_.empty() &&
      basis_.size() == static_cast<size_t>(data_.columns) + data_.rows) {
    useBasis(basis_, simplex_);
    method == NB_METHOD_PRIMAL ? simplex_.primal() : simplex_.dual();
  } else {
    ClpSolve options = solveOptions(model_, data_, method, runsCrossover());
    choice.emplace(data_);
    SimplexWatcher chooser(model_, watch_, &*choice);
    // A child process can't start another one for the barrier method, so the change of method is not watched
    // for there.
    if (enabled(FastPath::MethodChoice) && method == NB_METHOD_FREE && !inSearchProcess())
      simplex_.passInEventHandler(&chooser);
    // Large networks would stall, so their costs are perturbed from the start. Small models are solved at
    // once without, and which of several optima they have stays.
    constexpr int manyRows = 1000, fromTheStart = 50, onceItStalls = 100;
    if (data_.rows > manyRows) simplex_.setPerturbation(fromTheStart);
    simplex_.initialSolve(options);
    simplex_.setPerturbation(onceItStalls);
    simplex_.passInEventHandler(&watcher_);
  }
  iterations_ += simplex_.numberIterations();
  readSolution();
  if (choice && choice->hasChanged()) changeMethod(*choice);
}

// Where the barrier method finds nothing in its time, the simplex method continues from its last basis.
void LinearRun::changeMethod(const MethodChoice& choice) {
  const std::vector<unsigned char> basis = basisOf(simplex_);
  SimplexWatcher briefly = watcher_;
  briefly.limitBarrier(choice.barrierStep(), choice.workForBarrier());
  simplex_.passInEventHandler(&briefly);
  barrierRun();
  simplex_.passInEventHandler(&watcher_);
  mostIterations_ = INT_MAX;
  if (simplex_.status() == OPTIMAL || stopCode() != NB_OK) return;
  useBasis(basis, simplex_);
  setLimits(simplex_);
  simplex_.dual();
  iterations_ += simplex_.numberIterations();
  readSolution();
}

// The barrier solver aborts the process when its iterates overflow, as on unbounded models; so it runs in a
// child process, and the basis comes back in `found.reducedCost`.
void LinearRun::barrierRun() {
  Solution found;
  const int code = runSearchProcess(model_, watch_, SharedState::None, found, [&] {
    // Limits the iterations, since crossover from a point with huge values may not terminate.
    mostIterations_ = static_cast<int>(std::min(20000 + 50.0 * data_.rows + 50.0 * data_.columns, 1e9));
    runSolver(NB_METHOD_BARRIER);
    // The solver counts the steps of an unfinished run twice.
    if (watch_.reason() == NB_ERR_ITERATION_LIMIT)
      iterations_ = intParameter(model_, Parameter::BarrierIterationLimit);
    found = solution_;
    found.status = simplex_.status();
    found.barrierIterations = iterations_;
    found.reducedCost.clear();
    for (const unsigned char state : basisOf(simplex_)) found.reducedCost.push_back(state);
    return int{NB_OK};
  });
  iterations_ = std::max(iterations_, found.barrierIterations);
  simplex_.setProblemStatus(code == NB_OK && found.status == OPTIMAL ? OPTIMAL : UNDECIDED);
  if (!hasValues(found)) return;
  if (simplex_.status() == OPTIMAL && runsCrossover()) {
    useBasis({found.reducedCost.begin(), found.reducedCost.end()}, simplex_);
    primalRun();
    return readSolution();
  }
  solution_.primal = found.primal;
  solution_.dual = found.dual;
  completeLinearSolution(data_, solution_);
}

void LinearRun::primalRun() {
  setLimits(simplex_);
  simplex_.primal();
  iterations_ += simplex_.numberIterations();
}

// Tells infeasible from unbounded: phase 1 without costs, since a cost ray found before the first feasible
// point would be reported as infeasible; then phase 2 with them.
void LinearRun::tellInfeasibleFromUnbounded() {
  const std::vector<double> cost(simplex_.objective(), simplex_.objective() + data_.columns);
  std::fill_n(simplex_.objective(), data_.columns, 0.0);
  simplex_.allSlackBasis(true);
  primalRun();
  std::copy(cost.begin(), cost.end(), simplex_.objective());
  if (stopCode() != NB_OK || simplex_.status() != OPTIMAL) return readSolution();

  primalRun();
  readSolution();
  if (stopCode() == NB_OK && simplex_.status() != UNBOUNDED && !(simplex_.status() == OPTIMAL && holds())) {
    simplex_.scaling(0);  // what is feasible in the scaled rows may violate the model's own
    primalRun();
    readSolution();
  }
  // With huge values, rows may be violated by more than the tolerance, and yet be as exact as they can.
  if (stopCode() == NB_OK && simplex_.status() != UNBOUNDED)
    simplex_.setProblemStatus(holds() ? OPTIMAL : UNDECIDED);
}

// The dual method gives unbounded columns artificial bounds at huge values, and may end there when that costs
// nothing.
void LinearRun::dropArtificialBounds() {
  if (!runsCrossover()) return;
  bool isAtArtificialBound = false;
  for (int j = 0; j < data_.columns; ++j) {
    if (simplex_.getColumnStatus(j) == ClpSimplex::basic) continue;
    const double lower = data_.lower[j], upper = data_.upper[j];
    double& value = simplex_.primalColumnSolution()[j];
    const auto isAt = [value](double bound) {
      return std::abs(value - bound) <= 1e-7 * (1 + std::abs(bound));
    };
    if (isAt(std::clamp(0.0, lower, upper)) || isAt(lower) || isAt(upper)) continue;
    isAtArtificialBound = true;
    value = std::clamp(0.0, lower, upper);
    simplex_.setColumnStatus(j, value == lower   ? ClpSimplex::atLowerBound
                                : value == upper ? ClpSimplex::atUpperBound
                                                 : ClpSimplex::superBasic);
  }
  if (!isAtArtificialBound) return;
  primalRun();
  readSolution();
}

// Whether the ray of an unbounded model improves the objective by more than rounding.
bool LinearRun::hasImprovingRay() const {
  if (simplex_.status() != UNBOUNDED) return false;
  const std::unique_ptr<const double[]> ray(simplex_.unboundedRay());
  if (!ray) return false;
  double sum = 0, size = 0;
  for (int j = 0; j < data_.columns; ++j) {
    sum += data_.sense * data_.cost[j] * ray[j];
    size += std::abs(data_.cost[j] * ray[j]);
  }
  return sum < -1e-9 * size;
}

// A small violation of a row can be worth much where other numbers are large, and so can reduced costs within
// the tolerance where costs are small relative to the coefficients. Then the primal method goes on with finer
// tolerances and, if that isn't enough, without scaling. The old optimum stays unless the new one is better.
void LinearRun::refine() {
  const auto isViolated = [&] { return largestViolation(data_, solution_) > 1e-10; };
  const auto isCoarse = [&] {
    return isViolated() ||
           possibleGain(data_, solution_) > 1e-7 * std::abs(solution_.objective - data_.constant);
  };
  if (!isCoarse()) return;
  const Solution coarse = solution_;
  const bool wasViolated = isViolated();
  const std::vector<unsigned char> basis = basisOf(simplex_);
  const double primal = simplex_.primalTolerance(), dual = simplex_.dualTolerance();
  simplex_.setPrimalTolerance(1e-11);
  simplex_.setDualTolerance(1e-11);
  for (const bool scaled : {true, false}) {
    if (!scaled) simplex_.scaling(0);
    primalRun();
    readSolution();
    if (stopCode() != NB_OK || (simplex_.status() == OPTIMAL && holds() && !isCoarse()) || hasImprovingRay())
      break;
  }
  simplex_.setPrimalTolerance(primal);
  simplex_.setDualTolerance(dual);
  if (hasImprovingRay()) return;
  const bool isBetter =
      !isViolated() && (wasViolated || data_.sense * (coarse.objective - solution_.objective) >= 0);
  if (simplex_.status() == OPTIMAL && holds() && isBetter) return;
  solution_ = coarse;
  useBasis(basis, simplex_);
  simplex_.setProblemStatus(OPTIMAL);
}

void LinearRun::readSolution() {
  const double *values = simplex_.primalColumnSolution(), *duals = simplex_.dualRowSolution();
  solution_.primal.assign(values, values + data_.columns);
  solution_.dual.assign(duals, duals + data_.rows);
  for (double& dual : solution_.dual) dual = dual == 0 ? 0 : data_.sense * dual;
  completeLinearSolution(data_, solution_);
}

// Whether the values are an optimum, relative to the size of the numbers: the barrier method may report one
// at huge values, and the solver may ignore a row.
bool LinearRun::holds() const {
  const auto largest = [](const std::vector<double>& values) {
    double size = 1;
    for (const double value : values)
      if (!isInfinite(value)) size = std::max(size, std::abs(value));
    return size;
  };
  const double size = std::max(largest(solution_.primal), largest(data_.rhs));
  return solution_.infeasibility <= 1e-7 * size * (1 + data_.rows) &&
         dualInfeasibility(data_, solution_) <= 1e-4 * largest(data_.cost);
}

int LinearRun::finish() {
  (solution_.method == NB_METHOD_BARRIER ? solution_.barrierIterations : solution_.simplexIterations) =
      iterations_;
  basis_ = basisOf(simplex_);

  if (const int stop = stopCode()) {
    const double tolerance = realParameter(model_, Parameter::LinearFeasibility);
    if (hasValues(solution_) && solution_.infeasibility <= tolerance * (1 + data_.rows))
      solution_.status = NB_STATUS_FEASIBLE;
    return stop;
  }
  constexpr int statuses[] = {NB_STATUS_OPTIMAL, NB_STATUS_INFEASIBLE, NB_STATUS_UNBOUNDED};
  solution_.status = simplex_.status() <= UNBOUNDED ? statuses[simplex_.status()] : NB_STATUS_NUMERIC_ERROR;
  return NB_OK;
}

int LinearRun::stopCode() const {
  if (watch_.reason() != NB_OK) return watch_.reason();
  if (simplex_.status() <= UNBOUNDED) return NB_OK;
  const int limit = intParameter(model_, Parameter::SimplexIterationLimit);
  if (limit >= 0 && iterations_ >= limit) return NB_ERR_ITERATION_LIMIT;
  return watch_.secondsLeft() <= 0.01 ? int{NB_ERR_TIME_LIMIT} : int{NB_OK};
}

// Tolerances and scaling leave values slightly beyond a limit, where the root of their distance to it is
// undefined: they move to the limit. On its near side, only the last digit is rounded.
double exactAtLimit(double value, double lower, double upper) {
  for (const double limit : {lower, upper}) {
    const double tolerance = value < lower || value > upper ? 1e-9 : 1e-14;
    if (isNear(value, limit, tolerance)) return limit;
  }
  return value;
}

}  // namespace

double secondsOfStep(int rows, int columns) {
  constexpr double least = 5e-6, eachRow = 4e-8, eachColumn = 3e-9;
  return least + eachRow * rows + eachColumn * columns;
}

// By the entries of the basis's factors: where they are few, as in networks, steps are much faster.
int IterationCounter::event(Event what) {
  if (what != endOfIteration || !model_) return GO_ON;
  constexpr double least = 5e-6, eachEntry = 3e-9, eachColumn = 8e-10;
  const ClpFactorization& factors = *model_->factorization();
  const double entries =
      static_cast<double>(factors.numberElementsL()) + factors.numberElementsU() + factors.numberElementsR();
  countWork(least + eachEntry * std::max(entries, 0.0) + eachColumn * model_->numberColumns());
  return GO_ON;
}

int SimplexStopper::event(Event what) {
  IterationCounter::event(what);
  return (what == endOfIteration || what == endOfFactorization) && watch_->shallStop() ? STOP : GO_ON;
}

void fillSimplex(NBmodel& model, const ModelData& data, ClpSimplex& simplex) {
  IterationCounter counter;
  simplex.passInEventHandler(&counter);
  std::vector<double> cost(data.cost), lower(data.columns), upper(data.columns);
  if (data.sense < 0)
    for (double& value : cost) value = -value;
  std::transform(data.lower.begin(), data.lower.end(), lower.begin(), solverBound);
  std::transform(data.upper.begin(), data.upper.end(), upper.begin(), solverBound);
  std::vector<double> rowLower(data.rhs), rowUpper(data.rhs);
  for (int i = 0; i < data.rows; ++i) {
    if (data.rowType[i] == 'L') rowLower[i] = -COIN_DBL_MAX;
    if (data.rowType[i] == 'G') rowUpper[i] = COIN_DBL_MAX;
  }
  // Where no row has a column left, the solver takes rounding errors of sums for infeasibility.
  if (data.matrix.value.empty())
    for (double* side : {rowLower.data(), rowUpper.data()})
      for (int i = 0; i < data.rows; ++i)
        if (std::abs(side[i]) <= realParameter(model, Parameter::LinearFeasibility)) side[i] = 0;
  simplex.loadProblem(data.columns, data.rows, data.matrix.start.data(), data.matrix.row.data(),
                      data.matrix.value.data(), lower.data(), upper.data(), cost.data(), rowLower.data(),
                      rowUpper.data());
  constexpr double finest = 1e-11;  // below, the solver takes rounding for infeasibility and may cycle
  simplex.setPrimalTolerance(std::max(realParameter(model, Parameter::LinearFeasibility), finest));
  simplex.setDualTolerance(std::max(realParameter(model, Parameter::LinearOptimality), finest));
  if (intParameter(model, Parameter::Scaling) == 0) simplex.scaling(0);
}

bool solveUndisturbed(const NBmodel& model, const ModelData& data, Solution& solution) {
  // Twice as many steps as there are rows: enough for any but the simplex method's worst cases.
  const double enough = std::max(0.5, 2 * data.rows * secondsOfStep(data.rows, data.columns));
  NBmodel undisturbed;
  undisturbed.env = model.env;
  undisturbed.parameters = model.parameters;
  undisturbed.parameters[static_cast<int>(Parameter::SimplexIterationLimit)] = -1;
  RunWatch watch = RunWatch::forWork(undisturbed, enough);
  std::vector<unsigned char> basis;
  return solveLinear(undisturbed, data, NB_METHOD_FREE, watch, solution, basis) == NB_OK &&
         solution.status == NB_STATUS_OPTIMAL;
}

bool solveForFreeColumns(NBmodel& model, const ModelData& data, std::vector<double>& values) {
  Solution found;
  if (!solveUndisturbed(model, data, found)) return false;
  values = std::move(found.primal);
  return true;
}

std::vector<unsigned char> basisOf(const ClpSimplex& simplex) {
  const int columns = simplex.numberColumns(), rows = simplex.numberRows();
  std::vector<unsigned char> states(static_cast<size_t>(columns) + rows);
  for (int j = 0; j < columns; ++j) states[j] = simplex.getColumnStatus(j);
  for (int i = 0; i < rows; ++i) states[columns + i] = simplex.getRowStatus(i);
  return states;
}

void useBasis(const std::vector<unsigned char>& basis, ClpSimplex& simplex) {
  const size_t columns = simplex.numberColumns(), rows = simplex.numberRows();
  if (basis.size() != columns + rows) return;
  for (size_t j = 0; j < columns; ++j)
    simplex.setColumnStatus(static_cast<int>(j), static_cast<ClpSimplex::Status>(basis[j]));
  for (size_t i = 0; i < rows; ++i)
    simplex.setRowStatus(static_cast<int>(i), static_cast<ClpSimplex::Status>(basis[columns + i]));
}

bool resolve(ClpSimplex& simplex) {
  const auto isOptimal = [&] {
    constexpr int withoutRows = 6;
    return simplex.status() == OPTIMAL &&
           (simplex.secondaryStatus() < ONLY_WHEN_SCALED || simplex.secondaryStatus() == withoutRows);
  };
  constexpr int keepMemory = 1;
  simplex.dual(0, keepMemory);
  if (isOptimal()) return true;
  const int scaling = simplex.scalingFlag();
  simplex.scaling(0);
  simplex.allSlackBasis(true);
  simplex.primal();
  simplex.scaling(scaling);
  return isOptimal();
}

void completeLinearSolution(const ModelData& data, Solution& solution) {
  solution.slack = data.rhs;
  solution.reducedCost = data.cost;
  solution.objective = data.constant;
  solution.infeasibility = 0;
  const SparseMatrix& matrix = data.matrix;
  const bool priced = static_cast<int>(solution.dual.size()) == data.rows;
  for (int j = 0; j < data.columns; ++j) {
    const double value = solution.primal[j] = exactAtLimit(solution.primal[j], data.lower[j], data.upper[j]);
    solution.objective += data.cost[j] * value;
    solution.infeasibility += std::max({0.0, data.lower[j] - value, value - data.upper[j]});
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      solution.slack[matrix.row[k]] -= matrix.value[k] * value;
      if (priced) solution.reducedCost[j] -= matrix.value[k] * solution.dual[matrix.row[k]];
    }
  }
  for (int i = 0; i < data.rows; ++i) {
    // The slack of a binding row is 0, and not the sum's rounding error.
    if (std::abs(solution.slack[i]) < 1e-14 * scaleOf(data.rhs[i])) solution.slack[i] = 0;
    if (data.rowType[i] != 'G') solution.infeasibility += std::max(0.0, -solution.slack[i]);
    if (data.rowType[i] != 'L') solution.infeasibility += std::max(0.0, solution.slack[i]);
  }
}

bool hasUsableCoefficients(const ModelData& data) {
  const auto isBearable = [](double value) { return std::abs(value) < 1e20; };
  return std::all_of(data.cost.begin(), data.cost.end(), isBearable) &&
         std::all_of(data.matrix.value.begin(), data.matrix.value.end(), isBearable);
}

int solveLinear(NBmodel& model, const ModelData& data, int method, RunWatch& watch, Solution& solution,
                std::vector<unsigned char>& basis) {
  if (hasUsableCoefficients(data)) return LinearRun(model, data, watch, solution, basis).run(method);
  solution = {};
  solution.status = NB_STATUS_UNKNOWN;
  return NB_ERR_COEFFICIENT;
}

}  // namespace karst::nimba
