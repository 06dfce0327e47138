/*
 * Connects the solver library to the engine while a model is loaded, solved and read back. The
 * setters register the callbacks with the address of the engine record, which record() turns back
 * into a reference. The load and solve callbacks copy the library's figures into ks.solver, give
 * the host a chance to act, show the progress and return a code that can stop the library.
 * Generation, solve and reading back set different functions through the same NBsetCallback, so
 * each setter belongs right before its own stage.
 */
#include <algorithm>
#include <atomic>
#include <cmath>

#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"

namespace karst {
namespace {

// The cast is unchecked: data must be the &ks that the setters below pass.
KSTTYPE& record(void* data) {
  return *static_cast<KSTTYPE*>(data);
}

/// Asks to stop once any reason to stop is known.
int interruptedCallback(NBmodel*, int, void* data) {
  KSTTYPE& ks = record(data);
  runHostEvents(ks);
  return interruptCode(ks);
}

int loadCallback(NBmodel* model, int location, void* data) {
  KSTTYPE& ks = record(data);
  int* const i = ks.solver.integers;
  double& progress = ks.solver.reals[SolverProgress::LoadProgress];
  // Phases count from 1, so that 0 can mean that no load step is being reported.
  i[SolverProgress::LoadPhase] = location - NB_AT_LOAD_START + 1;
  // The 0.01 makes up for rounding before the cast cuts off: 41.995 shows as 42, not 41.
  if (NBgetCallbackInfo(model, location, NB_INFO_LOAD_PROGRESS, &progress) == 0)
    moveProgressBox(static_cast<int>(progress + 0.01));
  NBgetCallbackInfo(model, location, NB_INFO_LOAD_NONZEROS, &i[SolverProgress::Nonzeros]);
  NBgetCallbackInfo(model, location, NB_INFO_LOAD_NONLINEAR, &i[SolverProgress::NonlinearNonzeros]);
  NBgetCallbackInfo(model, location, NB_INFO_LOAD_NONLINEAR_COLUMNS, &i[SolverProgress::NonlinearVariables]);
  runHostEvents(ks);
  showGenerationProgress(ks);
  // Cleared only after the display above has seen the phase.
  i[SolverProgress::LoadPhase] = 0;
  return interruptCode(ks);
}

/// Shows which part of a stochastic solve runs.
void showStochasticPart(KSTTYPE& ks, int location) {
  const auto traced = [&](std::string_view text) {
    if (ks.io.traceLevel < 1) return;
    writeLineTo(ks, ks.io.standardOutputUnit, text);
    showOutput();
  };
  // Closes the box of the part before, so that only one is open at a time.
  const auto post = [&](std::string_view caption) {
    endProgressBox();
    startProgressBox(ks, 0, caption);
  };
  switch (location) {
    case NB_AT_EQUIVALENT_START:
      traced("  SP GENERATION START");
      return post("Generating deterministic equivalent ...");
    case NB_AT_EQUIVALENT_END:
      traced("  SP GENERATION END");
      return post("Solving ...");
    case NB_AT_WAIT_AND_SEE_START:
      return post("Running wait-and-see solver ...");
    case NB_AT_MEAN_PLAN_START:
      return post("Running benchmark solver ...");
    case NB_AT_WAIT_AND_SEE_END:
    case NB_AT_MEAN_PLAN_END:
      return endProgressBox();
    default:
      return;
  }
}

int solveCallback(NBmodel* model, int location, void* data) {
  KSTTYPE& ks = record(data);
  // A negative stage count means a model without stages.
  if (ks.stochastic.stageCount >= 0) showStochasticPart(ks, location);
  SolverResults& s = ks.solver;
  int* const i = s.integers;
  const auto read = [&](int item, void* value) {
    return NBgetQuickbackInfo(model, location, item, value) == 0;
  };
  int status = 0, iterations = 0;
  // Statuses outside the range from NB_STATUS_OPTIMAL to NB_STATUS_LOADED are stored as unknown;
  // the local status keeps what the library said.
  if (read(NB_INFO_NOW_STATUS, &status))
    ks.model.solutionStatus = i[SolverProgress::Status] =
        status >= NB_STATUS_OPTIMAL && status <= NB_STATUS_LOADED ? status : int{NB_STATUS_UNKNOWN};
  // Keeps the count from falling: with 500 stored, a report of 120 changes nothing.
  if (read(NB_INFO_NOW_ITERATIONS, &iterations))
    i[SolverProgress::Iterations] = std::max(i[SolverProgress::Iterations], iterations);
  read(NB_INFO_NOW_STEPS, &i[SolverProgress::Steps]);
  read(NB_INFO_NOW_ACTIVE, &i[SolverProgress::Active]);
  // Fees and other jumps make a search of a continuous model.
  const bool branches = i[SolverProgress::Steps] != 0 || i[SolverProgress::Active] != 0;
  // Only the type shown changes, so s.type still holds the solver that was chosen: a continuous
  // one with 3 active nodes is shown as branching.
  i[SolverProgress::Type] = s.type == SOLVER_CONTINUOUS && branches ? SOLVER_BRANCHING : s.type;
  i[SolverProgress::ModelClass] = ks.generated.modelClass;
  read(NB_INFO_NOW_INFEASIBILITY, &s.reals[SolverProgress::Infeasibility]);
  read(NB_INFO_NOW_OBJECTIVE, &s.reals[SolverProgress::Objective]);
  if (i[SolverProgress::Type] != SOLVER_CONTINUOUS) {
    // Multistart proves no bound.
    if (s.type != SOLVER_MULTISTART) read(NB_INFO_NOW_BOUND, &s.reals[SolverProgress::Bound]);
    if (s.type != SOLVER_MULTISTART || location == NB_AT_BETTER_START)
      read(NB_INFO_NOW_BEST, &s.reals[SolverProgress::Best]);
    // Infinities of both signs become the same marker, so a bound not yet found looks alike
    // whether the model minimises or maximises.
    for (const int figure : {SolverProgress::Objective, SolverProgress::Bound, SolverProgress::Best})
      if (std::abs(s.reals[figure]) >= NB_INFINITY ||
          (figure == SolverProgress::Best && status == NB_STATUS_UNKNOWN))
        s.reals[figure] = ks.run.minusInfinity;  // not known yet
  }
  runHostEvents(ks);
  postSolveStatus(ks);
  // Comes after the host had its turn, so an interrupt it sets there counts in this same call. A
  // reason already recorded is not overwritten.
  if (i[SolverProgress::HostInterrupt] > 0 && ks.executor.interrupt == 0)
    ks.executor.interrupt = i[SolverProgress::HostInterrupt];
  // Another thread may set the flag in runConcurrentSolvers(), hence the atomic access.
  return std::atomic_ref(s.stopConcurrent) > 0 ? -1 : interruptCode(ks);
}

// Serves both the integer and the global solver. The interrupt code is negated here, unlike in the
// general callback; 0 lets the solver go on in both.
int solutionCallback(NBmodel*, void* data, double objective, double* values) {
  KSTTYPE& ks = record(data);
  takeFoundSolution(ks, objective, values);
  return std::atomic_ref(ks.solver.stopConcurrent) > 0 ? -1 : -interruptCode(ks);
}

// The values are passed on as a view of the library's array of n numbers.
int userFunctionCallback(NBmodel*, int n, double* values, void* data, double* result) {
  *result = callUserFunction(record(data), {values, static_cast<std::size_t>(n)});
  return 0;
}

}  // namespace

// A failure of the first registration skips the second and is returned.
int setGenerationCallbacks(KSTTYPE& ks) {
  NBmodel* const model = ks.objects->solverModel;
  const int code = NBsetCallback(model, loadCallback, &ks);
  return code != 0 ? code : NBsetUsercalc(model, userFunctionCallback, &ks);
}

int setSolveCallbacks(KSTTYPE& ks) {
  NBmodel* const model = ks.objects->solverModel;
  // The braces make all three calls before the loop looks at the first code, so a failure doesn't
  // keep the later ones from being tried.
  for (const int code :
       {NBsetCallback(model, solveCallback, &ks), NBsetMIPCallback(model, solutionCallback, &ks),
        NBsetGOPCallback(model, solutionCallback, &ks)})
    if (code != 0) return code;
  return 0;
}

// This callback writes no progress figures itself, so those of the finished solve stay.
int setReadBackCallbacks(KSTTYPE& ks) {
  return NBsetCallback(ks.objects->solverModel, interruptedCallback, &ks);
}

// The function set by NBsetUsercalc is not among those removed.
void clearCallbacks(KSTTYPE& ks) {
  NBsetCallback(ks.objects->solverModel, nullptr, nullptr);
  NBsetMIPCallback(ks.objects->solverModel, nullptr, nullptr);
  NBsetGOPCallback(ks.objects->solverModel, nullptr, nullptr);
}

}  // namespace karst
