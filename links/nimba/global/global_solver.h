#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a problem with quadratic or nonlinear terms to proved global optimality, or gives a bound on how
// good a solution might be. Returns 0 or the code of what stopped it; NB_ERR_GLOBAL_FUNCTION before any work
// is done. With a patience, in seconds, the model starts at a local optimum, and the search ends early if it
// makes no progress.
int solveGlobally(NBmodel& model, RunWatch& watch, Solution& solution, double patience = NB_INFINITY);

}  // namespace karst::nimba
