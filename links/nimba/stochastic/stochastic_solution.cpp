/*
 * Reads results for one scenario out of the stochastic solution that is stored in the model.
 * Values are held once per node of the scenario tree, so a query maps the scenario to its node at
 * the level of a column or row and picks the copy there. Duals and reduced costs are copied
 * directly, while objective, slacks and chance set violations are evaluated from the model's code
 * at the scenario's columns and outcomes. The queries need a solution in `model->scenarios`, and
 * the violations are cached in it.
 */
#include "links/nimba/stochastic/stochastic_solution.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/data_output.h"
#include "links/nimba/files/model_files.h"
#include "links/nimba/rows/row_reader.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/stochastic/chance_constraints.h"

namespace karst::nimba {
namespace {

// Where a scenario is asked for: what is wrong, or 0.
int refuse(const NBmodel* model, int scenario) {
  // The order matters: the index can be compared only once the model and its scenario tree are
  // known to exist. With 4 scenarios, 0 to 3 pass.
  if (!model) return NB_ERR_ARGUMENT;
  if (!model->scenarios) return NB_ERR_NO_SOLUTION;
  return scenario < 0 || scenario >= model->scenarios->layout.tree.scenarios() ? int{NB_ERR_INDEX}
                                                                               : int{NB_OK};
}

// The values in a scenario. Duals of the deterministic equivalent contain the probability of their node;
// `perChance` divides by it.
int giveScenario(const NBmodel* model, int scenario, const std::vector<double> StochasticSolution::*values,
                 const Copies ScenarioLayout::*copies, bool perChance, double* output) {
  if (const int code = refuse(model, scenario)) return code;
  const StochasticSolution& solution = *model->scenarios;
  const std::vector<double>& held = solution.*values;
  const Copies& places = solution.layout.*copies;
  // Empty values mean that the solve left none of this kind. A model without such places, for
  // example without rows, passes and writes nothing.
  if (held.empty() && places.total() > 0) return NB_ERR_NO_SOLUTION;
  // Without an output the call just tells whether the values exist.
  if (!output) return NB_OK;
  const ScenarioTree& tree = solution.layout.tree;
  for (int i = 0; i < places.members(); ++i) {
    // Scenarios that still share a node at this level read the same copy.
    const int level = places.level(i), node = tree.nodeOf(scenario, level);
    const double chance = perChance ? tree.probability(level, node) : 1;
    // A dual of 0.5 at a node of probability 0.25 becomes 2. A node of probability 0 gives 0
    // instead of a division by zero.
    output[i] = chance > 0 ? held[places.at(i, node)] / chance : 0;
  }
  return NB_OK;
}

// Evaluates the model's code in a scenario.
class ScenarioPoint {
 public:
  // The scenario must exist.
  ScenarioPoint(NBmodel& model, int scenario)
      : instructions_(model.data.code),
        columns_(model.data.columns),
        outcomes_(model.data.stochastic.parameterStage.size()) {
    // A failure is kept in `code_`, so callers must check code() before they use the columns or
    // evaluate anything.
    code_ = giveScenario(&model, scenario, &StochasticSolution::primal, &ScenarioLayout::columns, false,
                         columns_.data());
    model.scenarios->layout.tree.takeOutcomes(scenario, outcomes_.data());
    // Built last, when the columns and outcomes are filled; the optional allows that delay.
    reader_.emplace(model, columns_, outcomes_);
  }

  int code() const { return code_; }
  const std::vector<double>& columns() const { return columns_; }
  const std::vector<double>& outcomes() const { return outcomes_; }
  double valueOf(const CodeSpan& place) { return reader_->value(instructions_.at(place)); }

 private:
  const Instructions& instructions_;
  int code_;
  std::vector<double> columns_, outcomes_;
  std::optional<RowReader> reader_;
};

// By how much the rows of each chance set are violated in a scenario, relative to their limits.
std::vector<double> violationsIn(NBmodel& model, int scenario) {
  ScenarioPoint point(model, scenario);
  // An empty result stands for failure, here and when a row can't be evaluated.
  if (point.code() != NB_OK) return {};
  std::vector<double> violations;
  for (const ChanceSet& set : model.data.stochastic.chanceSets) {
    double& sum = violations.emplace_back(0);
    for (const int row : set.rows) {
      const double above = point.valueOf(model.data.code.rows[row]);
      if (std::isnan(above)) return {};
      const double violation = violationOf(model.data.rowType[row], above);
      // Satisfied rows add 0, so they can't offset violated ones. A violation of 3 adds 0.3 if the
      // limit's size is 10, but 3 if it is 0.5, since the divisor is at least 1.
      sum += std::max(0.0, violation) / std::max(1.0, limitSize(model, row, point.outcomes()));
    }
  }
  return violations;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBgetScenarioPrimalSolution(NBmodel* model, int scenario, double* values, double* objective) {
  if (const int code = refuse(model, scenario)) return code;
  return guardedCall([&]() -> int {
    ScenarioPoint point(*model, scenario);
    if (point.code() != NB_OK) return point.code();
    if (objective) {
      *objective = point.valueOf(model->data.code.objective);
      // The caller's objective is NaN by now, but `values` is still untouched.
      if (std::isnan(*objective)) return NB_ERR_NUMERIC;
    }
    give(values, point.columns());
    return NB_OK;
  });
}

int NBgetScenarioSlacks(NBmodel* model, int scenario, int first, int count, double* slacks) {
  if (const int code = refuse(model, scenario)) return code;
  // Subtracting avoids the overflow that first + count could have. With 5 rows and first = 3, a
  // count of 2 passes and 3 is refused.
  if (first < 0 || count < 0 || first > model->data.rows - count) return NB_ERR_INDEX;
  if (count > 0 && !slacks) return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    ScenarioPoint point(*model, scenario);
    if (point.code() != NB_OK) return point.code();
    for (int i = 0; i < count; ++i) {
      // A row value of -2 is a slack of 2. Subtracting from 0 rather than negating keeps a zero
      // from becoming -0.
      slacks[i] = 0 - point.valueOf(model->data.code.rows[first + i]);
      if (!std::isnan(slacks[i])) continue;
      // Tells the caller which row failed; the slacks before it are already written.
      model->solution.errorRow = first + i;
      return NB_ERR_NUMERIC;
    }
    return NB_OK;
  });
}

int NBgetScenarioDualSolution(NBmodel* model, int scenario, double* duals) {
  return giveScenario(model, scenario, &StochasticSolution::dual, &ScenarioLayout::rows, true, duals);
}

int NBgetScenarioReducedCost(NBmodel* model, int scenario, double* reducedCosts) {
  return giveScenario(model, scenario, &StochasticSolution::reducedCost, &ScenarioLayout::columns, true,
                      reducedCosts);
}

int NBgetStocParOutcomes(NBmodel* model, int scenario, double* values, double* probability) {
  if (const int code = refuse(model, scenario)) return code;
  const ScenarioTree& tree = model->scenarios->layout.tree;
  // Outcomes and probability come from the tree alone, so they are available even if the solve
  // found no values.
  if (values) tree.takeOutcomes(scenario, values);
  give(probability, tree.probability(scenario));
  return NB_OK;
}

// The values of the columns, and the duals if there are any.
int NBwriteScenarioSolutionFile(NBmodel* model, int scenario, const char* file) {
  if (const int code = refuse(model, scenario)) return code;
  return writeTextFile(model, file, [&](const NBmodel&, std::string& out) -> int {
    const ModelData& data = model->data;
    std::vector<double> values(data.columns), costs(data.columns), duals(data.rows);
    double objective = 0;
    if (const int code = NBgetScenarioPrimalSolution(model, scenario, values.data(), &objective)) return code;
    // Prices are optional: if either kind is unavailable, the file gets neither, and that is no
    // error.
    const bool priced = NBgetScenarioReducedCost(model, scenario, costs.data()) == NB_OK &&
                        NBgetScenarioDualSolution(model, scenario, duals.data()) == NB_OK;
    const auto line = [&](const std::string& name, std::initializer_list<double> numbers) {
      out += name;
      for (const double number : numbers) append(out += ' ', number);
      out += '\n';
    };
    // The file counts scenarios from 1, so scenario 0 is written as 1.
    line("SCENARIO", {scenario + 1.0});
    line("PROBABILITY", {model->scenarios->layout.tree.probability(scenario)});
    line("OBJECTIVE", {objective});
    out += priced ? "COLUMNS value reduced cost\n" : "COLUMNS value\n";
    for (int j = 0; j < data.columns; ++j)
      priced ? line(columnName(data, j), {values[j], costs[j]}) : line(columnName(data, j), {values[j]});
    if (priced) out += "ROWS dual price\n";
    for (int i = 0; priced && i < data.rows; ++i) line(rowName(data, i), {duals[i]});
    return NB_OK;
  });
}

int NBgetStocCCPInfo(NBmodel* model, int item, int scenario, int set, void* output) {
  if (const int code = refuse(model, scenario)) return code;
  if (!output) return NB_ERR_ARGUMENT;
  if (set < 0 || set >= static_cast<int>(model->data.stochastic.chanceSets.size())) return NB_ERR_INDEX;
  return guardedCall([&]() -> int {
    std::vector<std::vector<double>>& violations = model->scenarios->violations;
    // Gives every scenario an empty entry the first time and changes nothing later.
    violations.resize(model->scenarios->layout.tree.scenarios());
    // Empty means not computed yet. A computed entry has one number per chance set, and the check
    // of `set` ensures that there is a set. After a failure the entry stays empty, so the next
    // call tries again.
    if (violations[scenario].empty()) violations[scenario] = violationsIn(*model, scenario);
    if (violations[scenario].empty()) return NB_ERR_NO_SOLUTION;
    const double by = violations[scenario][set];
    constexpr double tolerance = 1e-6;
    if (item == NB_INFO_INFEASIBILITY) return InfoOutput{output}.set(by);
    // The tolerance applies to the set's sum of relative violations: 2e-6 counts as broken, 5e-7
    // doesn't.
    if (item == NB_CHANCE_BROKEN) return InfoOutput{output}.set(by > tolerance ? 1 : 0);
    return NB_ERR_INFO_ITEM;
  });
}

}  // extern "C"
