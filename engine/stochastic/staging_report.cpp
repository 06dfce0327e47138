/*
 * Writes two text reports about a stochastic model: the stage of each variable and row, and the
 * distribution of each random variable with its sample moments. Both walk the explicit columns,
 * where decisions come first and random variables last, and turn a column into a slot to find
 * names and stages. The first needs only the declared stages, the second also kept scenarios,
 * whose outcomes it reads from the solver library. Widths are computed from the line length and
 * precision options before a table is written.
 */
#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/reports/columns.h"
#include "engine/stochastic/distribution_types.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

// What a stochastic model is made of: the stage of each variable and row, and the distributions.

namespace karst {
namespace {

void title(KSTTYPE& ks, std::string_view text) {
  writeBlank(ks);
  writeLine(ks, "  " + std::string(text));
  writeLine(ks, "  " + std::string(text.size(), '-'));
  writeBlank(ks);
}

// Columns count from 0 behind the fixed variables, positions from 1: with 3 fixed variables column
// 0 is position 4.
int slotOf(KSTTYPE& ks, int column) {
  return at(ks, ks.vars.slotAtPosition, ks.vars.fixedCount + 1 + column);
}

struct Moments {
  double mean = 0, deviation = 0;
};

/// Of each random variable, over all scenarios whose outcomes are known.
std::vector<Moments> momentsOfOutcomes(KSTTYPE& ks) {
  // Until the last loop, deviation holds the weighted sum of squares and not yet a deviation.
  std::vector<Moments> moments(ks.stochastic.randomCount);
  std::vector<double> outcomes(moments.size() + 1);
  for (int scenario = 0; scenario < ks.solver.scenarios; ++scenario) {
    double probability = 0;
    // A scenario whose outcomes can't be read adds nothing, and the sums aren't scaled up for its
    // missing probability.
    if (NBgetStocParOutcomes(ks.objects->solverModel, scenario, outcomes.data(), &probability) != 0) continue;
    for (std::size_t i = 0; i < moments.size(); ++i) {
      moments[i].mean += probability * outcomes[i];
      moments[i].deviation += probability * outcomes[i] * outcomes[i];
    }
  }
  for (Moments& m : moments) m.deviation = std::sqrt(std::max(m.deviation - m.mean * m.mean, 0.0));
  return moments;
}

/// Name and parameters of a random variable's distribution.
std::string distributionText(KSTTYPE& ks, int slot, int precision) {
  const StochasticModel& model = *ks.objects->stochasticModel;
  for (const auto& instance : model.instances) {
    // The first instance that lists the slot decides; a variable that is in none gets an empty
    // text.
    const auto place = std::ranges::find(instance.variables, slot);
    if (place == instance.variables.end()) continue;
    const auto& d = model.distributions[instance.distribution];
    if (d.outcomeAttribute != 0) {
      std::string text(nameAt(ks, ks.sets.attributeNames, d.outcomeAttribute));
      if (d.probabilityAttribute != 0)
        text.append(",").append(nameAt(ks, ks.sets.attributeNames, d.probabilityAttribute));
      return text;
    }
    if (d.type == StochasticModel::OUTCOME_TABLE) {
      std::string text = d.name + "," + instance.name;
      // With several random variables in one table, the variable's place in it, from 1, tells them
      // apart.
      if (d.randoms > 1) text += "," + std::to_string(place - instance.variables.begin() + 1);
      return text;
    }
    std::string text(distributionType(d.type).name);
    for (const double parameter : d.numbers) {
      // The field comes padded to a column's width; the blanks are erased because the parameters
      // are joined by commas.
      std::string field =
          reportField(parameter, precision + 7, precision, realOption(ks, opt::CUTOFF), false).value_or("");
      std::erase(field, ' ');
      text += "," + field;
    }
    return text;
  }
  return "";
}

}  // namespace

void writeStaging(KSTTYPE& ks) {
  if (ks.stochastic.stageCount < 1) return;
  const int precision = integerOption(ks, opt::PRECIS);
  const bool duals = ks.rows.objectiveRow != 0 && ks.solver.dualsKnown != 0;
  // What the names may take after the numeric columns: at a line length of 80 and precision 7 that
  // is 54, or 34 when duals are known. The lower limit of 0 keeps narrow lines from giving a
  // negative width.
  const int width =
      std::max(integerOption(ks, opt::LINLEN) - (duals ? 2 * precision + 32 : precision + 19), 0);
  const auto line = [&](std::string_view name, const std::string& stage, std::string_view mark) {
    writeLine(ks, " " + nameField(name, width) + rightJustified(stage, 16) + std::string(mark));
  };
  // A stage that wasn't given gets the asterisk which the last line of the report explains.
  const auto mark = [](int given) { return given > 0 ? "" : "*"; };
  title(ks, "Staging Report");
  line("Random Variable", "Stage", "");
  const int columns = ks.vars.explicitCount, decisions = columns - ks.stochastic.randomCount;
  for (int j = decisions; j < columns; ++j) {
    const int slot = slotOf(ks, j);
    // A random variable's stage is stored as -1 - stage, so -3 is printed as 2. The negative sign
    // is what marks it as random.
    line(nameOfVariable(ks, slot), std::to_string(-1 - at(ks, ks.vars.variableStage, slot)), "");
  }
  writeBlank(ks);
  line("Variable", "Stage", "");
  for (int j = 0; j < decisions; ++j) {
    const int slot = slotOf(ks, j);
    line(nameOfVariable(ks, slot), std::to_string(at(ks, ks.vars.variableStage, slot)),
         mark(at(ks, ks.vars.variableStageGiven, slot)));
  }
  if (ks.rows.count > ks.vars.fixedCount) {
    writeBlank(ks);
    line("Row", "Stage", "");
  }
  // Rows use the same kind of positions as variables, so the first ones, up to the fixed count,
  // are passed over.
  for (int position = ks.vars.fixedCount + 1; position <= ks.rows.count; ++position) {
    const int row = at(ks, ks.rows.rowAtPosition, position);
    line(nameOfRow(ks, row), std::to_string(at(ks, ks.rows.rowStage, row)),
         mark(at(ks, ks.rows.rowStageGiven, row)));
  }
  writeBlank(ks);
  writeLine(ks, " " + rightJustified("(*) Stage was inferred", width + 16));
}

void writeDistributions(KSTTYPE& ks) {
  if (ks.objects->stochasticModel->keptScenarios == 0) return;
  constexpr int fewestDigits = 3, narrowestName = 8, widthOfName = 15;
  int precision = integerOption(ks, opt::PRECIS);
  const int first = ks.vars.explicitCount - ks.stochastic.randomCount;
  const std::vector<Moments> moments = momentsOfOutcomes(ks);
  // Captures precision by reference: the first calls measure with the full precision, and those
  // that write the lines use the reduced one.
  const auto description = [&](int i) {
    const auto field = [&](double number) {
      return reportField(number, precision + 7, precision, realOption(ks, opt::CUTOFF), false).value_or("");
    };
    return field(moments[i].mean) + field(moments[i].deviation) + std::string(6, ' ') +
           distributionText(ks, slotOf(ks, first + i), precision);
  };
  // Starting from -1, a model without random variables leaves the whole line to the names.
  int longest = -1;
  for (int i = 0; i < ks.stochastic.randomCount; ++i)
    longest = std::max(longest, static_cast<int>(description(i).size()));
  title(ks, "Random Variable Distribution Report");

  const int lineLength = integerOption(ks, opt::LINLEN);
  int width = std::max(lineLength - longest - 1, narrowestName);
  // By how much the wider of heading and longest row exceeds the line. The heading takes 1 for the
  // indent, the name, two fields of precision + 7 and 18 for the last title, hence 33.
  const int excess = std::max(width + 2 * precision + 33, longest + width + 1) - lineLength;
  if (excess > 0) {
    // Names give way only if more than 20 characters remain. Otherwise digits go: each one less
    // narrows both moment columns by one, so half the excess, rounded up, is enough. At 80
    // characters, a longest description of 76 leaves names 8, the excess is 5, and precision drops
    // from 7 to 4.
    if (width - excess > 20)
      width -= excess;
    else
      precision -= (excess + 1) / 2;
    if (precision < fewestDigits) return writeLine(ks, "  <WARNING: Output field width too small>");
  }
  const std::string sample = rightJustified("Sample", precision + 7);
  writeLine(ks, " " + std::string(width, ' ') + sample + sample);
  // The long heading is exactly 15 characters, so narrower columns get the short one.
  writeLine(ks, " " + nameField(width >= widthOfName ? "Random Variable" : "RV", width) +
                    rightJustified("Mean", precision + 7) + rightJustified("StdDev", precision + 7) +
                    "      Distribution");
  for (int i = 0; i < ks.stochastic.randomCount; ++i)
    writeLine(ks, " " + nameField(nameOfVariable(ks, slotOf(ks, first + i)), width) + description(i));
}

}  // namespace karst
