/*
 * Sums up a variable or a row over all scenarios of the solved model as mean, standard deviation,
 * least and greatest value. Both entry points translate their slot or row into the solver's own
 * numbering and hand a small reader to one shared loop, which weighs each reading with its
 * scenario's probability. The loop ends by fetching a scenario again, so calling these functions
 * changes the current solution in ks.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/kernel/kernel.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// Adds up what `read` gives for each scenario; it returns a code of the solver library.
template <class Read>
int gatherStatistics(KSTTYPE& ks, ScenarioStatistics& result, Read read) {
  // The limits start the wrong way round so that the first value replaces both. Without scenarios
  // they stay that way, and mean and deviation are 0.
  result = {0, 0, ks.run.infinity, ks.run.minusInfinity};
  double squares = 0;
  for (int scenario = 0; scenario < ks.solver.scenarios; ++scenario) {
    double probability = 0, value = 0;
    int code = NBgetStocParOutcomes(ks.objects->solverModel, scenario, nullptr, &probability);
    if (code == 0) code = read(scenario, value);
    // Must come before solverFailed, so that a numeric error gets its own message and not the
    // general one.
    if (code == NB_ERR_NUMERIC) return msg::UndefinedArithmetic;
    if (solverFailed(ks, code, "NBgetSPStats")) return msg::SolverLibraryFailed;
    result.mean += probability * value;
    squares += probability * value * value;
    result.least = std::min(result.least, value);
    result.greatest = std::max(result.greatest, value);
  }
  // Mean of the squares less the square of the mean: 10 and 20 at 0.5 each give 250 - 225 = 25, so
  // 5. Rounding can push equal values just below 0, where the root would be NaN.
  result.deviation = std::sqrt(std::max(squares - result.mean * result.mean, 0.0));
  return ks.solver.scenarios > 0 ? fetchScenario(ks, ks.objects->stochasticModel->currentScenario) : 0;
}

}  // namespace

int variableStatistics(KSTTYPE& ks, int slot, ScenarioStatistics& result) {
  NBmodel* const solver = ks.objects->solverModel;
  // Positions count from 1 and begin with the fixed variables, so a fixed one gets a negative
  // column here.
  const int column = at(ks, ks.vars.positionOfSlot, slot) - ks.vars.fixedCount - 1;
  const int randoms = ks.stochastic.randomCount, decisions = ks.vars.explicitCount - randoms;
  const double known = at(ks, ks.vars.variableValue, slot);
  std::vector<double> values(std::max(ks.generated.columns, randoms) + 1);
  return gatherStatistics(ks, result, [&](int scenario, double& value) {
    value = known;
    // The solver has no such column, so the known value stands in each scenario.
    if (column < 0 || column >= ks.vars.explicitCount) return 0;
    // Random variables are the last columns, and their outcomes are indexed from 0 apart from the
    // decisions.
    const bool random = column >= decisions;
    const int code = random ? NBgetStocParOutcomes(solver, scenario, values.data(), nullptr)
                            : NBgetScenarioPrimalSolution(solver, scenario, values.data(), nullptr);
    value = values[random ? column - decisions : column];
    return code;
  });
}

int rowStatistics(KSTTYPE& ks, int row, ScenarioStatistics& result) {
  NBmodel* const solver = ks.objects->solverModel;
  const int position = at(ks, ks.rows.positionOfRow, row) - ks.vars.fixedCount - 1;
  const int solverRow = position - (ks.rows.objectiveRow != 0) + ks.generated.dummyRow;
  ks.message.number1 = row;
  return gatherStatistics(ks, result, [&](int scenario, double& value) {
    // The reader writes into the shared slack itself because reportedRow takes the row's value
    // from ks.
    double& slack = at(ks, ks.rows.slackValue, row);
    const int code = row == ks.rows.objectiveRow
                         ? NBgetScenarioPrimalSolution(solver, scenario, nullptr, &slack)
                     : position < 0 ? 0
                                    : NBgetScenarioSlacks(solver, scenario, solverRow, 1, &slack);
    value = reportedRow(ks, row, false).value;
    return code;
  });
}

}  // namespace karst
