#pragma once

#include "links/nimba/stochastic/stochastic_solution.h"
#include "links/nimba/stochastic/subproblems.h"

namespace karst::nimba {

// Whether a model can be decomposed: linear, continuous, without sets.
bool canDecompose(const NBmodel& model);

// Benders decomposition (the L-shaped method) with a trust region, for a linear model: a master problem for
// the first stage gets optimality and feasibility cuts from the scenario subproblems. `start` is a
// first-stage solution to begin with, or empty. `decided` tells whether the model is proved optimal or
// infeasible; else the deterministic equivalent has to be solved. Gives 0 or the code of what stopped it.
int solveByBenders(NBmodel& model, Subproblems& subproblems, const std::vector<double>& start,
                   RunWatch& watch, StochasticSolution& solution, bool& decided);

}  // namespace karst::nimba
