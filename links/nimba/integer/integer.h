#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves the linear problem with its integer columns, sets and semicontinuous columns into `solution`. Gives
// 0 or the code of what stopped it; the incumbent is kept then.
int solveInteger(NBmodel& model, RunWatch& watch, Solution& solution);

// Duals and reduced costs of the LP that remains with all integer decisions fixed.
int computeFixedDuals(NBmodel& model, RunWatch& watch, Solution& solution);

// Reports an incumbent to the host, and keeps it in case the search crashes. Values behind the model's own
// columns don't count.
void showSolution(NBmodel& model, RunWatch& watch, std::vector<double> values);

}  // namespace karst::nimba
