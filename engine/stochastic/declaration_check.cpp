/*
 * Checks the stochastic declarations of a model against each other before they are used. The
 * checks run in a fixed order and the first failure ends them; its message number is the result,
 * and details for the message are left in the engine's state. Zero means that nothing was found.
 * Chance sets, outcome tables, stages, instances of distributions and random variables are each
 * looked at by a method of their own.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/stochastic/stochastic.h"

namespace karst {
namespace {

class DeclarationCheck {
 public:
  explicit DeclarationCheck(KSTTYPE& ks)
      : ks_(ks), model_(*ks.objects->stochasticModel), stages_(ks.stochastic.stageCount) {}

  int run() {
    // Chance sets go only with a stage count of 0; a negative count without them means there is
    // nothing stochastic to check.
    if (!model_.chanceSets.empty() && stages_ != 0) return msg::ChanceNeedsOneStage;
    if (integerOption(ks_, opt::LINEAR) != 0) return msg::LinearStochasticModel;
    if (stages_ < 0) return 0;
    if (stages_ == 0) {
      // Runs even without sets, so a random row outside of any set is reported before the general
      // message about too few stages.
      if (const int message = chanceRows()) return message;
      if (model_.chanceSets.empty()) return msg::TooFewStages;
    }
    for (const auto check : {&DeclarationCheck::tables, &DeclarationCheck::stages,
                             &DeclarationCheck::instances, &DeclarationCheck::randomVariables})
      if (const int message = (this->*check)()) return message;
    return 0;
  }

 private:
  int about(int message, int number) {
    ks_.message.number1 = number;
    return message;
  }
  // A negative word marks a random variable of stage -word - 1, so -1 is stage 0 and -3 is stage
  // 2. Others are the stage of a decision variable, or LARGEST_CAPACITY if none was given.
  int stageWord(int slot) const { return at(ks_, ks_.vars.variableStage, slot); }
  int chanceRows();
  int tables();
  int stages();
  int instances();
  int randomVariables();

  KSTTYPE& ks_;
  const StochasticModel& model_;
  const int stages_;
};

// Demands that every set has rows, that no row is in two sets or is the objective, and that a row
// is random exactly when it belongs to a set.
int DeclarationCheck::chanceRows() {
  const Stochastic& s = ks_.stochastic;
  // Rows and sets count from 1, so entry 0 stays unused.
  std::vector<int> setOfRow(ks_.rows.count + 1, 0), rowsOfSet(model_.chanceSets.size() + 1, 0);
  for (int i = 1; i <= s.chanceRows.count; ++i) ++rowsOfSet[at(ks_, s.chanceRowSets, i)];
  for (std::size_t set = 1; set < rowsOfSet.size(); ++set)
    if (rowsOfSet[set] == 0) return about(msg::ChanceSetEmpty, static_cast<int>(set));
  for (int i = 1; i <= s.chanceRows.count; ++i) {
    const int row = at(ks_, s.chanceRows, i);
    if (setOfRow[row] != 0) return about(msg::RowInTwoChanceSets, row);
    setOfRow[row] = at(ks_, s.chanceRowSets, i);
    if (row == ks_.rows.objectiveRow) return msg::ObjectiveInChanceSet;
  }
  for (int row = 1; row <= ks_.rows.count; ++row) {
    const bool random = at(ks_, ks_.rows.isChanceRow, row) != 0;
    if (random != (setOfRow[row] != 0))
      return about(random ? msg::RandomOutsideChanceSet : msg::ChanceRowNotRandom, row);
  }
  return 0;
}

int DeclarationCheck::tables() {
  constexpr double tolerance = 1e-5;
  for (const auto& table : model_.distributions) {
    if (table.type != StochasticModel::OUTCOME_TABLE) continue;
    // Each outcome is its probability followed by one value per random variable: two variables and
    // three outcomes make 9 numbers, with probabilities at 0, 3 and 6.
    const std::size_t row = std::size_t(table.randoms) + 1;
    setSourceText(ks_, table.name);
    if (table.numbers.empty()) return msg::NoOutcomes;
    if (table.numbers.size() != row * table.outcomes) {
      setObjectText(ks_, table.name);
      return msg::WrongOutcomeCount;
    }
    double sum = 0;
    for (std::size_t i = 0; i < table.numbers.size(); i += row) sum += table.numbers[i];
    ks_.message.real1 = sum;
    // Written as a negation so that a sum that is not a number fails too.
    if (!(std::abs(sum - 1) <= tolerance)) return msg::ProbabilitiesNotOne;
  }
  return 0;
}

/// Each stage after the first needs random variables, and those between it and the last one also need
/// decision variables.
int DeclarationCheck::stages() {
  std::vector<char> random(stages_ + 1, 0), decided(stages_ + 1, 0);
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot) {
    const int stage = stageWord(slot);
    if (stage < 0)
      random[-stage - 1] = 1;
    else if (stage != LARGEST_CAPACITY)
      decided[stage] = 1;
    else if (stages_ == 0)
      decided[0] = 1;
  }
  // With three stages, 1 to 3 need random variables and 1 to 2 decisions. With none, stage 0 alone
  // is checked for both, and missing random variables are reported as stage 1.
  for (int stage = std::min(stages_, 1); stage <= stages_; ++stage)
    if (random[stage] == 0) return about(msg::NoRandomVariablesInStage, std::max(stage, 1));
  for (int stage = std::min(stages_, 1); stage <= std::max(stages_ - 1, 0); ++stage)
    if (decided[stage] == 0) return about(msg::NoRecourseInStage, stage);
  return 0;
}

int DeclarationCheck::instances() {
  // The number of variables attached must equal what the distribution describes.
  for (const auto& instance : model_.instances) {
    if (static_cast<int>(instance.variables.size()) == model_.distributions[instance.distribution].randoms)
      continue;
    setObjectText(ks_, instance.name);
    return msg::WrongRandomVariableCount;
  }
  return 0;
}

int DeclarationCheck::randomVariables() {
  // Both partners of a correlation must be random; after that, each random variable must have a
  // distribution.
  for (const auto& correlation : model_.correlations)
    for (const int slot : {correlation.first, correlation.second})
      if (stageWord(slot) >= 0) return about(msg::CorrelatedOrdinaryVariable, slot);
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot)
    if (stageWord(slot) < 0 && !model_.distributed.contains(slot))
      return about(msg::RandomWithoutDistribution, slot);
  return 0;
}

}  // namespace

// The stochastic model object must exist, as the constructor dereferences it at once.
int checkStochasticDeclarations(KSTTYPE& ks) {
  return DeclarationCheck(ks).run();
}

}  // namespace karst
