#pragma once

#include <optional>

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/stochastic/stochastic_solution.h"

namespace karst::nimba {

// Checks solutions of a linear stochastic model against its original rows in each scenario. Those of Benders
// decomposition and of scenario subproblems need it, since no deterministic equivalent is there to check
// them. Each thread takes a copy.
class ScenarioCheck {
 public:
  // Both must outlive it.
  ScenarioCheck(NBmodel& model, const ScenarioTree& tree);

  // The objective in this scenario at these values of the model's columns; none where they violate a bound or
  // a row.
  std::optional<double> objective(int scenario, std::vector<double> columns);
  // Whether they are feasible, with this objective.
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

// Whether the solution is feasible in every scenario and has the expected objective that it states.
bool holdsInScenarios(NBmodel& model, const StochasticSolution& solution);

}  // namespace karst::nimba
