#pragma once

#include "links/nimba/stochastic/linear_parts.h"
#include "links/nimba/stochastic/stochastic_solution.h"

namespace karst::nimba {

// Whether a model can be decomposed: linear, continuous, without sets.
bool canDecompose(const NBmodel& model);

// Solves a linear model by Benders' cuts: stage 0 is planned with what the parts behind it have told so far
// about their worth, beginning with the plan `start`, which may be empty. `decided` says whether the solution
// is what there is to know; else the deterministic equivalent has to tell. Gives 0 or the code of what
// stopped it.
int solveByCuts(NBmodel& model, LinearParts& parts, const std::vector<double>& start, RunWatch& watch,
                StochasticSolution& solution, bool& decided);

}  // namespace karst::nimba
