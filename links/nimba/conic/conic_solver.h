#pragma once

#include "links/nimba/run_watch.h"

namespace karst::nimba {

// Solve a problem for which isConic holds into `solution`, without integer columns and sets, and with them.
// Give 0 or the code of what stopped them, or NB_ERR_NOT_CONVEX where other rows, or the objective, aren't
// convex.
int solveConic(NBmodel& model, RunWatch& watch, Solution& solution);
int searchConic(NBmodel& model, RunWatch& watch, Solution& solution);

// Whether the problem has cones: as such, as semidefinite matrices, or as quadratic rows that describe some.
bool isConic(const NBmodel& model);

}  // namespace karst::nimba
