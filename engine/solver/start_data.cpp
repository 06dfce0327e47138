/*
 * Hands the library what goes beyond the matrix itself: a starting point, convexity marks of rows,
 * branching priorities and decomposition blocks. The functions are independent of each other but
 * share one task, turning the engine's positions, which count from 1 and begin with the fixed
 * ones, into the library's indices from 0. The objective takes no index among the constraints, a
 * dummy row comes first and a dummy column last.
 */
#include <algorithm>
#include <string>
#include <vector>

#include "engine/generator/scalar_model.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {

// A refused starting point is reported but the result stays 0, so it doesn't stop the solve.
int passStartingPoint(KSTTYPE& ks) {
  const GeneratedModel& g = ks.generated;
  if (g.nonlinearRows == 0 && g.integers == 0) return 0;
  // Below 1 nothing is passed. Modes 1 and 2 pass full vectors, 3 and up pass indices as well; 2,
  // 4 and those above 5 use the MIP calls.
  const int mode = integerOption(ks, opt::IPSTRT);
  if (mode < 1) return 0;
  const bool onlyGiven = mode >= 5;  // only variables that the model gave a starting value

  std::vector<double> values;
  std::vector<int> columns;
  // The last randomCount positions are left out.
  for (int j = 0; j < ks.vars.explicitCount - ks.stochastic.randomCount; ++j) {
    const int slot = at(ks, ks.vars.slotAtPosition, ks.vars.fixedCount + 1 + j);
    // A zero handle means that no flags exist; testing it first avoids reading them, and no
    // variable counts as given.
    if (onlyGiven && (ks.vars.hasStartValue.handle == 0 || at(ks, ks.vars.hasStartValue, slot) == 0))
      continue;
    values.push_back(at(ks, ks.vars.variableValue, slot));
    columns.push_back(j);
  }
  // Full vectors carry no indices, so the dummy column needs a value at the end as well.
  if (g.dummyRow != 0 && !onlyGiven) {
    values.push_back(0);
    columns.push_back(g.columns - 1);
  }
  if (ks.io.traceLevel >= 1)
    for (std::size_t i = 0; i < columns.size(); ++i)
      if (columns[i] < ks.vars.explicitCount) {
        std::string name =
            nameOfVariable(ks, at(ks, ks.vars.slotAtPosition, ks.vars.fixedCount + 1 + columns[i]));
        name.resize(integerOption(ks, opt::LINLEN), ' ');
        writeLine(ks, " PASSING POINT: " + name + "   " + numberText(values[i]));
      }
  const int count = static_cast<int>(columns.size());
  // The partial MIP call takes whole numbers; the conversion cuts fractions, so 2.7 becomes 2.
  const std::vector<int> whole(values.begin(), values.end());
  NBmodel* const model = ks.objects->solverModel;
  const int code = mode == 1   ? NBloadVarStartPoint(model, values.data())
                   : mode == 2 ? NBloadMIPVarStartPoint(model, values.data())
                   : mode == 3 || mode == 5
                       ? NBloadVarStartPointPartial(model, count, columns.data(), values.data())
                       : NBloadMIPVarStartPointPartial(model, count, columns.data(), whole.data());
  if (solverFailed(ks, code, "NBloadVarStartPoint")) showMessage(ks, msg::SolverLibraryFailed);
  return 0;
}

int loadRowProperties(KSTTYPE& ks, const ScalarModel& model) {
  for (const auto& [row, mark] : model.rowProperties) {
    // The objective is addressed as -1.
    int libraryRow = -1;
    if (row != ks.rows.objectiveRow) {
      const int objective = ks.rows.objectiveRow;
      const int position = at(ks, ks.rows.positionOfRow, row) - ks.vars.fixedCount;
      // The objective is taken to stand before the row: with one present and no dummy row,
      // position 3 becomes index 3 - 1 - 1 = 1.
      libraryRow = position - 1 - (objective != 0) + ks.generated.dummyRow;
    }
    const int property = mark == 1 ? NB_PROPERTY_CONVEX : NB_PROPERTY_CONCAVE;
    if (solverFailed(ks, NBsetConstraintProperty(ks.objects->solverModel, libraryRow, property),
                     "NBsetConstraintProperty"))
      return 2;
  }
  return 0;
}

int loadPriorities(KSTTYPE& ks) {
  const GrowingBlock<int>& slots = ks.vars.prioritySlots;
  if (slots.count == 0) return 0;
  // Variables without a priority, and the dummy column, keep 0.
  std::vector<int> priorities(ks.vars.explicitCount + ks.generated.dummyRow, 0);
  for (int k = 1; k <= slots.count; ++k) {
    const int column = at(ks, ks.vars.positionOfSlot, at(ks, slots, k)) - ks.vars.fixedCount;
    // Fixed variables come out below 1 and are skipped. If a variable is listed twice, the later
    // priority holds.
    if (column >= 1 && column <= ks.vars.explicitCount)
      priorities[column - 1] = at(ks, ks.vars.priorities, k);
  }
  return solverFailed(ks, NBloadVarPriorities(ks.objects->solverModel, priorities.data()),
                      "NBloadVarPriorities")
             ? 2
             : 0;
}

int loadDecompositionBlocks(KSTTYPE& ks, int& blocks) {
  // The generated row count includes the objective.
  const int constraints = ks.generated.rows - 1;
  std::vector<int> rowBlocks(constraints, 0), columnBlocks(ks.generated.columns, 0);
  blocks = 1;
  if (ks.generated.blockRows > 0) {
    // A dummy row keeps block 0, as do all columns.
    int row = ks.generated.dummyRow;
    for (int p = ks.vars.fixedCount + 1; p <= ks.rows.count && row < constraints; ++p) {
      const int own = at(ks, ks.rows.rowAtPosition, p);
      if (own == ks.rows.objectiveRow) continue;
      rowBlocks[row] = at(ks, ks.rows.decompositionBlock, own);
      // Blocks count from 0, so the highest number plus one is their count: 0, 2, 1 gives 3.
      blocks = std::max(blocks, rowBlocks[row] + 1);
      if (ks.io.traceLevel >= 2)
        writeLine(ks, " ASSIGN ROW: " + nameOfRow(ks, own) + " TO BLOCK: " + std::to_string(rowBlocks[row]) +
                          " API ROW INDEX: " + std::to_string(row));
      ++row;
    }
  }
  const int code =
      NBloadBlockStructure(ks.objects->solverModel, blocks, rowBlocks.data(), columnBlocks.data(), 0);
  return solverFailed(ks, code, "NBloadBlockStructure") ? 2 : 0;
}

}  // namespace karst
