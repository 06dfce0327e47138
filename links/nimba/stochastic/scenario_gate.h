#pragma once

#include <optional>

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/stochastic/stochastic_solution.h"

namespace karst::nimba {

// Holds plans of a linear stochastic model against its rows as they were handed in. What is found by cuts or
// by parts needs it: there is no written-out model that could tell. Each thread takes a copy.
class ScenarioGate {
 public:
  // Both have to last.
  ScenarioGate(NBmodel& model, const ScenarioTree& tree);

  // The objective at these values of the model's columns; none where they break a limit or a row as it is in
  // the scenario.
  std::optional<double> objective(int scenario, std::vector<double> columns);
  // Whether it is this one.
  bool holds(int scenario, std::vector<double> columns, double objective);

 private:
  NBmodel& model_;
  const ScenarioTree& tree_;
  ProblemEvaluation evaluation_;
  std::vector<int> randomRows_;
  bool costIsRandom_;
  std::vector<double> outcomes_, rows_;
  Solution point_;
};

// Whether the plan keeps all rows in every scenario, and its objective is what it is worth.
bool holdsInScenarios(NBmodel& model, const StochasticSolution& plan);

}  // namespace karst::nimba
