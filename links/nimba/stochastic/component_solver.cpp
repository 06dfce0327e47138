/*
 * Solves one linear problem repeatedly for changing right-hand sides, costs and coefficients.
 * `solve` first checks whether a basis with a stored inverse is optimal for the new numbers, and
 * otherwise runs Clp from the caller's basis and may store the basis it ends with. If Clp finds no
 * optimum, a second model with penalised violations tells infeasible from unbounded. Both Clp
 * models are loaded when first needed, and again after `freeSimplex` has dropped them.
 */
#include "links/nimba/stochastic/component_solver.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "links/nimba/lapack.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// The inverses are dense, and trying more of them takes longer than the simplex method.
constexpr int MOST_ROWS = 30, MOST_COLUMNS = 100;
constexpr size_t MOST_BASES = 32;

// The margin grows with the limit. Swapped arguments test the other direction: isAbove(0, x) is
// true where x is clearly negative.
bool isAbove(double value, double limit) {
  constexpr double margin = 1e-8;
  return value > limit + margin * scaleOf(limit);
}

}  // namespace

ComponentSolver::ComponentSolver(NBmodel& model, const ModelData& data, const std::vector<Place>& changing)
    : model_(model), data_(data), changing_(changing), log_(model, 0) {}

void ComponentSolver::solve(const double* rhs, const double* cost, const double* coefficients,
                            std::span<unsigned char> basis, Answer& answer) {
  answer.outcome = Outcome::Solved;
  // The coefficients aren't passed on, because `keepBasis` stores nothing for problems in which
  // they change.
  if (!tryKnownBases(rhs, cost, basis, answer)) {
    if (!simplex_) simplex_ = load(data_);
    std::copy_n(cost, data_.columns, simplex_->objective());
    apply(rhs, coefficients, *simplex_);
    if (basis[0] != UNKNOWN_BASIS) useBasis({basis.begin(), basis.end()}, *simplex_);
    const bool isSolved = resolve(*simplex_);
    // The basis is handed back even if the solve failed. It comes from this model and not from the
    // elastic one, whose additional columns wouldn't fit the span.
    std::ranges::copy(basisOf(*simplex_), basis.begin());
    if (!isSolved) {
      // Phase 1: no costs but a penalty of 1 for each unit by which a row is violated. If none is, the
      // problem was unbounded.
      if (!elastic_) elastic_ = loadElastic();
      // For rows x <= 2 and x >= 5, the smallest sum of violations is 3, so the problem is
      // infeasible and 3 becomes the value.
      apply(rhs, coefficients, *elastic_);
      constexpr double tolerance = 1e-7;
      answer.outcome = resolve(*elastic_) && elastic_->objectiveValue() > tolerance ? Outcome::Infeasible
                                                                                    : Outcome::Unbounded;
      answer.value = elastic_->objectiveValue();
      return take(*elastic_, answer);
    }
    take(*simplex_, answer);
    keepBasis(basis);
  }
  // Stored bases yield no objective value, so it is computed from the solution for both ways of
  // solving.
  answer.value = std::inner_product(cost, cost + data_.columns, answer.primal.begin(), 0.0);
}

void ComponentSolver::freeSimplex() {
  // Without stored bases each solve needs Clp, and a full list can't learn the bases it lacks, so
  // in both cases the loaded models are kept.
  if (known_.empty() || known_.size() == MOST_BASES) return;
  simplex_.reset();
  elastic_.reset();
}

bool ComponentSolver::tryKnownBases(const double* rhs, const double* cost, std::span<unsigned char> basis,
                                    Answer& answer) {
  // The basis of the caller's last solve is the likeliest to fit, so it is tried first. Once the
  // list is full, it is the only one tried.
  const auto last = std::ranges::find_if(
      known_, [&](const KnownBasis& known) { return std::ranges::equal(known.states, basis); });
  if (last != known_.end() && isOptimal(*last, rhs, cost, answer)) return true;
  if (known_.size() == MOST_BASES) return false;
  // Failed attempts leave partial results in `answer`. They do no harm, since the next attempt or
  // `take` overwrites them.
  const auto found = std::ranges::find_if(
      known_, [&](const KnownBasis& known) { return isOptimal(known, rhs, cost, answer); });
  if (found == known_.end()) return false;
  std::ranges::copy(found->states, basis.begin());
  return true;
}

// Computes the solution at this basis. False if it isn't optimal: a limit, or the sign of a dual value or
// reduced cost, is violated by more than a margin.
bool ComponentSolver::isOptimal(const KnownBasis& basis, const double* rhs, const double* cost,
                                Answer& answer) const {
  // Example: minimise -x with x in [0, 10] and a row x <= 4. With x basic, the dual is -1 and x =
  // 4, which is optimal. With a right-hand side of 12, x = 12 breaks its bound, but the basis of
  // the slack fits: x goes to 10 and the slack is 2.
  const int rows = data_.rows, columns = data_.columns;
  answer.dual.assign(rows, 0);
  for (int i = 0; i < rows; ++i) {
    // The duals are the basic costs times the inverse. Element i * rows + k belongs to basic
    // variable k and row i, and slacks cost nothing.
    double& dual = answer.dual[i];
    for (int k = 0; k < rows; ++k)
      if (basis.basic[k] < columns) dual += basis.inverse[i * rows + k] * cost[basis.basic[k]];
    if ((data_.rowType[i] == 'L' && isAbove(dual, 0)) || (data_.rowType[i] == 'G' && isAbove(0, dual)))
      return false;
  }
  // The fixed size suffices because `keepBasis` stores no basis with more than MOST_ROWS rows.
  double rest[MOST_ROWS];  // of the right-hand sides
  std::copy_n(rhs, rows, rest);
  answer.primal.resize(columns);
  answer.reducedCost.assign(columns, 0);
  for (int j = 0; j < columns; ++j) {
    if (basis.states[j] == ClpSimplex::basic) continue;
    const auto forEachEntry = [&](auto visit) {
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
        visit(data_.matrix.row[k], data_.matrix.value[k]);
    };
    double& reducedCost = answer.reducedCost[j] = cost[j];
    forEachEntry([&](int row, double value) { reducedCost -= value * answer.dual[row]; });
    // The sign of the reduced cost picks the bound, and the stored state decides only where it is
    // about 0. A stored basis can therefore fit even if columns have moved to their other bound.
    const bool isUpper =
        isAbove(0, reducedCost) || (basis.states[j] == ClpSimplex::atUpperBound && !isAbove(reducedCost, 0));
    double& at = answer.primal[j] = isUpper ? data_.upper[j] : data_.lower[j];
    // With an infinite bound and a clear reduced cost, the objective could still improve, so the
    // basis isn't optimal. A free column without such a cost is put at 0.
    if (isInfinite(at)) {
      if (isAbove(std::abs(reducedCost), 0)) return false;
      at = 0;
    }
    forEachEntry([&](int row, double value) { rest[row] -= value * at; });
  }
  for (int k = 0; k < rows; ++k) {
    double value = 0;
    for (int i = 0; i < rows; ++i) value += basis.inverse[i * rows + k] * rest[i];
    if (const int column = basis.basic[k]; column < columns) {
      if (isAbove(value, data_.upper[column]) || isAbove(data_.lower[column], value)) return false;
      answer.primal[column] = value;
    } else {
      // A slack is the right-hand side less the row's value: at least 0 for 'L', at most 0 for 'G'
      // and 0 for an equation.
      const char type = data_.rowType[column - columns];
      if ((type != 'G' && isAbove(0, value)) || (type != 'L' && isAbove(value, 0))) return false;
    }
  }
  return true;
}

void ComponentSolver::keepBasis(std::span<const unsigned char> states) {
  const int rows = data_.rows, columns = data_.columns;
  // A stored inverse is valid only while the matrix stays the same, so changing coefficients rule
  // it out.
  if (!changing_.empty() || rows < 1 || rows > MOST_ROWS || columns > MOST_COLUMNS ||
      known_.size() == MOST_BASES)
    return;
  KnownBasis basis{{states.begin(), states.end()}, {}, std::vector<double>(static_cast<size_t>(rows) * rows)};
  for (int j = 0; j < columns + rows; ++j) {
    if (states[j] != ClpSimplex::basic) continue;
    const size_t begin = basis.basic.size() * rows;
    basis.basic.push_back(j);
    // One more basic variable than rows would write past the end of the inverse. With too few, a
    // column of zeros remains, which the factorisation reports as singular, and the basis is
    // dropped.
    if (basis.basic.size() > static_cast<size_t>(rows)) return;
    if (j >= columns)
      basis.inverse[begin + j - columns] = 1;
    else
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
        basis.inverse[begin + data_.matrix.row[k]] += data_.matrix.value[k];
  }
  std::vector<int> pivots(rows);
  int info = 0;
  // LAPACK expects the matrix column by column, as it was filled above, and replaces it first by
  // its factors and then by its inverse.
  dgetrf_(&rows, &rows, basis.inverse.data(), &rows, pivots.data(), &info);
  if (info == 0 && withWork([&](double* work, const int* length, int* result) {
                     dgetri_(&rows, basis.inverse.data(), &rows, pivots.data(), work, length, result);
                   }) == 0)
    known_.push_back(std::move(basis));
}

std::unique_ptr<ClpSimplex> ComponentSolver::load(const ModelData& data) {
  auto simplex = std::make_unique<ClpSimplex>();
  // Clp doesn't own this handler, so `log_` has to outlive the models. It does, as it is declared
  // before them in the class.
  simplex->passInMessageHandler(&log_);
  fillSimplex(model_, data, *simplex);
  return simplex;
}

std::unique_ptr<ClpSimplex> ComponentSolver::loadElastic() {
  ModelData data = data_;
  std::fill(data.cost.begin(), data.cost.end(), 0.0);
  for (int row = 0; row < data.rows; ++row)
    for (const double sign : {1.0, -1.0}) {
      // An 'L' row gets only a column with -1, a 'G' row only one with +1, and an equation gets
      // both. The bounds of the original columns stay strict.
      if (data.rowType[row] == (sign > 0 ? 'L' : 'G')) continue;
      data.cost.push_back(1);
      data.lower.push_back(0);
      data.upper.push_back(NB_INFINITY);
      data.matrix.row.push_back(row);
      data.matrix.value.push_back(sign);
      // New columns go behind the original ones, so the places in `changing_` stay valid and
      // `take` can cut the penalties off.
      data.matrix.start.push_back(static_cast<int>(data.matrix.row.size()));
      ++data.columns;
    }
  return load(data);
}

void ComponentSolver::apply(const double* rhs, const double* coefficients, ClpSimplex& simplex) const {
  for (int i = 0; i < data_.rows; ++i) {
    // The side that a row type leaves open isn't touched and keeps its value from loading.
    if (data_.rowType[i] != 'L') simplex.rowLower()[i] = rhs[i];
    if (data_.rowType[i] != 'G') simplex.rowUpper()[i] = rhs[i];
  }
  // The coefficients come in the order of `changing_`. The last argument makes Clp keep an entry
  // whose value is 0.
  for (const Place& place : changing_)
    simplex.modifyCoefficient(place.row, place.column, *coefficients++, true);
}

void ComponentSolver::take(const ClpSimplex& simplex, Answer& answer) const {
  const double *values = simplex.primalColumnSolution(), *duals = simplex.dualRowSolution(),
               *costs = simplex.dualColumnSolution();
  answer.primal.assign(values, values + data_.columns);
  answer.dual.assign(duals, duals + data_.rows);
  answer.reducedCost.assign(costs, costs + data_.columns);
}

}  // namespace karst::nimba
