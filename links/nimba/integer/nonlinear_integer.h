#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a problem with quadratic or nonlinear terms and integer columns, sets or semicontinuous columns.
// Gives 0 or the code of what stopped it; the best solution found so far is kept then.
int solveNonlinearInteger(NBmodel& model, RunWatch& watch, Solution& solution);

// Solves the continuous problem with all decisions of `solution` fixed: exact values, duals and reduced
// costs. Leaves the solution as it is, with an error code, where that finds nothing as good.
int settleContinuous(NBmodel& model, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
