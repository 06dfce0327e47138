/*
 * Prints the report on chance sets: for each set the number of unsatisfied scenarios, the
 * probability reached, the target and, if any set has one, the weight in the objective, followed
 * by the rows of the set. The figures are asked from the solver library scenario by scenario, so
 * the model must still be loaded there. Without chance sets nothing is written.
 */
#include <algorithm>
#include <string>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/columns.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

struct Outcome {
  int unsatisfied = 0;     ///< scenarios
  double probability = 0;  ///< of the others
};

/// -1 stands for what the solver library doesn't know.
Outcome outcomeOf(KSTTYPE& ks, int set) {
  NBmodel* const solver = ks.objects->solverModel;
  Outcome found;
  for (int scenario = 0; scenario < ks.solver.scenarios; ++scenario) {
    int broken = 0;
    // Sets count from 1 in the engine and from 0 in the library. One failed query makes both
    // results unknown.
    if (NBgetStocCCPInfo(solver, NB_CHANCE_BROKEN, scenario, set - 1, &broken) != 0) return {-1, -1};
    double probability = 0;
    // Only satisfied scenarios add their probability. Once one is unknown, the sum stays at -1
    // while the count of unsatisfied ones goes on.
    if (broken > 0)
      ++found.unsatisfied;
    else if (found.probability >= 0 && NBgetStocParOutcomes(solver, scenario, nullptr, &probability) == 0)
      found.probability += probability;
    else
      found.probability = -1;
  }
  return found;
}

}  // namespace

void writeChanceSets(KSTTYPE& ks) {
  constexpr int scenarioWidth = 13, relationWidth = 6, narrowestName = 4;
  const auto& sets = ks.objects->stochasticModel->chanceSets;
  if (sets.empty()) return;
  const int precision = integerOption(ks, opt::PRECIS), width = precision + 9;
  const bool weighted = std::ranges::any_of(sets, [](const auto& set) { return set.weight != 0; });
  // Names get what the other columns leave of the line: with 80 characters and precision 7, width
  // is 16 and names have 80 - 13 - 6 - 32 = 29, or 13 with weights.
  const int nameWidth =
      integerOption(ks, opt::LINLEN) - scenarioWidth - relationWidth - (weighted ? 3 : 2) * width;
  const auto number = [&](double value) {
    return reportField(value, width, precision, realOption(ks, opt::CUTOFF), false).value_or("");
  };
  writeBlank(ks);
  writeLine(ks, "  CCP Sets Report");
  writeLine(ks, "  ---------------");
  // Has to come before the width is used as a string length, where a negative number would turn
  // into a huge one.
  if (nameWidth < narrowestName) {
    writeLine(ks, "  <WARNING: Output field width too small>");
    return writeBlank(ks);
  }
  writeBlank(ks);
  writeLine(ks, std::string(nameWidth, ' ') + rightJustified("Unsatisfied", scenarioWidth) +
                    rightJustified("Actual", width) + rightJustified("Target", relationWidth + width));
  constexpr std::string_view title = "Set Name/Members";
  // The title has 16 characters and is left out whole rather than cut.
  writeLine(ks, rightJustified(std::size_t(nameWidth) < title.size() ? "" : title, nameWidth) +
                    rightJustified("Scenarios", scenarioWidth) + rightJustified("Probability", width) +
                    rightJustified("Dir", relationWidth) + rightJustified("Probability", width) +
                    (weighted ? rightJustified("Obj Weight", width) : ""));
  for (int set = 1; set <= static_cast<int>(sets.size()); ++set) {
    const auto& [relation, probability, weight] = sets[set - 1];
    const Outcome found = outcomeOf(ks, set);
    writeBlank(ks);
    writeLine(ks, nameField(trimmed(at(ks, ks.stochastic.chanceSets.names, set)), nameWidth) +
                      integerField(found.unsatisfied, scenarioWidth) + number(found.probability) +
                      rightJustified(relation == 'L' ? "<=" : ">=", relationWidth) + number(probability) +
                      (!weighted     ? ""
                       : weight == 0 ? rightJustified("N/A", width)
                                     : number(weight)));
    // Rows and their set numbers are parallel lists, so each set goes through all chance rows and
    // picks its own.
    for (int i = 1; i <= ks.stochastic.chanceRows.count; ++i)
      if (at(ks, ks.stochastic.chanceRowSets, i) == set)
        writeLine(ks, nameField(nameOfRow(ks, at(ks, ks.stochastic.chanceRows, i)), nameWidth));
  }
  writeBlank(ks);
}

}  // namespace karst
