/*
 * Writes the solution report: model counts, title, variables and rows, or for a model with stages
 * a series of sections that ends with the scenarios. write() asks mayStart() first and then runs
 * the parts under writeStoppable, which needs a step for each line. The parts share headed_,
 * knownParts_, duals_ and nameWidth_, and writeStages changes them on its way, so the order of its
 * calls matters. A header given by the caller reduces lines to bare values, without names,
 * headings or duals.
 */
#include <algorithm>
#include <string>

#include "engine/compiler/compiler.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/columns.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// Variables with their values and rows with their slacks, in columns that keep their places from line to
/// line.
class SolutionReport {
 public:
  // nameWidth() reads ks_ and precision_ and is given duals_, so these three must stay declared
  // before nameWidth_.
  SolutionReport(KSTTYPE& ks, bool full, std::string_view header, std::string_view names, bool messages,
                 bool onlyByScenario)
      : ks_(ks),
        full_(full),
        header_(header),
        names_(names),
        messages_(messages),
        onlyByScenario_(onlyByScenario),
        staged_(ks.stochastic.stageCount >= 0),
        precision_(integerOption(ks, opt::PRECIS)),
        duals_(ks.rows.objectiveRow != 0 && integerOption(ks, opt::DUALCO) >= 1 && ks.solver.dualsKnown != 0),
        nameWidth_(nameWidth(duals_)) {}

  void write();

 private:
  // Either way a line ends 5 characters short of LINLEN: with LINLEN 80 and PRECIS 7, a name gets
  // 34 beside two fields of 20, or 54 beside one.
  int nameWidth(bool withDuals) const {
    return integerOption(ks_, opt::LINLEN) - (withDuals ? 2 * precision_ + 32 : precision_ + 19);
  }
  bool everything() const { return names_.empty() || names_ == "*"; }
  void message(int number) {
    if (messages_) showMessage(ks_, number);
  }
  bool mayStart();
  void writeTitle();
  void writeVariables(ReportProgress& progress);
  void writeRows(ReportProgress& progress);
  void postBox(std::string_view caption);
  void writeStages(ReportProgress& progress);
  bool isInSection(int slot) const;
  void variable(int slot);
  void heading(std::string_view name, int firstGap, std::string_view first, int secondGap,
               std::string_view second);
  std::string numbers(const ReportValue& value) const;

  KSTTYPE& ks_;
  const bool full_;
  const std::string header_, names_;
  const bool messages_, onlyByScenario_, staged_;
  const int precision_;
  bool duals_;
  int nameWidth_;
  bool headed_ = false;
  bool knownParts_ = false;  ///< of a staged model: what is known before the solve
};

// Wrong patterns and a line that is too narrow are reported even when messages_ is false, because
// they call showMessage directly; the other messages respect the flag. Messages 196 and 92 only
// warn, and the report still follows.
bool SolutionReport::mayStart() {
  for (std::size_t start = 0; start < names_.size();) {
    // Without a further blank, find() gives npos, which min() cuts to the size; end + 1 then ends
    // the loop. One asterisk per pattern is allowed, so "A* B*" passes and "A*B*" doesn't.
    const std::size_t end = std::min(names_.find(' ', start), names_.size());
    if (std::count(names_.begin() + start, names_.begin() + end, '*') > 1) {
      showMessage(ks_, msg::SeveralWildcards);
      return false;
    }
    start = end + 1;
  }
  if (nameWidth_ < 1) {
    showMessage(ks_, msg::ReportTooWide);
    return false;
  }
  if (ks_.solver.valuesKnown == 0) {
    if (!staged_) message(193);
    return false;
  }
  const bool oneOfSeveral = keptSolutions(ks_) > 0;  // they are found without duals
  if (!staged_ && !oneOfSeveral && integerOption(ks_, opt::DUALCO) >= 1 && ks_.solver.dualsKnown == 0)
    message(196);
  if (ks_.model.solutionStatus == NB_STATUS_UNKNOWN && ks_.vars.totalCount == 0) return false;
  if (!isSolutionPresent(ks_)) message(92);
  return true;
}

void SolutionReport::writeTitle() {
  if (!header_.empty()) return writeLine(ks_, " " + header_);
  if (ks_.model.titleLength < 1) return;
  writeBlank(ks_);
  printTitle(ks_, TitleForm::Report);
}

std::string SolutionReport::numbers(const ReportValue& value) const {
  const auto field = [&](double number) {
    return reportField(number, precision_ + 13, precision_, realOption(ks_, opt::CUTOFF), true).value_or("");
  };
  // The dual needs both duals_ and an empty header, the same conditions under which its heading is
  // written.
  return field(value.value) + (duals_ && header_.empty() ? field(value.dual) : "");
}

void SolutionReport::heading(std::string_view name, int firstGap, std::string_view first, int secondGap,
                             std::string_view second) {
  // A heading that is wider than the names takes room from the gap behind it.
  const int width = std::max(nameWidth_, static_cast<int>(name.size()));
  std::string line = " " + nameField(name, width);
  // With nameWidth_ 5, "Variable" is 3 wider, so a gap of 11 shrinks to 8 and the head behind it
  // stays in place; at least one blank remains.
  line.append(std::max(firstGap + nameWidth_ - width, 1), ' ') += first;
  if (duals_) line.append(std::max(secondGap, 0), ' ') += second;
  writeLine(ks_, line);
  headed_ = true;
}

void SolutionReport::variable(int slot) {
  const std::string name = nameOfVariable(ks_, slot);
  const ReportValue value = reportedVariable(ks_, slot, true);
  // The value has already been through the cutoff, so a tiny one counts as zero here and drops out
  // of a report that isn't full.
  if (matchesPatterns(names_, name) && (full_ || value.value != 0)) {
    RECVAR(name, value.value, value.dual);
    // Written with the first line that qualifies, so that no heading stands over an empty list.
    // The gaps let heads end 4 characters before their fields do: with PRECIS 7, 11 blanks and
    // "Value" make 16 of 20.
    if (!headed_ && header_.empty())
      heading("Variable", precision_ + 4, "Value", precision_ + 1, "Reduced Cost");
    std::string line = " " + (header_.empty() ? nameField(name, nameWidth_) : "") + numbers(value);
    blankZeroExponents(line);
    writeLine(ks_, line);
  }
}

void SolutionReport::writeVariables(ReportProgress& progress) {
  removeFreeSlots(ks_);
  int index = 0;
  // A single word that names a variable or an attribute narrows the loop to its slots. Anything
  // else goes through all variables, and variable() picks those that match.
  const bool oneWord = !names_.empty() && names_.find(' ') == std::string::npos;
  const Symbol symbol = oneWord ? findSymbol(ks_, names_, index) : Symbol::None;
  for (const int slot : symbol == Symbol::Variable    ? std::vector{index}
                        : symbol == Symbol::Attribute ? elementsOfAttribute(ks_, index)
                                                      : variablesInOrder(ks_)) {
    if (!isInSection(slot)) continue;
    variable(slot);
    progress.step();
  }
}

void SolutionReport::writeRows(ReportProgress& progress) {
  // The variables may have set it, and the rows need a heading of their own.
  headed_ = false;
  for (int row = 1; row <= ks_.rows.count; ++row) {
    // In a model with stages, only rows of stage 0 behind the fixed part are listed here, without
    // the objective.
    if (staged_ && (row == ks_.rows.objectiveRow || at(ks_, ks_.rows.rowStage, row) != 0 ||
                    at(ks_, ks_.rows.positionOfRow, row) <= ks_.vars.fixedCount))
      continue;
    const ReportValue value = reportedRow(ks_, row, true);
    // The reverse of the test for variables: here zero stays, because a row without slack is
    // binding.
    if (!full_ && value.value != 0) continue;
    const std::string name = nameOfRow(ks_, row);
    if (!matchesPatterns(names_, name)) continue;
    if (!headed_ && header_.empty()) {
      writeBlank(ks_);
      heading("Row", std::max(1, precision_ - 3), "Slack or Surplus", precision_ - 1, "Dual Price");
    }
    RECVAR(name, value.value, value.dual);
    writeLine(ks_, " " + (header_.empty() ? nameField(name, nameWidth_) : "") + numbers(value));
    progress.step();
  }
}

// Splits the variables of stage 0 between the two sections of writeStages: those below
// VARIABLE_FIXED while knownParts_ is false, the others once it is true.
bool SolutionReport::isInSection(int slot) const {
  if (!staged_) return true;
  const bool known = at(ks_, ks_.vars.variableStatus, slot) >= VARIABLE_FIXED;
  return known == knownParts_ && at(ks_, ks_.vars.variableStage, slot) == 0;
}

/// A model with stages: the first-stage solution, what was known before, and then each scenario.
void SolutionReport::writeStages(ReportProgress& progress) {
  const auto section = [&](std::string_view title) {
    writeBlank(ks_);
    writeLine(ks_, "  " + std::string(title));
    writeLine(ks_, "  " + std::string(title.size(), '-'));
    writeBlank(ks_);
    headed_ = false;
    // With onlyByScenario_ the first section keeps its title but lists no variables; the section
    // of known parts lists them regardless.
    if (knownParts_ || !onlyByScenario_) writeVariables(progress);
  };
  const bool unrestricted = names_.empty() || (names_ == "*" && full_);
  if (unrestricted) writeChanceSets(ks_);
  section("Stage 0 Solution");
  writeRows(progress);
  // The three settings stay changed from here on, so the rows of stage 0 have to be written
  // before. Names keep the narrower width whenever DUALCO is at least 1, so the values stay below
  // those of a first section that had duals.
  if (ks_.vars.totalCount > ks_.vars.explicitCount) {
    knownParts_ = true;
    duals_ = false;
    nameWidth_ = nameWidth(integerOption(ks_, opt::DUALCO) >= 1);
    section("Fixed Variables/Parameters");
  }
  if (unrestricted) {
    writeStaging(ks_);
    writeDistributions(ks_);
  }
  if (ks_.objects->stochasticModel->keptScenarios > 0) postBox("Processing scenarios ...");
  // A result other than 0 is the number of a message, which then replaces the closing blank line.
  if (const int message = writeScenarios(ks_, full_, names_, progress))
    showMessage(ks_, message);
  else
    writeBlank(ks_);
}

/// Its bar goes on where an earlier part has left it.
void SolutionReport::postBox(std::string_view caption) {
  // One pass over variables and rows, and one more for each kept scenario. 100,000 lines with
  // 50,000 scenarios make about 5 billion, too many for an int, so the product is formed in 64
  // bits and capped.
  const std::int64_t lines = std::int64_t{ks_.vars.totalCount} + ks_.rows.count;
  const int scenarios = staged_ ? ks_.objects->stochasticModel->keptScenarios : 0;
  postReportBox(static_cast<int>(std::min<std::int64_t>(lines * (1 + scenarios), LARGEST_CAPACITY)), caption);
}

void SolutionReport::write() {
  const Restore<int> interrupt(ks_.executor.interrupt, 0);
  // Comes before mayStart(), so the counts appear even when there is no solution to show.
  if (everything()) writeModelCounts(ks_);
  if (!mayStart()) return;
  // Opened only after mayStart() has agreed, so a refusal leaves no box to close.
  postBox("Building solution report ...");
  writeStoppable(ks_, [&](ReportProgress& progress) {
    writeTitle();
    if (staged_) return writeStages(progress);
    // Without a block of values only the rows follow; reportedRow copes with missing blocks by
    // itself.
    if (ks_.vars.variableValue.handle != 0) writeVariables(progress);
    writeRows(progress);
    writeBlank(ks_);
  });
}

}  // namespace

void writeSolution(KSTTYPE& ks, bool full, std::string_view header, std::string_view names, bool messages,
                   bool onlyByScenario) {
  SolutionReport(ks, full, header, names, messages, onlyByScenario).write();
}

}  // namespace karst
