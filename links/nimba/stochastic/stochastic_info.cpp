/*
 * Answers questions about a stochastic model: how many scenarios it has, how large its
 * deterministic equivalent is, and what its solution is worth. The number of scenarios comes from
 * the model data and can be asked before solving; the rest needs model->scenarios. Sizes are
 * counted from the equivalent model where the solution holds one, and otherwise from the core and
 * the layout of its copies. A value that isn't known gives NB_ERR_INFO_ITEM.
 */
#include <algorithm>

#include "links/nimba/data_output.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/stochastic/stochastic_solution.h"

// NBgetStocInfo.

namespace karst::nimba {
namespace {

// How large the deterministic equivalent is.
struct EquivalentSizes {
  int columns = 0, nonlinearColumns = 0, generalIntegers = 0, binaries = 0;
  int rows = 0, nonlinearRows = 0, objectives = 1, nonlinearObjectives = 0;
  int nonzeros = 0, objectiveNonzeros = 0;
  int rowNonlinears = 0, objectiveNonlinears = 0, quadraticTerms = 0;
};

EquivalentSizes sizesOf(const NBmodel& equivalent) {
  const ModelData& data = equivalent.data;
  EquivalentSizes sizes;
  sizes.columns = data.columns;
  sizes.rows = data.rows;
  sizes.nonlinearColumns = static_cast<int>(nonlinearColumns(equivalent).size());
  sizes.generalIntegers = countColumns(data, 'I');
  sizes.binaries = countColumns(data, 'B');
  sizes.nonzeros = data.matrix.start.back();
  // Counted by leaving out the zeros: 5 columns, 2 of them with cost 0, give 3.
  sizes.objectiveNonzeros =
      data.columns - static_cast<int>(std::count(data.cost.begin(), data.cost.end(), 0.0));
  sizes.quadraticTerms = static_cast<int>(data.quadratic.size());
  int lastRow = -1;
  // As the terms are sorted, a row counts when it first appears, and the start at -1 keeps the
  // objective out. Terms in rows -1, 2, 2, 5 give one nonlinear objective and two nonlinear rows.
  for (const QuadraticTerm& term : data.quadratic) {  // by row, the objective first
    if (term.row < 0) sizes.nonlinearObjectives = 1;
    if (term.row > lastRow) ++sizes.nonlinearRows;
    lastRow = term.row;
  }
  // A row below 0 means the objective here too. A column counts once for each function that it
  // occurs in.
  for (const RowFunction& function : rowFunctions(equivalent)) {
    const int count = static_cast<int>(function.columns.size());
    (function.row < 0 ? sizes.objectiveNonlinears : sizes.rowNonlinears) += count;
    ++(function.row < 0 ? sizes.nonlinearObjectives : sizes.nonlinearRows);
  }
  return sizes;
}

// Where the model was decomposed, which is linear with continuous columns then.
EquivalentSizes sizesOf(const ModelData& core, const ScenarioLayout& layout) {
  // Nothing is expanded: what the core has once occurs once per node of its level. A row with 3
  // nonzeros at a level of 4 nodes adds 12. Integer and nonlinear counts keep their zeros.
  EquivalentSizes sizes;
  sizes.columns = layout.columns.total();
  sizes.rows = layout.rows.total();
  for (int j = 0; j < core.columns; ++j)
    if (core.cost[j] != 0) sizes.objectiveNonzeros += layout.tree.nodes(layout.columns.level(j));
  for (const int row : core.matrix.row) sizes.nonzeros += layout.tree.nodes(layout.rows.level(row));
  return sizes;
}

// Callers may ask by other numbers for models of one stage.
struct SizeItem {
  int item, itemOfOneStage;
  // Points to the field with the answer, so a new size needs a field and a line in the table, but
  // no further case.
  int EquivalentSizes::*size;
};
constexpr SizeItem SIZE_ITEMS[] = {
    {NB_STOC_COLUMNS, 13323, &EquivalentSizes::columns},
    {NB_STOC_NONLINEAR_COLUMNS, 13324, &EquivalentSizes::nonlinearColumns},
    {NB_STOC_GENERAL_INTEGERS, 13325, &EquivalentSizes::generalIntegers},
    {NB_STOC_BINARIES, 13319, &EquivalentSizes::binaries},
    {NB_STOC_ROWS, 13328, &EquivalentSizes::rows},
    {NB_STOC_OBJECTIVES, 13326, &EquivalentSizes::objectives},
    {NB_STOC_NONLINEAR_ROWS, 13314, &EquivalentSizes::nonlinearRows},
    {NB_STOC_NONLINEAR_OBJECTIVES, 13327, &EquivalentSizes::nonlinearObjectives},
    {NB_STOC_NONZEROS, 13318, &EquivalentSizes::nonzeros},
    {NB_STOC_OBJECTIVE_NONZEROS, 13320, &EquivalentSizes::objectiveNonzeros},
    {NB_STOC_ROW_NONLINEARS, 13321, &EquivalentSizes::rowNonlinears},
    {NB_STOC_OBJECTIVE_NONLINEARS, 13312, &EquivalentSizes::objectiveNonlinears},
    {NB_STOC_QUADRATIC_TERMS, 13313, &EquivalentSizes::quadraticTerms},
};

// The caller has to make sure that model.scenarios is set. Status and sizes are answered even
// where no solution was found; the values further down depend on one or on what the run stored.
int solutionItem(const NBmodel& model, int item, InfoOutput to) {
  const StochasticSolution& solution = *model.scenarios;
  const int sense = model.data.sense;
  if (item == NB_STOC_STATUS) return to.set(solution.status);
  if (item == NB_STOC_INFEASIBLE_SCENARIO) return to.set(solution.infeasibleScenario);
  for (const SizeItem& one : SIZE_ITEMS)
    if (item == one.item || item == one.itemOfOneStage) {
      // Counted anew at each call, for all the sizes, although one is asked for.
      const EquivalentSizes sizes =
          solution.equivalent ? sizesOf(*solution.equivalent) : sizesOf(model.data, solution.layout);
      return to.set(sizes.*one.size);
    }
  // An empty primal means that there is no solution, except in a model without columns, where it
  // is complete.
  const bool hasSolution = !solution.primal.empty() || solution.layout.columns.total() == 0;
  const std::optional<double> expected = hasSolution ? std::optional(solution.objective) : std::nullopt;
  // EVPI and VSS can't be negative but for rounding.
  const auto gain = [&](const std::optional<double>& better, const std::optional<double>& worse) {
    // The sense makes the gain positive both ways: with sense 1, 110 against a better 100 gives
    // 10, and with sense -1, 90 against a better 100 gives 10 as well. If either value is missing,
    // so is the gain.
    return better && worse ? std::optional(std::max(0.0, sense * (*worse - *better))) : std::nullopt;
  };
  // The output stays untouched where the value is missing.
  const auto setIfKnown = [&](const std::optional<double>& value) {
    return value ? to.set(*value) : int{NB_ERR_INFO_ITEM};
  };
  switch (item) {
    case NB_STOC_EXPECTED:
      return setIfKnown(expected);
    case NB_STOC_INFEASIBILITY:
      // Belongs to the solution, so it is withheld where there is none, rather than given as a
      // number that means nothing.
      return expected ? to.set(solution.infeasibility) : int{NB_ERR_INFO_ITEM};
    case NB_STOC_WAIT_AND_SEE:
      return setIfKnown(solution.waitAndSee);
    case NB_STOC_PERFECT_INFORMATION:
      // Knowing the future can't make the plan worse, so wait-and-see is the better side.
      return setIfKnown(gain(solution.waitAndSee, expected));
    case NB_STOC_MEAN_PLAN:
      return setIfKnown(solution.meanSolution);
    case NB_STOC_MODELLING_UNCERTAINTY:
      // Here the expected value is the better side, as the plan made for the mean is one that the
      // stochastic model could have chosen too.
      return setIfKnown(gain(expected, solution.meanSolution));
    default:
      return NB_ERR_INFO_ITEM;
  }
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" int NBgetStocInfo(NBmodel* model, int item, int, void* output) {
  if (!model || !output) return NB_ERR_ARGUMENT;
  if (model->data.stochastic.stages < 1) return NB_ERR_NO_DATA;
  return guardedCall([&] {
    // Comes before the test for a solution, since it doesn't need one.
    if (item == NB_STOC_SCENARIOS) return InfoOutput{output}.set(countScenarios(*model));
    return model->scenarios ? solutionItem(*model, item, {output}) : int{NB_ERR_INFO_ITEM};
  });
}
