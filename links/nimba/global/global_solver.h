#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a problem with quadratic or nonlinear terms and proves that no solution is better, or tells how good
// one might be. Gives 0 or the code of what stopped it; NB_ERR_GLOBAL_FUNCTION before any work is done.
// With a patience, in seconds, the model starts at a local optimum, and a search that gets nowhere ends
// early.
int solveGlobally(NBmodel& model, RunWatch& watch, Solution& solution, double patience = NB_INFINITY);

}  // namespace karst::nimba
