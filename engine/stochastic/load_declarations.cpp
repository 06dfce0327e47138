/*
 * Hands the stochastic part of a model to the solver library: stages, random variables with their
 * distributions, correlations, chance constraints and sample sizes. A short-lived object works on
 * the engine's shared tables, first completing and checking them, then running its load steps in a
 * fixed order until one returns a message. The stages go first, and the library's answer to them
 * is written back into the tables. Most of the work is translation between the engine's slots and
 * rows, counted from 1, and the library's columns and rows, counted from 0.
 */
#include <algorithm>
#include <vector>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/distribution_types.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

class Loading {
 public:
  // Explicit columns hold the decisions first and the random variables last: 10 explicit with 3
  // random gives decisions_ = 7. Rows stand as fixed ones, then the objective if there is one,
  // then the rest: 4 fixed rows and an objective give firstRow_ = 6.
  explicit Loading(KSTTYPE& ks)
      : ks_(ks),
        s_(ks.stochastic),
        model_(*ks.objects->stochasticModel),
        solver_(ks.objects->solverModel),
        decisions_(ks.vars.explicitCount - s_.randomCount),
        firstRow_(ks.vars.fixedCount + 1 + (ks.rows.objectiveRow != 0)) {}

  int run() {
    // Chance sets alone make a model stochastic, so stages are reserved for them even when no
    // stage was declared.
    if (!model_.chanceSets.empty() && s_.stageCount < 0 && reserveStages(ks_, 0) != 0)
      return msg::OutOfSystemMemory;
    // A negative count means that the model has nothing stochastic to load.
    if (s_.stageCount < 0) return 0;
    if (const int message = readOutcomeAttributes(ks_)) return message;
    placeKnownParts();
    if (ks_.io.traceLevel >= 1) dumpStochasticData(ks_);
    // This has to come before the checks and load steps, since it lowers the stage count and
    // renumbers the stages that they read.
    if (s_.stageCount == 1 && !model_.chanceSets.empty()) mergeStages();
    if (integerOption(ks_, opt::SPERRC) >= 1)
      if (const int message = checkStochasticDeclarations(ks_)) return message;
    // The order matters: settledStages asks for what the library made of the stages just loaded,
    // and the later steps read the stages in the tables. The first message ends the load.
    for (const auto step : {&Loading::stages, &Loading::settledStages, &Loading::distributions,
                            &Loading::correlations, &Loading::chanceSets, &Loading::sampleSizes})
      if (const int message = (this->*step)()) return message;
    return 0;
  }

 private:
  // Turns a library code into an engine message, with 0 for success, so that callers can return it
  // directly.
  int failed(int code, std::string_view routine) {
    return solverFailed(ks_, code, routine) ? msg::SolverLibraryFailed : 0;
  }
  int slotOf(int column) const { return at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + column); }
  /// A random variable's number in the solver library; below 0 when the model gives it a value.
  int parameterOf(int slot) const {
    // With 7 decisions and 10 explicit columns, column 8 gives 1, decision column 3 gives -4, and
    // column 12, behind the explicit ones, gives -1. Callers need to test only the sign.
    const int column = at(ks_, ks_.vars.positionOfSlot, slot) - ks_.vars.fixedCount - 1;
    return column < ks_.vars.explicitCount ? column - decisions_ : -1;
  }
  /// The rows behind the objective, as the library counts them.
  int rowCount() const { return ks_.rows.count - firstRow_ + 1; }
  int rowOf(int row) const { return at(ks_, ks_.rows.rowAtPosition, firstRow_ + row); }

  void placeKnownParts();
  void mergeStages();
  int stages();
  int settledStages();
  int distributions();
  int correlations();
  int chanceSets();
  int sampleSizes();

  KSTTYPE& ks_;
  Stochastic& s_;
  const StochasticModel& model_;
  NBmodel* const solver_;
  const int decisions_;  ///< columns that are no random variables
  const int firstRow_;   ///< place in the order of rows
};

/// What is known from the start belongs to stage 0.
void Loading::placeKnownParts() {
  const auto place = [&](int slot) {
    at(ks_, ks_.vars.variableStage, slot) = 0;
    at(ks_, ks_.vars.variableStageGiven, slot) = 1;
  };
  const int fixed = ks_.vars.fixedCount;
  // At the fixed positions the two orders run in parallel, a row and a variable at each place, so
  // one loop serves both.
  for (int p = 1; p <= fixed; ++p) {
    const int row = at(ks_, ks_.rows.rowAtPosition, p);
    place(at(ks_, ks_.vars.slotAtPosition, p));
    at(ks_, ks_.rows.rowStage, row) = at(ks_, ks_.rows.isChanceRow, row) = 0;
    at(ks_, ks_.rows.rowStageGiven, row) = 1;
  }
  // Variables behind the explicit columns aren't loaded as solver columns, so their stage is
  // settled here too.
  for (int p = fixed + ks_.vars.explicitCount + 1; p <= ks_.vars.totalCount; ++p)
    place(at(ks_, ks_.vars.slotAtPosition, p));
}

/// Chance constraints know one stage only, in which the decisions are made before the random variables.
void Loading::mergeStages() {
  // The list counts from 1 and stages from 0, so entry 2 is the size for stage 1, which now
  // becomes stage 0.
  at(ks_, s_.sampleSizes, 1) = at(ks_, s_.sampleSizes, 2);
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot) {
    int& stage = at(ks_, ks_.vars.variableStage, slot);
    // A negative stage marks a random variable, with stage s stored as -1 - s. Adding 1 therefore
    // moves it one stage earlier: -2, stage 1, becomes -1, stage 0. LARGEST_CAPACITY means that no
    // stage was given and has to survive, so that the library can still settle it.
    if (stage < 0)
      ++stage;
    else if (stage != LARGEST_CAPACITY)
      stage = 0;
  }
  for (int row = 1; row <= ks_.rows.count; ++row)
    if (int& stage = at(ks_, ks_.rows.rowStage, row); stage != LARGEST_CAPACITY) stage = 0;
  s_.stageCount = 0;
  // Whether a scenario may break its rows is a yes-or-no choice, so a continuous class becomes its
  // mixed-integer counterpart. Other classes stay as they are.
  switch (ks_.generated.modelClass) {
    case CLASS_LP:
      ks_.generated.modelClass = CLASS_MILP;
      break;
    case CLASS_QP:
      ks_.generated.modelClass = CLASS_MIQP;
      break;
    case CLASS_NLP:
      ks_.generated.modelClass = CLASS_MINLP;
      break;
    default:
      break;
  }
}

int Loading::stages() {
  // The engine's count leaves out stage 0, so 2 here means 3 for the library.
  if (const int message = failed(NBsetNumStages(solver_, s_.stageCount + 1), "NBsetNumStages"))
    return message;
  const auto known = [](int stage) { return stage == LARGEST_CAPACITY ? -1 : stage; };
  // A model without rows or columns has an additional one of each; those of matrices stand behind the rest.
  const int added = ks_.generated.dummyRow;
  // Entries that no loop fills keep -1, the mark for an unknown stage. The additional row stands
  // in front, hence the shift by added below, while the additional column stands behind the
  // decisions and needs no shift.
  std::vector<int> columns(decisions_ + added, -1),
      rows(added + rowCount() + ks_.generated.semidefiniteRows, -1);
  for (int j = 0; j < decisions_; ++j) columns[j] = known(at(ks_, ks_.vars.variableStage, slotOf(j)));
  for (int i = 0; i < rowCount(); ++i) rows[added + i] = known(at(ks_, ks_.rows.rowStage, rowOf(i)));
  if (const int message = failed(NBloadVariableStages(solver_, columns.data()), "NBloadVariableStages"))
    return message;
  if (const int message = failed(NBloadConstraintStages(solver_, rows.data()), "NBloadConstraintStages"))
    return message;

  std::vector<int> stages;
  std::vector<double> values;
  for (int j = decisions_; j < ks_.vars.explicitCount; ++j) {
    // Undoes the coding of random variables: a stored -2 gives stage 1.
    stages.push_back(-1 - at(ks_, ks_.vars.variableStage, slotOf(j)));
    values.push_back(at(ks_, ks_.vars.variableValue, slotOf(j)));
  }
  // The extra entry keeps the array from being empty when there are no random variables.
  stages.push_back(-1);
  const int code = NBloadStocParData(solver_, stages.data(), values.data());
  // Missing recourse is the model's own doing and gets its own message. Other codes, success
  // included, go through failed().
  if (code != NB_ERR_NO_RECOURSE) return failed(code, "NBloadStocParData");
  ks_.message.number1 = -1;
  return msg::NoRecourseInStage;
}

/// The library finds the stages that the model doesn't give.
int Loading::settledStages() {
  // Has to run before the library's answers are stored: after that, the marker for a stage that
  // wasn't given is gone from the decisions.
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot)
    at(ks_, ks_.vars.variableStageGiven, slot) = at(ks_, ks_.vars.variableStage, slot) < LARGEST_CAPACITY;
  const int added = ks_.generated.dummyRow;
  std::vector<int> columns(decisions_ + added + 1),
      rows(added + rowCount() + ks_.generated.semidefiniteRows + 1);
  if (const int message = failed(NBgetVariableStages(solver_, columns.data()), "NBgetVariableStages"))
    return message;
  if (const int message = failed(NBgetConstraintStages(solver_, rows.data()), "NBgetConstraintStages"))
    return message;
  for (int j = 0; j < decisions_; ++j) at(ks_, ks_.vars.variableStage, slotOf(j)) = columns[j];
  // The objective isn't among the rows that the library counts, so it gets its stage here: the
  // last one, where the whole outcome is known.
  if (ks_.rows.objectiveRow != 0) at(ks_, ks_.rows.rowStage, ks_.rows.objectiveRow) = s_.stageCount;
  if (ks_.io.traceLevel >= 1) dumpStochasticData(ks_);
  // Stage 0 may go without rows, but each later stage needs one. With stages up to 2 and rows only
  // in 0 and 2, the message names stage 1. The range test below keeps an unexpected stage from
  // writing outside the array.
  std::vector<char> used(s_.stageCount + 1, 0);
  for (int i = 0; i < rowCount(); ++i) {
    const int stage = at(ks_, ks_.rows.rowStage, rowOf(i)) = rows[added + i];
    if (stage >= 0 && stage <= s_.stageCount) used[stage] = 1;
  }
  for (int stage = 1; stage <= s_.stageCount; ++stage) {
    if (used[stage] != 0) continue;
    ks_.message.number1 = stage;
    return msg::NoRowsInStage;
  }
  return 0;
}

int Loading::distributions() {
  for (const auto& instance : model_.instances) {
    const auto& d = model_.distributions[instance.distribution];
    std::vector<int> parameters;
    for (const int slot : instance.variables) {
      parameters.push_back(parameterOf(slot));
      // A decision or a variable with a given value can't carry a distribution, and parameterOf
      // shows both by a negative number.
      if (parameters.back() < 0) return msg::NotARandomVariable;
    }
    // An instance without variables has nothing to load and isn't held against the expected count.
    if (parameters.empty()) continue;
    if (static_cast<int>(parameters.size()) != d.randoms) {
      setObjectText(ks_, instance.name);
      return msg::WrongRandomVariableCount;
    }
    // A distribution with a formula is passed with its parameters and its first variable only;
    // outcome tables go on below to become joint blocks.
    if (d.type != StochasticModel::OUTCOME_TABLE) {
      const int code =
          NBaddParamDistIndep(solver_, -1, -1, parameters[0], distributionType(d.type).libraryCode,
                              static_cast<int>(d.numbers.size()), d.numbers.data(), 0);
      if (const int message = failed(code, "NBaddContinuousIndep")) return message;
      continue;
    }
    std::vector<double> probabilities, values;
    std::vector<int> starts{0}, listed;
    const std::size_t row = std::size_t(d.randoms) + 1;
    // Each table row is a probability and then one value per random variable. With two variables,
    // 0.3 5 7 0.7 6 8 gives probabilities 0.3 0.7, values 5 7 6 8 and starts 0 2 4, and the pair
    // of variables is listed twice.
    for (std::size_t i = 0; i + row <= d.numbers.size(); i += row) {
      probabilities.push_back(d.numbers[i]);
      values.insert(values.end(), d.numbers.begin() + i + 1, d.numbers.begin() + i + row);
      listed.insert(listed.end(), parameters.begin(), parameters.end());
      starts.push_back(static_cast<int>(listed.size()));
    }
    // One block has one stage, so the first variable speaks for all. For instances made from an
    // attribute, readOutcomeAttributes has already refused mixed stages.
    const int stage = -1 - at(ks_, ks_.vars.variableStage, instance.variables[0]);
    const int code =
        NBaddDiscreteBlocks(solver_, stage, static_cast<int>(probabilities.size()), probabilities.data(),
                            starts.data(), nullptr, nullptr, listed.data(), values.data(), 0);
    if (const int message = failed(code, "NBaddDiscreteBlocks")) return message;
  }
  return 0;
}

int Loading::correlations() {
  if (model_.correlations.empty()) return 0;
  std::vector<int> first, second;
  std::vector<double> coefficients;
  for (const auto& correlation : model_.correlations) {
    first.push_back(parameterOf(correlation.first));
    second.push_back(parameterOf(correlation.second));
    coefficients.push_back(correlation.coefficient);
  }
  std::vector<int> involved(first);
  involved.insert(involved.end(), second.begin(), second.end());
  std::ranges::sort(involved);
  // The matrix size is the number of different variables, and unique needs them sorted. The pairs
  // (0,1) and (0,2) give 0 0 1 2, so 3.
  const int count = static_cast<int>(std::unique(involved.begin(), involved.end()) - involved.begin());
  const int code =
      NBloadCorrelationMatrix(solver_, count, model_.correlationKind, static_cast<int>(first.size()),
                              first.data(), second.data(), coefficients.data());
  // Any failure is put down to the coefficients, so it gets the matrix message and not the general
  // one.
  return code == 0 ? 0 : int{msg::BadCorrelationMatrix};
}

int Loading::chanceSets() {
  std::vector<std::vector<int>> rows(model_.chanceSets.size());
  for (int i = 1; i <= s_.chanceRows.count; ++i) {
    const int position = at(ks_, ks_.rows.positionOfRow, at(ks_, s_.chanceRows, i));
    // Set numbers start at 1 and the vector at 0. The row's place becomes a library index: place 9
    // with firstRow_ 6 gives 3, or 4 when an additional row stands in front.
    rows[at(ks_, s_.chanceRowSets, i) - 1].push_back(position - firstRow_ + ks_.generated.dummyRow);
  }
  for (std::size_t set = 0; set < rows.size(); ++set) {
    const auto& [relation, probability, weight] = model_.chanceSets[set];
    const int code = NBaddChanceConstraint(solver_, relation, static_cast<int>(rows[set].size()),
                                           rows[set].data(), probability, weight);
    if (const int message = failed(code, "NBaddChanceConstraint")) return message;
  }
  return 0;
}

int Loading::sampleSizes() {
  std::vector<int> sizes;
  for (int stage = 0; stage <= s_.stageCount; ++stage) {
    const int given = at(ks_, s_.sampleSizes, stage + 1);
    // A size below 1 means that the model gave none for this stage, so the general option fills
    // in.
    sizes.push_back(given < 1 ? integerOption(ks_, opt::SPSMSZ) : given);
  }
  const int code = NBloadSampleSizes(solver_, sizes.data());
  // This routine has a success code of its own, which failed() mustn't see. Sizes that are too
  // small are reported as the model's fault.
  if (code == NB_SAMPLE_SIZES_LOADED) return 0;
  return code == NB_ERR_SAMPLE_SIZE ? int{msg::SamplesTooSmall} : failed(code, "NBloadSampleSizes");
}

}  // namespace

// The test has to come first, because Loading binds a reference to the stochastic model as it is
// constructed.
int loadStochasticDeclarations(KSTTYPE& ks) {
  return ks.objects->stochasticModel == nullptr ? 0 : Loading(ks).run();
}

}  // namespace karst
