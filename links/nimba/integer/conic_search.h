#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a problem for which isConic holds, with integer columns and sets, into `solution`. Gives 0 or the
// code of what stopped it, or NB_ERR_CONE_ROWS where other rows, or the objective, don't fit to cones.
int searchConic(NBmodel& model, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
