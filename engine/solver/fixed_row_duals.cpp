/*
 * Completes the dual prices after a solver run for rows that were solved beforehand. Step 1 goes
 * through the rows that the solver had and passes their duals, times the derivatives, to the rows
 * that fixed the variables in them; it also sums up reduced costs for the other variables. If
 * these sums disagree with the solver's reduced costs, the solver library is asked for duals of
 * the full model instead. Otherwise step 2 finishes the fixed rows from the last to the first.
 */
#include <algorithm>
#include <cmath>
#include <memory>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/scalar_rows.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

/// Equations that were solved before the solver ran get no duals from it: computes them from the duals of the
/// rows that use the variables which these equations fixed.
class FixedRowDuals {
 public:
  explicit FixedRowDuals(KSTTYPE& ks)
      : ks_(ks),
        duals_(view(ks, ks.rows.dualPrice)),
        reducedCosts_(ks.vars.fixedCount + ks.vars.explicitCount + 1) {}

  // The variable at position p, up to fixedCount, was fixed by the row at position p. Duals of
  // these rows start at 0 because both steps add to them. False means an interrupt or a gradient
  // that isn't defined.
  bool run() {
    const int fixed = ks_.vars.fixedCount, rows = ks_.rows.count;
    for (int p = 1; p <= fixed; ++p) duals_[rowAt(p)] = 0;
    startProgressBox(ks_, rows - fixed, "Computing duals, step 1...");
    for (int p = fixed + 1; p <= rows; ++p) {
      const int row = rowAt(p);
      if (duals_[row] == 0) continue;
      if (!propagateDual(row, 0)) return false;
      moveProgressBox(p - fixed);
    }
    endProgressBox();
    // If the library fails here, step 2 still works, because solveWithFixedRows changes no dual
    // before it has succeeded.
    if (meetsKink() && solveWithFixedRows()) return true;
    startProgressBox(ks_, fixed, "Computing duals, step 2...");
    // Backwards, since a fixed row can use variables fixed earlier: its sum must be complete
    // before it is divided and passed on.
    for (int p = fixed; p >= 1; --p) {
      if (!propagateDual(rowAt(p), at(ks_, ks_.vars.slotAtPosition, p))) return false;
      moveProgressBox(fixed - p);
    }
    endProgressBox();
    return true;
  }

 private:
  int rowAt(int position) { return at(ks_, ks_.rows.rowAtPosition, position); }

  /// Passes a row's dual on to the rows that fixed its variables; `own` is the variable that this row fixed
  /// itself.
  bool propagateDual(int row, int own) {
    if (duals_[row] == 0) return true;
    const View<int> position = view(ks_, ks_.vars.positionOfSlot);
    if (interruptCode(ks_) != 0) return false;
    const RowGradient gradient = rowGradient(ks_, row);
    if (!gradient.defined) return false;
    if (own != 0) {
      double derivative = 0;
      for (const auto& [slot, d] : gradient.entries)
        if (slot == own) derivative = d;
      // With derivative 0 the row doesn't determine its variable at this point, and the dual
      // becomes infinity instead of a division by 0.
      duals_[row] = derivative == 0 ? ks_.run.infinity : duals_[row] / derivative;
    }
    for (const auto& [slot, derivative] : gradient.entries)
      if (slot != own && position[slot] <= ks_.vars.fixedCount)
        duals_[rowAt(position[slot])] -= derivative * duals_[row];
      else if (own == 0)
        reducedCosts_[position[slot]] += derivative * duals_[row];
    return true;
  }

  /// At a kink, the gradient is that of one side, and the solver's reduced costs don't follow from it.
  bool meetsKink() const {
    const View<int> slot = view(ks_, ks_.vars.slotAtPosition);
    const View<double> reducedCost = view(ks_, ks_.vars.reducedCostValue);
    constexpr double notable = 1e-3;
    // The tolerance is relative for large costs and absolute for small ones: 0.5 at a cost of 500,
    // but 0.001 at 0.2.
    for (int p = ks_.vars.fixedCount + 1; p < static_cast<int>(reducedCosts_.size()); ++p) {
      const double cost = reducedCost[slot[p]];
      if (std::abs(reducedCosts_[p] - cost) > notable * std::max(1.0, std::abs(cost))) return true;
    }
    return false;
  }

  /// Gives the solver library all rows, with the fixed variables as columns, and takes the duals of these.
  bool solveWithFixedRows() {
    const int fixed = ks_.vars.fixedCount, objective = ks_.rows.objectiveRow;
    const double infinity = ks_.run.infinity;
    ScalarModel model;
    buildColumns(ks_, model);
    // Fixed variables go in front as free continuous columns, so that column numbers follow
    // positions: the variable at position p is column p - 1.
    model.columnType.insert(model.columnType.begin(), fixed, 'C');
    model.lower.insert(model.lower.begin(), fixed, -infinity);
    model.upper.insert(model.upper.begin(), fixed, infinity);
    ScalarRow all;
    std::vector<int> rows;
    for (int p = 1; p <= ks_.rows.count; ++p) {
      const int row = rowAt(p), start = static_cast<int>(all.code.size());
      if (scalarizeRow(ks_, at(ks_, ks_.rows.firstCodeWord, row), rowFrame(ks_, row), all, true) != 0)
        return false;
      const int length = static_cast<int>(all.code.size()) - start;
      const Relation relation{at(ks_, ks_.rows.rowRelation, row)};
      // The objective has its own start and length and stays out of `rows`, whose order is that of
      // the library's rows and thus of `duals`.
      if (row == objective) {
        model.objectiveStart = start;
        model.objectiveLength = length;
        model.sense = relation == Relation::Minimize ? 1 : -1;
        continue;
      }
      rows.push_back(row);
      model.rowStart.push_back(start);
      model.rowLength.push_back(length);
      model.rowType.push_back(rowType(relation));
    }
    const View<int> position = view(ks_, ks_.vars.positionOfSlot), slot = view(ks_, ks_.vars.slotAtPosition);
    // Turns variable slots into column numbers. The walk goes from instruction to instruction,
    // because an operand may happen to equal the number of PUSHVAR.
    for (std::size_t i = 0; i < all.code.size();) {
      const ScalarInstruction instruction = readScalarInstruction(all.code, i);
      if (instruction.code == ScalarCode::PUSHVAR) all.code[i + 1] = position[all.code[i + 1]] - 1;
      i = instruction.next();
    }
    const int columns = static_cast<int>(reducedCosts_.size()) - 1;
    std::vector<double> values, duals(rows.size()), reducedCosts(columns);
    for (int p = 1; p <= columns; ++p) values.push_back(at(ks_, ks_.vars.variableValue, slot[p]));
    int code = 0;
    NBmodel* allRows = NBcreateModel(ks_.objects->environment, &code);
    if (code == 0)
      code = NBloadNLPCode(allRows, static_cast<int>(rows.size()), 1, columns,
                           static_cast<int>(all.numbers.size()), &model.sense, model.rowType.data(),
                           model.columnType.data(), all.code.data(), static_cast<int>(all.code.size()),
                           nullptr, all.numbers.data(), nullptr, &model.objectiveStart,
                           &model.objectiveLength, model.rowStart.data(), model.rowLength.data(),
                           model.lower.data(), model.upper.data());
    // Asks for duals at the values that the variables already have, without solving again.
    if (code == 0) code = NBgetDualsAt(allRows, values.data(), duals.data(), reducedCosts.data());
    NBdeleteModel(&allRows);
    if (code != 0) return false;
    // The library's signs depend on the direction: a dual of 3 is stored as -3 when minimising and
    // as 3 when maximising. Reduced costs take the opposite factor.
    for (std::size_t i = 0; i < rows.size(); ++i) duals_[rows[i]] = -model.sense * duals[i];
    for (int p = fixed + 1; p <= columns; ++p)
      at(ks_, ks_.vars.reducedCostValue, slot[p]) = model.sense * reducedCosts[p - 1];
    return true;
  }

  KSTTYPE& ks_;
  const View<double> duals_;
  // Entry 0 is unused, as positions count from 1.
  std::vector<double> reducedCosts_;  ///< by position, from the duals of the rows
};

}  // namespace

bool computeFixedRowDuals(KSTTYPE& ks) {
  return FixedRowDuals(ks).run();
}

}  // namespace karst
