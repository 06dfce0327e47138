#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "links/nimba/stochastic/deterministic_equivalent.h"

namespace karst::nimba {

// What NBsolveSP found.
struct StochasticSolution {
  ScenarioLayout layout;
  std::shared_ptr<NBmodel> equivalent;  // null when the model was decomposed
  int status = NB_STATUS_UNKNOWN;
  double objective = 0;
  double infeasibility = 0;
  int infeasibleScenario = -1;                    // one that is infeasible even alone, -1 = none
  std::vector<double> primal, dual, reducedCost;  // of the copies that `layout` tells; empty = none
  std::vector<std::vector<double>> violations;    // violations by scenario and chance set, once asked for
  std::optional<double> waitAndSee;               // expected objective with perfect information
  std::optional<double> meanSolution;  // the same with the first stage that is optimal for the mean
};

// Whether the solution is feasible in every scenario and has the expected objective that it states. That of a
// decomposed model needs this check, since there is no deterministic equivalent to check it.
bool holdsInScenarios(NBmodel& model, const StochasticSolution& solution);

}  // namespace karst::nimba
