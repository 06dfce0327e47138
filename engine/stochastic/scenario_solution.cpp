#include <vector>

#include "engine/functions/functions.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"
#include "engine/stochastic/stochastic_model.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// Brings what the solver library knows of one scenario into the engine's tables.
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
    ks_.solver.valuesKnown = ks_.solver.dualsKnown = 0;
    const bool found = readValues();
    if (const int message = computeRows()) return message;
    ks_.solver.valuesKnown = found;
    ks_.solver.dualsKnown = integerOption(ks_, opt::DUALCO) >= 1 && ks_.stochastic.stageCount != 0 &&
                            ks_.generated.integers == 0 && readPrices();
    return 0;
  }

 private:
  int slotOf(int column) const { return at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + column); }
  bool readValues();
  int computeRows();
  bool readPrices();

  KSTTYPE& ks_;
  NBmodel* const solver_;
  const int scenario_;
  const int decisions_;  ///< columns that are no random variables
  const int objective_;
  const bool maximises_;
};

bool ScenarioReader::readValues() {
  std::vector<double> outcomes(ks_.stochastic.randomCount + 1), values(ks_.generated.columns + 1);
  double objective = 0;
  if (NBgetStocParOutcomes(solver_, scenario_, outcomes.data(), nullptr) != 0 ||
      NBgetScenarioPrimalSolution(solver_, scenario_, values.data(), &objective) != 0)
    return false;
  for (int j = 0; j < ks_.vars.explicitCount; ++j)
    at(ks_, ks_.vars.variableValue, slotOf(j)) = j < decisions_ ? values[j] : outcomes[j - decisions_];
  return true;
}

/// Right side less left side of each row, as the solver library gives it for other models.
int ScenarioReader::computeRows() {
  for (int position = ks_.vars.fixedCount + 1; position <= ks_.rows.count; ++position) {
    const int row = at(ks_, ks_.rows.rowAtPosition, position);
    const Evaluation value = evaluateRow(ks_, row);
    if (value.status != 0) {
      ks_.message.number1 = row;
      return msg::UndefinedArithmetic;
    }
    at(ks_, ks_.rows.slackValue, row) = row == objective_ ? value.value : -value.value;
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
    at(ks_, ks_.rows.dualPrice, row) = maximises_ ? duals[i] : -duals[i];
    ++i;
  }
  if (objective_ != 0) at(ks_, ks_.rows.dualPrice, objective_) = maximises_ ? 1 : -1;
  for (int j = 0; j < decisions_; ++j)
    at(ks_, ks_.vars.reducedCostValue, slotOf(j)) = maximises_ ? -costs[j] : costs[j];
  return true;
}

}  // namespace

int fetchScenario(KSTTYPE& ks, int scenario) {
  return ScenarioReader(ks, scenario).run();
}

}  // namespace karst
