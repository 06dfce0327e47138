#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

constexpr double ALLOWED_MISS = 1e-6;  // violation that a feasible point may have here

// Solves a problem for which isConic holds into `solution`; integer columns and sets are ignored. Gives 0 or
// the code of what stopped it, or NB_ERR_CONE_ROWS where other rows, or the objective, don't fit to cones.
int solveConic(NBmodel& model, RunWatch& watch, Solution& solution);

// The same for `data`, which is the model's own with other bounds, and for convex quadratic problems. The
// caller sees to it that the run can be stopped.
int solveConicRelaxation(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
