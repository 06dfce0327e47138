#include <algorithm>
#include <string>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"

namespace karst {
namespace {

constexpr std::string_view classNames[] = {". . .", "LP",    "PILP",  "MILP", "QP",     "PIQP",  "MIQP",
                                           "NLP",   "PINLP", "MINLP", "CONE", "PICONE", "MICONE"};
constexpr std::size_t classEnd = 56;  // column in which the class name ends

}  // namespace

void MODELSTATS(KSTTYPE& ks) {
  if (integerOption(ks, opt::TERSEO) > 0) return;
  const GeneratedModel& g = ks.generated;
  const auto count = [&](std::string_view label, int number) {
    writeLine(ks, std::string(label) + integerField(number, 15));
  };
  const bool semidefinite = ks.compiler.posdAttributes.count > 0;
  const std::string name = std::string(classNames[g.modelClass]) + (semidefinite ? "/POSD" : "");
  std::string line = "  Model Class:";
  line.append(classEnd - line.size() - name.size(), ' ');
  writeLine(ks, line + name);
  writeBlank(ks);
  count("  Total variables:        ", std::max(g.columns - g.dummyRow, 0));
  count("  Nonlinear variables:    ", g.nonlinearVariables);
  count("  Integer variables:      ", g.integers);
  writeBlank(ks);
  count("  Total constraints:      ", std::max(g.rows - 1 - g.dummyRow + (ks.rows.objectiveRow != 0), 0));
  count("  Nonlinear constraints:  ", g.nonlinearRows);
  if (semidefinite) count("  POSD constraints:       ", g.semidefiniteRows);
  writeBlank(ks);
  count("  Total nonzeros:         ", std::max(g.nonzeros - g.dummyRow, 0));
  count("  Nonlinear nonzeros:     ", g.nonlinearNonzeros);
  writeBlank(ks);
  writeBlank(ks);
}

}  // namespace karst
