/*
 * Prints the class of the model and a table of its sizes, unless output is set to be terse. The
 * number of stages shapes the whole block: from 0 on there is a second class line, a part about
 * scenarios and a second column of numbers for the deterministic equivalent. The parts must be
 * written in their order, because the scenarios end with the heads of the columns that the sizes
 * then fill. What linearization added comes last.
 */
#include <algorithm>
#include <string>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"

namespace karst {
namespace {

// modelClass is used as an index without a check, so it has to lie from 0 to 12 and the order here
// must follow its values. After the first entry the names come in threes, such as 4 to 6 for QP,
// PIQP and MIQP.
constexpr std::string_view CLASS_NAMES[] = {". . .", "LP",    "PILP",  "MILP", "QP",     "PIQP",  "MIQP",
                                            "NLP",   "PINLP", "MINLP", "CONE", "PICONE", "MICONE"};
constexpr std::size_t CLASS_END = 56;  // column in which the name of a class ends

/// The block of class and sizes. A stochastic model shows its own sizes and those of its deterministic
/// equivalent.
class Statistics {
 public:
  explicit Statistics(KSTTYPE& ks)
      : ks_(ks),
        g_(ks.generated),
        stages_(ks.stochastic.stageCount),
        matrices_(ks.compiler.posdAttributes.count) {}

  void write() {
    writeClass();
    if (stages_ >= 0) writeScenarios();
    writeSizes();
    writeBlank(ks_);
    if (integerOption(ks_, opt::LNRISE) != 1) writeLinearization();
    writeBlank(ks_);
  }

 private:
  void classLine(std::string line, const std::string& name) {
    // The label and the name together may take at most CLASS_END characters, or the number of
    // blanks would wrap around. "  Model Class:" has 14 and MILP 4, which leaves 38 blanks.
    line.append(CLASS_END - line.size() - name.size(), ' ');
    writeLine(ks_, line + name);
  }
  void count(std::string_view label, int own, int equivalent) {
    writeLine(
        ks_, std::string(label) + integerField(own, 15) + (stages_ >= 0 ? integerField(equivalent, 15) : ""));
  }
  void writeClass();
  void writeScenarios();
  void writeSizes();
  void writeLinearization();

  KSTTYPE& ks_;
  const GeneratedModel& g_;
  const int stages_;  ///< -1 = no stochastic model, 0 = chance constraints
  const int matrices_;
};

void Statistics::writeClass() {
  const bool stochastic = stages_ >= 0;
  if (stochastic)
    classLine("  Stochastic Model Class:", stages_ == 0   ? "CHANCE-CONSTRAINED"
                                           : stages_ == 1 ? "SINGLE-STAGE STOCHASTIC"
                                                          : "MULTI-STAGE STOCHASTIC");
  classLine(stochastic ? "  Deteq Model Class:" : "  Model Class:",
            std::string(CLASS_NAMES[g_.modelClass]) + (matrices_ > 0 ? "/POSD" : ""));
  writeBlank(ks_);
}

void Statistics::writeScenarios() {
  const auto line = [&](std::string_view label, int number) {
    writeLine(ks_, std::string(label) + integerField(number, 14));
  };
  line("  Total scenarios/leaf nodes:             ", ks_.solver.scenarios);
  line("  Total random variables:                 ", ks_.stochastic.randomCount);
  if (stages_ > 0) line("  Total stages:                           ", stages_);
  writeBlank(ks_);
  // The heads end where the numbers do: labels of 26 characters and a field of 15 reach column 41,
  // and the second field reaches 56.
  writeLine(ks_, std::string(37, ' ') + "Core" + std::string(10, ' ') + "Deteq");
}

void Statistics::writeSizes() {
  const ModelSizes& e = ks_.solver.equivalent;
  const int objective = ks_.rows.objectiveRow != 0;
  count("  Total variables:        ", std::max(g_.columns - g_.dummyRow, 0), e.variables);
  count("  Nonlinear variables:    ", g_.nonlinearVariables, e.nonlinearVariables);
  count("  Integer variables:      ", g_.integers, e.integers);
  writeBlank(ks_);
  // g_.rows includes a place for the objective, which is taken off and added again only if the
  // model has one: 6 rows without a dummy give 6 with an objective and 5 without. With no rows at
  // all the result would be negative, hence the bound of 0.
  count("  Total constraints:      ", std::max(g_.rows - 1 - g_.dummyRow + objective, 0), e.constraints);
  count("  Nonlinear constraints:  ", g_.nonlinearRows, e.nonlinearConstraints);
  // The equivalent repeats these constraints for each scenario, so 2 of them under 10 scenarios
  // show as 20.
  if (matrices_ > 0)
    count("  POSD constraints:       ", g_.semidefiniteRows, g_.semidefiniteRows * ks_.solver.scenarios);
  writeBlank(ks_);
  // The dummy column has a single nonzero, which isn't counted.
  count("  Total nonzeros:         ", std::max(g_.nonzeros - g_.dummyRow, 0), e.nonzeros);
  count("  Nonlinear nonzeros:     ", g_.nonlinearNonzeros, e.nonlinearNonzeros);
}

void Statistics::writeLinearization() {
  const auto [rows, columns, integers] = countAddedParts(ks_);
  if (rows + columns + integers <= 0) return;
  writeLine(ks_, " Linearization components added:");
  const auto line = [&](std::string_view label, int number) {
    if (number > 0) writeLine(ks_, std::string(label) + integerField(number, 15));
  };
  line("     Constraints:           ", rows);
  line("     Variables:             ", columns);
  line("     Integers:              ", integers);
  writeBlank(ks_);
}

}  // namespace

void writeModelCounts(KSTTYPE& ks) {
  if (integerOption(ks, opt::TERSEO) <= 0) Statistics(ks).write();
}

}  // namespace karst
