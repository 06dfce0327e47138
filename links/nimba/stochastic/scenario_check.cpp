#include "links/nimba/stochastic/scenario_check.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "links/nimba/displayed_values.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/row_reader.h"
#include "links/nimba/runs/parallel.h"

namespace karst::nimba {
namespace {

bool isSame(double found, double told) {
  return std::abs(found - told) <= 1e-6 * std::max(1.0, std::abs(found));
}

}  // namespace

ScenarioCheck::ScenarioCheck(NBmodel& model, const ScenarioTree& tree)
    : model_(model),
      tree_(tree),
      evaluation_(model, model.data),
      outcomes_(model.data.stochastic.parameterStage.size()),
      rows_(model.data.rows) {
  const Instructions& code = model.data.code;
  RowReader reader(code.numbers, model.data.columns);
  const auto isRandom = [&](const CodeSpan& place) {
    reader.metRandom = false;
    reader.read(code.at(place));
    return reader.metRandom;
  };
  for (int i = 0; i < model.data.rows; ++i)
    if (isRandom(code.rows[i])) randomRows_.push_back(i);
  costIsRandom_ = isRandom(code.objective);
}

std::optional<double> ScenarioCheck::objective(int scenario, std::vector<double> columns) {
  const ModelData& data = model_.data;
  point_.primal = std::move(columns);
  tree_.takeOutcomes(scenario, outcomes_.data());
  RowReader reader(model_, point_.primal, outcomes_);
  const double* x = point_.primal.data();
  double& objective = point_.objective;
  if (!evaluation_.objective(x, objective) || !evaluation_.rows(x, rows_.data())) return {};
  objective = costIsRandom_ ? reader.value(data.code.at(data.code.objective))
                            : data.sense * objective + data.constant;
  for (const int i : randomRows_) rows_[i] = data.rhs[i] + reader.value(data.code.at(data.code.rows[i]));
  measureViolations(data, rows_, point_);
  const bool holds = std::isfinite(std::accumulate(rows_.begin(), rows_.end(), objective)) &&
                     point_.relativeInfeasibility <= feasibilityTolerance(model_);
  return holds ? std::optional(objective) : std::nullopt;
}

bool ScenarioCheck::holds(int scenario, std::vector<double> columns, double objective) {
  const std::optional<double> found = this->objective(scenario, std::move(columns));
  return found && isSame(*found, objective);
}

bool holdsInScenarios(NBmodel& model, const StochasticSolution& solution) {
  const ScenarioTree& tree = solution.layout.tree;
  const int threads = std::max(intParameter(model, Parameter::Threads), 1);
  constexpr int runs = 64;
  std::vector<double> expectedIn(runs);
  const ScenarioCheck fresh(model, tree);
  inParallel(runs, threads, [&](int run, int) {
    ScenarioCheck check = fresh;
    std::vector<double> columns(model.data.columns);
    const auto firstOf = [&](int which) {
      return static_cast<int>(static_cast<long long>(which) * tree.scenarios() / runs);
    };
    for (int scenario = firstOf(run); scenario < firstOf(run + 1); ++scenario) {
      for (int j = 0; j < model.data.columns; ++j)
        columns[j] = solution.primal[solution.layout.columnAt(j, scenario)];
      expectedIn[run] +=
          tree.probability(scenario) * check.objective(scenario, columns).value_or(std::nan(""));
    }
  });
  double expected = 0;
  for (const double value : expectedIn) expected += value;
  return isSame(expected, solution.objective);
}

}  // namespace karst::nimba
