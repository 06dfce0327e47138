/*
 * Copies one scenario's solution from the solver library into the engine's variable and row
 * tables. Values come first, then the slacks with the objective, then prices where they have a
 * meaning. Two flags tell the rest of the engine how much of this succeeded, and they are raised
 * only after the matching tables are filled.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/reports.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

// The solver library keeps the solution of every scenario. Here one of them comes into the engine's tables,
// where variables keep the values that statements have given them since the solve.

namespace karst {
namespace {

class ScenarioReader {
 public:
  ScenarioReader(KSTTYPE& ks, int scenario)
      : ks_(ks),
        solver_(ks.objects->solverModel),
        scenario_(scenario - 1),
        decisions_(ks.vars.explicitCount - ks.stochastic.randomCount),
        objective_(ks.rows.objectiveRow),
        maximises_(objective_ != 0 &&
                   Relation{at(ks, ks.rows.rowRelation, objective_)} == Relation::Maximize) {}

  int run() {
    // Cleared first, so that an early return doesn't leave the mixed tables marked as known.
    ks_.solver.valuesKnown = ks_.solver.dualsKnown = 0;
    double objective = 0;
    // A scenario without a solution isn't an error: the result is 0 and valuesKnown stays 0, which
    // is what callers have to test.
    if (!readValues(objective)) return 0;
    if (const int message = readRows(objective)) return message;
    ks_.solver.valuesKnown = 1;
    // Prices need a model with stages and without integers, and the option has to ask for them.
    // readPrices stands last, so it runs only when the other conditions hold.
    ks_.solver.dualsKnown = integerOption(ks_, opt::DUALCO) >= 1 && ks_.stochastic.stageCount != 0 &&
                            ks_.generated.integers == 0 && readPrices();
    return 0;
  }

 private:
  int slotOf(int column) const { return at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + column); }
  bool isGiven(int slot) const { return at(ks_, ks_.vars.variableStatus, slot) >= VARIABLE_FIXED; }
  bool readValues(double& objective);
  int readRows(double objective);
  bool readPrices();

  KSTTYPE& ks_;
  NBmodel* const solver_;
  const int scenario_;
  const int decisions_;  ///< columns that are no random variables
  const int objective_;
  const bool maximises_;
};

bool ScenarioReader::readValues(double& objective) {
  std::vector<double> outcomes(ks_.stochastic.randomCount + 1), values(ks_.generated.columns + 1);
  if (NBgetStocParOutcomes(solver_, scenario_, outcomes.data(), nullptr) != 0 ||
      NBgetScenarioPrimalSolution(solver_, scenario_, values.data(), nullptr) != 0)
    return false;
  // NaN carries a missing objective on to readRows, which turns it into a message if the model has
  // an objective.
  if (NBgetScenarioPrimalSolution(solver_, scenario_, nullptr, &objective) != 0) objective = std::nan("");
  // Variables with a given value keep it. The others take theirs from the decisions or, behind
  // those, from the outcomes: with 7 decisions, column 8 reads outcomes[1].
  for (int j = 0; j < ks_.vars.explicitCount; ++j)
    if (const int slot = slotOf(j); !isGiven(slot))
      at(ks_, ks_.vars.variableValue, slot) = j < decisions_ ? values[j] : outcomes[j - decisions_];
  return true;
}

int ScenarioReader::readRows(double objective) {
  const int added = ks_.generated.dummyRow;
  std::vector<double> slacks(ks_.generated.rows + added + 1);
  // The library's slacks start behind the additional row, if any, and leave out the objective.
  // With 2 fixed rows, 6 rows and an objective, count is 6 - 2 - 1 = 3.
  int position = ks_.vars.fixedCount, i = added;
  const int count = ks_.rows.count - position - (objective_ != 0);
  int wrong = std::isnan(objective) && objective_ != 0 ? objective_ : 0;
  // The library tells which of its rows couldn't be computed, and that number is translated to the
  // engine's row for the message.
  if (wrong == 0 && NBgetScenarioSlacks(solver_, scenario_, 0, added + count, slacks.data()) != 0) {
    int row = 0;
    NBgetErrorRowIndex(solver_, &row);
    wrong = generatedRowOf(ks_, row);
  }
  if (wrong != 0) {
    ks_.message.number1 = wrong;
    return msg::UndefinedArithmetic;
  }
  while (++position <= ks_.rows.count) {
    const int row = at(ks_, ks_.rows.rowAtPosition, position);
    // The index moves on only for rows that have a slack, so the objective may stand anywhere in
    // the order.
    at(ks_, ks_.rows.slackValue, row) = row == objective_ ? objective : slacks[i++];
  }
  return 0;
}

bool ScenarioReader::readPrices() {
  std::vector<double> duals(ks_.generated.rows + 1), costs(ks_.generated.columns + 1);
  if (NBgetScenarioDualSolution(solver_, scenario_, duals.data()) != 0 ||
      NBgetScenarioReducedCost(solver_, scenario_, costs.data()) != 0)
    return false;
  int i = ks_.generated.dummyRow;
  for (int position = ks_.vars.fixedCount + 1; position <= ks_.rows.count; ++position) {
    const int row = at(ks_, ks_.rows.rowAtPosition, position);
    if (row == objective_) continue;
    // The sign follows the direction of the objective: a dual of 2.5 is stored as 2.5 when
    // maximising and as -2.5 otherwise. Reduced costs below take the opposite rule.
    at(ks_, ks_.rows.dualPrice, row) = maximises_ ? duals[i] : -duals[i];
    ++i;
  }
  if (objective_ != 0) at(ks_, ks_.rows.dualPrice, objective_) = maximises_ ? 1 : -1;
  for (int j = 0; j < decisions_; ++j)
    if (const int slot = slotOf(j); !isGiven(slot))
      at(ks_, ks_.vars.reducedCostValue, slot) = maximises_ ? -costs[j] : costs[j];
  return true;
}

}  // namespace

// The scenario becomes the current one even if reading it fails or finds no solution.
int fetchScenario(KSTTYPE& ks, int scenario) {
  ks.objects->stochasticModel->currentScenario = scenario;
  return ScenarioReader(ks, scenario).run();
}

}  // namespace karst
