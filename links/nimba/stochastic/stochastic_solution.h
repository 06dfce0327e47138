#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "links/nimba/stochastic/deterministic_equivalent.h"

namespace karst::nimba {

// How large the deterministic equivalent is, also when it was never written.
struct EquivalentSizes {
  int columns = 0, nonlinearColumns = 0, generalIntegers = 0, binaries = 0;
  int rows = 0, nonlinearRows = 0, objectives = 1, nonlinearObjectives = 0;
  int nonzeros = 0, objectiveNonzeros = 0;
  int rowNonlinears = 0, objectiveNonlinears = 0, quadraticTerms = 0;
};

// What NBsolveSP found.
struct StochasticSolution {
  ScenarioLayout layout;
  EquivalentSizes sizes;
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

EquivalentSizes sizesOf(const NBmodel& equivalent);
// Of a linear model with continuous columns.
EquivalentSizes sizesOf(const ModelData& core, const ScenarioLayout& layout);

}  // namespace karst::nimba
