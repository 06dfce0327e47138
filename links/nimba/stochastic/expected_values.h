#pragma once

#include "links/nimba/stochastic/linear_parts.h"
#include "links/nimba/stochastic/stochastic_solution.h"

namespace karst::nimba {

// Every scenario solved for itself, as if it was sure to come.
struct ScenariosAlone {
  std::optional<double> expected;  // objective; none when a scenario has no optimum
  int infeasible = -1;             // the first scenario without a solution
};

// Stage 0 stays at `plan` unless that is null. `parts` may hold the scenarios of a linear model. `status` is
// that of the solution to compare with: beside a proved optimum only proved ones count. Gives 0 or the code
// of what stopped it.
int solveScenariosAlone(NBmodel& model, const ScenarioLayout& layout, LinearParts* parts,
                        const std::vector<double>* plan, int status, RunWatch& watch, ScenariosAlone& result);

// What stage 0 would be if every random parameter took its mean; none when there is no such plan.
std::optional<std::vector<double>> planForMean(NBmodel& model, const ScenarioLayout& layout, int status,
                                               const RunWatch& watch);

}  // namespace karst::nimba
