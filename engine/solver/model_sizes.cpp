/*
 * Measures the model held by the solver library and shows its sizes. measureModel fills
 * ks.generated from the library's own counts and from the matrix that it has loaded on the way;
 * showModelSizes then copies these numbers to the solver's progress and to the status items, so it
 * must run later.
 */
#include <algorithm>
#include <cmath>

#include "engine/kernel/engine_objects.h"
#include "engine/kernel/host.h"
#include "engine/kernel/status_items.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

// Relies on the class constants: behind a kind follow its pure integer and its mixed integer form.
// Three integers among ten columns of a quadratic model give CLASS_QP + 2.
int modelClass(int nonlinear, int quadratic, int integers, int columns) {
  const int kind = nonlinear > 0 ? CLASS_NLP : quadratic > 0 ? CLASS_QP : CLASS_LP;
  return integers <= 0 ? kind : integers >= columns ? kind + 1 : kind + 2;
}

}  // namespace

int measureModel(KSTTYPE& ks) {
  NBmodel* const model = ks.objects->solverModel;
  GeneratedModel& g = ks.generated;
  int constraints = 0, nonlinearInRows = 0, nonlinearInObjective = 0;
  if (solverFailed(
          ks,
          NBgetDimensions(model, &g.columns, &constraints, nullptr, nullptr, &g.quadraticNonzeros, nullptr,
                          &nonlinearInRows, &nonlinearInObjective, nullptr, nullptr, nullptr),
          "NBgetDimensions"))
    return 2;
  // One more for the objective, which the library doesn't count as a constraint.
  g.rows = constraints + 1;
  g.nonlinearNonzeros = nonlinearInRows + nonlinearInObjective + g.quadraticNonzeros;
  g.rowNameWidth = static_cast<int>(std::log10(static_cast<float>(g.rows + 1))) + 3;
  // The whole part of the logarithm is one less than the number of digits, so 250 columns give 2 +
  // 3 = 5. The lower limit of 1 avoids the logarithm of 0.
  g.columnNameWidth = static_cast<int>(std::log10(static_cast<float>(std::max(g.columns, 1)))) + 3;

  int rowNonzeros = 0, general = 0, binary = 0;
  if (solverFailed(ks, NBgetInfo(model, NB_INFO_NONZEROS, &rowNonzeros), "NBgetInfoI") ||
      solverFailed(ks, NBgetInfo(model, NB_INFO_GENERAL_INTEGERS, &general), "NBgetInfoI") ||
      solverFailed(ks, NBgetInfo(model, NB_INFO_BINARIES, &binary), "NBgetInfoI"))
    return 2;
  // Must precede countOccurrences, which reads the matrix without a test for null.
  if (const int status = readLoadedMatrix(ks)) return status;
  const ModelOccurrences occurrences = countOccurrences(ks);
  // Quadratic terms are added here, which is why countOccurrences leaves out nonlinear objective
  // entries when there are any.
  g.nonzeros = rowNonzeros + occurrences.objectiveNonzeros + g.quadraticNonzeros;
  g.integers = general + binary;
  g.nonlinearRows = occurrences.nonlinearRows;
  g.nonlinearVariables = occurrences.nonlinearVariables;
  // Quadratic terms stay out of the first argument, or a purely quadratic model would be classed
  // as nonlinear.
  g.modelClass = modelClass(nonlinearInRows + nonlinearInObjective, g.quadraticNonzeros, g.integers,
                            g.columns - g.dummyRow);
  return 0;
}

void showModelSizes(KSTTYPE& ks) {
  const GeneratedModel& g = ks.generated;
  // While the model was loaded they grew; from now on the solver's progress tells the same as reports.
  using P = SolverProgress;
  int* const progress = ks.solver.integers;
  progress[P::Nonzeros] = g.nonzeros;
  progress[P::NonlinearNonzeros] = g.nonlinearNonzeros;
  progress[P::NonlinearRows] = g.nonlinearRows;
  progress[P::NonlinearVariables] = g.nonlinearVariables;
  const int values[] = {g.columns - g.dummyRow,
                        std::max(g.rows - 1 + (ks.rows.objectiveRow != 0) - g.dummyRow, 0),
                        g.nonzeros,
                        g.integers,
                        g.nonlinearNonzeros,
                        g.nonlinearRows,
                        g.nonlinearVariables,
                        g.modelClass};
  // The order of values must match the numbering of the items from Variables to ModelClass.
  for (int shown = item::Variables; shown <= item::ModelClass; ++shown)
    showStatusItem(ks, -shown, values[shown - item::Variables]);
}

}  // namespace karst
