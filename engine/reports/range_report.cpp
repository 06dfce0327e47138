/*
 * Prints the sensitivity report as two tables, first objective coefficients, then right-hand
 * sides, with the current value and the allowed increase and decrease on each line. writeRanges
 * checks that the range blocks and the matrix exist and that names have room, then lets
 * writeStoppable run the report, which steps the progress once per table line. The constructor
 * derives the widths from PRECIS and LINLEN, and headings and lines share them, so a change to one
 * width must be carried through both.
 */
#include <algorithm>
#include <string>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/columns.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"
#include "engine/solver/loaded_matrix.h"

namespace karst {
namespace {

// Callers pass differences of widths; a negative one would turn into a huge size in the string's
// constructor, so it counts as 0.
std::string blanks(int n) {
  return std::string(std::max(n, 0), ' ');
}

/// Sensitivity analysis: how far costs and right-hand sides may go before the basis of the solution changes.
class RangeReport {
 public:
  // Dereferences the matrix, so writeRanges has to find it non-null first. With PRECIS 7 and
  // LINLEN 80, a head takes 16, a field 17 and a name 80 - 48 - 9 = 23 characters.
  explicit RangeReport(KSTTYPE& ks)
      : ks_(ks),
        matrix_(*ks.objects->matrix),
        precision_(integerOption(ks, opt::PRECIS)),
        headWidth_(std::max(precision_, 3) + 9),
        fieldWidth_(precision_ + 10),
        nameWidth_(integerOption(ks, opt::LINLEN) - 3 * headWidth_ - 9) {}

  // No room for even one character of a name means that the numbers alone fill the line.
  bool fits() const { return nameWidth_ >= 1; }
  void write(ReportProgress& progress) {
    writeBlank(ks_);
    writeLine(ks_, " Ranges in which the basis is unchanged:");
    writeBlank(ks_);
    writeVariables(progress);
    writeBlank(ks_);
    writeRows(progress);
    writeBlank(ks_);
  }

 private:
  void writeVariables(ReportProgress& progress);
  void writeRows(ReportProgress& progress);
  void heading(std::string_view title, std::string_view object, std::string_view current);
  void line(std::string_view name, double current, const AllowedRange& range, bool nonlinear);
  std::string field(double value) const;
  std::string allowed(double value) const;
  // Lets a word end where numbers without an exponent end: in a field of 17 it is right-justified
  // to 13, and 4 blanks follow.
  std::string word(std::string text) const {
    text = rightJustified(text, fieldWidth_ - EXPONENT_WIDTH);
    return text + blanks(fieldWidth_ - static_cast<int>(text.size()));
  }

  static constexpr int EXPONENT_WIDTH = 4;  // numbers without an exponent end so far before their field's end

  KSTTYPE& ks_;
  const LoadedMatrix& matrix_;
  // Members are initialised in this order: the widths need precision_, and nameWidth_ needs
  // headWidth_, so the declarations can't change places.
  const int precision_, headWidth_, fieldWidth_, nameWidth_;
};

void RangeReport::heading(std::string_view title, std::string_view object, std::string_view current) {
  const auto head = [&](std::string_view text) { return rightJustified(text, headWidth_ + 1); };
  // Centres the title over the three number columns: with heads of 16, a title of 29 characters
  // leaves 48 - 29 = 19, so 9 extra blanks go before it.
  const int above = 3 * headWidth_ - static_cast<int>(title.size());
  writeLine(ks_, " " + blanks(nameWidth_ + 1 + above / 2) + std::string(title));
  writeBlank(ks_);
  const std::string toFirst = blanks(nameWidth_ + 1);
  writeLine(ks_, " " + toFirst + head("Current") + head("Allowable") + head("Allowable"));
  // A heading that is wider than the names takes room from the gap behind it.
  const int wider = std::max(static_cast<int>(object.size()) - nameWidth_ - 1, 0);
  // With nameWidth_ 5, "Variable" exceeds its 6 characters by 2; the next head gives up 2, and the
  // last two stay in place.
  writeLine(ks_, " " + rightJustified(object, nameWidth_ + 1) +
                     rightJustified(current, headWidth_ + 1 - wider) + head("Increase") + head("Decrease"));
}

// A value without a text becomes blanks of the full width, so that the columns behind it don't
// shift.
std::string RangeReport::field(double value) const {
  return reportField(value, fieldWidth_, precision_, realOption(ks_, opt::CUTOFF), true)
      .value_or(blanks(fieldWidth_));
}

// 1e30 is also the default of AllowedRange, so an object outside the solver's model shows INFINITY
// both ways.
std::string RangeReport::allowed(double value) const {
  constexpr double unlimited = 1e30;
  return value >= unlimited ? word("INFINITY") : field(value);
}

void RangeReport::line(std::string_view name, double current, const AllowedRange& range, bool nonlinear) {
  writeLine(ks_, " " + nameField(name, nameWidth_) + "    " +
                     (nonlinear ? word("NONLINEAR") : field(current)) + allowed(range.increase) +
                     allowed(range.decrease));
}

void RangeReport::writeVariables(ReportProgress& progress) {
  heading("Objective Coefficient Ranges:", "Variable", "Coefficient");
  for (const int slot : variablesInOrder(ks_)) {
    // Fixed variables hold the first positions. With 3 of them, position 4 is column 0, while
    // position 3 gives -1 and is skipped.
    const int column = at(ks_, ks_.vars.positionOfSlot, slot) - ks_.vars.fixedCount - 1;
    if (column < 0 || column >= ks_.vars.explicitCount) continue;
    line(nameOfVariable(ks_, slot), matrix_.costs[column], costRange(ks_, slot),
         !matrix_.nonlinearRowsOf(column).empty());
    progress.step();
  }
}

void RangeReport::writeRows(ReportProgress& progress) {
  heading("Righthand Side Ranges:", "Row", "RHS");
  for (int row = ks_.generated.dummyRow; row < matrix_.rows; ++row) {
    const int generated = generatedRowOf(ks_, row);
    if (generated == 0) continue;  // one that the model hasn't written
    // Costs and right-hand sides count from 0, but isNonlinear counts rows from 1, hence the + 1.
    line(nameOfRow(ks_, generated), matrix_.rhs[row], rightSideRange(ks_, generated),
         matrix_.isNonlinear[row + 1] != 0);
    progress.step();
  }
}

}  // namespace

void writeRanges(KSTTYPE& ks) {
  const GeneratedModel& g = ks.generated;
  if (g.costIncrease.handle == 0 || g.costDecrease.handle == 0 || g.rhsIncrease.handle == 0 ||
      g.rhsDecrease.handle == 0 || ks.objects->matrix == nullptr)
    return showMessage(ks, msg::RangesUnavailable);
  startProgressBox(ks, g.columns + g.rows - 1, "Building sensitivity analysis report ...");
  RangeReport report(ks);
  if (!report.fits()) {
    // The box is already open here, so this early return has to close it; on the other path
    // writeStoppable does.
    endProgressBox();
    return showMessage(ks, msg::ReportTooWide);
  }
  writeStoppable(ks, [&](ReportProgress& progress) { report.write(progress); });
}

}  // namespace karst
