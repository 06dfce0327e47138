#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves the linear problem with its integer columns, sets and semicontinuous columns into `solution`. Gives
// 0 or the code of what stopped it; the best solution found so far is kept then.
int solveInteger(NBmodel& model, RunWatch& watch, Solution& solution);

// What the host wants solutions to be better than, in terms of minimising and without the constant; infinite
// when any will do.
double hurdleOf(const NBmodel& model);

// Duals and reduced costs of the continuous problem in which all that was decided stays as it is.
int priceInteger(NBmodel& model, RunWatch& watch, Solution& solution);

// Shows the host a solution, and keeps it for the case that the search dies. Values behind the model's own
// columns don't count.
void showSolution(NBmodel& model, RunWatch& watch, std::vector<double> values);

}  // namespace karst::nimba
