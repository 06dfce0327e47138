/*
 * Counts the sizes of a deterministic equivalent in two ways. One reads them from a written model,
 * the other derives them from the core model and the layout without writing anything. The second
 * covers columns, rows and linear nonzeros only; its other figures keep their initial values.
 */
#include <algorithm>

#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/stochastic/stochastic_solution.h"

namespace karst::nimba {

EquivalentSizes sizesOf(const NBmodel& equivalent) {
  const ModelData& data = equivalent.data;
  EquivalentSizes sizes;
  sizes.columns = data.columns;
  sizes.rows = data.rows;
  sizes.nonlinearColumns = static_cast<int>(nonlinearColumns(equivalent).size());
  sizes.generalIntegers = static_cast<int>(std::count(data.columnType.begin(), data.columnType.end(), 'I'));
  sizes.binaries = static_cast<int>(std::count(data.columnType.begin(), data.columnType.end(), 'B'));
  sizes.nonzeros = data.matrix.start.back();
  sizes.objectiveNonzeros =
      data.columns - static_cast<int>(std::count(data.cost.begin(), data.cost.end(), 0.0));
  sizes.quadraticTerms = static_cast<int>(data.quadratic.size());
  // Each change to a higher row counts one, which needs the terms sorted: rows -1, -1, 2, 2, 5
  // give one nonlinear objective and two nonlinear rows.
  int lastRow = -1;
  for (const QuadraticTerm& term : data.quadratic) {  // by row, the objective first
    if (term.row < 0) sizes.nonlinearObjectives = 1;
    if (term.row > lastRow) ++sizes.nonlinearRows;
    lastRow = term.row;
  }
  if (equivalent.nonlinear)
    for (const RowFunction& function : equivalent.nonlinear->functions) {
      // A negative row stands for the objective here as well.
      const int count = static_cast<int>(function.columns.size());
      (function.row < 0 ? sizes.objectiveNonlinears : sizes.rowNonlinears) += count;
      ++(function.row < 0 ? sizes.nonlinearObjectives : sizes.nonlinearRows);
    }
  return sizes;
}

EquivalentSizes sizesOf(const ModelData& core, const ScenarioLayout& layout) {
  EquivalentSizes sizes;
  sizes.columns = layout.columns.total();
  sizes.rows = layout.rows.total();
  for (int j = 0; j < core.columns; ++j)
    if (core.cost[j] != 0) sizes.objectiveNonzeros += layout.tree.nodes(layout.columns.level(j));
  // A nonzero recurs in every copy of its row: four of them in a row with three nodes add 12.
  for (const int row : core.matrix.row) sizes.nonzeros += layout.tree.nodes(layout.rows.level(row));
  return sizes;
}

}  // namespace karst::nimba
