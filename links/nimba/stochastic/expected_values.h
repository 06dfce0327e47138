#pragma once

#include "links/nimba/stochastic/stochastic_solution.h"
#include "links/nimba/stochastic/subproblems.h"

namespace karst::nimba {

// Wait-and-see solutions: every scenario solved alone, as if it were certain.
struct ScenariosAlone {
  std::optional<double> expected;  // objective; none when a scenario has no optimum
  int infeasible = -1;             // the first scenario without a solution
};

// The first stage is fixed at `firstStage` unless that is null. `subproblems` may hold the scenarios of a
// linear model. `status` is that of the solution to compare with: if it is a proved optimum, only proved ones
// count. Gives 0 or the code of what stopped it.
int solveScenariosAlone(NBmodel& model, const ScenarioLayout& layout, Subproblems* subproblems,
                        const std::vector<double>* firstStage, int status, RunWatch& watch,
                        ScenariosAlone& result);

// The first-stage solution of the expected value problem, which has every random parameter at its mean; none
// when there is no optimum.
std::optional<std::vector<double>> solveExpectedValueProblem(NBmodel& model, const ScenarioLayout& layout,
                                                             int status, const RunWatch& watch);

}  // namespace karst::nimba
