/*
 * Prints the stochastic declarations as the engine holds them, and writes scenario solutions to
 * files through the solver library. One short-lived object does the printing: its constructor
 * changes the line length option, and its methods write the sections one after the other from ks
 * and the stochastic model. Numbers are printed from 1 where the model's vectors index from 0, so
 * that the sections can refer to each other. The two printing entry points do nothing while the
 * stage count is negative.
 */
#include <algorithm>
#include <string>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/option_table.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/columns.h"
#include "engine/stochastic/distribution_types.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

// Prints how the stochastic declarations were understood, for debugging a model.

namespace karst {
namespace {

// Exactly width characters: longer texts are cut and shorter ones padded, which keeps the columns
// behind them aligned.
std::string textField(std::string_view text, std::size_t width) {
  std::string field(text.substr(0, width));
  field.resize(width, ' ');
  return field;
}

class StochasticDump {
 public:
  // Puts the line length at the largest value the option allows while this object lives, since the
  // wide lines below would not fit an ordinary setting.
  explicit StochasticDump(KSTTYPE& ks)
      : ks_(ks), width_(integerOption(ks, opt::LINLEN), option(opt::LINLEN).integerMaximum) {}

  void stagesInOrderOfSlots() {
    variableHeading();
    for (int slot = 1; slot <= ks_.vars.totalCount; ++slot) variable(slot);
    constraints();
  }
  void write();

 private:
  void line(const std::string& text) { writeLine(ks_, text); }
  void underline() { line(std::string(4, ' ') + std::string(64, '-')); }
  void section(const std::string& title) {
    line("    " + title);
    underline();
  }
  void variableHeading() {
    writeBlank(ks_);
    section("VARIABLE  TYPE  STAGE   NAME");
  }
  std::string variableName(int slot, int width) { return textField(nameOfVariable(ks_, slot), width); }
  std::string attributeName(int attribute) {
    return std::string(nameAt(ks_, ks_.sets.attributeNames, attribute));
  }
  void variable(int slot);
  void constraints();
  void distribution(int number, const StochasticModel::Distribution& d);
  void randomVariables();
  void instances();
  void correlations();
  void chanceSets();

  KSTTYPE& ks_;
  const Restore<int> width_;
};

void StochasticDump::variable(int slot) {
  const int stage = at(ks_, ks_.vars.variableStage, slot);
  const bool known = stage != LARGEST_CAPACITY;
  line(integerField(slot, 10) + ")   " +
       (!known      ? "??"
        : stage < 0 ? "RV"
                    : "SP") +
       "   " + integerField(known && stage < 0 ? -stage - 1 : stage, 6) + "   " + variableName(slot, 40));
}

void StochasticDump::constraints() {
  writeBlank(ks_);
  section("CONSTRAINT STAGE   NAME");
  int number = 0;
  for (int position = ks_.vars.fixedCount + 1; position <= ks_.rows.count; ++position) {
    const int row = at(ks_, ks_.rows.rowAtPosition, position);
    // The objective has no stage to show. It is skipped before the count goes up, so the printed
    // numbers have no gap and can differ from the row's own number.
    if (row == ks_.rows.objectiveRow) continue;
    line(integerField(++number, 10) + ")   " + integerField(at(ks_, ks_.rows.rowStage, row), 6) + "   " +
         textField(nameOfRow(ks_, row), 40));
  }
}

// The number is the one printed, from 1, while instances refer to distributions from 0; hence
// number - 1 when counting how often this one is used.
void StochasticDump::distribution(int number, const StochasticModel::Distribution& d) {
  const std::string head = "    DIST:" + integerField(number, 3) + "   TYPE:";
  const auto instances = std::ranges::count(ks_.objects->stochasticModel->instances, number - 1,
                                            &StochasticModel::Instance::distribution);
  // Tested before the type, as a table that takes its outcomes from attributes is shown by their
  // names and not by its numbers.
  if (d.outcomeAttribute != 0) {
    line(head + " ATTRIBUTE-BASED TABLE   OUTCOME ATTR: " + attributeName(d.outcomeAttribute) +
         "   PROB ATTR: " +
         (d.probabilityAttribute != 0 ? attributeName(d.probabilityAttribute) : "EQUI-PROBABLE") +
         "   USED: " + std::to_string(instances));
  } else if (d.type == StochasticModel::OUTCOME_TABLE) {
    line(head + integerField(1, 3) + "   DIM:" + integerField(d.randoms, 3) + "   SCENES:" +
         integerField(d.outcomes, 3) + "   DECLARED:" + integerField(std::ssize(d.numbers), 3));
    line("    NAME: " + textField(d.name, 40));
    line("    SCENARIOS:");
    line("    PROB, X(1),...,X(N):");
    // The numbers lie flat, one probability and then a value for each random variable. With 2
    // random variables a record has 3 numbers, so 7 numbers print two lines, and the incomplete
    // rest is left out.
    const std::size_t length = std::size_t(d.randoms) + 1;
    for (std::size_t i = 0; i + length <= d.numbers.size(); i += length) {
      std::string outcome = generalField(d.numbers[i], 15, 4);
      for (std::size_t k = 1; k < length; ++k) outcome += generalField(d.numbers[i + k], 12, 4);
      line(outcome);
    }
  } else {
    const DistributionType& type = distributionType(d.type);
    std::string text = head + " " + textField(type.function, 16) + "   PARAMS: ";
    for (const double parameter : d.numbers) text += generalField(parameter, 10, 3);
    line(text);
    line("    NAME: " + std::to_string(number));
  }
  writeBlank(ks_);
}

void StochasticDump::randomVariables() {
  section("RANDOM VARIABLES          BOUND TO LIVE DISTRIBUTION");
  const auto& instances = ks_.objects->stochasticModel->instances;
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot) {
    // Stages from 0 up belong to decisions; only negative ones mark random variables.
    if (at(ks_, ks_.vars.variableStage, slot) >= 0) continue;
    // The position found, counted from 1, is the number the same instance gets in the list of live
    // distributions. A variable that no instance lists is shown as unmapped.
    const auto bound = std::ranges::find_if(
        instances, [&](const auto& instance) { return std::ranges::count(instance.variables, slot) > 0; });
    line(
        integerField(slot, 10) + ")   " + variableName(slot, 32) +
        (bound == instances.end() ? "   *** UNMAPPED ***" : integerField(bound - instances.begin() + 1, 10)));
  }
}

void StochasticDump::instances() {
  writeBlank(ks_);
  section("LIVE DISTRIBUTIONS (I.E., DIST & RV BINDINGS):");
  const StochasticModel& model = *ks_.objects->stochasticModel;
  int number = 0;
  for (const auto& instance : model.instances) {
    const std::string distribution = std::to_string(instance.distribution + 1);
    const std::string& table = model.distributions[instance.distribution].name;
    ++number;
    // An instance of an unnamed distribution is called after both numbers: the fifth instance,
    // bound to distribution 3, reads 3_5. Where the distribution has a name, both names are
    // printed.
    line(integerField(number, 10) + ")   " +
         textField(table.empty() ? distribution + "_" + std::to_string(number) : instance.name, 32) +
         std::string(6, ' ') + textField(table.empty() ? distribution : table, 32));
    // An instance bound to a whole attribute shows just that attribute; the others list their
    // variables.
    if (instance.attribute != 0)
      line(std::string(16, ' ') + attributeName(instance.attribute));
    else
      for (const int slot : instance.variables) line(std::string(16, ' ') + variableName(slot, 32));
  }
}

void StochasticDump::correlations() {
  // Indexed by the model's correlationKind, so the order here must follow its values.
  constexpr const char* kinds[] = {"PEARSON", "KENDALL", "SPEARMAN"};
  const StochasticModel& model = *ks_.objects->stochasticModel;
  if (model.correlations.empty()) return;
  writeBlank(ks_);
  line(std::string("    CORRELATION TYPE: ") + kinds[model.correlationKind]);
  line("    CORRELATION MATRIX:");
  section("VAR1                   VAR2                   CORRELATION");
  for (const auto& correlation : model.correlations)
    line("    " + variableName(correlation.first, 20) + "   " + variableName(correlation.second, 20) +
         std::string(6, ' ') + generalField(correlation.coefficient, 12, 4));
}

void StochasticDump::chanceSets() {
  const Stochastic& s = ks_.stochastic;
  int set = 0;
  for (const auto& [relation, probability, weight] : ks_.objects->stochasticModel->chanceSets) {
    // Sets are numbered from 1 in the order they are stored, and chanceRowSets refers to them by
    // that number. The blank line is written only if there is a set at all.
    if (++set == 1) writeBlank(ks_);
    line("    CCP SET NAME: " + std::string(nameAt(ks_, s.chanceSets, set)) +
         "   DIR: " + (relation == 'L' ? " 1" : "-1") + "   PROB: " + numberText(probability) +
         "   OBJWGT: " + numberText(weight));
    underline();
    // The rows of all sets share one list, so each set goes through it and picks its own.
    for (int i = 1; i <= s.chanceRows.count; ++i)
      if (at(ks_, s.chanceRowSets, i) == set)
        line(std::string(7, ' ') + nameOfRow(ks_, at(ks_, s.chanceRows, i)).substr(0, 200));
  }
}

void StochasticDump::write() {
  writeBlank(ks_);
  section("STOCHASTIC PROGRAMMING DATA:");
  line("    NUMBER OF STAGES: " + integerField(ks_.stochastic.stageCount, 12));
  variableHeading();
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot) variable(slot);
  // The same variables once more, now by position instead of by slot, which shows the order they
  // have as columns.
  variableHeading();
  for (int position = 1; position <= ks_.vars.totalCount; ++position)
    variable(at(ks_, ks_.vars.slotAtPosition, position));
  constraints();
  writeBlank(ks_);
  section("DISTRIBUTIONS DEFINED:");
  int number = 0;
  for (const auto& d : ks_.objects->stochasticModel->distributions) distribution(++number, d);
  randomVariables();
  instances();
  correlations();
  chanceSets();
  // Comes after the last section, when all lines have been written.
  showOutput();
}

}  // namespace

void dumpStages(KSTTYPE& ks) {
  if (ks.stochastic.stageCount >= 0) StochasticDump(ks).stagesInOrderOfSlots();
}

void dumpStochasticData(KSTTYPE& ks) {
  if (ks.stochastic.stageCount >= 0) StochasticDump(ks).write();
}

// Files count from 1 and the solver's scenarios from 0: scenario 0 goes to SPSOL1.TXT. The result
// of the call isn't looked at, so one file that can't be written doesn't keep the later ones from
// being tried.
void dumpScenarios(KSTTYPE& ks) {
  for (int scenario = 1; scenario <= ks.solver.scenarios; ++scenario)
    NBwriteScenarioSolutionFile(ks.objects->solverModel, scenario - 1,
                                ("SPSOL" + std::to_string(scenario) + ".TXT").c_str());
}

}  // namespace karst
