// An interior-point method on the homogeneous form of the problem: beside the point it carries a scale for
// it. Where the scale stays above 0, the point divided by it is optimal; where it vanishes, the point proves
// that there is no solution. Steps are Mehrotra's, in the scaling of Nesterov and Todd.
#include "links/nimba/conic/cone_program.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>

#include "links/nimba/conic/step_equations.h"

namespace karst::nimba {
namespace {

using Vector = std::vector<double>;

constexpr int MOST_ITERATIONS = 200;
constexpr int BALANCING_ROUNDS = 15;
constexpr int MOST_REFINEMENTS = 6;
constexpr double SHARE_OF_STEP = 0.99;  // of the way to the border of the cones
constexpr double SMALLEST_STEP = 1e-7;  // below it, rounding has the upper hand
constexpr int FINISHING_STEPS = 4;      // where an optimum is flat, values need them for their last digits
constexpr double WANTED = 1e-10;        // relative errors at which little is left to do,
constexpr double GOOD = 1e-6;           // those that an optimal point may have,
constexpr double USABLE = 1e-4;         // and a feasible one
constexpr double PROOF = 1e-8;          // of a proof that there is no solution

double product(const Vector& a, const Vector& b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

double largest(const Vector& values) {
  double most = 0;
  for (const double value : values) most = std::max(most, std::abs(value));
  return most;
}

void addTo(Vector& sum, double factor, const Vector& values) {
  for (size_t i = 0; i < sum.size(); ++i) sum[i] += factor * values[i];
}

// out += factor * matrix * x, or with the matrix transposed.
void addProduct(const SparseMatrix& matrix, const Vector& x, double factor, Vector& out) {
  for (size_t j = 0; j < x.size(); ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      out[matrix.row[k]] += factor * matrix.value[k] * x[j];
}
void addTransposed(const SparseMatrix& matrix, const Vector& z, double factor, Vector& out) {
  for (size_t j = 0; j < out.size(); ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      out[j] += factor * matrix.value[k] * z[matrix.row[k]];
}
void addProduct(const std::vector<QuadraticTerm>& terms, const Vector& x, double factor, Vector& out) {
  for (const QuadraticTerm& term : terms) {
    out[term.column1] += factor * term.coefficient * x[term.column2];
    if (term.column1 != term.column2) out[term.column2] += factor * term.coefficient * x[term.column1];
  }
}

// The program with columns, rows and objective multiplied by factors that bring its numbers close to 1. The
// rows of one cone have one factor, except where each row is a cone of its own.
struct BalancedProgram : ConeProgram {
  explicit BalancedProgram(const ConeProgram& given)
      : ConeProgram(given), columnFactor(given.columns, 1.0), rowFactor(given.rows, 1.0) {
    for (int round = 0; round < BALANCING_ROUNDS; ++round) balance();
    const double size = std::max(largest(cost), 1e-8);
    costFactor = 1 / size;
    for (double& c : cost) c *= costFactor;
    for (QuadraticTerm& term : quadratic) term.coefficient *= costFactor;
  }

  Vector columnFactor, rowFactor;
  double costFactor = 1;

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

// Everything that moves: values, slacks and prices, their scale, and the scale's own partner.
struct State {
  Vector values, slacks, prices;
  double scale = 1, partner = 1;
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
    state_.prices = state_.slacks;
  }

  ConePoint run() {
    for (; result_.iterations < MOST_ITERATIONS && !watch_.shallStop(); ++result_.iterations) {
      computeResiduals();
      if (judge() || !step()) break;
    }
    if (result_.outcome == ConeOutcome::Failed && bestError_ < USABLE && watch_.reason() == NB_OK)
      result_.outcome = bestError_ < GOOD ? ConeOutcome::Optimal : ConeOutcome::Feasible;
    return std::move(result_);
  }

 private:
  bool factorize() {
    for (const auto& [first, cone] : cones_)
      if (!cone->scale(&state_.slacks[first], &state_.prices[first])) return false;
    return equations_->factorize();
  }

  // Solves for a step of values and prices; what the equations were changed by is put right afterwards.
  bool solve(const Vector& top, const Vector& bottom, Vector& values, Vector& prices) {
    const double size = std::max({largest(top), largest(bottom), 1e-300});
    values.assign(program_.columns, 0);
    prices.assign(program_.rows, 0);
    double lastError = std::numeric_limits<double>::infinity();
    Vector above = top, below = bottom, newValues, newPrices;
    for (int round = 0; round < MOST_REFINEMENTS; ++round) {
      if (!equations_->solve(above, below, newValues, newPrices)) return false;
      addTo(newValues, 1, values);
      addTo(newPrices, 1, prices);

      above = top;
      below = bottom;
      Vector moved = newPrices;
      addProduct(program_.quadratic, newValues, -1, above);
      addTransposed(program_.matrix, newPrices, -1, above);
      addProduct(program_.matrix, newValues, -1, below);
      for (const auto& [first, cone] : cones_) cone->turnPrice(&moved[first]);
      addTo(below, 1, moved);
      const double newError = std::max(largest(above), largest(below));
      if (!(newError < lastError)) break;
      values = newValues;
      prices = newPrices;
      if (newError < 1e-13 * size || newError > 0.5 * lastError) break;
      lastError = newError;
    }
    return true;
  }

  // How far the state is from the homogeneous equations.
  void computeResiduals() {
    const State& s = state_;
    curvature_.assign(program_.columns, 0);
    addProduct(program_.quadratic, s.values, 1, curvature_);
    priceSum_.assign(program_.columns, 0);
    addTransposed(program_.matrix, s.prices, 1, priceSum_);
    activity_ = s.slacks;
    addProduct(program_.matrix, s.values, 1, activity_);

    square_ = product(s.values, curvature_);
    linear_ = product(program_.cost, s.values);
    worth_ = product(program_.rhs, s.prices);
    columnResidual_ = priceSum_;
    addTo(columnResidual_, 1, curvature_);
    addTo(columnResidual_, s.scale, program_.cost);
    rowResidual_ = activity_;
    addTo(rowResidual_, -s.scale, program_.rhs);
    gapResidual_ = s.partner + square_ / s.scale + linear_ + worth_;
  }

  // In the terms of the program that was given.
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

  // Keeps the state if it is the best so far; true when the method has reached its end.
  bool judge() {
    const State& s = state_;
    const double cost = program_.costFactor;
    const double primal = (square_ / s.scale / 2 + linear_) / s.scale / cost;
    const double dual = -(square_ / s.scale / 2 + worth_) / s.scale / cost;
    const double rowError =
        rowSize(rowResidual_) / std::max(s.scale, rowSize(activity_) + s.scale * rowSize(program_.rhs));
    const double columnError =
        columnSize(columnResidual_) / std::max(s.scale, columnSize(priceSum_) + columnSize(curvature_) +
                                                            s.scale * columnSize(program_.cost));
    const double gap = std::abs(primal - dual) / std::max(1.0, std::min(std::abs(primal), std::abs(dual)));
    // Small as they are, residuals of large values can be worth much.
    const double unpaid =
        (std::abs(product(columnResidual_, s.values)) + std::abs(product(rowResidual_, s.prices))) /
        (s.scale * s.scale * cost) / std::max(1.0, std::abs(primal));
    const double error = std::max({rowError, columnError, gap, unpaid});
    now_.iterations = result_.iterations;
    now_.objective = program_.sense * primal + program_.constant;
    now_.infeasibility = rowSize(rowResidual_) / s.scale;
    if (error < bestError_) {
      bestError_ = error;
      keep(dual);
    }
    if (bestError_ < WANTED) return ++finishing_ > (program_.toLastDigit ? FINISHING_STEPS : 0);
    if (columnError < PROOF && dual > program_.cutoff) {
      result_.outcome = ConeOutcome::Infeasible;
      return true;
    }
    if (worth_ < 0 && columnSize(priceSum_) * cost < PROOF * -worth_) {
      result_.outcome = ConeOutcome::Infeasible;
      return true;
    }
    if (linear_ < 0 && columnSize(curvature_) * cost < PROOF * -linear_ &&
        rowSize(activity_) < PROOF * -linear_) {
      result_.outcome = ConeOutcome::Unbounded;
      return true;
    }
    return false;
  }

  void keep(double bound) {
    const State& s = state_;
    result_.bound = bound;
    result_.values.resize(program_.columns);
    result_.slacks.resize(program_.rows);
    result_.prices.resize(program_.rows);
    for (int j = 0; j < program_.columns; ++j)
      result_.values[j] = s.values[j] * program_.columnFactor[j] / s.scale;
    for (int i = 0; i < program_.rows; ++i) {
      result_.slacks[i] = s.slacks[i] / program_.rowFactor[i] / s.scale;
      result_.prices[i] = s.prices[i] * program_.rowFactor[i] / program_.costFactor / s.scale;
    }
  }

  struct Direction : State {
    Vector scaledSlacks, scaledPrices;
  };

  // The step that takes away the share `1 - centring` of all residuals; `products` is what it does to those
  // of slacks and prices, in scaled terms.
  bool findDirection(double centring, const Vector& products, double scaleProduct, Direction& direction) {
    const State& s = state_;
    const double share = 1 - centring;
    Vector turned = products;
    for (const auto& [first, cone] : cones_) {
      cone->divideByPoint(&turned[first]);
      cone->unscaleSlack(&turned[first]);
    }
    Vector top(program_.columns), bottom = turned;
    addTo(top, -share, columnResidual_);
    addTo(bottom, -share, rowResidual_);
    if (!solve(top, bottom, direction.values, direction.prices)) return false;

    const double upper = -share * gapResidual_ + scaleProduct / s.scale -
                         2 * product(curvature_, direction.values) / s.scale -
                         product(program_.cost, direction.values) - product(program_.rhs, direction.prices);
    direction.scale = upper / scaleSlope_;
    direction.partner = -(scaleProduct + s.partner * direction.scale) / s.scale;
    addTo(direction.values, direction.scale, unitValues_);
    addTo(direction.prices, direction.scale, unitPrices_);

    // From the rows, not from the prices: so rounding can't lead away from the rows.
    direction.slacks.assign(program_.rows, 0);
    addTo(direction.slacks, -share, rowResidual_);
    addTo(direction.slacks, direction.scale, program_.rhs);
    addProduct(program_.matrix, direction.values, -1, direction.slacks);
    direction.scaledPrices = direction.prices;
    direction.scaledSlacks = direction.slacks;
    for (const auto& [first, cone] : cones_) {
      if (cone->degree() == 0) std::fill_n(&direction.slacks[first], cone->size(), 0.0);
      cone->scalePrice(&direction.scaledPrices[first]);
      cone->scaleSlack(&direction.scaledSlacks[first]);
    }
    return std::isfinite(direction.scale);
  }

  // What a step of 1 in the scale does to values and prices, and the slope of the last equation along it.
  bool prepareScaleStep() {
    Vector top = program_.cost;
    for (double& c : top) c = -c;
    if (!solve(top, program_.rhs, unitValues_, unitPrices_)) return false;
    // Where rows contradict each other, the regularization decides these prices: only products with the rows'
    // own numbers fit to them.
    Vector off = state_.values;
    for (double& x : off) x /= state_.scale;
    addTo(off, -1, unitValues_);
    scaleSlope_ = curve(unitValues_) - curve(off) + product(program_.cost, unitValues_) +
                  product(program_.rhs, unitPrices_) - state_.partner / state_.scale;
    return scaleSlope_ < 0;
  }

  double curve(const Vector& values) const {
    Vector bent(program_.columns);
    addProduct(program_.quadratic, values, 1, bent);
    return product(values, bent);
  }

  double longestStep(const Direction& direction) const {
    double most = 1 / SHARE_OF_STEP;
    for (const auto& [first, cone] : cones_)
      for (const Vector* step : {&direction.scaledSlacks, &direction.scaledPrices})
        most = std::min(most, cone->longestStep(&(*step)[first]));
    if (direction.scale < 0) most = std::min(most, -state_.scale / direction.scale);
    if (direction.partner < 0) most = std::min(most, -state_.partner / direction.partner);
    return most;
  }

  bool step() {
    State& s = state_;
    if (!factorize() || !prepareScaleStep()) return false;
    const double mean = (product(s.slacks, s.prices) + s.scale * s.partner) / (degree_ + 1);
    Vector point(program_.rows), products(program_.rows), unit(program_.rows), correction(program_.rows);
    for (const auto& [first, cone] : cones_) {
      cone->getScaledPoint(&point[first]);
      cone->setUnit(&unit[first]);
      cone->multiply(&point[first], &point[first], &products[first]);
    }
    Direction direction;
    if (!findDirection(0, products, s.scale * s.partner, direction)) return false;
    const double centring = std::pow(1 - std::min(1.0, longestStep(direction)), 3);

    for (const auto& [first, cone] : cones_)
      cone->multiply(&direction.scaledSlacks[first], &direction.scaledPrices[first], &correction[first]);
    addTo(products, 1, correction);
    addTo(products, -centring * mean, unit);
    const double scaleProduct = s.scale * s.partner + direction.scale * direction.partner - centring * mean;
    if (!findDirection(centring, products, scaleProduct, direction)) return false;
    const double length = SHARE_OF_STEP * longestStep(direction);
    if (!(length > SMALLEST_STEP)) return false;
    addTo(s.values, length, direction.values);
    addTo(s.slacks, length, direction.slacks);
    addTo(s.prices, length, direction.prices);
    s.scale += length * direction.scale;
    s.partner += length * direction.partner;
    return s.scale > 0;
  }

  const BalancedProgram program_;
  RunWatch& watch_;
  Progress& now_;
  std::vector<PlacedCone> cones_;
  int degree_ = 0;
  std::optional<StepEquations> equations_;

  State state_;
  Vector curvature_, priceSum_,
      activity_;  // P x, the matrix times prices, and times values with slacks added
  double square_ = 0, linear_ = 0, worth_ = 0;
  Vector columnResidual_, rowResidual_;
  double gapResidual_ = 0;
  Vector unitValues_, unitPrices_;
  double scaleSlope_ = 0;
  double bestError_ = std::numeric_limits<double>::infinity();
  int finishing_ = 0;  // steps since the point was good enough
  ConePoint result_;
};

}  // namespace

ConePoint solveConeProgram(const ConeProgram& program, RunWatch& watch, Progress& now) {
  return InteriorMethod(program, watch, now).run();
}

}  // namespace karst::nimba
