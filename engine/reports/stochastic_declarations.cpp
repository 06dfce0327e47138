/*
 * Writes the stochastic part of a model as model text: stages, outcome tables, random variables,
 * sample sizes, correlations and chance constraints, each as a statement built by call(). Slots
 * and rows are turned into positions, and these into indexes of the given names, in which random
 * variables follow the decision variables. A model whose stage count is 0 gets its row, random
 * variable and sample stages raised by one through added_.
 */
#include "engine/reports/stochastic_declarations.h"

#include <algorithm>
#include <initializer_list>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/stochastic/distribution_types.h"

namespace karst {
namespace {

class StochasticDeclarations {
 public:
  StochasticDeclarations(KSTTYPE& ks, const EquivalentNames& names, ModelLines& lines)
      : ks_(ks),
        s_(ks.stochastic),
        model_(*ks.objects->stochasticModel),
        names_(names),
        lines_(lines),
        added_(s_.stageCount == 0) {}

  // instances() refers to outcome tables by name, so outcomeTables() has to run before it.
  void write() {
    variableStages(true);
    variableStages(false);
    rowStages();
    outcomeTables();
    instances();
    sampleSizes();
    correlations();
    chanceSets();
  }

 private:
  using Arguments = std::vector<std::string>;
  void call(std::string_view function, const Arguments& arguments);
  static std::string quoted(std::string_view text) { return "'" + std::string(text) + "'"; }
  int columnOf(int slot) const { return at(ks_, ks_.vars.positionOfSlot, slot) - ks_.vars.fixedCount - 1; }
  // The slot must lie behind the fixed variables; a fixed one would give a negative index.
  const std::string& variable(int slot) const { return names_.columns[columnOf(slot)]; }
  const std::string& row(int row) const;

  void variableStages(bool random);
  void rowStages();
  void outcomeTables();
  void instances();
  void sampleSizes();
  void correlations();
  void chanceSets();

  KSTTYPE& ks_;
  const Stochastic& s_;
  const StochasticModel& model_;
  const EquivalentNames& names_;
  ModelLines& lines_;
  const int added_;  ///< to a stage: a model of a single one was declared with two
};

// The function SPSTGVAR with the arguments 1 and X becomes " @SPSTGVAR( 1, X);". Texts that need
// quotes must arrive quoted.
void StochasticDeclarations::call(std::string_view function, const Arguments& arguments) {
  std::string statement = " @" + std::string(function) + "( ";
  for (const std::string& argument : arguments)
    statement += (&argument == arguments.data() ? "" : ", ") + argument;
  lines_.putStatement(statement + ");");
}

const std::string& StochasticDeclarations::row(int row) const {
  if (row == ks_.rows.objectiveRow) return names_.objective;
  // The position of the first row behind the fixed ones and the objective. With 2 fixed, an
  // objective and dummyRow 1, it is 4, and the row at position 5 has its name at index 5 - 4 + 1 =
  // 2.
  const int first = ks_.vars.fixedCount + (ks_.rows.objectiveRow != 0) + 1;
  return names_.rows[at(ks_, ks_.rows.positionOfRow, row) - first + ks_.generated.dummyRow];
}

void StochasticDeclarations::variableStages(bool random) {
  // Random variables take the last columns: of 10 with 3 random, columns 0 to 6 are decisions and
  // 7 to 9 random.
  const int decisions = ks_.vars.explicitCount - s_.randomCount;
  for (int column = random ? decisions : 0; column < (random ? ks_.vars.explicitCount : decisions);
       ++column) {
    const int slot = at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + column);
    const int stage = at(ks_, ks_.vars.variableStage, slot);
    // The stage of a random variable is stored negative and shifted by one: -3 stands for stage 2,
    // and -1 for 0, or 1 with added_. A decision variable is written only if its stage was given,
    // and without added_.
    if (random)
      call("SPSTGRNDV", {std::to_string(-stage - 1 + added_), names_.columns[column]});
    else if (at(ks_, ks_.vars.variableStageGiven, slot) != 0)
      call("SPSTGVAR", {std::to_string(stage), names_.columns[column]});
  }
  lines_.endLine();
}

void StochasticDeclarations::rowStages() {
  // Goes by position, not by row number, so the statements follow the order of the generated rows;
  // the fixed part is passed over.
  for (int position = ks_.vars.fixedCount + 1; position <= ks_.rows.count; ++position) {
    const int own = at(ks_, ks_.rows.rowAtPosition, position);
    if (at(ks_, ks_.rows.rowStageGiven, own) > 0)
      call("SPSTGROW", {std::to_string(at(ks_, ks_.rows.rowStage, own) + added_), row(own)});
  }
  lines_.endLine();
}

void StochasticDeclarations::outcomeTables() {
  for (const auto& table : model_.distributions) {
    if (table.type != StochasticModel::OUTCOME_TABLE) continue;
    const std::string name = quoted(table.name);
    call("SPTABLESHAPE", {name, std::to_string(table.outcomes), std::to_string(table.randoms)});
    lines_.endLine();
    // Each outcome takes randoms + 1 numbers in a row: 2 outcomes of 3 variables make two runs of
    // 4. The inner loop doesn't look for the end, so the count of numbers must be a multiple of
    // that.
    for (auto number = table.numbers.begin(); number != table.numbers.end();) {
      Arguments outcome{name};
      for (int k = 0; k <= table.randoms; ++k) outcome.push_back(numberInModelText(*number++));
      call("SPTABLEOUTC", outcome);
      lines_.endLine();
    }
  }
}

void StochasticDeclarations::instances() {
  for (const auto& instance : model_.instances) {
    const auto& distribution = model_.distributions[instance.distribution];
    Arguments arguments;
    // A table is instantiated by a statement of its own, and the variables are then tied to the
    // instance's name. Other distributions have no such name and put their parameters there
    // instead; the variables come last in both cases.
    if (distribution.type == StochasticModel::OUTCOME_TABLE) {
      call("SPTABLEINST", {quoted(distribution.name), quoted(instance.name)});
      lines_.endLine();
      arguments.push_back(quoted(instance.name));
    } else {
      for (const double parameter : distribution.numbers) arguments.push_back(numberInModelText(parameter));
    }
    for (const int slot : instance.variables) arguments.push_back(variable(slot));
    call(distribution.type == StochasticModel::OUTCOME_TABLE ? "SPTABLERNDV"
                                                             : distributionType(distribution.type).function,
         arguments);
    lines_.endLine();
  }
}

void StochasticDeclarations::sampleSizes() {
  // The block counts from 1, so stage 0 is at entry 1. An entry of -1 writes nothing, while a size
  // of 0 would be written.
  for (int stage = 0; stage <= s_.stageCount; ++stage)
    if (const int size = at(ks_, s_.sampleSizes, stage + 1); size != -1)
      call("SPSAMPSIZE", {std::to_string(stage + added_), std::to_string(size)});
  lines_.endLine();
}

void StochasticDeclarations::correlations() {
  // correlationKind is the index here, so it must be 0, 1 or 2 and the order of the names can't
  // change. One kind holds for all pairs.
  constexpr std::string_view kinds[] = {"SPCORRPEARSON", "SPCORRKENDALL", "SPCORRSPEARMAN"};
  for (const auto& [first, second, coefficient] : model_.correlations)
    call(kinds[model_.correlationKind], {variable(first), variable(second), numberInModelText(coefficient)});
  lines_.endLine();
}

void StochasticDeclarations::chanceSets() {
  int set = 0;
  for (const auto& [relation, probability, weight] : model_.chanceSets) {
    // Names and row assignments number the sets from 1, in step with the order of
    // model_.chanceSets.
    const std::string name = quoted(nameAt(ks_, s_.chanceSets, ++set));
    Arguments arguments{name, relation == 'L' ? "'<='" : "'>='", numberInModelText(probability)};
    if (weight != 0) arguments.push_back(numberInModelText(weight));
    call("SPCHANCE", arguments);
    lines_.endLine();
    // First the set itself is declared, then one statement adds each of its rows; the list holds
    // the rows of all sets, so it is searched anew for each.
    for (int i = 1; i <= s_.chanceRows.count; ++i)
      if (at(ks_, s_.chanceRowSets, i) == set) call("SPCHANCE", {name, row(at(ks_, s_.chanceRows, i))});
    lines_.endLine();
  }
}

}  // namespace

// A negative stage count means a model without stages. The test has to come first, since the
// constructor dereferences the stochastic model.
void writeStochasticDeclarations(KSTTYPE& ks, const EquivalentNames& names, ModelLines& lines) {
  if (ks.stochastic.stageCount >= 0) StochasticDeclarations(ks, names, lines).write();
}

}  // namespace karst
