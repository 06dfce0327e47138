#pragma once

#include <functional>

#include "links/nimba/runs/solver_lock.h"

namespace karst::nimba {

// Solvers run in child processes where they may end in a failed assertion or a crash, or stay in one long
// step that never checks the time.
//
// runSearchProcess runs `search` in a fork of this process: the model, its functions and whatever else the
// search reads are there already. Nothing of what it writes comes back, except what it leaves in `solution`,
// its result, the watch's reason and model.progress. `search` gives 0 or the code of what stopped it, as it
// would in this process.
//
//  - The host's callbacks (progress, solutions found, user functions, logs) are answered in this process, on
//    the calling thread, while the search waits. The search calls them as always.
//  - Call sendIncumbent with each incumbent, complete with objective, slacks and infeasibilities. When the
//    search crashes, or has to be killed because it doesn't stop in time, the last one is what `solution`
//    has in the end; without one, `solution` stays as it was before the call.
//  - A search that crashed gives NB_ERR_SOLVER, a killed one the watch's reason.
//  - `state` is the global state that the solver uses. The search needs no SolverLock of its own.
//  - The search may start threads of its own, but a parallel region of OpenMP has one thread there.
//  - Where no process can be started, and inside another search process, `search` just runs here.
//
// A start takes less than a millisecond in a small program, and some more for each 100 MB in use.
int runSearchProcess(NBmodel& model, RunWatch& watch, SharedState state, Solution& solution,
                     const std::function<int()>& search);

// Runs `search` for the numbers from 0 to `count` - 1, each in a child process as above and at most `atOnce`
// of them side by side. `take` gets number, result and solution of each, on the calling thread and in the
// same order in every run; when it gives false, the others end too. Only here searches have child processes
// of their own: a search process may call it as well.
void runSideBySide(NBmodel& model, RunWatch& watch, SharedState state, int count, int atOnce,
                   const std::function<int(int, Solution&)>& search,
                   const std::function<bool(int, int, Solution&)>& take);

// Sends an incumbent to the parent process. Does nothing outside of a search process.
void sendIncumbent(const Solution& solution);

// Whether runSearchProcess made this process.
bool inSearchProcess();

}  // namespace karst::nimba
