/*
 * Runs one solve from the loaded model to the finished result: picks the kind of solver, hands
 * over options, starting values and callbacks, calls the optimizer and reads the solution back.
 * The model's status is set to unknown at the start, and a step that fails ends the run early.
 * Stochastic models branch off to solveScenarios, others go through solve, and both ways end in
 * finish when they succeed. The type that chooseType leaves in ks.solver steers loadBlocks,
 * optimize and the failure report, so it must be set before them.
 */
#include "engine/solver/solve_run.h"

#include <algorithm>
#include <string>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/special_data.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"

namespace karst {
namespace {

/// One solve of the model that generation has loaded.
class SolveRun {
 public:
  // TIMLIM is held in a Restore because run and solveScenarios set the option to 0 before they
  // read results.
  SolveRun(KSTTYPE& ks, bool nextBest)
      : ks_(ks), s_(ks.solver), nextBest_(nextBest), timeLimit_(integerOption(ks, opt::TIMLIM)) {}
  // Cleans up after every way out of run. forgetInterrupt may have zeroed the executor's interrupt
  // so that reading could go on; the maximum at the end puts the code kept in interrupt_ back, so
  // that 0 there and 2 here give 2.
  ~SolveRun() {
    lockStatusText(ks_, "");
    endProgressBox();
    STSMEM(ks_, ks_.blocks.free, ks_.blocks.total);
    s_.integers[SolverProgress::Hold] = 0;
    if (ks_.objects->solverModel != nullptr) clearCallbacks(ks_);
    ks_.executor.interrupt = std::max(ks_.executor.interrupt, interrupt_);
  }

  void run();

 private:
  void unsolved() { ks_.model.solutionStatus = NB_STATUS_UNKNOWN; }
  // solverFailed has to come first: it keeps the details that the message shows.
  void failed(int code, std::string_view routine) {
    solverFailed(ks_, code, routine);
    showMessage(ks_, msg::SolverLibraryFailed);
    unsolved();
  }
  // Keeps the highest code seen, so a later call that finds no interrupt doesn't erase an earlier
  // one.
  bool reportInterrupt() {
    const int code = interruptCode(ks_);
    if (code != 0) showMessage(ks_, interruptMessage(code));
    interrupt_ = std::max(interrupt_, code);
    return code != 0;
  }

  bool discrete() const { return isDiscrete(ks_); }
  void chooseType();
  bool loadBlocks();
  void dumpModel();
  int optimizeLinear(int& status);
  int optimize(int& status);
  bool solve();
  bool hasScenarios();
  void solveScenarios();
  void refineClass();
  void finish();

  KSTTYPE& ks_;
  SolverResults& s_;
  const bool nextBest_;
  Restore<int> timeLimit_;
  int interrupt_ = 0;  ///< what stopped the solver; reading the solution back goes on
  int blocks_ = 0;     ///< of the model's rows, for branch and price
  // Stays empty unless optimizeLinear has run concurrent solvers.
  std::string_view firstSolver_;
  // Set by optimizeLinear; solve must look at it before it gives the returned code any meaning.
  bool concurrentRefused_ = false;
};

// Later choices replace earlier ones. Without nonlinear variables the choice ends before GLOBAL
// and MULTIS are read; with them GLOBAL wins over multistart, for discrete models too.
void SolveRun::chooseType() {
  const GeneratedModel& g = ks_.generated;
  s_.type = discrete() || ks_.stochastic.stageCount == 0 ? SOLVER_BRANCHING : SOLVER_CONTINUOUS;
  if (discrete() && integerOption(ks_, opt::BNPBLK) != 0 && g.nonlinearVariables == 0)
    s_.type = SOLVER_BRANCH_PRICE;
  if (g.nonlinearVariables == 0) return;
  const int starts = integerOption(ks_, opt::MULTIS);
  if (integerOption(ks_, opt::GLOBAL) >= 1) {
    s_.type = SOLVER_GLOBAL;
  } else if (starts >= 2) {
    // Only a message: the solve goes on with the type chosen above.
    if (integerOption(ks_, opt::NSLPSV) == 1)
      showMessage(ks_, msg::MultistartWithSlp);
    else if (!discrete())
      s_.type = SOLVER_MULTISTART;
  } else if (starts == 0 && !discrete() && g.columns - g.dummyRow <= 5 && g.quadraticNonzeros == 0) {
    // With MULTIS at 0 only small models get here: 6 columns with a dummyRow of 1 count as 5 and
    // qualify, 7 count as 6 and don't.
    s_.type = SOLVER_MULTISTART;
  }
}

/// Branch and price takes its blocks from the names of the rows, or as the model gives them.
bool SolveRun::loadBlocks() {
  // BNPBLK at -1 loads the names, at 1 lets loadDecompositionBlocks fill in the number of blocks.
  // Another value, say 4, goes to the optimizer unchanged as blocks_, and solve checks afterwards
  // whether a partition came of it.
  const int kind = integerOption(ks_, opt::BNPBLK);
  if (s_.type != SOLVER_BRANCH_PRICE) return true;
  blocks_ = kind;
  const int status = kind == -1  ? loadNames(ks_, false)
                     : kind == 1 ? loadDecompositionBlocks(ks_, blocks_)
                                 : 0;
  if (status != 0) showMessage(ks_, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  return status == 0;
}

/// Files for debugging. A hidden model stays hidden.
void SolveRun::dumpModel() {
  // Runs after the options and library parameters have been passed, so that the files show the
  // settings of this solve. The user's parameter file depends neither on the trace level nor on
  // the model being hidden.
  NBmodel* const model = ks_.objects->solverModel;
  if (ks_.io.traceLevel >= 1 && ks_.model.hidden == 0) {
    loadNames(ks_, false);
    if (ks_.stochastic.stageCount >= 0) {
      NBwriteSMPIFile(model, "SPMPS.CORE", "SPMPS.TIME", "SPMPS.STOC");
    } else {
      NBwriteMPSFile(model, "KARST.MPS", 0);
      NBwriteNIMBAFile(model, "KARST.NTX");
      NBwriteMPIFile(model, "KARST.MPI");
    }
    NBwriteModelParameter(model, "KARST.PAR");
  }
  const char* const parameterFile = ks_.solverSettings.parameterFile;
  if (*parameterFile != '\0') NBwriteModelParameter(model, parameterFile);
}

// The concurrent way leaves status untouched; solve doesn't need it, as fetchSolveInformation gets
// the status.
int SolveRun::optimizeLinear(int& status) {
  if (integerOption(ks_, opt::LCORES) < 2)
    return NBoptimize(ks_.objects->solverModel, integerOption(ks_, opt::SOLVEL), &status);
  const ConcurrentResult result = runConcurrentSolvers(ks_);
  concurrentRefused_ = !result.mayRun;
  firstSolver_ = result.winner;
  return result.code;
}

/// Runs the optimizer that fits the model; the library's code.
int SolveRun::optimize(int& status) {
  // The order of the tests matters. The next best solution continues the last solve and so keeps
  // its convex mark. Quadratic and conic classes come before discrete(), so NBoptimizeQP gets them
  // with or without integers.
  NBmodel* const model = ks_.objects->solverModel;
  const int modelClass = ks_.generated.modelClass;
  if (nextBest_) return NBgetNextBestMIPSol(model, &status);
  s_.convex = 0;
  if (s_.type == SOLVER_GLOBAL) return NBsolveGOP(model, &status);
  if (isQuadratic(modelClass) || isConic(modelClass)) {
    const int code = NBoptimizeQP(model, &status);
    if (code == 0) refineClass();
    return code;
  }
  if (!discrete())
    return ks_.generated.nonlinearVariables > 0 ? NBoptimize(model, NB_METHOD_FREE, &status)
                                                : optimizeLinear(status);
  return s_.type == SOLVER_BRANCH_PRICE ? NBsolveMipBnp(model, blocks_, nullptr, &status)
                                        : NBsolveMIP(model, &status);
}

/// The library's own view of a quadratic model: it may be a cone, or turn out nonlinear.
void SolveRun::refineClass() {
  // When the library can't tell the class, the generator's stays. The dummy column doesn't count
  // for allInteger: 5 integers among 6 columns with a dummyRow of 1 make a pure integer model.
  int item = 0;
  if (NBgetInfo(ks_.objects->solverModel, NB_INFO_MODEL_CLASS, &item) != 0) return;
  const bool allInteger = ks_.generated.integers >= ks_.generated.columns - ks_.generated.dummyRow;
  int& modelClass = ks_.generated.modelClass;
  switch (item) {
    case 12:
      modelClass = CLASS_CONE;
      break;
    case 17:
      modelClass = allInteger ? CLASS_PICONE : CLASS_MICONE;
      break;
    // 20 and 22 lead to the same classes as 11 and 16, but also mark the model as convex.
    case 20:
      s_.convex = 1;
      [[fallthrough]];
    case 11:
      modelClass = CLASS_QP;
      break;
    case 22:
      s_.convex = 1;
      [[fallthrough]];
    case 16:
      modelClass = allInteger ? CLASS_PIQP : CLASS_MIQP;
      break;
    case 14:
    case 21:
      modelClass = CLASS_NLP;
      break;
    case 19:
    case 23:
      modelClass = allInteger ? CLASS_PINLP : CLASS_MINLP;
      break;
    default:
      break;
  }
  s_.integers[SolverProgress::ModelClass] = modelClass;
}

/// False when there is nothing to read back.
bool SolveRun::solve() {
  // A refusal by the concurrent solvers comes first, since no solver has run then. Two library
  // codes have messages of their own and drop the generated model; other positive codes are
  // reported with the routine's name.
  int status = NB_STATUS_UNKNOWN;
  const int code = optimize(status);
  if (concurrentRefused_) {
    showMessage(ks_, msg::SecondPrimalNeedsBarrier);
    dropGeneratedModel(ks_);
    return false;
  }
  fetchSolveInformation(ks_);
  if (code == NB_ERR_NOT_CONVEX || code == NB_ERR_GLOBAL_FUNCTION) {
    showMessage(ks_, code == NB_ERR_NOT_CONVEX ? msg::QuadraticNotConvex : msg::NotForGlobalSolver);
    unsolved();
    dropGeneratedModel(ks_);
    return false;
  }
  solverInterruptCode(ks_, code);
  // An interrupted solve isn't a failure: the result is true, and run reads back what the solver
  // has reached.
  if (!reportInterrupt() && code > 0) {
    failed(code, nextBest_                        ? "NBgetNextBestMIPSol"
                 : s_.type == SOLVER_GLOBAL       ? "NBsolveGOP"
                 : s_.type == SOLVER_BRANCH_PRICE ? "NBsolveMIPBNP"
                 : discrete()                     ? "NBsolveMIP"
                                                  : "NBoptimize");
    return false;
  }
  // Above 1, BNPBLK leaves it to the library to find the blocks. If 4 were asked for and it
  // reports 1, the result is discarded as unsolved.
  if (s_.type == SOLVER_BRANCH_PRICE && integerOption(ks_, opt::BNPBLK) > 1) {
    int blocks = 0;
    if (NBgetBlockStructure(ks_.objects->solverModel, &blocks, nullptr, nullptr, nullptr) != 0 ||
        blocks < 2) {
      showMessage(ks_, msg::NoBlockPartition);
      unsolved();
      return false;
    }
  }
  return true;
}

bool SolveRun::hasScenarios() {
  double scenarios = 0;
  const int code = NBgetStocInfo(ks_.objects->solverModel, NB_STOC_SCENARIOS, 0, &scenarios);
  s_.scenarios = 0;
  if (code != 0) {
    failed(code, "NBgetStocDInfo");
    return false;
  }
  if (scenarios < 2 || scenarios > LARGEST_CAPACITY) {
    ks_.message.real1 = scenarios;
    showMessage(ks_, scenarios < 2 ? msg::TooFewScenarios : msg::TooManyScenarios);
    return false;
  }
  s_.scenarios = static_cast<int>(scenarios);
  return true;
}

/// Solves a stochastic model. The first scenario becomes the current solution.
void SolveRun::solveScenarios() {
  if (!hasScenarios()) return;
  int status = NB_STATUS_UNKNOWN;
  const int code = NBsolveSP(ks_.objects->solverModel, &status);
  solverInterruptCode(ks_, code);
  if (!reportInterrupt() && code > 0) return failed(code, "NBsolveSP");
  // As in run, the time limit and the stop request are cleared before scenarios are read;
  // interrupt_ still holds the code for the destructor.
  integerOption(ks_, opt::TIMLIM) = 0;
  forgetInterrupt(ks_);
  setReadBackCallbacks(ks_);
  if (ks_.io.traceLevel >= 2) dumpScenarios(ks_);
  // Must be set before the first scenario is fetched. With SPCTLG below 1 none are kept.
  ks_.objects->stochasticModel->keptScenarios = integerOption(ks_, opt::SPCTLG) >= 1 ? s_.scenarios : 0;
  if (const int message = fetchScenario(ks_, 1)) {
    showMessage(ks_, message);
    unsolved();
    return dropGeneratedModel(ks_);
  }
  finish();
}

// The solve information is fetched before foundOptimum asks about it. A search for the next best
// solution that finds none leaves the solved model's text alone, as it belongs to the earlier
// solution.
void SolveRun::finish() {
  releaseFixedMembers(ks_);
  fetchSolveInformation(ks_);
  if (foundOptimum(ks_))
    copyModelText(ks_, ks_.model.solved);
  else if (!nextBest_)
    release(ks_, ks_.model.solved);
}

void SolveRun::run() {
  forgetSolveInformation(ks_);
  s_.stopConcurrent = 0;
  s_.valuesKnown = s_.dualsKnown = s_.scenarios = 0;
  unsolved();
  // No columns, and every row solved ahead, as with 3 rows and a fixedCount of 3: the values are
  // known already, so no optimizer is called. A stochastic model leaves with its status unknown.
  if (ks_.generated.columns == 0 && ks_.rows.count <= ks_.vars.fixedCount) {
    if (ks_.stochastic.stageCount >= 0) return;
    ks_.model.solutionStatus = NB_STATUS_FEASIBLE;
    s_.valuesKnown = s_.dualsKnown = 1;
    copyModelText(ks_, ks_.model.solved);
    CLRSTS(true);
    fetchSolveInformation(ks_);
    return;
  }
  chooseType();
  if (!loadBlocks()) return;
  CLRSTAT(false);
  if (reportInterrupt()) return;
  startProgressBox(ks_, 0, "Solving ...");
  if (!askOpenValues(ks_, PromptedValues::Starts)) return showMessage(ks_, msg::Interrupted);
  passOptions(ks_);
  passLibraryParameters(ks_);
  passStartingPoint(ks_);
  dumpModel();
  if (const int code = setSolveCallbacks(ks_)) return failed(code, "NBsetCallback");
  if (ks_.stochastic.stageCount >= 0) return solveScenarios();
  if (!solve()) return;

  // What has stopped the solver must not cut the reading short.
  integerOption(ks_, opt::TIMLIM) = 0;
  // Comes after solve has recorded the interrupt and before the callbacks that watch for a new
  // one.
  forgetInterrupt(ks_);
  if (!firstSolver_.empty() && integerOption(ks_, opt::TERSEO) < 2) {
    writeLineTo(ks_, ks_.io.standardOutputUnit, " First returning solver: " + std::string(firstSolver_));
    showOutput();
  }
  setReadBackCallbacks(ks_);
  fetchSolveInformation(ks_);
  readSolution(ks_);
  // Ranges are an extra for continuous models with an optimum. If they can't be read, the solution
  // still stands and finish still runs.
  if (!discrete() && integerOption(ks_, opt::DUALCO) == 2 &&
      ks_.model.solutionStatus != NB_STATUS_INFEASIBLE && foundOptimum(ks_)) {
    const int status = readAllowedRanges(ks_);
    if (status != 0) showMessage(ks_, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  }
  finish();
}

}  // namespace

// A model without integer variables is discrete too when it declares sets.
bool isDiscrete(const KSTTYPE& ks) {
  return ks.generated.integers > 0 || ks.generated.declared.setTypes.count > 0;
}

// A stop request can stand in any of these three places, so they are cleared together.
void forgetInterrupt(KSTTYPE& ks) {
  ks.solver.integers[SolverProgress::HostInterrupt] = ks.solver.stopConcurrent = ks.executor.interrupt = 0;
}

// The temporary lives until the end of the statement, so its destructor cleans up right after run.
void solveLoadedModel(KSTTYPE& ks, bool nextBest) {
  SolveRun(ks, nextBest).run();
}

}  // namespace karst
