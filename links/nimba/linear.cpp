/*
 * Solves linear problems with Clp and turns the results back into the model's terms. fillSimplex
 * loads the data as a minimisation, solveLinear picks a warm or a cold run, and takeSolution reads
 * the values and has completeLinearSolution derive slacks, reduced costs and infeasibility from
 * the data. Doubtful verdicts are then settled by further primal runs. A SimplexWatcher reports
 * progress meanwhile and ends the run when the RunWatch says so. The basis passes in and out as
 * one array, columns first and rows after them.
 */
#include "links/nimba/linear.h"

#include <ClpEventHandler.hpp>
#include <ClpSimplex.hpp>
#include <ClpSolve.hpp>
#include <algorithm>
#include <cmath>

#include "links/nimba/clp_model.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {
namespace {

// The solver's own result codes.
enum ClpStatus { kOptimal = 0, kInfeasible = 1, kUnbounded = 2 };

// Clp keeps a clone of the handler it is given, so the members are pointers: every copy reports to
// the same model and asks the same watch.
class SimplexWatcher : public ClpEventHandler {
 public:
  SimplexWatcher(NBmodel& model, RunWatch& watch) : nimba_(&model), watch_(&watch) {}

  int event(Event what) override {
    // -1 lets Clp carry on; the 5 further down makes it stop.
    if (what != endOfIteration && what != endOfFactorization) return -1;
    if (model_) {  // null inside the barrier method
      Progress& now = nimba_->progress;
      now.iterations = model_->numberIterations();
      now.infeasibility = model_->sumPrimalInfeasibilities();
      // Clp minimises costs that fillSimplex has negated for a maximisation, so the sense turns
      // the value back and the constant is added.
      now.objective = nimba_->data.sense * model_->objectiveValue() + nimba_->data.constant;
    }
    return watch_->shallStop() ? 5 : -1;
  }
  ClpEventHandler* clone() const override { return new SimplexWatcher(*this); }

 private:
  NBmodel* nimba_;
  RunWatch* watch_;
};

void setLimits(const NBmodel& model, const RunWatch& watch, int iterationsUsed, ClpSimplex& simplex) {
  const int iterations = intParameter(model, Parameter::SimplexIterationLimit);
  // Iterations of earlier runs count against the limit: 1000 allowed and 300 used leave 700. A
  // negative parameter means no limit.
  simplex.setMaximumIterations(iterations >= 0 ? std::max(iterations - iterationsUsed, 0) : INT_MAX);
  // Clp takes a negative time for no limit, so time that has run out becomes 0.01 seconds instead.
  simplex.setMaximumSeconds(watch.secondsLeft() < NB_INFINITY ? std::max(watch.secondsLeft(), 0.01) : -1);
}

ClpSolve solveOptions(const NBmodel& model, int method) {
  ClpSolve options;
  switch (method) {
    case NB_METHOD_PRIMAL:
      options.setSolveType(ClpSolve::usePrimal);
      break;
    case NB_METHOD_DUAL:
      options.setSolveType(ClpSolve::useDual);
      break;
    case NB_METHOD_BARRIER:
      options.setSolveType(intParameter(model, Parameter::Crossover) ? ClpSolve::useBarrier
                                                                     : ClpSolve::useBarrierNoCross);
      break;
    default:
      options.setSolveType(ClpSolve::automatic);
  }
  options.setPresolveType(intParameter(model, Parameter::LinearPresolve) ? ClpSolve::presolveOn
                                                                         : ClpSolve::presolveOff);
  // Has Clp return at once when it meets infeasibility; solveLinear looks into that verdict
  // itself.
  options.setInfeasibleReturn(true);
  return options;
}

// The largest reduced cost with a sign that an optimum can't have.
double dualInfeasibility(const ModelData& data, const Solution& solution) {
  double worst = 0;
  for (int j = 0; j < data.columns; ++j) {
    // In minimising terms, whatever the model's sense, so that one sign rule serves both.
    const double price = data.sense * solution.reducedCost[j], value = solution.primal[j];
    const double room = 1e-6 * (1 + std::abs(value));
    // A value above its lower bound could still fall, so a positive price means a possible gain:
    // with lower bound 0, value 3 and price 2 the result is at least 2. The next line is the
    // mirror case for the upper bound.
    if (value > data.lower[j] + room) worst = std::max(worst, price);
    if (value < data.upper[j] - room) worst = std::max(worst, -price);
  }
  return worst;
}

void takeSolution(const ModelData& data, const ClpSimplex& simplex, Solution& solution) {
  solution.primal.assign(simplex.primalColumnSolution(), simplex.primalColumnSolution() + data.columns);
  solution.dual.assign(simplex.dualRowSolution(), simplex.dualRowSolution() + data.rows);
  // Back to the model's sense, before the reduced costs are derived from the duals and the
  // unnegated costs. Zero is kept apart because -1 * 0 would give -0.
  for (double& dual : solution.dual) dual = dual == 0 ? 0 : data.sense * dual;
  completeLinearSolution(data, solution);
}

}  // namespace

void fillSimplex(NBmodel& model, const ModelData& data, ClpSimplex& simplex) {
  // NB_INFINITY isn't what Clp regards as infinite, so bounds from there on become COIN_DBL_MAX.
  const auto bound = [](double value) {
    return value >= NB_INFINITY ? COIN_DBL_MAX : value <= -NB_INFINITY ? -COIN_DBL_MAX : value;
  };
  std::vector<double> cost(data.cost), lower(data.columns), upper(data.columns);
  if (data.sense < 0)
    for (double& value : cost) value = -value;
  std::transform(data.lower.begin(), data.lower.end(), lower.begin(), bound);
  std::transform(data.upper.begin(), data.upper.end(), upper.begin(), bound);
  std::vector<double> rowLower(data.rhs), rowUpper(data.rhs);
  for (int i = 0; i < data.rows; ++i) {
    // Both sides start at the right-hand side, which is already right for an equation; an L or G
    // row opens one of them.
    if (data.rowType[i] == 'L') rowLower[i] = -COIN_DBL_MAX;
    if (data.rowType[i] == 'G') rowUpper[i] = COIN_DBL_MAX;
  }
  // Where no row has a column left, the solver takes what sums leave behind for a contradiction.
  if (data.matrix.value.empty())
    for (double* side : {rowLower.data(), rowUpper.data()})
      for (int i = 0; i < data.rows; ++i)
        if (std::abs(side[i]) <= realParameter(model, Parameter::LinearFeasibility)) side[i] = 0;
  simplex.loadProblem(data.columns, data.rows, data.matrix.start.data(), data.matrix.row.data(),
                      data.matrix.value.data(), lower.data(), upper.data(), cost.data(), rowLower.data(),
                      rowUpper.data());
  simplex.setPrimalTolerance(realParameter(model, Parameter::LinearFeasibility));
  simplex.setDualTolerance(realParameter(model, Parameter::LinearOptimality));
  if (intParameter(model, Parameter::Scaling) == 0) simplex.scaling(0);
}

void useBasis(const std::vector<unsigned char>& basis, ClpSimplex& simplex) {
  const size_t columns = simplex.numberColumns(), rows = simplex.numberRows();
  // A basis of another size belongs to a different problem or is empty; Clp's starting basis stays
  // then.
  if (basis.size() != columns + rows) return;
  for (size_t j = 0; j < columns; ++j)
    simplex.setColumnStatus(static_cast<int>(j), static_cast<ClpSimplex::Status>(basis[j]));
  for (size_t i = 0; i < rows; ++i)
    simplex.setRowStatus(static_cast<int>(i), static_cast<ClpSimplex::Status>(basis[columns + i]));
}

void completeLinearSolution(const ModelData& data, Solution& solution) {
  // Slacks start as the right-hand side and lose each term: 10 with a coefficient of 2 at value 3
  // leaves 4. Reduced costs start as the costs in the same way.
  solution.slack = data.rhs;
  solution.reducedCost = data.cost;
  solution.objective = data.constant;
  solution.infeasibility = 0;
  const SparseMatrix& matrix = data.matrix;
  // Without duals the reduced costs remain the plain costs.
  const bool priced = static_cast<int>(solution.dual.size()) == data.rows;
  for (int j = 0; j < data.columns; ++j) {
    const double value = solution.primal[j];
    solution.objective += data.cost[j] * value;
    solution.infeasibility += std::max({0.0, data.lower[j] - value, value - data.upper[j]});
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      solution.slack[matrix.row[k]] -= matrix.value[k] * value;
      if (priced) solution.reducedCost[j] -= matrix.value[k] * solution.dual[matrix.row[k]];
    }
  }
  for (int i = 0; i < data.rows; ++i) {
    // What a sum leaves behind of a binding row is no slack.
    if (std::abs(solution.slack[i]) < 1e-14 * std::max(1.0, std::abs(data.rhs[i]))) solution.slack[i] = 0;
    // A negative slack breaks an L row, a positive one a G row, and either an equation. A G row
    // with right-hand side 5 and activity 4 has slack 1 and adds 1. The result is the sum of all
    // violations, not the largest.
    if (data.rowType[i] != 'G') solution.infeasibility += std::max(0.0, -solution.slack[i]);
    if (data.rowType[i] != 'L') solution.infeasibility += std::max(0.0, solution.slack[i]);
  }
}

int solveLinear(NBmodel& model, const ModelData& data, int method, RunWatch& watch, Solution& solution,
                std::vector<unsigned char>& basis) {
  solution = {};
  solution.solved = true;
  solution.method = method;
  solution.status = NB_STATUS_UNKNOWN;
  // Declared before the simplex, which keeps a pointer to it, so that it is destroyed after it.
  CoinLog log(model, intParameter(model, Parameter::LinearLogLevel));
  ClpSimplex simplex;
  simplex.passInMessageHandler(&log);
  fillSimplex(model, data, simplex);
  SimplexWatcher watcher(model, watch);
  simplex.passInEventHandler(&watcher);
  setLimits(model, watch, 0, simplex);

  const bool warm = basis.size() == static_cast<size_t>(data.columns) + data.rows && basis.size() > 0;
  int iterations = 0;
  // The barrier method can't start from a basis, so it takes the cold path even when there is one.
  if (warm && method != NB_METHOD_BARRIER) {
    useBasis(basis, simplex);
    method == NB_METHOD_PRIMAL ? simplex.primal() : simplex.dual();
  } else {
    ClpSolve options = solveOptions(model, method);
    simplex.initialSolve(options);
  }
  iterations = simplex.numberIterations();

  // Presolve and the dual method can't tell an infeasible model from an unbounded one, and the barrier method
  // may call a point far out an optimum. The primal method decides, from the start.
  takeSolution(data, simplex, solution);
  // Scale for the test below: with a largest cost of 50, reduced costs may be wrong by 1e-4 * 51 =
  // 0.0051. The check for columns keeps max_element from yielding an end iterator that is then
  // read.
  const double largestCost =
      simplex.status() == kOptimal && data.columns > 0
          ? std::abs(*std::max_element(data.cost.begin(), data.cost.end(),
                                       [](double a, double b) { return std::abs(a) < std::abs(b); }))
          : 0;
  const bool decided =
      simplex.status() == kOptimal && dualInfeasibility(data, solution) <= 1e-4 * (1 + largestCost);
  const auto primalRun = [&] {
    // The limit shrinks by what was used and Clp's counter restarts at 0, so earlier iterations
    // aren't charged twice; the sum is kept in `iterations`.
    setLimits(model, watch, iterations, simplex);
    simplex.setNumberIterations(0);
    simplex.primal();
    iterations += simplex.numberIterations();
  };
  // Runs that ended by a limit or an error have a higher status and are left as they are.
  if (watch.reason() == NB_OK && !decided && simplex.status() <= kUnbounded) {
    simplex.allSlackBasis(true);
    primalRun();
    takeSolution(data, simplex, solution);
  }

  // It takes a ray that it meets before the first feasible point for a proof that there is none. Without
  // costs there are no such rays.
  if (watch.reason() == NB_OK && simplex.status() == kInfeasible) {
    // Saved from Clp rather than from the data, since these are already in minimising terms.
    const std::vector<double> cost(simplex.objective(), simplex.objective() + data.columns);
    std::fill_n(simplex.objective(), data.columns, 0.0);
    primalRun();
    std::copy(cost.begin(), cost.end(), simplex.objective());
    // A point feasible without costs refutes the verdict; with the costs back, the primal method
    // goes on from that point. Otherwise the verdict and the solution taken before stand.
    if (watch.reason() == NB_OK && simplex.status() == kOptimal) {
      primalRun();
      takeSolution(data, simplex, solution);
    }
  }
  (method == NB_METHOD_BARRIER ? solution.barrierIterations : solution.simplexIterations) = iterations;

  // Stored after every outcome, in the order that useBasis reads, so the next call can start warm
  // even after a stop.
  basis.resize(static_cast<size_t>(data.columns) + data.rows);
  for (int j = 0; j < data.columns; ++j) basis[j] = simplex.getColumnStatus(j);
  for (int i = 0; i < data.rows; ++i) basis[data.columns + i] = simplex.getRowStatus(i);

  if (watch.reason() == NB_OK && simplex.status() == kOptimal)
    solution.status = NB_STATUS_OPTIMAL;
  else if (watch.reason() == NB_OK && simplex.status() == kInfeasible)
    solution.status = NB_STATUS_INFEASIBLE;
  else if (watch.reason() == NB_OK && simplex.status() == kUnbounded)
    solution.status = NB_STATUS_UNBOUNDED;
  else {
    const double tolerance = realParameter(model, Parameter::LinearFeasibility);
    // The infeasibility is a sum, so the allowance grows with the rows: a tolerance of 1e-6 and 99
    // rows allow 1e-4.
    if (solution.infeasibility <= tolerance * (1 + data.rows)) solution.status = NB_STATUS_FEASIBLE;
    if (watch.reason() != NB_OK) return watch.reason();
    // Clp may have stopped at its own time limit before the watch noticed; 0.01 is the least time
    // that setLimits grants.
    if (watch.secondsLeft() <= 0.01) return NB_ERR_TIME_LIMIT;
    const int limit = intParameter(model, Parameter::SimplexIterationLimit);
    if (limit >= 0 && iterations >= limit) return NB_ERR_ITERATION_LIMIT;
    // Reached only when neither the watch, the time nor the iteration limit explains the stop. The
    // call still returns NB_OK, so callers have to look at the status.
    solution.status = NB_STATUS_NUMERIC_ERROR;
  }
  return NB_OK;
}

}  // namespace karst::nimba
