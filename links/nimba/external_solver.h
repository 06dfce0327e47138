#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether the model is to be solved by an external solver, a library of the user's, see karst_solver.h.
bool wantsExternalSolver(const NBmodel& model);

// Has that library solve the model, with its integer columns and sets when `discrete` says so. Gives 0 or the
// code of what stopped it, NB_ERR_XSOLVER without a library, and NB_ERR_SOLVER for an answer that can't be.
int solveExternally(NBmodel& model, bool discrete, RunWatch& watch, Solution& solution);

// Why a library of the user's can't be loaded; empty when all can.
std::string externalSolverFault(const NBenv& env);

}  // namespace karst::nimba
