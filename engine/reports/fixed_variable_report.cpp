#include <algorithm>
#include <string>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"

namespace karst {

void writeFixedVariables(KSTTYPE& ks) {
  if (ks.vars.fixedCount < 1) return;
  const int lineLength = integerOption(ks, opt::LINLEN), precision = integerOption(ks, opt::PRECIS);
  const int nameWidth = std::max(lineLength - precision - 10, 0) / 2;
  const auto field = [](std::string text, int width) {
    text.resize(std::min<std::size_t>(text.size(), width));
    return std::string(width - text.size(), ' ') + text;
  };
  constexpr std::string_view title = "Fixed Variable Report";
  const std::string margin((lineLength - title.size() - 1) / 2 + 1, ' ');

  writeBlank(ks);
  writeLine(ks, margin + std::string(title));
  writeLine(ks, margin + std::string(title.size(), '-'));
  writeBlank(ks);
  writeLine(ks,
            " " + field("Variable", nameWidth) + field("Key Row", nameWidth) + field("Value", precision + 9));
  writeStoppable(ks, [&](ReportProgress& progress) {
    for (int step = 1; step <= ks.vars.fixedCount; ++step) {
      const int slot = at(ks, ks.vars.slotAtPosition, step), row = at(ks, ks.rows.rowAtPosition, step);
      const auto value = reportField(reportedVariable(ks, slot, true).value, precision + 13, precision,
                                     realOption(ks, opt::CUTOFF), true);
      writeLine(ks, " " + field(nameOfVariable(ks, slot), nameWidth) + field(nameOfRow(ks, row), nameWidth) +
                        value.value_or(""));
      progress.step();
    }
    writeBlank(ks);
  });
}

}  // namespace karst
