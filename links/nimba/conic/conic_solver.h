#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solve a problem for which isConic holds into `solution`, without integer columns and sets, and with them.
// Give 0 or the code of what stopped them, or NB_ERR_CONE_ROWS where other rows, or the objective, don't fit
// to cones.
int solveConic(NBmodel& model, RunWatch& watch, Solution& solution);
int searchConic(NBmodel& model, RunWatch& watch, Solution& solution);

// Solves a convex quadratic problem without integer columns: `data` is the model's own, with other bounds.
int solveConvexQuadratic(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution);

// Whether the problem has second-order cones: as such, or as quadratic rows that describe some.
bool hasCones(const NBmodel& model);

// Whether it has those, or semidefinite matrices.
bool isConic(const NBmodel& model);

}  // namespace karst::nimba
