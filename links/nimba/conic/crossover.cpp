/*
 * Refines the solution of a quadratic program by guessing which rows bind, then solving the
 * optimality conditions with those rows as equations. The guess compares each dual with its slack;
 * rounds of a regularised linear solve then add the rows that the new values violate. All of this
 * works on a copy, and the caller's values and slacks are replaced together only if the rounds
 * succeed and the objective is no worse beyond rounding.
 */
#include "links/nimba/conic/crossover.h"

#include "links/nimba/conic/products.h"
#include "links/nimba/conic/symmetric_factors.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

using Vector = std::vector<double>;

constexpr double UNDECIDED = 1e-6;       // for slacks and duals, of a balanced program
constexpr double REGULARIZATION = 1e-7;  // corrections remove what it changes
constexpr int MOST_CORRECTIONS = 30, MOST_ROUNDS = 5;
constexpr double EXACT = 1e-13, FEASIBLE = 1e-10;  // relative to the numbers in the rows

class Crossover {
 public:
  Crossover(const ConeProgram& program, const Vector& duals, const Vector& values, const Vector& slacks)
      : program_(program), values_(values), binds_(program.rows) {
    int row = 0;
    for (const ConeProgram::Block& block : program.cones)
      for (const int end = row + block.size; row < end; ++row) {
        const bool isEquation = block.kind == ConeKind::Zero;
        // The larger of the two decides: a dual of 3e-5 with a slack of 2e-5 binds. As both exceed
        // UNDECIDED, that row also makes the program undecided, while a dual of 4 with a slack of
        // 1e-9 doesn't.
        binds_[row] = isEquation || duals[row] > slacks[row];
        isUndecided_ |= !isEquation && std::min(duals[row], slacks[row]) > UNDECIDED;
      }
  }

  bool isUndecided() const { return isUndecided_; }

  // Rows that the new values violate bind, too.
  bool run() {
    // Binding rows are never released, and each round starts from the values of the last one.
    for (int round = 0; round < MOST_ROUNDS; ++round) {
      if (!solve()) return false;
      slacks_ = slacksOf(values_);
      bool isFeasible = true;
      for (int i = 0; i < program_.rows; ++i) {
        const double room = FEASIBLE * scaleOf(program_.rhs[i]);
        // The corrections may end without meeting the equations, for instance where binding rows
        // contradict each other.
        if (binds_[i] && std::abs(slacks_[i]) > room) return false;
        if (binds_[i] || slacks_[i] >= -room) continue;
        isFeasible = false;
        binds_[i] = true;
      }
      if (isFeasible) return true;
    }
    return false;
  }

  const Vector& values() const { return values_; }
  // In the cones, without rounding errors.
  Vector slacks() const {
    Vector slacks(program_.rows);
    for (int i = 0; i < program_.rows; ++i)
      if (!binds_[i]) slacks[i] = std::max(slacks_[i], 0.0);
    return slacks;
  }

 private:
  Vector slacksOf(const Vector& values) const {
    Vector slacks = program_.rhs;
    addProduct(program_.matrix, values, -1, slacks);
    return slacks;
  }

  // The optimum where the binding rows are equations. Some may depend on the others, so the system is
  // regularised, and corrections of the residual lead to a solution.
  bool solve() {
    // Columns come first among the unknowns, then the duals of binding rows. With 3 columns and
    // rows 1 and 3 of 4 binding, placeOf is -1, 3, -1, 4 and there are 5 unknowns.
    std::vector<int> placeOf(program_.rows, -1), rows, columns;
    int unknowns = program_.columns;
    for (int i = 0; i < program_.rows; ++i)
      if (binds_[i]) placeOf[i] = unknowns++;
    Vector entries;
    const auto add = [&](int row, int column, double value) {
      // Only the lower triangle of the symmetric system is stored.
      rows.push_back(std::max(row, column));
      columns.push_back(std::min(row, column));
      entries.push_back(value);
    };
    // Pivots are expected to be positive for columns and negative for rows, which the signs of the
    // regularization ensure for a convex objective.
    std::vector<bool> isPositive(unknowns);
    for (int i = 0; i < unknowns; ++i) {
      isPositive[i] = i < program_.columns;
      add(i, i, isPositive[i] ? REGULARIZATION : -REGULARIZATION);
    }
    for (const QuadraticTerm& term : program_.quadratic) add(term.column1, term.column2, term.coefficient);
    for (int j = 0; j < program_.columns; ++j)
      for (int k = program_.matrix.start[j]; k < program_.matrix.start[j + 1]; ++k)
        if (const int place = placeOf[program_.matrix.row[k]]; place >= 0)
          add(place, j, program_.matrix.value[k]);
    SymmetricFactors factors(rows, columns, std::move(isPositive));
    factors.values = std::move(entries);
    if (!factors.factorize()) return false;

    Vector duals(program_.rows);
    for (int round = 0; round < MOST_CORRECTIONS; ++round) {
      // The residual is taken from the unregularised conditions, so the regularization affects the
      // steps but not the point they converge to. Duals of other rows stay 0 and add nothing here.
      Vector residual(program_.columns);
      addTo(residual, -1, program_.cost);
      addProduct(program_.quadratic, values_, -1, residual);
      addTransposed(program_.matrix, duals, -1, residual);
      const Vector slacks = slacksOf(values_);
      residual.resize(unknowns);
      for (int i = 0; i < program_.rows; ++i)
        if (binds_[i]) residual[placeOf[i]] = slacks[i];
      if (largest(residual) <= EXACT * std::max(1.0, largest(values_))) break;
      // Overwrites the residual with the step for values and duals.
      if (!factors.solve(residual)) return false;
      for (int j = 0; j < program_.columns; ++j) values_[j] += residual[j];
      for (int i = 0; i < program_.rows; ++i)
        if (binds_[i]) duals[i] += residual[placeOf[i]];
    }
    return true;
  }

  const ConeProgram& program_;
  Vector values_, slacks_;
  std::vector<bool> binds_;  // by row
  bool isUndecided_ = false;
};

double objectiveOf(const ConeProgram& program, const Vector& values) {
  Vector curvature(program.columns);
  addProduct(program.quadratic, values, 0.5, curvature);
  addTo(curvature, 1, program.cost);
  return product(curvature, values);
}

}  // namespace

void moveOntoBindingRows(const ConeProgram& program, const Vector& duals, Vector& values, Vector& slacks) {
  if (program.quadratic.empty() || !std::ranges::all_of(program.cones, [](const ConeProgram::Block& block) {
        return block.kind == ConeKind::Zero || block.kind == ConeKind::Nonnegative;
      }))
    return;
  Crossover crossover(program, duals, values, slacks);
  if (!crossover.isUndecided() || !crossover.run()) return;
  constexpr double rounding = 1e-9;
  const double before = objectiveOf(program, values), after = objectiveOf(program, crossover.values());
  // Written as a negation so that a NaN objective is rejected too. With -200 before, up to -200 +
  // 2e-7 is accepted.
  if (!(after <= before + rounding * std::abs(before))) return;
  values = crossover.values();
  slacks = crossover.slacks();
}

}  // namespace karst::nimba
