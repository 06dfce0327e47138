#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a problem with quadratic or nonlinear terms and integer columns, sets or semicontinuous columns.
// Gives 0 or the code of what stopped it; the incumbent is kept then.
int solveNonlinearInteger(NBmodel& model, RunWatch& watch, Solution& solution);

// Solves the continuous problem that remains with the integers of `solution` fixed, for exact values, duals
// and reduced costs. Where that finds nothing as good, gives an error code and leaves the solution as it is.
int solveWithFixedIntegers(NBmodel& model, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
