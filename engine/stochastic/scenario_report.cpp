/*
 * Writes the kept scenarios one after another: a header with the probability and objective, the
 * random variables, the decisions, the state of the chance sets and the rows. Before each scenario
 * is written, its solution is fetched into the engine's shared tables, and the report reads from
 * there; at the end the scenario that was current before is fetched again. Names and values are
 * also recorded, including some that get no printed line. Headings wait for the first line beneath
 * them, so an empty block has none.
 */
#include <cmath>
#include <string>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/columns.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// What happens in one scenario: its random variables, the decisions, chance sets and rows.
class ScenarioReport {
 public:
  // The name column takes what the number columns leave. With a line of 85 and precision 7 it is
  // 85 - 7 - 19 = 59, or 39 when a second number column of 20 is needed. The initializers use one
  // another, so stages_, precision_ and duals_ must stay declared before the members computed from
  // them.
  ScenarioReport(KSTTYPE& ks, int scenario, bool full, std::string_view names, ReportProgress& progress)
      : ks_(ks),
        scenario_(scenario),
        full_(full),
        names_(names),
        progress_(progress),
        stages_(ks.stochastic.stageCount),
        precision_(integerOption(ks, opt::PRECIS)),
        duals_(stages_ > 0 && ks.rows.objectiveRow != 0 && ks.solver.dualsKnown != 0),
        nameWidth_(integerOption(ks, opt::LINLEN) - precision_ - 19 - (duals_ ? precision_ + 13 : 0)),
        showsSets_(stages_ == 0 && ks.stochastic.chanceSets.names.count > 0 &&
                   (names.empty() || names == "*")) {}

  void write() {
    // Without a solution, or on a line that is too narrow, the report of this scenario ends with
    // the header.
    if (!writeHeader() || ks_.solver.valuesKnown == 0) return;
    const int decisions = ks_.vars.explicitCount - ks_.stochastic.randomCount;
    // Random variables fill the last explicit columns. They are shown even at zero, since zero is
    // an outcome like any other.
    for (int column = decisions; column < ks_.vars.explicitCount; ++column)
      variable(column, "Random Variable", true);
    writeBlank(ks_);
    // Lets the next block write its own heading.
    headed_ = false;
    for (int column = 0; column < decisions; ++column) variable(column, "Variable", full_);
    if (showsSets_) writeChanceSets();
    headed_ = false;
    for (int position = ks_.vars.fixedCount + 1; position <= ks_.rows.count; ++position)
      row(at(ks_, ks_.rows.rowAtPosition, position));
  }

 private:
  bool writeHeader();
  void heading(std::string_view name, std::string_view second, int gap);
  std::string numbers(double value, double dual, bool withDual) const;
  void record(const std::string& name, const ReportValue& value) {
    // The scenario becomes part of the name, so that X in scenario 3 is recorded as X[3], apart
    // from X in the others.
    RECVAR(name + "[" + std::to_string(scenario_) + "]", value.value, value.dual);
  }
  void variable(int column, std::string_view kind, bool withZeros);
  void writeChanceSets();
  void row(int row);

  KSTTYPE& ks_;
  const int scenario_;
  const bool full_;
  const std::string_view names_;
  ReportProgress& progress_;
  const int stages_, precision_;
  const bool duals_;
  const int nameWidth_;
  const bool showsSets_;
  bool headed_ = false;
};

/// False when the line is too narrow for it.
bool ScenarioReport::writeHeader() {
  constexpr int fewestDigits = 3;
  double probability = -1;
  // Scenarios count from 0 in the library. The null pointer leaves out the outcomes, as only the
  // probability is wanted here.
  NBgetStocParOutcomes(ks_.objects->solverModel, scenario_ - 1, nullptr, &probability);
  const bool known = ks_.solver.valuesKnown != 0;
  const double objective =
      ks_.rows.objectiveRow == 0 ? 0 : at(ks_, ks_.rows.slackValue, ks_.rows.objectiveRow);
  std::string line;
  int digits = precision_;
  // Takes digits by reference, so a second call after digits is lowered gives a shorter line.
  const auto compose = [&] {
    const auto text = [&](double number) {
      std::string field = reportField(number, 24, digits, realOption(ks_, opt::CUTOFF), true).value_or("");
      std::erase(field, ' ');
      return field;
    };
    line = "Scenario: " + std::to_string(scenario_) + "   Probability: " + text(probability);
    if (known && stages_ > 0) line += "   Objective: " + text(objective);
  };
  compose();
  writeBlank(ks_);
  const int excess = static_cast<int>(line.size()) + 2 - integerOption(ks_, opt::LINLEN);
  if (excess > 0 && known && stages_ > 0) {
    // Two numbers share the loss, one digit each per step, rounded up. An excess of 5 takes 3
    // digits, so precision 7 becomes 4; an excess of 10 would leave 2, below the minimum, and
    // gives the warning instead.
    digits -= (excess + 1) / 2;
    if (digits < fewestDigits) {
      writeLine(ks_, "  <WARNING: Output field width too small>");
      return false;
    }
    compose();
  }
  writeLine(ks_, "  " + line);
  writeLine(ks_, "  " + std::string(line.size(), '-'));
  if (!known) writeLine(ks_, "  <WARNING: All or part of scenario's solution not available>");
  writeBlank(ks_);
  return true;
}

std::string ScenarioReport::numbers(double value, double dual, bool withDual) const {
  const auto field = [&](double number) {
    // The width matches the precision_ + 13 that nameWidth_ sets aside for each number column.
    return reportField(number, precision_ + 13, precision_, realOption(ks_, opt::CUTOFF), true).value_or("");
  };
  return field(value) + (withDual ? field(dual) : "");
}

void ScenarioReport::heading(std::string_view name, std::string_view second, int gap) {
  std::string line = " " + nameField(name, nameWidth_) + std::string(precision_ + 4, ' ') + "Value";
  // The gap and the title together fill one number column: 12 letters of Reduced Cost with
  // precision_ + 1, or 10 of Dual Price with precision_ + 3, both come to precision_ + 13.
  if (!second.empty()) line.append(gap, ' ') += second;
  writeLine(ks_, line);
  headed_ = true;
}

void ScenarioReport::variable(int column, std::string_view kind, bool withZeros) {
  const int slot = at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + column);
  const bool decision = column < ks_.vars.explicitCount - ks_.stochastic.randomCount;
  const ReportValue value = reportedVariable(ks_, slot, true);
  const std::string name = nameOfVariable(ks_, slot);
  // Zeros are skipped unless asked for, and a name has to match the patterns; what fails here
  // isn't recorded either.
  if ((!withZeros && value.value == 0) || !matchesPatterns(names_, name)) return;
  record(name, value);
  progress_.step();
  // When chance sets are listed, decisions are recorded but not printed. Random variables still
  // get their lines.
  if (decision && showsSets_) return;
  const bool withDual = decision && duals_;
  if (!headed_) heading(kind, withDual ? "Reduced Cost" : "", precision_ + 1);
  writeLine(ks_, " " + nameField(name, nameWidth_) + numbers(value.value, value.dual, withDual));
}

/// Whether the rows of each set hold, or don't, as the set asks for.
void ScenarioReport::writeChanceSets() {
  const auto line = [&](std::string_view name, std::string_view status) {
    // The status ends in the same place as the Value title of the other blocks: precision_ + 4
    // blanks and 5 letters.
    writeLine(ks_, " " + nameField(name, nameWidth_) + rightJustified(status, precision_ + 9));
  };
  line("CCP Set", "Status");
  for (int set = 1; set <= ks_.stochastic.chanceSets.names.count; ++set) {
    double missing = 0;
    // Both numbers start at 0 in the library. A shortfall within the tolerance still counts as
    // satisfied, and a failed query gives UNKNOWN instead of ending the report.
    const int code =
        NBgetStocCCPInfo(ks_.objects->solverModel, NB_INFO_INFEASIBILITY, scenario_ - 1, set - 1, &missing);
    line(trimmed(at(ks_, ks_.stochastic.chanceSets.names, set)),
         code != 0                                          ? "UNKNOWN"
         : std::abs(missing) > realOption(ks_, opt::ABSINT) ? "UNSATISFIED"
                                                            : "SATISFIED");
  }
}

void ScenarioReport::row(int row) {
  const ReportValue value = reportedRow(ks_, row, true);
  const std::string name = nameOfRow(ks_, row);
  // A short report keeps only rows with value 0, the ones without slack, which hold the solution
  // back.
  if ((!full_ && value.value != 0) || !matchesPatterns(names_, name)) return;
  record(name, {value.value, 0});
  progress_.step();
  // The objective is recorded like other rows but gets no line in this block.
  if (row == ks_.rows.objectiveRow) return;
  // Without stages, only the rows of chance sets are printed; the rest have been recorded above.
  if (stages_ == 0 && at(ks_, ks_.rows.isChanceRow, row) == 0) return;
  if (!headed_) {
    writeBlank(ks_);
    heading("Row", duals_ ? "Dual Price" : "", precision_ + 3);
  }
  writeLine(ks_, " " + nameField(name, nameWidth_) + numbers(value.value, value.dual, duals_));
}

}  // namespace

int writeScenarios(KSTTYPE& ks, bool full, std::string_view names, ReportProgress& progress) {
  const int scenarios = ks.objects->stochasticModel->keptScenarios;
  // Has to be read before the loop, because fetchScenario overwrites it each time.
  const int current = ks.objects->stochasticModel->currentScenario;
  for (int scenario = 1; scenario <= scenarios; ++scenario) {
    if (const int message = fetchScenario(ks, scenario)) return message;
    ScenarioReport(ks, scenario, full, names, progress).write();
  }
  // Puts the tables back to the scenario that was current, so that later reports don't see the
  // last one written.
  return scenarios > 0 ? fetchScenario(ks, current) : 0;
}

}  // namespace karst
