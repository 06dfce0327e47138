/*
 * Derives the solver's column types and bounds from the kernel's variables, and moves the
 * objective to the first position after the fixed rows, which Scalarization::run does before it
 * reads the rows.
 */
#include "engine/generator/scalar_rows.h"

#include <utility>

#include "engine/generator/generator.h"
#include "engine/kernel/kernel.h"

namespace karst {

void buildColumns(KSTTYPE& ks, ScalarModel& model) {
  const int columns = ks.vars.explicitCount;
  model.columnType.assign(columns + 1, 'C');
  model.lower.assign(columns + 1, 0);
  model.upper.assign(columns + 1, ks.run.infinity);
  const View<int> order = view(ks, ks.vars.slotAtPosition), integer = view(ks, ks.vars.isInteger);
  const View<double> lower = view(ks, ks.vars.lowerBound), upper = view(ks, ks.vars.upperBound);
  for (int j = 0; j < columns; ++j) {
    const int slot = order[ks.vars.fixedCount + 1 + j];
    double low = lower[slot], high = upper[slot];
    // A lower bound of 0 with an upper one of minus infinity stands for a free variable, which
    // becomes a column without bounds.
    if (low == 0 && high == ks.run.minusInfinity) {
      low = ks.run.minusInfinity;
      high = ks.run.infinity;
    }
    if (integer[slot] != 0) model.columnType[j] = low == 0 && high == 1 ? 'B' : 'I';
    model.lower[j] = low;
    model.upper[j] = high;
  }
}

void putObjectiveFirst(KSTTYPE& ks) {
  const int objective = ks.rows.objectiveRow, first = ks.vars.fixedCount + 1;
  const View<int> order = view(ks, ks.rows.rowAtPosition), positions = view(ks, ks.rows.positionOfRow);
  if (objective == 0 || positions[objective] == first) return;
  // Noted before the swap, which puts the objective here. The positions of both rows must change
  // too, so that the two arrays stay inverse to each other.
  const int other = order[first];
  std::swap(order[positions[objective]], order[first]);
  std::swap(positions[objective], positions[other]);
}

}  // namespace karst
