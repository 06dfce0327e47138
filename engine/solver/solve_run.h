#pragma once

#include <string_view>

#include "engine/kernel/state.h"
#include "links/nimba/nimba.h"

// Inside the solver link: the steps of one solve.

namespace karst {

/// Solves the loaded model, or looks for the next best solution after the last one, and brings it back.
void solveLoadedModel(KSTTYPE& ks, bool nextBest = false);
int fetchSolveStatus(KSTTYPE& ks);        ///< takes the status from the solver library; its code
void fetchSolveInformation(KSTTYPE& ks);  ///< the status, and all numbers that tell about the solve

/// Summary, the outputs of DATA sections, and the report of a model that has a solution.
void showResult(KSTTYPE& ks, bool ownRun, bool withOutputs = true);

/// Several solutions differ in the values of binary variables: without any there is only one.
bool hasBinaries(KSTTYPE& ks);
void solveForSeveral(KSTTYPE& ks);  ///< as many of the best solutions as the option KBESTS asks for
void solveNextBest(KSTTYPE& ks);    ///< the solution that follows the current one

/// The model can only be solved by branching: it has integer variables or sets of variables.
bool isDiscrete(const KSTTYPE& ks);

/// Solves the linear model by several methods concurrently; the solver model of the first one to finish takes
/// its place.
struct ConcurrentResult {
  bool mayRun = true;       ///< false: the options ask for what concurrent solvers can't do
  int code = 0;             ///< the library's, of the winner
  std::string_view winner;  ///< empty when none has solved the model
};
ConcurrentResult runConcurrentSolvers(KSTTYPE& ks);

/// The solver library's status of the model in hand, 12 when it has none; its code.
int librarySolutionStatus(KSTTYPE& ks, int& status);

/// Brings values, reduced costs, slacks and duals into the engine's tables. False after a message.
bool readSolution(KSTTYPE& ks);
/// Takes a new incumbent during the solve: its objective and the values of its columns.
void takeFoundSolution(KSTTYPE& ks, double objective, const double* values);

/// Duals of the equations that were solved ahead, from those of the rows that were left.
bool computeFixedRowDuals(KSTTYPE& ks);

void forgetInterrupt(KSTTYPE& ks);  ///< forgets a request to stop

int setSolveCallbacks(KSTTYPE& ks);     ///< progress and interruption during a solve
int setReadBackCallbacks(KSTTYPE& ks);  ///< only interruption
void clearCallbacks(KSTTYPE& ks);

void explainFailure(KSTTYPE& ks);  ///< lists what makes the loaded model infeasible or unbounded

void passSolveLimits(KSTTYPE& ks, bool debugging);  ///< limits of time and iterations
int passStartingPoint(KSTTYPE& ks);                 ///< gives the solver the current values to start from

}  // namespace karst
