// A primal-dual interior-point method on the homogeneous embedding: besides the point there is a scale for it
// (tau) with its complement (kappa). If tau stays above 0, the point divided by it is optimal; if it
// vanishes, the point proves that there is no solution. The steps are Mehrotra's, predictor and corrector.
#include "links/nimba/conic/cone_program.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "links/nimba/conic/crossover.h"
#include "links/nimba/conic/products.h"
#include "links/nimba/conic/schur_complement.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

using Vector = std::vector<double>;

constexpr int MOST_ITERATIONS = 200;
constexpr int BALANCING_ROUNDS = 15;
constexpr double LARGEST_LIMIT = 1000;  // of a balanced program
// Of the longest step within the cones: close to their boundary the next step is short, so this share is only
// approached where the predictor can go far.
constexpr double SHARE_OF_STEP = 0.99, CAREFUL_SHARE = 0.9;
constexpr double LEAST_CENTRING = 1e-3;  // without any, iterates may shrink to 0 and stall
constexpr double SHORTER = 0.9;          // steps, where rounding would lead out of a cone
constexpr double SMALLEST_STEP = 1e-7;   // below it, rounding dominates
constexpr double ERROR_OF_STEP = 1e-4;   // relative to the residuals that it reduces
constexpr int MOST_IDLE_STEPS = 3;       // that don't halve the errors: rounding leads them at a good point
constexpr int FINISHING_STEPS = 4;       // where an optimum is flat, values need them for their last digits
constexpr double WANTED = 1e-10;         // relative errors at which little is left to do,
constexpr double GOOD = 1e-6;            // those that an optimal point may have,
constexpr double USABLE = 1e-4;          // and a feasible one
constexpr double PROOF = 1e-8;           // of a proof that there is no solution

// The program with columns, rows and objective scaled to bring its numbers close to 1. The rows of one cone
// have one factor, except where each row is a cone of its own. Large right-hand sides are divided by `unit`,
// and so are all values: relative to large ones, any duals look like a proof of infeasibility.
struct BalancedProgram : ConeProgram {
  explicit BalancedProgram(const ConeProgram& given)
      : ConeProgram(given), columnFactor(given.columns, 1.0), rowFactor(given.rows, 1.0) {
    for (int round = 0; round < BALANCING_ROUNDS; ++round) balance();
    unit = std::max(largest(rhs) / LARGEST_LIMIT, 1.0);
    for (double& limit : rhs) limit /= unit;
    for (QuadraticTerm& term : quadratic) term.coefficient *= unit;
    double size = std::max(largest(cost), 1e-8);
    for (const QuadraticTerm& term : quadratic) size = std::max(size, std::abs(term.coefficient));
    costFactor = 1 / size;
    for (double& c : cost) c *= costFactor;
    for (QuadraticTerm& term : quadratic) term.coefficient *= costFactor;
  }

  Vector columnFactor, rowFactor;
  double costFactor = 1, unit = 1;

 private:
  void balance() {
    Vector inColumn(columns), inRow(rows);
    const auto raise = [](double& most, double value) { most = std::max(most, std::abs(value)); };
    for (int j = 0; j < columns; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
        raise(inColumn[j], matrix.value[k]);
        raise(inRow[matrix.row[k]], matrix.value[k]);
      }
    int row = 0;
    for (const Block& block : cones) {
      const int size = block.kind == ConeKind::Semidefinite ? matrixPlace(block.size, 0) : block.size;
      if (block.kind == ConeKind::SecondOrder || block.kind == ConeKind::Semidefinite)
        std::fill_n(inRow.begin() + row, size,
                    *std::max_element(inRow.begin() + row, inRow.begin() + row + size));
      row += size;
    }
    const auto toFactor = [](double most) {
      return most > 0 ? 1 / std::sqrt(std::clamp(most, 1e-8, 1e8)) : 1;
    };
    for (double& most : inColumn) most = toFactor(most);
    for (double& most : inRow) most = toFactor(most);
    for (int j = 0; j < columns; ++j) {
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        matrix.value[k] *= inColumn[j] * inRow[matrix.row[k]];
      cost[j] *= inColumn[j];
      columnFactor[j] *= inColumn[j];
    }
    for (int i = 0; i < rows; ++i) {
      rhs[i] *= inRow[i];
      rowFactor[i] *= inRow[i];
    }
    for (QuadraticTerm& term : quadratic) term.coefficient *= inColumn[term.column1] * inColumn[term.column2];
  }
};

// An iterate: values, slacks and duals, their scale (tau), and its complement (kappa).
struct State {
  Vector values, slacks, duals;
  double tau = 1, kappa = 1;
};

class InteriorMethod {
 public:
  InteriorMethod(const ConeProgram& given, RunWatch& watch, Progress& now)
      : program_(given), watch_(watch), now_(now) {
    int row = 0;
    for (const ConeProgram::Block& block : program_.cones) {
      cones_.push_back({row, ScaledCone::create(block.kind, block.size)});
      row += cones_.back().cone->size();
      degree_ += cones_.back().cone->degree();
    }
    equations_.emplace(program_, cones_);
    state_ = {Vector(program_.columns), Vector(program_.rows), Vector(program_.rows)};
    for (const auto& [first, cone] : cones_) cone->setUnit(&state_.slacks[first]);
    state_.duals = state_.slacks;
    scale();
  }

  ConePoint run(int mostIterations) {
    for (; result_.iterations < MOST_ITERATIONS && !watch_.shallStop(); ++result_.iterations) {
      countWork(1e-4 + 1e-6 * (program_.columns + program_.rows));
      computeResiduals();
      if (checkConvergence()) break;
      if (result_.iterations >= mostIterations) watch_.stop(NB_ERR_ITERATION_LIMIT);
      if (watch_.reason() != NB_OK || !step()) break;
    }
    if (result_.outcome == ConeOutcome::Failed && bestError_ < USABLE && watch_.reason() == NB_OK)
      result_.outcome = bestError_ < GOOD ? ConeOutcome::Optimal : ConeOutcome::Feasible;
    describeBest();
    return std::move(result_);
  }

 private:
  // Updates the cones' scaling to this iterate; false where a point has left its cone.
  bool scale() {
    return std::all_of(cones_.begin(), cones_.end(), [&](const PlacedCone& placed) {
      return placed.cone->scale(&state_.slacks[placed.first], &state_.duals[placed.first]);
    });
  }

  // The residuals of the homogeneous equations.
  void computeResiduals() {
    const State& s = state_;
    curvature_.assign(program_.columns, 0);
    addProduct(program_.quadratic, s.values, 1, curvature_);
    dualSum_.assign(program_.columns, 0);
    addTransposed(program_.matrix, s.duals, 1, dualSum_);
    activity_ = s.slacks;
    addProduct(program_.matrix, s.values, 1, activity_);

    quadraticCost_ = product(s.values, curvature_);
    linearCost_ = product(program_.cost, s.values);
    dualValue_ = product(program_.rhs, s.duals);
    columnResidual_ = dualSum_;
    addTo(columnResidual_, 1, curvature_);
    addTo(columnResidual_, s.tau, program_.cost);
    rowResidual_ = activity_;
    addTo(rowResidual_, -s.tau, program_.rhs);
    gapResidual_ = s.kappa + quadraticCost_ / s.tau + linearCost_ + dualValue_;
  }

  // In terms of the unscaled program, but for the unit.
  double rowSize(const Vector& rows) const {
    double most = 0;
    for (int i = 0; i < program_.rows; ++i) most = std::max(most, std::abs(rows[i] / program_.rowFactor[i]));
    return most;
  }
  double columnSize(const Vector& columns) const {
    double most = 0;
    for (int j = 0; j < program_.columns; ++j)
      most = std::max(most, std::abs(columns[j] / program_.columnFactor[j]));
    return most / program_.costFactor;
  }

  // Keeps the iterate if it is the best so far; true when it has converged or proves that there is no
  // solution.
  bool checkConvergence() {
    const State& s = state_;
    const double cost = program_.costFactor, scaleOfObjective = program_.unit / cost;
    const double primal = (quadraticCost_ / s.tau / 2 + linearCost_) / s.tau * scaleOfObjective;
    const double dual = -(quadraticCost_ / s.tau / 2 + dualValue_) / s.tau * scaleOfObjective;
    const double rowError =
        rowSize(rowResidual_) /
        std::max(s.tau / program_.unit, rowSize(activity_) + s.tau * rowSize(program_.rhs));
    const double columnError =
        columnSize(columnResidual_) /
        std::max(s.tau, columnSize(dualSum_) + columnSize(curvature_) + s.tau * columnSize(program_.cost));
    const double gap = std::abs(primal - dual) / std::max(1.0, std::min(std::abs(primal), std::abs(dual)));
    // Small residuals can change the objective much where values are huge.
    const double residualCost =
        (std::abs(product(columnResidual_, s.values)) + std::abs(product(rowResidual_, s.duals))) /
        (s.tau * s.tau) * scaleOfObjective / scaleOf(primal);
    const double error = std::max({rowError, columnError, gap, residualCost});
    now_.iterations = result_.iterations;
    now_.objective = program_.sense * primal + program_.constant;
    now_.infeasibility = rowSize(rowResidual_) / s.tau * program_.unit;
    idle_ = error < bestError_ / 2 ? 0 : idle_ + 1;
    if (error < bestError_) {
      bestError_ = error;
      best_ = s;
      result_.bound = dual;
    }
    if (bestError_ < WANTED) return ++finishing_ > FINISHING_STEPS;
    if (bestError_ < GOOD && idle_ == MOST_IDLE_STEPS) return true;
    // The duals prove it for all points up to some size, in the scaled program and in the given one.
    if (std::max(largest(dualSum_), columnSize(dualSum_) * cost) < PROOF * -dualValue_) {
      result_.outcome = ConeOutcome::Infeasible;
      return true;
    }
    if (linearCost_ < 0 && columnSize(curvature_) * cost < PROOF * program_.unit * -linearCost_ &&
        rowSize(activity_) < PROOF * -linearCost_) {
      result_.outcome = ConeOutcome::Unbounded;
      return true;
    }
    return false;
  }

  // In terms of the given program.
  void describeBest() {
    State& s = best_;
    if (s.values.empty()) return;
    for (Vector* const part : {&s.values, &s.slacks, &s.duals})
      for (double& value : *part) value /= s.tau;
    if (result_.outcome == ConeOutcome::Optimal) moveOntoBindingRows(program_, s.duals, s.values, s.slacks);
    for (int j = 0; j < program_.columns; ++j) s.values[j] *= program_.columnFactor[j] * program_.unit;
    for (int i = 0; i < program_.rows; ++i) {
      s.slacks[i] *= program_.unit / program_.rowFactor[i];
      s.duals[i] *= program_.rowFactor[i] / program_.costFactor;
    }
    result_.values = std::move(s.values);
    result_.slacks = std::move(s.slacks);
    result_.duals = std::move(s.duals);
  }

  // The error that a step may have: negligible relative to the residuals.
  double allowedError() const {
    return ERROR_OF_STEP * std::max(largest(columnResidual_), largest(rowResidual_));
  }

  // The Newton direction that reduces all residuals by the share `1 - centring`, while slacks and duals go
  // for the target, and tau times kappa falls by `tauKappa`.
  bool findDirection(double centring, double tauKappa) {
    const State& s = state_;
    State& direction = direction_;
    const double share = 1 - centring;
    task_.top.assign(program_.columns, 0);
    task_.bottom.assign(program_.rows, 0);
    addTo(task_.top, -share, columnResidual_);
    addTo(task_.bottom, -share, rowResidual_);
    if (!equations_->solve(task_, allowedError(), direction.values, direction.duals)) return false;

    const double upper = -share * gapResidual_ + tauKappa / s.tau -
                         2 * product(curvature_, direction.values) / s.tau -
                         product(program_.cost, direction.values) - product(program_.rhs, direction.duals);
    direction.tau = upper / tauSlope_;
    direction.kappa = -(tauKappa + s.kappa * direction.tau) / s.tau;
    addTo(direction.values, direction.tau, unitValues_);
    addTo(direction.duals, direction.tau, unitDuals_);

    // From the rows and not from the duals, so that rounding can't make the rows' residuals grow.
    direction.slacks.assign(program_.rows, 0);
    addTo(direction.slacks, -share, rowResidual_);
    addTo(direction.slacks, direction.tau, program_.rhs);
    addProduct(program_.matrix, direction.values, -1, direction.slacks);
    for (const auto& [first, cone] : cones_)
      if (cone->degree() == 0) std::fill_n(&direction.slacks[first], cone->size(), 0.0);
    return std::isfinite(direction.tau);
  }

  // How values and duals change with a step of 1 in tau, and the slope of the last equation along it.
  bool prepareTauStep() {
    StepTask task{program_.cost, program_.rhs, Vector(program_.rows)};
    for (double& c : task.top) c = -c;
    if (!equations_->solve(task, allowedError(), unitValues_, unitDuals_)) return false;
    // Where rows contradict each other, these duals depend on the regularization: only products with the
    // rows' own numbers are consistent with them.
    Vector off = state_.values;
    for (double& x : off) x /= state_.tau;
    addTo(off, -1, unitValues_);
    tauSlope_ = quadraticForm(unitValues_) - quadraticForm(off) + product(program_.cost, unitValues_) +
                product(program_.rhs, unitDuals_) - state_.kappa / state_.tau;
    // But for rounding, it is never above this.
    tauSlope_ = std::min(tauSlope_, -state_.kappa / state_.tau);
    return std::isfinite(tauSlope_);
  }

  double quadraticForm(const Vector& values) const {
    Vector image(program_.columns);
    addProduct(program_.quadratic, values, 1, image);
    return product(values, image);
  }

  double longestStep() const {
    const State& direction = direction_;
    double most = 1 / SHARE_OF_STEP;
    for (const auto& [first, cone] : cones_)
      most = std::min(most, cone->longestStep(&direction.slacks[first], &direction.duals[first]));
    if (direction.tau < 0) most = std::min(most, -state_.tau / direction.tau);
    if (direction.kappa < 0) most = std::min(most, -state_.kappa / direction.kappa);
    return most;
  }

  bool step() {
    const State& s = state_;
    if (!equations_->factorize() || !prepareTauStep()) return false;
    const double mean = (product(s.slacks, s.duals) + s.tau * s.kappa) / (degree_ + 1);
    task_.target.resize(program_.rows);
    const auto setTarget = [&](double wanted) {
      for (const auto& [first, cone] : cones_)
        cone->getTarget(wanted, &direction_.slacks[first], &direction_.duals[first], &task_.target[first]);
    };
    direction_.slacks.assign(program_.rows, 0);
    direction_.duals.assign(program_.rows, 0);
    setTarget(0);
    if (!findDirection(0, s.tau * s.kappa)) return false;
    const double predicted = std::min(1.0, longestStep());
    const double centring = std::max(LEAST_CENTRING, std::pow(1 - predicted, 2));
    setTarget(centring * mean);
    const double tauKappa = s.tau * s.kappa + direction_.tau * direction_.kappa - centring * mean;
    if (!findDirection(centring, tauKappa)) return false;
    return move(std::lerp(CAREFUL_SHARE, SHARE_OF_STEP, predicted) * longestStep());
  }

  // Shortens the step where rounding would lead out of a cone.
  bool move(double length) {
    const State& direction = direction_;
    before_ = state_;
    for (; length > SMALLEST_STEP; length *= SHORTER) {
      addTo(state_.values, length, direction.values);
      addTo(state_.slacks, length, direction.slacks);
      addTo(state_.duals, length, direction.duals);
      state_.tau += length * direction.tau;
      state_.kappa += length * direction.kappa;
      if (state_.tau > 0 && scale()) return true;
      state_ = before_;
    }
    return false;
  }

  const BalancedProgram program_;
  RunWatch& watch_;
  Progress& now_;
  std::vector<PlacedCone> cones_;
  int degree_ = 0;
  std::optional<SchurComplement> equations_;

  State state_, direction_, before_, best_;
  StepTask task_;  // whose solution is the direction
  Vector curvature_, dualSum_,
      activity_;  // P x, A'y and A x + s, for values x, duals y and slacks s
  double quadraticCost_ = 0, linearCost_ = 0, dualValue_ = 0;
  Vector columnResidual_, rowResidual_;
  double gapResidual_ = 0;
  Vector unitValues_, unitDuals_;
  double tauSlope_ = 0;
  double bestError_ = std::numeric_limits<double>::infinity();
  int idle_ = 0;       // steps since the errors were halved
  int finishing_ = 0;  // steps since the point was good enough
  ConePoint result_;
};

}  // namespace

ConePoint solveConeProgram(const ConeProgram& program, RunWatch& watch, Progress& now, int mostIterations) {
  return InteriorMethod(program, watch, now).run(mostIterations);
}

}  // namespace karst::nimba
