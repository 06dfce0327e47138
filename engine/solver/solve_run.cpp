#include "engine/solver/solve_run.h"

#include <algorithm>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"

namespace karst {
namespace {

/// One solve of the model that generation has loaded.
class SolveRun {
 public:
  explicit SolveRun(KSTTYPE& ks) : ks_(ks), s_(ks.solver), timeLimit_(integerOption(ks, opt::TIMLIM)) {}
  ~SolveRun() {
    SETPANE0LOCK2(ks_, "");
    KSBREMV();
    STSMEM(ks_, ks_.blocks.free, ks_.blocks.total);
    s_.integers[SolverProgress::Hold] = 0;
    if (ks_.objects->solverModel != nullptr) clearCallbacks(ks_);
  }

  void run();

 private:
  void unsolved() { ks_.model.solutionStatus = NB_STATUS_UNKNOWN; }
  void failed(int code, std::string_view routine) {
    solverFailed(ks_, code, routine);
    ERRMSH(ks_, 191);
    unsolved();
  }
  bool reportInterrupt() {
    const int code = CHKINTERRUPT(ks_);
    if (code != 0) ERRMSH(ks_, interruptMessage(code));
    return code != 0;
  }

  bool discrete() const { return ks_.generated.integers > 0; }
  void chooseType();
  int optimize(int& status);
  bool solve();
  void refineClass();
  void finish();

  KSTTYPE& ks_;
  SolverResults& s_;
  Restore<int> timeLimit_;
};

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
    if (integerOption(ks_, opt::NSLPSV) == 1)
      ERRMSH(ks_, 351);
    else if (!discrete())
      s_.type = SOLVER_MULTISTART;
  } else if (starts == 0 && !discrete() && g.columns - g.dummyRow <= 5 && g.quadraticNonzeros == 0) {
    s_.type = SOLVER_MULTISTART;
  }
}

/// Runs the optimizer that fits the model; the library's code.
int SolveRun::optimize(int& status) {
  NBmodel* const model = ks_.objects->solverModel;
  const int modelClass = ks_.generated.modelClass;
  s_.convex = 0;
  if (s_.type == SOLVER_GLOBAL) return NBsolveGOP(model, &status);
  if ((modelClass >= 4 && modelClass <= 6) || modelClass >= 10) {
    const int code = NBoptimizeQP(model, &status);
    if (code == 0) refineClass();
    return code;
  }
  if (!discrete()) {
    const int method =
        ks_.generated.nonlinearVariables > 0 ? int{NB_METHOD_FREE} : integerOption(ks_, opt::SOLVEL);
    return NBoptimize(model, method, &status);
  }
  if (s_.type == SOLVER_BRANCH_PRICE)
    return NBsolveMipBnp(model, integerOption(ks_, opt::BNPBLK), nullptr, &status);
  return NBsolveMIP(model, &status);
}

/// The library's own view of a quadratic model: it may be a cone, or turn out nonlinear.
void SolveRun::refineClass() {
  int item = 0;
  if (NBgetInfo(ks_.objects->solverModel, NB_INFO_MODEL_CLASS, &item) != 0) return;
  const bool allInteger = ks_.generated.integers >= ks_.generated.columns - ks_.generated.dummyRow;
  int& modelClass = ks_.generated.modelClass;
  switch (item) {
    case 12:
      modelClass = 10;
      break;
    case 17:
      modelClass = allInteger ? 11 : 12;
      break;
    case 20:
      s_.convex = 1;
      [[fallthrough]];
    case 11:
      modelClass = 4;
      break;
    case 22:
      s_.convex = 1;
      [[fallthrough]];
    case 16:
      modelClass = allInteger ? 5 : 6;
      break;
    case 14:
    case 21:
      modelClass = 7;
      break;
    case 19:
    case 23:
      modelClass = allInteger ? 8 : 9;
      break;
    default:
      break;
  }
  s_.integers[SolverProgress::ModelClass] = modelClass;
}

/// False when there is nothing to read back.
bool SolveRun::solve() {
  int status = NB_STATUS_UNKNOWN;
  const int code = optimize(status);
  FETCHSOLINFO(ks_);
  if (code == NB_ERR_NOT_CONVEX || code == NB_ERR_GLOBAL_FUNCTION) {
    ERRMSH(ks_, code == NB_ERR_NOT_CONVEX ? 198 : 274);
    unsolved();
    RLSGENERATED(ks_);
    return false;
  }
  MAPSOLVERINTR(ks_, code);
  if (!reportInterrupt() && code > 0) {
    failed(code, s_.type == SOLVER_GLOBAL         ? "NBsolveGOP"
                 : s_.type == SOLVER_BRANCH_PRICE ? "NBsolveMIPBNP"
                 : discrete()                     ? "NBsolveMIP"
                                                  : "NBoptimize");
    return false;
  }
  return true;
}

void SolveRun::finish() {
  FETCHSOLINFO(ks_);
  if (ISOPTSTATUS(ks_))
    COPYMODELTEXT(ks_, ks_.model.solved);
  else
    release(ks_, ks_.model.solved);
}

void SolveRun::run() {
  RESETSOLINFO(ks_);
  s_.stopRace = 0;
  s_.valuesKnown = s_.dualsKnown = 0;
  unsolved();
  if (ks_.generated.columns == 0 && ks_.rows.count <= ks_.vars.fixedCount) {
    if (ks_.stochastic.stageCount >= 0) return;
    ks_.model.solutionStatus = NB_STATUS_FEASIBLE;
    s_.valuesKnown = s_.dualsKnown = 1;
    COPYMODELTEXT(ks_, ks_.model.solved);
    CLRSTS(true);
    FETCHSOLINFO(ks_);
    return;
  }
  chooseType();
  if (s_.type == SOLVER_BRANCH_PRICE && integerOption(ks_, opt::BNPBLK) == -1 && LOADNAMES(ks_, false) != 0)
    return ERRMSH(ks_, 191);  // the blocks come from the names of the rows
  CLRSTAT(true);
  if (reportInterrupt()) return;
  KSBPOST(ks_, 0, "Solving ...");
  if (!ASKVALUES(ks_, PromptedValues::Starts)) return ERRMSH(ks_, 73);
  SETSOLVERPARAMS(ks_);
  PASSSTARTPT(ks_);
  if (const int code = setSolveCallbacks(ks_)) return failed(code, "NBsetCallback");
  if (!solve()) return;

  integerOption(ks_, opt::TIMLIM) = 0;  // it must not cut the reading short
  setReadBackCallbacks(ks_);
  FETCHSOLINFO(ks_);
  readSolution(ks_);
  if (!discrete() && integerOption(ks_, opt::DUALCO) == 2 &&
      ks_.model.solutionStatus != NB_STATUS_INFEASIBLE && ISOPTSTATUS(ks_)) {
    const int status = GETRANGES(ks_);
    if (status != 0) ERRMSH(ks_, status == 1 ? 0 : 191);
  }
  finish();
}

}  // namespace

void SOLVEIT(KSTTYPE& ks) {
  SolveRun(ks).run();
}

}  // namespace karst
