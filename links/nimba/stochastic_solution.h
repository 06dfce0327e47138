#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "links/nimba/equivalent.h"

namespace karst::nimba {

// What NBsolveSP found.
struct StochasticSolution {
  ScenarioLayout layout;
  std::shared_ptr<NBmodel> equivalent;  // null when the model was decomposed
  int status = NB_STATUS_UNKNOWN;
  double objective = 0;
  double infeasibility = 0;
  int infeasibleScenario = -1;                    // one that has no solution even alone, -1 = none
  std::vector<double> primal, dual, reducedCost;  // of the copies that `layout` tells; empty = none
  std::vector<std::vector<double>> missed;        // by scenario and chance set, once somebody asks
  std::optional<double> waitAndSee;               // expected objective when everything is known beforehand
  std::optional<double> meanPlan;                 // when stage 0 is decided for the mean outcome
};

}  // namespace karst::nimba
