#pragma once

#include <span>
#include <string>
#include <string_view>

#include "engine/kernel/several_models.h"
#include "engine/kernel/state.h"
#include "engine/solver/solver_operation.h"

// The solver link's public interface: solving a model, what the solve has come to, and all calls of the
// solver library.

namespace karst {

struct ScalarModel;

// --- solving

/// The one entry of every solve and of every report on the generated model. False when the model is not
/// ready. `file` is what the two operations that write one need, `number` how many blocks BlockPicture looks
/// for, or which scenario is meant.
bool runSolver(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels = {},
               bool freshClock = true, const std::string& file = {}, int number = 0);
/// Lists the rows and bounds that make the model infeasible (IIS), or the variables that make it unbounded
/// (IUS). With submodels it goes on within a run that solves them.
void debugModel(KSTTYPE& ks, bool withinRun = false, std::span<const int> submodels = {});

// --- several solutions of a model with binary variables, the best one first. The next solve drops them.

int keptSolutions(const KSTTYPE& ks);          ///< how many there are
int RESTOREMULTISOL(KSTTYPE& ks, int number);  ///< makes one the current solution; 2 = there is none such
void GETMULTIMIPOBJVALS(const KSTTYPE& ks, double* values);  ///< their objective values
/// The values of a scalar variable in each of them; false when the name is none.
bool GETMULTIMIPTRADEOFFS(KSTTYPE& ks, std::string_view name, double* values);
void ENDRUN(KSTTYPE& ks);           ///< reports the one that the user has chosen
bool mayHaveNextBest(KSTTYPE& ks);  ///< the last solve allows to ask for the next best solution

// --- what a solve has come to

bool haveModel(KSTTYPE& ks, bool report);  ///< false without a model text; reports it when asked to
int statusOfSolve(const KSTTYPE& ks);  ///< how the last solve ended, as @STATUS tells it: 0 = global optimum
bool foundOptimum(KSTTYPE& ks);        ///< the last solve found an optimum
void writeResultSummary(KSTTYPE& ks);  ///< the block of lines after a solve
void postSolveStatus(KSTTYPE& ks);     ///< reports the solve's progress to the host

// --- the solver library's environment and model

struct SolverLibraryVersion {
  std::string version, build;
};
SolverLibraryVersion solverLibraryVersion();  ///< one line each

bool createSolverEnvironment(KSTTYPE& ks);  ///< makes a fresh environment
bool deleteSolverEnvironment(KSTTYPE& ks);  ///< ends it, with its model; false when there was none
int newSolverModel(KSTTYPE& ks);            ///< puts an empty model in the place of the current one; 0 = done
/// Goes on with another of the engine's models, and with the solver library's part of it.
ModelChoice useModel(KSTTYPE& ks, int number);
void passOptions(KSTTYPE& ks);  ///< passes the options on

// --- parameters and log of the library, as the user sets them

void apiSetCommand(KSTTYPE& ks);  ///< the APISET command
/// False: there is no room for another.
bool keepLibraryParameter(KSTTYPE& ks, int id, bool isReal, double value);
void dropLibraryParameters(KSTTYPE& ks);            ///< drops all these settings
void listLibraryParameters(KSTTYPE& ks, int unit);  ///< writes them there
void passLibraryParameters(KSTTYPE& ks);            ///< passes them on, after those of the file NIMBA.PAR

void solverLogCommand(KSTTYPE& ks);  ///< the SOLVERLOG command
/// Sends the library's log to a file, or to the command window by the name CON. 0 done, 1 can't open the
/// file, 2 message 191 is prepared.
int openSolverLog(KSTTYPE& ks, std::string_view name, bool append, bool lock, int level);
void closeSolverLog(KSTTYPE& ks, bool evenLocked = false);  ///< leaves a locked log open unless told
bool setLogCallbacks(KSTTYPE& ks);                          ///< false: message 191 is prepared
void passLogLevel(KSTTYPE& ks);                             ///< tells the library how much to log

void solverParCommand(KSTTYPE& ks);  ///< the SOLVERPAR command
/// Names the file that gets the parameters before each solve.
bool setParameterFile(KSTTYPE& ks, std::string_view name);

/// Keeps what message 191 shows about a failed call; true when there was a failure.
bool solverFailed(KSTTYPE& ks, int code, std::string_view routine);

// --- models in the file formats of solvers

enum class SolverFile { FixedMps, FreeMps, Mpi, Lp };
/// How a model file was read; the numbers are those that hosts see.
enum class ImportStatus : int {
  Done = 0,
  NoSolverModel = 1,
  ModelUnreadable = 2,
  MistakeInFile = 3,
  CannotOpen = 4,
  NoMemory = 5,
  LibraryFailed = 6
};
/// Reads a file and makes its model, written in the modelling language, the model text.
ImportStatus importModel(KSTTYPE& ks, const std::string& name, SolverFile kind);
void readSolverFile(KSTTYPE& ks, SolverFile kind);  ///< the commands RMPS, FRMPS, RMPI and RLPF
/// Writes the generated model with its names; every failure is reported.
bool exportModel(KSTTYPE& ks, const std::string& name, SolverFile kind);  ///< false after a message
void writeSolverFile(KSTTYPE& ks, SolverOperation operation);  ///< the commands SMPS, SMPI and SLPF

// --- what belongs to the model beside its rows. 0 = done, 1 = no memory, 2 = message 191 is prepared

int loadPriorities(KSTTYPE& ks);  ///< in which order to branch on variables
/// Loads the decomposition blocks that the model gives to its rows; `blocks`: their number.
int loadDecompositionBlocks(KSTTYPE& ks, int& blocks);
int loadRowProperties(KSTTYPE& ks, const ScalarModel& model);  ///< convexity marks of rows
int loadNames(KSTTYPE& ks, bool generic);  ///< names of rows and columns; `generic`: made up by number
int readLoadedMatrix(KSTTYPE& ks);         ///< reads the loaded matrix back for the reports
int readAllowedRanges(KSTTYPE& ks);        ///< ranges of costs and right-hand sides

/// Where the loaded model isn't linear, and how much of it the objective holds.
struct ModelOccurrences {
  int objectiveNonzeros;
  int nonlinearRows;  ///< the objective included
  int nonlinearVariables;
};
ModelOccurrences countOccurrences(KSTTYPE& ks);  ///< from what readLoadedMatrix has read

int measureModel(KSTTYPE& ks);     ///< counts the loaded model's rows, columns and nonzeros
void showModelSizes(KSTTYPE& ks);  ///< in the host's status window

/// Rows, columns and integer columns that the solver library has added to linearize the model.
struct AddedParts {
  int rows, columns, integers;
};
AddedParts countAddedParts(KSTTYPE& ks);

/// Registers the generator's progress callback and the user function with the solver model; a solver library
/// code.
int setGenerationCallbacks(KSTTYPE& ks);

}  // namespace karst
