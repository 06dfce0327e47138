/*
 * Prints a table of the variables in the first fixedCount positions, each with its value and with
 * the row that stands at the same position, so the two orders must pair up there.
 */
#include <algorithm>
#include <string>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/columns.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"

namespace karst {

void writeFixedVariables(KSTTYPE& ks) {
  if (ks.vars.fixedCount < 1) return;
  const int lineLength = integerOption(ks, opt::LINLEN), precision = integerOption(ks, opt::PRECIS);
  // A line of 80 with precision 7 leaves (80 - 7 - 10) / 2 = 31 characters for either name. The
  // bound of 0 keeps a high precision from giving a negative width.
  const int nameWidth = std::max(lineLength - precision - 10, 0) / 2;
  constexpr std::string_view title = "Fixed Variable Report";
  const std::string margin((lineLength - title.size() - 1) / 2 + 1, ' ');

  writeBlank(ks);
  writeLine(ks, margin + std::string(title));
  writeLine(ks, margin + std::string(title.size(), '-'));
  writeBlank(ks);
  writeLine(ks, " " + nameField("Variable", nameWidth) + nameField("Key Row", nameWidth) +
                    nameField("Value", precision + 9));
  int& width = integerOption(ks, opt::LINLEN);
  // A table line holds a blank, two names and a value of precision + 13 characters, which is more
  // than the names' width was reckoned with: 83 for a line length of 80.
  const Restore whole(width, std::max(width, 2 * nameWidth + precision + 14));
  writeStoppable(ks, [&](ReportProgress& progress) {
    for (int step = 1; step <= ks.vars.fixedCount; ++step) {
      const int slot = at(ks, ks.vars.slotAtPosition, step), row = at(ks, ks.rows.rowAtPosition, step);
      const auto value = reportField(reportedVariable(ks, slot, true).value, precision + 13, precision,
                                     realOption(ks, opt::CUTOFF), true);
      writeLine(ks, " " + nameField(nameOfVariable(ks, slot), nameWidth) +
                        nameField(nameOfRow(ks, row), nameWidth) + value.value_or(""));
      progress.step();
    }
    writeBlank(ks);
  });
}

}  // namespace karst
