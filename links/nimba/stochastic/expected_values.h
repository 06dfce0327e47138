#pragma once

#include "links/nimba/runs/run_watch.h"
#include "links/nimba/stochastic/stochastic_solution.h"

namespace karst::nimba {

// Wait-and-see solutions: every scenario solved alone, as if it were certain.
struct ScenariosAlone {
  std::optional<double> expected;  // objective; none when a scenario has no optimum
  int infeasible = -1;             // the first scenario without a solution
};

// The first stage is fixed at `firstStage` unless that is null. `status` is that of the solution to compare
// with: if it is a proved optimum, only proved ones count. Gives 0 or the code of what stopped it.
int solveScenariosAlone(NBmodel& model, const ScenarioLayout& layout, const std::vector<double>* firstStage,
                        int status, RunWatch& watch, ScenariosAlone& result);

// The first-stage solution of the expected value problem, which has every random parameter at its mean; none
// when there is no optimum.
std::optional<std::vector<double>> solveExpectedValueProblem(NBmodel& model, const ScenarioLayout& layout,
                                                             int status, const RunWatch& watch);

}  // namespace karst::nimba
