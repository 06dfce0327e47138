/*
 * Computes how far a cost or a right-hand side can go down and up while the optimal basis stays,
 * as nonnegative distances with NB_INFINITY for no limit. An entry point checks its arguments and
 * the stored solution, then builds a fresh Clp problem in an OptimalBasis, solves it again from
 * the basis it is given and asks Clp's ranging for the distances. Curved models take a detour:
 * linearise first replaces them by their tangent problem, which starts without a stored basis. The
 * stored solution must be an optimum before this, because its primal values and slacks are read
 * without further checks.
 */
#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <numeric>

#include "links/nimba/clp_model.h"
#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/evaluation.h"
#include "links/nimba/linear.h"

// How far costs and right-hand sides may move before the basis changes.

namespace karst::nimba {
namespace {

// Rounding can leave a distance slightly below zero, so -1e-12 becomes 0, and anything from
// NB_INFINITY upwards becomes exactly NB_INFINITY.
double allowed(double range) {
  return range >= NB_INFINITY ? NB_INFINITY : std::max(range, 0.0);
}

// A linear problem at its optimum.
class OptimalBasis {
 public:
  // The tolerances are read after the model is filled in, so isDone scales the ones this problem
  // uses. The basis goes in before primal() because it is the starting point of that solve.
  OptimalBasis(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis)
      : data_(data), log_(model, 0) {
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model, data, simplex_);
    dualTolerance_ = simplex_.dualTolerance();
    primalTolerance_ = simplex_.primalTolerance();
    useBasis(basis, simplex_);
    simplex_.primal();
  }

  int costs(double* decrease, double* increase) {
    if (simplex_.status() != 0) return NB_ERR_NO_SOLUTION;
    if (data_.matrix.value.empty()) return separateCosts(decrease, increase);
    // The caller needs no sequence numbers of entering variables, so both such outputs of Clp
    // share one scratch array.
    std::vector<int> which(data_.columns), ignored(data_.columns);
    std::iota(which.begin(), which.end(), 0);
    std::vector<double> up(data_.columns), down(data_.columns);
    if (data_.columns > 0 && !isDone(Ranged::Costs, [&] {
          return simplex_.dualRanging(data_.columns, which.data(), up.data(), ignored.data(), down.data(),
                                      ignored.data());
        }))
      return NB_ERR_SOLVER;
    if (data_.sense < 0) std::swap(up, down);  // the solver's costs have the other sign then
    std::transform(up.begin(), up.end(), increase, allowed);
    std::transform(down.begin(), down.end(), decrease, allowed);
    return NB_OK;
  }

  int rows(const std::vector<double>& slacks, double* decrease, double* increase) {
    if (simplex_.status() != 0) return NB_ERR_NO_SOLUTION;
    std::vector<int> which, ignored(data_.rows);
    // Clp numbers rows after columns, hence the offset. The answers come back packed: with rows 0
    // and 2 of three not basic, up[0] belongs to row 0 and up[1] to row 2, which is why the loop
    // below counts with its own index.
    for (int i = 0; i < data_.rows; ++i)
      if (simplex_.getRowStatus(i) != ClpSimplex::basic) which.push_back(data_.columns + i);
    std::vector<double> up(data_.rows), down(data_.rows);
    if (!which.empty() && !isDone(Ranged::Rows, [&] {
          return simplex_.primalRanging(static_cast<int>(which.size()), which.data(), up.data(),
                                        ignored.data(), down.data(), ignored.data());
        }))
      return NB_ERR_SOLVER;
    for (int i = 0, at = 0; i < data_.rows; ++i) {
      if (simplex_.getRowStatus(i) != ClpSimplex::basic) {
        increase[i] = allowed(up[at]);
        decrease[i] = allowed(down[at++]);
        continue;
      }
      // A row that doesn't bind stays so while its slack keeps its sign.
      const double slack = std::abs(slacks[i]);
      // For an 'L' row with right-hand side 10 and activity 7 the slack is 3: the side can fall by
      // 3 before the row binds and rise without limit. A 'G' row is the mirror image, and other
      // types get the slack both ways.
      increase[i] = data_.rowType[i] == 'L' ? NB_INFINITY : slack;
      decrease[i] = data_.rowType[i] == 'G' ? NB_INFINITY : slack;
    }
    return NB_OK;
  }

 private:
  // The tolerance of what is ranged widens the ranges, so it is small at first. Where that leads to another
  // basis, whose ranges don't belong to the duals, or nowhere, rounding needs more.
  enum class Ranged { Costs, Rows };
  // Runs the ranging up to three times with growing tolerances; one of 1e-7 is tried as 1e-12,
  // 1e-7 and 1e-4. The result counts when Clp returns 0 and, in the first round, the basis is also
  // unchanged.
  template <class Ranging>
  bool isDone(Ranged ranged, Ranging ranging) {
    const std::vector<unsigned char> before = states();
    for (const double share : {1e-5, 1.0, 1e3}) {
      // The tolerance that isn't ranged never goes below its normal value, so the strict first
      // round tightens one side alone.
      const double other = std::max(share, 1.0);
      simplex_.setDualTolerance(dualTolerance_ * (ranged == Ranged::Costs ? share : other));
      simplex_.setPrimalTolerance(primalTolerance_ * (ranged == Ranged::Rows ? share : other));
      if (ranging() == 0 && (share >= 1 || states() == before)) return true;
      // A failed attempt may have moved the basis, so the next one starts again from the saved
      // one.
      useBasis(before, simplex_);
    }
    return false;
  }

  // Columns come first and rows after them, the layout useBasis takes, so the result serves both
  // for comparing and for restoring.
  std::vector<unsigned char> states() const {
    std::vector<unsigned char> all;
    for (int j = 0; j < data_.columns; ++j) all.push_back(simplex_.getColumnStatus(j));
    for (int i = 0; i < data_.rows; ++i) all.push_back(simplex_.getRowStatus(i));
    return all;
  }

  // Without coefficients each column stands at its better bound for itself; the solver has no ranges then.
  int separateCosts(double* decrease, double* increase) {
    for (int j = 0; j < data_.columns; ++j) {
      // Multiplying by the sense turns the problem into a minimisation. A column at its lower
      // bound with cost 4 then stays there however far the cost rises, and until it has fallen by
      // 4. When maximising, the two directions are swapped back at the end. A fixed column is at
      // both bounds and has no limit either way.
      const double value = simplex_.primalColumnSolution()[j], cost = data_.sense * data_.cost[j];
      increase[j] = value <= data_.lower[j] ? NB_INFINITY : std::max(-cost, 0.0);
      decrease[j] = value >= data_.upper[j] ? NB_INFINITY : std::max(cost, 0.0);
      if (data_.sense < 0) std::swap(increase[j], decrease[j]);
    }
    return NB_OK;
  }

  // Held by reference, so the model data must outlive this object, as the local tangent in
  // NBgetNLPRanges does.
  const ModelData& data_;
  // Declared before simplex_ so that it is destroyed after it, since the simplex keeps a pointer
  // to this handler.
  CoinLog log_;
  ClpSimplex simplex_;
  // The unscaled values. isDone multiplies these and not the current settings, so a second ranging
  // call isn't affected by what the first one left set.
  double dualTolerance_, primalTolerance_;
};

// The two linear entry points turn such models down; NBgetNLPRanges handles them through the
// tangent.
bool isCurved(const NBmodel& model) {
  return model.nonlinear || !model.data.quadratic.empty();
}

// Ranges belong to a basis, which an optimum on the rounded side of a cone doesn't have.
bool hasOptimum(const NBmodel& model) {
  const int status = model.solution.status;
  return model.solution.solved && !model.solution.integer && !isConic(model) &&
         (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL);
}

// The linear problem that touches a nonlinear one at its solution.
bool linearise(NBmodel& model, ModelData& tangent) {
  ProblemEvaluation evaluation(model, model.data);
  const std::vector<Position>& places = evaluation.jacobianPlaces();
  const double* x = model.solution.primal.data();
  std::vector<double> slopes(places.size()), costs(model.data.columns);
  if (!evaluation.jacobian(x, slopes.data()) || !evaluation.objectiveGradient(x, costs.data())) return false;
  tangent = model.data;
  tangent.quadratic.clear();
  // separateCosts multiplies by the sense again, so for a sense of -1 the two signs cancel.
  for (int j = 0; j < tangent.columns; ++j) tangent.cost[j] = tangent.sense * costs[j];
  // The right-hand side is slack plus slopes times x, which keeps the slack of the row at the
  // solution. For x^2 <= 9 at x = 2 the slack is 5 and the slope 4, so the tangent row is 4x <=
  // 13.
  for (int i = 0; i < tangent.rows; ++i) tangent.rhs[i] = model.solution.slack[i];
  SparseMatrix& matrix = tangent.matrix;
  matrix.start.assign(tangent.columns + 1, 0);
  for (size_t k = 0; k < places.size(); ++k) {
    // Counting one place further on makes the running sum yield column starts: entries in columns
    // 0, 2, 0 of three give 0, 2, 0, 1 and then 0, 2, 2, 3.
    ++matrix.start[places[k].column + 1];
    tangent.rhs[places[k].row] += slopes[k] * x[places[k].column];
  }
  std::partial_sum(matrix.start.begin(), matrix.start.end(), matrix.start.begin());
  matrix.row.resize(places.size());
  matrix.value.resize(places.size());
  // A moving copy of the starts marks the next free slot of a column, because the starts
  // themselves must stay as they are.
  std::vector<int> next(matrix.start.begin(), matrix.start.end() - 1);
  for (size_t k = 0; k < places.size(); ++k) {
    matrix.row[next[places[k].column]] = places[k].row;
    matrix.value[next[places[k].column]++] = slopes[k];
  }
  return true;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBgetObjectiveRanges(NBmodel* model, double* decrease, double* increase) {
  if (!model || !decrease || !increase) return NB_ERR_ARGUMENT;
  if (!hasOptimum(*model) || isCurved(*model)) return NB_ERR_NO_SOLUTION;
  return OptimalBasis(*model, model->data, model->basis).costs(decrease, increase);
}

int NBgetConstraintRanges(NBmodel* model, double* decrease, double* increase) {
  if (!model || !decrease || !increase) return NB_ERR_ARGUMENT;
  if (!hasOptimum(*model) || isCurved(*model)) return NB_ERR_NO_SOLUTION;
  return OptimalBasis(*model, model->data, model->basis).rows(model->solution.slack, decrease, increase);
}

// Ranges of bounds are refused before anything is computed. A pair of arrays is filled only if
// both pointers are given, and costs are skipped once rows have failed. The early returns leave
// *status untouched; after them it receives the same code as the return value.
int NBgetNLPRanges(NBmodel* model, int* status, double* rowDecrease, double* rowIncrease,
                   double* costDecrease, double* costIncrease, double* boundDecrease, double* boundIncrease) {
  if (!model) return NB_ERR_ARGUMENT;
  if (boundDecrease || boundIncrease) return NB_ERR_NOT_BUILT;
  if (!hasOptimum(*model)) return NB_ERR_NO_SOLUTION;
  ModelData tangent;
  if (!linearise(*model, tangent)) return NB_ERR_NUMERIC;
  OptimalBasis optimum(*model, tangent, {});
  int code = NB_OK;
  if (rowDecrease && rowIncrease) code = optimum.rows(model->solution.slack, rowDecrease, rowIncrease);
  if (code == NB_OK && costDecrease && costIncrease) code = optimum.costs(costDecrease, costIncrease);
  if (status) *status = code;
  return code;
}

}  // extern "C"
