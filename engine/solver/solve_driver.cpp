#include <cmath>
#include <memory>

#include "engine/compiler/compiler.h"
#include "engine/generator/generator.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

constexpr int commandNotSupported = 152;

/// What a run may change and must leave as it was. Only the outermost call of SOLVER opens and closes a run:
/// the model's own statements solve while it goes on.
class OutermostRun {
 public:
  explicit OutermostRun(KSTTYPE& ks) : ks_(ks), options_(std::make_unique<OptionValues>(ks.options)) {
    ks.executor.interrupt = 0;
    ks.message.onceOnlyCounter = 0;
    STATUPD(ks, 0, 0);
    SETINTBUTTON(true);
    INITFSLOTS(ks);
    ks.sets.lookups = ks.sets.collisions = ks.sets.rehashes = 0;
  }
  ~OutermostRun() {
    STATUPD(ks_, 0, 1);
    SETINTBUTTON(false);
    RLSFSLOTS(ks_, 0);
    if (ks_.model.rowSyntax == 0) ks_.options = *options_;
    ks_.message.onceOnlyCounter = 0;
    CLOCKSTOP(ks_);
    ks_.solver.stopRace = ks_.executor.interrupt = 0;
    ks_.solver.integers[SolverProgress::HostInterrupt] = 0;
  }

 private:
  KSTTYPE& ks_;
  std::unique_ptr<OptionValues> options_;
};

class Driver {
 public:
  Driver(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels)
      : ks_(ks), operation_(operation), submodels_(submodels) {
    if (++ks.solver.depth == 1) run_ = std::make_unique<OutermostRun>(ks);
  }
  ~Driver() {
    SLIDEVARS(ks_);
    run_.reset();
    --ks_.solver.depth;
    STATUPD(ks_, -8, ks_.generated.modelClass);
  }

  bool run();

 private:
  bool prepare();
  void perform();
  void solve(bool reportAlways);
  void solveSubmodels();
  bool fixedVariablesAreAllowed();

  KSTTYPE& ks_;
  const SolverOperation operation_;
  const std::span<const int> submodels_;
  std::unique_ptr<OutermostRun> run_;
  bool ready_ = false;
};

bool Driver::prepare() {
  ks_.solver.solvedInModel = 0;
  bool skipped = true;
  if (PREPAREMODEL(ks_, false, skipped, 0)) return true;
  RLSCOMPANDGEN(ks_);
  INITMODELWS(ks_);
  return false;
}

/// Solve, summary and report. A model that has no solution shows none.
void Driver::solve(bool ownRun) {
  SOLVEIT(ks_);
  RESULTSUMMARY(ks_);
  const int status = ks_.model.solutionStatus;
  const bool nothing = status == NB_STATUS_INFEASIBLE_OR_UNBOUNDED || status == NB_STATUS_NUMERIC_ERROR ||
                       status == NB_STATUS_UNKNOWN;
  if (nothing || integerOption(ks_, opt::TERSEO) != 0) return;
  if (ownRun) CLOCKSTOP(ks_);
  OUTSOL(ks_, true);
}

void Driver::solveSubmodels() {
  ++ks_.solver.solvedInModel;
  if (GENMODEL(ks_, submodels_)) solve(false);
}

/// Values that equations fixed ahead of the solve must respect the bounds and integrality that the model
/// declares.
bool Driver::fixedVariablesAreAllowed() {
  const double margin = realOption(ks_, opt::FLFTOL);
  for (int p = ks_.vars.fixedCount + ks_.vars.explicitCount + 1; p <= ks_.vars.totalCount; ++p) {
    const int slot = at(ks_, ks_.vars.VARORDER, p);
    const double value = at(ks_, ks_.vars.VARVAL, slot);
    const double lower = at(ks_, ks_.vars.VARLB, slot), upper = at(ks_, ks_.vars.VARUB, slot);
    ks_.message.number1 = slot;
    if (at(ks_, ks_.vars.VARINT, slot) != 0 &&
        (std::abs(value) >= LARGEST_CAPACITY ||
         std::abs(value - std::trunc(value)) > realOption(ks_, opt::ABSINT))) {
      ERRMSH(ks_, 350);
      return false;
    }
    if (lower == 0 && upper == ks_.run.minusInfinity) continue;
    if (value >= lower - margin && value <= upper + margin) continue;
    ks_.message.real1 = value;
    ks_.message.real2 = lower;
    ks_.message.real3 = upper;
    ERRMSH(ks_, 349);
    return false;
  }
  return true;
}

void Driver::perform() {
  switch (operation_) {
    case SolverOperation::Solve:
      solve(true);
      break;
    case SolverOperation::SolveSubmodels:
      solveSubmodels();
      break;
    case SolverOperation::Prepare:
    case SolverOperation::Generate:
      break;
    default:
      ERRMSH(ks_, commandNotSupported);
  }
}

bool Driver::run() {
  PACKVARS(ks_);
  SolverResults& s = ks_.solver;
  s.objective = s.infeasibility = s.bestBound = ks_.run.minusInfinity;
  s.convex = s.bestStart = 0;
  if (!HAVEMODEL(ks_, true)) return false;
  CLRSTS(false);
  if (operation_ != SolverOperation::SolveSubmodels) {
    if (!prepare()) return false;
    if (s.solvedInModel > 0 || operation_ == SolverOperation::Generate)
      return true;  // the model has solved itself
  }
  if (integerOption(ks_, opt::FORCEB) >= 1 && !fixedVariablesAreAllowed()) return true;
  perform();
  return true;
}

}  // namespace

bool SOLVER(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels, bool freshClock) {
  freshClock ? CLOCKSTART(ks) : CLOCKRESUME(ks);
  return Driver(ks, operation, submodels).run();
}

bool HAVEMODEL(KSTTYPE& ks, bool report) {
  const bool have = ks.model.lineCount > 0 && at(ks, ks.model.lineStart, ks.model.lineCount + 1) > 1;
  if (!have && report) ERRMSH(ks, 5);
  return have;
}

bool TIMELIMITHIT(KSTTYPE& ks) {
  const int limit = integerOption(ks, opt::TIMLIM);
  return limit > 0 && static_cast<int>(CLOCKGETRUNTIME(ks)) >= limit;
}

}  // namespace karst
