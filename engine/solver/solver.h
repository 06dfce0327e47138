#pragma once

#include <span>
#include <string_view>

#include "engine/kernel/state.h"

namespace karst {

struct ScalarModel;

// --- solving

/// What SOLVER is asked for; the numbers are those that hosts pass.
enum class SolverOperation : int {
  Solve = 0,  ///< compile, generate and solve what needs it, then report
  Formulation = 1,
  Prepare = 2,
  WriteMps = 3,
  Statistics = 4,
  Generate = 5,
  Picture = 6,
  WriteMpi = 7,
  SolveSubmodels = 8,  ///< from the model's own statements, as the next ones
  SubmodelFormulation = 9,
  Dual = 12,
  Vectorized = 14,
  NonlinearRows = 22,
  FixedVariables = 26,
  NextBest = 27
};
/// The one entry of every solve and of every report on the generated model. False when the model is not
/// ready.
bool SOLVER(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels = {},
            bool freshClock = true);
bool HAVEMODEL(KSTTYPE& ks, bool report);  ///< false without a model text; reports it when asked to
bool ISOPTSTATUS(KSTTYPE& ks);             ///< the last solve found an optimum
bool TIMELIMITHIT(KSTTYPE& ks);
void RESULTSUMMARY(KSTTYPE& ks);  ///< the block of lines after a solve
void RESETSOLINFO(KSTTYPE& ks);
void POSTSOLSTATUS(KSTTYPE& ks);

// --- the solver library's environment and model

bool CREATENIMBA(KSTTYPE& ks);  ///< makes a fresh environment
bool DELETENIMBA(KSTTYPE& ks);
int NEWSOLVERMODEL(KSTTYPE& ks);    ///< puts an empty model in the place of the current one; 0 = done
void SETSOLVERPARAMS(KSTTYPE& ks);  ///< passes the options on

/// Keeps what message 191 shows about a failed call; true when there was a failure.
bool solverFailed(KSTTYPE& ks, int code, std::string_view routine);

// --- loading what belongs to the model beside its rows. 0 = done, 1 = no memory, 2 = message 191 is prepared
// ------

int LOADPRIORITIES(KSTTYPE& ks);
int LOADCONPROPS(KSTTYPE& ks, const ScalarModel& model);  ///< convexity marks of rows
int LOADNAMES(KSTTYPE& ks, bool generic);
int READMODELDATA(KSTTYPE& ks);  ///< reads the loaded matrix back for the reports
int GETRANGES(KSTTYPE& ks);      ///< ranges of costs and right-hand sides
void RLSMODELDATA(KSTTYPE& ks);

/// Where the loaded model isn't linear, and how much of it the objective holds.
struct ModelOccurrences {
  int objectiveNonzeros;
  int nonlinearRows;  ///< the objective included
  int nonlinearVariables;
};
ModelOccurrences countOccurrences(KSTTYPE& ks);  ///< from what READMODELDATA has read

/// Registers the generator's progress callback and the user function with the solver model; a solver library
/// code.
int setGenerationCallbacks(KSTTYPE& ks);

}  // namespace karst
