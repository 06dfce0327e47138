/*
 * Fetches values, reduced costs, slacks and dual prices from the solver library and stores them
 * under the engine's own slots and rows. readSolution does this in full through run(): columns
 * first, since that step also fetches the duals which storeRows needs, then rows, then the duals
 * of the fixed rows. takeFoundSolution takes a point that the caller already holds and stores the
 * columns alone. Variables and rows that were fixed beforehand are not in the solver's model, so
 * positions are shifted by their number.
 */
#include <cmath>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/loaded_matrix.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "numerics/rounding.h"

namespace karst {
namespace {

/// Brings a solution from the solver's columns and rows back to the engine's variables and rows.
class SolutionReader {
 public:
  // Objective row 0 means that there is none; then nothing is maximised and signs are those of a
  // minimisation.
  explicit SolutionReader(KSTTYPE& ks)
      : ks_(ks),
        model_(ks.objects->solverModel),
        discrete_(isDiscrete(ks)),
        wantsDuals_(integerOption(ks, opt::DUALCO) >= 1),
        objective_(ks.rows.objectiveRow),
        maximises_(objective_ != 0 &&
                   Relation{at(ks, ks.rows.rowRelation, objective_)} == Relation::Maximize) {}

  // Expects as many values as the generated model has columns. Such a point brings no reduced
  // costs, so they become 0; slacks and dual prices stay as they were.
  void takeColumns(const double* values) {
    values_.assign(values, values + ks_.generated.columns);
    reducedCosts_.assign(ks_.generated.columns, 0);
    storeColumns();
  }

  bool run() {
    readColumns();
    storeColumns();
    if (!storeRows()) return false;
    const int duals = integerOption(ks_, opt::DUALCO);
    if (objective_ != 0 && ks_.vars.fixedCount > 0 && duals != 0 && duals != 3 &&
        ks_.solver.dualsKnown != 0) {
      const int status = ks_.model.solutionStatus;
      const bool worthless = status == NB_STATUS_INFEASIBLE || status == NB_STATUS_LOCAL_INFEASIBLE;
      // This price is an input for computeFixedRowDuals and doesn't last: the assignment behind
      // this block replaces it with one of opposite sign.
      at(ks_, ks_.rows.dualPrice, objective_) = worthless ? 0 : maximises_ ? -1 : 1;
      if (!computeFixedRowDuals(ks_)) {
        // A failure costs the duals only; the values stay valid and the run still succeeds.
        ks_.solver.dualsKnown = 0;
        if (const int interrupt = interruptCode(ks_)) showMessage(ks_, interruptMessage(interrupt));
      }
    }
    if (objective_ != 0) at(ks_, ks_.rows.dualPrice, objective_) = maximises_ ? 1 : -1;
    return true;
  }

 private:
  void readColumns();
  void storeColumns();
  bool storeRows();
  bool keepsValue(int slot, int column) const;

  KSTTYPE& ks_;
  NBmodel* const model_;
  const bool discrete_, wantsDuals_;
  const int objective_;
  const bool maximises_;
  std::vector<double> values_, reducedCosts_, duals_;
  bool reducedCostsKnown_ = false;
};

void SolutionReader::readColumns() {
  const int columns = ks_.generated.columns;
  values_.assign(columns, 0);
  reducedCosts_.assign(columns, 0);
  duals_.assign(ks_.generated.rows, 0);
  if (!discrete_) {
    ks_.solver.valuesKnown = NBgetPrimalSolution(model_, values_.data()) == 0;
    reducedCostsKnown_ = wantsDuals_ && NBgetReducedCosts(model_, reducedCosts_.data()) == 0;
    ks_.solver.dualsKnown = wantsDuals_ && NBgetDualSolution(model_, duals_.data()) == 0;
    return;
  }
  // A discrete model has its values in the MIP solution. Without one the objective is set to 0 and
  // no duals are asked for.
  double objective = 0;
  ks_.solver.valuesKnown = NBgetMIPSolution(model_, &objective, values_.data()) == 0;
  if (ks_.solver.valuesKnown == 0) ks_.solver.objective = 0;
  if (!wantsDuals_ || ks_.solver.valuesKnown == 0) {
    ks_.solver.dualsKnown = 0;
    return;
  }
  lockStatusText(ks_, "Running dual solver...");
  // Duals of a discrete model take another run of the solver, so the callbacks for solving are in
  // place during it, and those for reading back return afterwards.
  setSolveCallbacks(ks_);
  reducedCostsKnown_ =
      NBgetDualMIPsolution(model_, nullptr, duals_.data(), reducedCosts_.data(), nullptr, nullptr) == 0;
  ks_.solver.dualsKnown = reducedCostsKnown_;
  setReadBackCallbacks(ks_);
}

/// A submodel leaves alone what its rows don't mention, as long as the value is allowed.
bool SolutionReader::keepsValue(int slot, int column) const {
  // The first submodel keeps nothing, as there is no earlier solution to respect. Later a column
  // keeps its value if it has no cost, no entry in a row and no nonlinear occurrence, and if the
  // old value lies within its bounds and, for an integer, close enough to a whole number.
  if (ks_.solver.solvedInModel <= 1 || ks_.generated.semidefiniteRows > 0) return false;
  const LoadedMatrix* const m = ks_.objects->matrix.get();
  if (m == nullptr || m->costs[column] != 0 || m->start[column] != m->start[column + 1] ||
      !m->nonlinearRowsOf(column).empty())
    return false;
  const double value = at(ks_, ks_.vars.variableValue, slot);
  if (value < m->lower[column] || value > m->upper[column]) return false;
  return at(ks_, ks_.vars.isInteger, slot) == 0 ||
         std::abs(value - nearestInteger(value)) <= realOption(ks_, opt::ABSINT);
}

void SolutionReader::storeColumns() {
  const View<int> order = view(ks_, ks_.vars.slotAtPosition);
  const View<double> value = view(ks_, ks_.vars.variableValue),
                     reducedCost = view(ks_, ks_.vars.reducedCostValue);
  for (int column = 0; column < ks_.vars.explicitCount; ++column) {
    // Positions count from 1 and begin with the fixed variables: with four of them, column 0 is at
    // position 5.
    const int slot = order[ks_.vars.fixedCount + 1 + column];
    if (!keepsValue(slot, column)) value[slot] = values_[column];
    reducedCost[slot] = maximises_ ? -reducedCosts_[column] : reducedCosts_[column];
  }
  // What a submodel doesn't mention costs nothing in it. The first solution gives it a value, too, if it has
  // none yet.
  const bool isFirst = ks_.solver.solvedInModel <= 1;
  const View<int> status = view(ks_, ks_.vars.variableStatus);
  const int first = ks_.vars.fixedCount + ks_.vars.explicitCount + 1;
  // The parameters follow the explicit variables in the order and have no column to read from.
  for (int p = first; p < first + ks_.vars.parameterCount; ++p) {
    const int slot = order[p];
    reducedCost[slot] = 0;
    if (isFirst && status[slot] < VARIABLE_RELEASED) value[slot] = 0;
  }
}

bool SolutionReader::storeRows() {
  if (ks_.rows.count < 1) return true;
  const int constraints = ks_.generated.rows - 1, dummy = ks_.generated.dummyRow, fixed = ks_.vars.fixedCount;
  std::vector<double> slacks(ks_.generated.rows, -1);
  if (discrete_)
    NBgetMIPSlacks(model_, slacks.data());
  else
    NBgetSlacks(model_, slacks.data());
  const View<int> order = view(ks_, ks_.rows.rowAtPosition);
  const View<double> slack = view(ks_, ks_.rows.slackValue), dual = view(ks_, ks_.rows.dualPrice);
  // Advances only when a row is stored, since the objective has a position here but no row in the
  // solver's constraints. With two fixed rows, no dummy and the objective at position 4, positions
  // 3, 5 and 6 take solver rows 0, 1 and 2.
  int row = dummy;  // of the solver model
  for (int position = fixed + 1; position <= ks_.rows.count; ++position) {
    const int own = order[position];
    if (own == objective_) continue;
    if (row >= constraints) break;
    slack[own] = slacks[row];
    // The signs are the reverse of those for reduced costs: here minimising negates.
    dual[own] = maximises_ ? duals_[row] : -duals_[row];
    ++row;
  }
  // Fixed rows have no dual in the solver. run() has them computed after this, so the zeros must
  // not be written later.
  for (int position = 1; position <= fixed; ++position) dual[order[position]] = 0;
  // The objective has no slack; its place holds the objective value.
  if (objective_ != 0) slack[objective_] = ks_.solver.objective;
  return true;
}

}  // namespace

bool readSolution(KSTTYPE& ks) {
  return SolutionReader(ks).run();
}

// The objective is stored separately because takeColumns deals with columns only.
void takeFoundSolution(KSTTYPE& ks, double objective, const double* values) {
  ks.solver.objective = objective;
  SolutionReader(ks).takeColumns(values);
}

}  // namespace karst
