#include <algorithm>
#include <cmath>
#include <memory>
#include <new>
#include <optional>
#include <vector>

#include "engine/compiler/compiler.h"
#include "engine/datalinks/datalinks.h"
#include "engine/generator/generator.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/status_items.h"
#include "engine/reports/reports.h"
#include "engine/solver/saved_solver_model.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "engine/solver/unsolved_rows.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// The options as the session has them, while a run of this thread goes on: the model's statements may set
/// others.
thread_local const OptionValues* sessionOptions = nullptr;

/// What a run may change and must leave as it was. Only the outermost call of SOLVER opens and closes a run:
/// the model's own statements solve while it goes on.
class OutermostRun {
 public:
  explicit OutermostRun(KSTTYPE& ks)
      : ks_(ks),
        options_(std::make_unique<OptionValues>(ks.options)),
        optionsInUse_(sessionOptions, options_.get()),
        settings_(ks.solverSettings.parameters, ks.solverSettings.parameters + ks.solverSettings.count) {
    ks.executor.interrupt = 0;
    ks.message.onceOnlyCounter = 0;
    showStatusItem(ks, item::Run, 0);
    SETINTBUTTON(true);
    ks.solverSettings.fileAnnounced = 0;
    closeAllFileSlots(ks);
    ks.sets.lookups = ks.sets.collisions = ks.sets.rehashes = 0;
  }
  ~OutermostRun() {
    showStatusItem(ks_, item::Run, 1);
    SETINTBUTTON(false);
    closeFileSlotsAfter(ks_, 0);
    closeConnections(ks_);
    if (ks_.model.rowSyntax == 0) ks_.options = *options_;
    restoreSolverSettings();
    ks_.message.onceOnlyCounter = 0;
    stopClock(ks_);
    forgetInterrupt(ks_);
    closeSolverLog(ks_, true);
  }

 private:
  void restoreSolverSettings() {
    const SolverSettings& s = ks_.solverSettings;
    if (std::equal(settings_.begin(), settings_.end(), s.parameters, s.parameters + s.count)) return;
    dropLibraryParameters(ks_);
    for (const auto& [id, isReal, value] : settings_) keepLibraryParameter(ks_, id, isReal != 0, value);
  }

  KSTTYPE& ks_;
  const std::unique_ptr<const OptionValues> options_;
  const Restore<const OptionValues*> optionsInUse_;
  const std::vector<SolverSettings::Parameter> settings_;
};

/// From the model's own statements: generates the submodels that it names.
bool isOfSubmodels(SolverOperation operation) {
  switch (operation) {
    case SolverOperation::SolveSubmodels:
    case SolverOperation::SubmodelFormulation:
    case SolverOperation::SubmodelPicture:
    case SolverOperation::SubmodelDual:
    case SolverOperation::SubmodelEquivalent:
    case SolverOperation::SubmodelScenario:
    case SolverOperation::SubmodelStatistics:
    case SolverOperation::WriteSubmodelsMpi:
    case SolverOperation::WriteSubmodelsMps:
      return true;
    default:
      return false;
  }
}

/// Shows the whole generated model and changes nothing.
bool isReport(SolverOperation operation) {
  switch (operation) {
    case SolverOperation::Formulation:
    case SolverOperation::Statistics:
    case SolverOperation::Picture:
    case SolverOperation::Dual:
    case SolverOperation::DeterministicEquivalent:
    case SolverOperation::Scenario:
    case SolverOperation::Vectorized:
    case SolverOperation::NonlinearRows:
    case SolverOperation::TriangularPicture:
    case SolverOperation::BlockPicture:
    case SolverOperation::FixedVariables:
    case SolverOperation::Generate:
      return true;
    default:
      return false;
  }
}

bool writesFile(SolverOperation operation) {
  return operation == SolverOperation::WriteMps || operation == SolverOperation::WriteMpi ||
         operation == SolverOperation::WriteSubmodelsMps || operation == SolverOperation::WriteSubmodelsMpi;
}

/// Tells of the model what a hidden one keeps for itself.
bool showsModel(SolverOperation operation) {
  return isReport(operation) || writesFile(operation) ||
         (isOfSubmodels(operation) && operation != SolverOperation::SolveSubmodels);
}

/// A report on a model that has a solution speaks of the model as it was solved, and leaves all that is known
/// of the solution. So does a file of it, while the solver holds the model itself.
bool keepsSolution(KSTTYPE& ks, SolverOperation operation) {
  if (ks.solver.valuesKnown == 0) return false;
  const bool writes = writesFile(operation) && !isOfSubmodels(operation);
  if (isPresentText(ks, ks.model.generated)) return writes || isReport(operation);
  return isReport(operation) && isPresentText(ks, ks.model.solved);
}

/// A report on submodels generates them. The solution in hand comes back after it, unless the option CLRAPI
/// clears the library that holds its model.
bool savesSolution(KSTTYPE& ks, SolverOperation operation) {
  return isOfSubmodels(operation) && operation != SolverOperation::SolveSubmodels &&
         ks.solver.valuesKnown != 0 && integerOption(ks, opt::CLRAPI) < 1;
}

class Driver {
 public:
  Driver(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels, const std::string& file,
         int number)
      : ks_(ks),
        operation_(operation),
        submodels_(submodels),
        file_(file),
        number_(number),
        keepsSolution_(keepsSolution(ks, operation)),
        savesSolution_(savesSolution(ks, operation)) {
    if (++ks.solver.depth == 1) run_ = std::make_unique<OutermostRun>(ks);
    if (!keepsSolution_ && !savesSolution_) ks.objects->solutionPool.reset();
  }
  ~Driver() {
    removeFreeSlots(ks_);
    run_.reset();
    --ks_.solver.depth;
    showStatusItem(ks_, -item::ModelClass, ks_.generated.modelClass);
  }

  bool run();
  void debug();

  bool hasWritten = false;  ///< the file that the operation is for

 private:
  bool begin();
  bool generateToDebug();
  bool prepareToDebug();
  bool openLog();
  bool submodelsExist() const;
  bool prepare();
  void perform();
  void noteSolved();
  void tellOfUnsolvedRows();
  void tellOfSubmodels();
  void solve(bool ownRun);
  void clearRows();
  bool knownValuesAreAllowed();

  KSTTYPE& ks_;
  const SolverOperation operation_;
  const std::span<const int> submodels_;
  const std::string file_;
  const int number_;
  const bool keepsSolution_, savesSolution_;
  std::unique_ptr<OutermostRun> run_;
};

/// The option SOLVLG shows the solver library's log in the command window.
bool Driver::openLog() {
  const int level = integerOption(ks_, opt::SOLVLG);
  if (run_ == nullptr || level < 1) return true;
  const int status = openSolverLog(ks_, "CON", false, false, level);
  if (status != 0) showMessage(ks_, status == 2 ? msg::SolverLibraryFailed : msg::CannotOpenFile);
  return status == 0;
}

bool Driver::submodelsExist() const {
  return std::ranges::all_of(submodels_,
                             [&](int s) { return s >= 1 && s <= ks_.compiler.submodels.names.count; });
}

bool Driver::prepare() {
  ks_.solver.solvedInModel = 0;
  ks_.solver.solvedExpressions = 0;
  if (keepsSolution_) return true;
  bool skipped = true;
  if (prepareModel(ks_, false, skipped, 0)) return true;
  if (operation_ == SolverOperation::Solve) runOutputOperations(ks_, OutputChoice::SolveFigures);
  dropCompiledModel(ks_);
  prepareWorkspace(ks_);
  return false;
}

/// Statements go on after a submodel that can't be solved, and mustn't take the rows of the one before for
/// its.
void Driver::clearRows() {
  for (int row = 1; row <= ks_.rows.count; ++row)
    at(ks_, ks_.rows.slackValue, row) = at(ks_, ks_.rows.dualPrice, row) = 0;
}

/// A statement of the model solves the submodels that it names, or else what stands above it.
void Driver::noteSolved() {
  int& solved = ks_.solver.solvedExpressions;
  solved = std::max(solved, 1 + (submodels_.empty() ? ks_.code.expressionCount : 0));
}

void Driver::tellOfUnsolvedRows() {
  const int solved = ks_.solver.solvedExpressions,
            unsolved = nextOutsideSubmodels(ks_, std::max(solved - 1, 0));
  // Statements of the model may have kept their solves quiet, which doesn't mean this.
  const int terse = sessionOptions->integers[opt::TERSEO - 1];
  if (terse > 1 || ks_.executor.dryRun != 0 || unsolved == 0) return;
  if (solved == 0) {
    writeLine(ks_, "  The model wasn't solved: once its CALC sections report on it or write it,");
    writeLine(ks_, "  only @SOLVE solves. They know only what stands above them.");
  } else if (solved > 1 || ks_.compiler.submodels.names.count == 0) {
    const int line = modelLineOf(ks_, at(ks_, ks_.code.expressionStart, unsolved) + 1);
    writeLine(ks_, "  What stands below @SOLVE was left aside, from line " + std::to_string(line) + " on:");
    writeLine(ks_, "  a CALC section solves only what stands above it.");
  } else {
    writeLine(ks_, "  What stands outside of the submodels was left aside:");
    writeLine(ks_, "  in a model with @SOLVE only what that names is solved.");
  }
  writeBlank(ks_);
}

void Driver::tellOfSubmodels() {
  if (integerOption(ks_, opt::TERSEO) > 2) return;
  writeLine(ks_, "  The model solves itself in its CALC sections, and there is no other to write.");
  writeLine(ks_, "  @SMPS and @SMPI write its submodels there.");
}

void Driver::solve(bool ownRun) {
  solveLoadedModel(ks_);
  showResult(ks_, ownRun);
}

/// With the option FORCEB, values that data or statements gave must respect the bounds and integrality that
/// the model declares.
bool Driver::knownValuesAreAllowed() {
  if (integerOption(ks_, opt::FORCEB) < 1) return true;
  const double margin = realOption(ks_, opt::FLFTOL);
  for (int p = ks_.vars.fixedCount + ks_.vars.explicitCount + 1; p <= ks_.vars.totalCount; ++p) {
    const int slot = at(ks_, ks_.vars.slotAtPosition, p);
    if (at(ks_, ks_.vars.variableStatus, slot) < VARIABLE_FIXED) continue;  // no concern of a submodel
    const double value = at(ks_, ks_.vars.variableValue, slot);
    const double lower = at(ks_, ks_.vars.lowerBound, slot), upper = at(ks_, ks_.vars.upperBound, slot);
    ks_.message.number1 = slot;
    if (at(ks_, ks_.vars.isInteger, slot) != 0 &&
        (std::abs(value) >= LARGEST_CAPACITY ||
         std::abs(value - std::trunc(value)) > realOption(ks_, opt::ABSINT))) {
      showMessage(ks_, msg::IntegralityViolated);
      return false;
    }
    if (lower == 0 && upper == ks_.run.minusInfinity) continue;
    if (value >= lower - margin && value <= upper + margin) continue;
    ks_.message.real1 = value;
    ks_.message.real2 = lower;
    ks_.message.real3 = upper;
    showMessage(ks_, msg::BoundsViolated);
    return false;
  }
  return true;
}

void Driver::perform() {
  // Statements of the model may have set this option, but its listing is read with the session's value.
  const Restore nonnegative(integerOption(ks_, opt::NONNEG));
  if (showsModel(operation_)) integerOption(ks_, opt::NONNEG) = sessionOptions->integers[opt::NONNEG - 1];
  switch (operation_) {
    case SolverOperation::Solve:
      integerOption(ks_, opt::KBESTS) > 1 && hasBinaries(ks_) ? solveForSeveral(ks_) : solve(true);
      break;
    case SolverOperation::SolveSubmodels:
      solve(false);
      break;
    case SolverOperation::Statistics:
    case SolverOperation::SubmodelStatistics:
      writeStatistics(ks_);
      break;
    case SolverOperation::Formulation:
    case SolverOperation::SubmodelFormulation:
      writeFormulation(ks_);
      break;
    case SolverOperation::NonlinearRows:
      writeFormulation(ks_, true);
      break;
    case SolverOperation::Vectorized:
      writeVectorized(ks_);
      break;
    case SolverOperation::Dual:
    case SolverOperation::SubmodelDual:
      writeDual(ks_);
      break;
    case SolverOperation::DeterministicEquivalent:
    case SolverOperation::SubmodelEquivalent:
      writeDeterministicEquivalent(ks_);
      break;
    case SolverOperation::Scenario:
    case SolverOperation::SubmodelScenario:
      writeScenarioModel(ks_, number_);
      break;
    case SolverOperation::Picture:
    case SolverOperation::SubmodelPicture:
      writePicture(ks_, MatrixOrder::Own);
      break;
    case SolverOperation::TriangularPicture:
      writePicture(ks_, MatrixOrder::Triangular);
      break;
    case SolverOperation::BlockPicture:
      writePicture(ks_, MatrixOrder::Blocks, number_);
      break;
    case SolverOperation::FixedVariables:
      writeFixedVariables(ks_);
      break;
    case SolverOperation::WriteMps:
    case SolverOperation::WriteSubmodelsMps:
      hasWritten = exportModel(ks_, file_, SolverFile::FreeMps);
      break;
    case SolverOperation::WriteMpi:
    case SolverOperation::WriteSubmodelsMpi:
      hasWritten = exportModel(ks_, file_, SolverFile::Mpi);
      break;
    default:  // others ask for a model that is ready, and nothing more
      break;
  }
}

/// False when there is nothing to work on.
bool Driver::begin() {
  gatherAddedElements(ks_);
  if (!keepsSolution_ && !savesSolution_) {
    SolverResults& s = ks_.solver;
    s.objective = s.infeasibility = s.bestBound = ks_.run.minusInfinity;
    s.convex = s.bestStart = 0;
  }
  if (!submodelsExist()) {
    showMessage(ks_, msg::OptimizerFailure);
    return false;
  }
  if (!openLog() || !haveModel(ks_, true)) return false;
  CLRSTS(false);
  return true;
}

bool Driver::run() {
  if (operation_ == SolverOperation::NextBest) {
    if (!mayHaveNextBest(ks_)) {
      showMessage(ks_, msg::NoNextBest);
      return false;
    }
    ++ks_.solver.solvedInModel;
    solveNextBest(ks_);
    return false;
  }
  if (!begin()) return false;
  std::optional<SavedSolverModel> solved;
  if (isOfSubmodels(operation_)) {
    ++ks_.solver.solvedInModel;
    if (savesSolution_) solved.emplace(ks_);
    const bool solves = operation_ == SolverOperation::SolveSubmodels;
    if (solves) noteSolved();
    if (!generateModel(ks_, submodels_)) {
      if (solves) clearRows();
      return true;
    }
    if (solves ? !knownValuesAreAllowed() : ks_.objects->matrix == nullptr) return true;
  } else {
    if (!prepare()) return false;
    // The model may have solved itself.
    if (ks_.solver.solvedInModel > 0) {
      if (ks_.solver.valuesKnown != 0) runOutputOperations(ks_, OutputChoice::New);
      tellOfUnsolvedRows();
    }
    if (ks_.solver.solvedInModel > 0 && writesFile(operation_)) tellOfSubmodels();
    const bool goesOn = ks_.solver.solvedInModel > 0
                            ? ks_.solver.valuesKnown != 0 && isReport(operation_)
                            : operation_ != SolverOperation::Generate && knownValuesAreAllowed();
    if (!goesOn) return true;
  }
  perform();
  return true;
}

bool Driver::generateToDebug() {
  if (operation_ != SolverOperation::SolveSubmodels) return prepare();
  int& output = integerOption(ks_, opt::TERSEO);
  const Restore terse(output, std::max(output, 1));
  ++ks_.solver.solvedInModel;
  noteSolved();
  if (!generateModel(ks_, submodels_)) return false;
  solve(false);
  return true;
}

bool Driver::prepareToDebug() {
  const Restore regeneration(integerOption(ks_, opt::MREGEN), 2);
  const Restore linearization(integerOption(ks_, opt::LNRISE), 1);
  if (generateToDebug()) return true;
  if (integerOption(ks_, opt::SUBOUT) <= 0 || ks_.message.lastNumber != msg::RootNotFound) return false;
  const Restore substitution(integerOption(ks_, opt::SUBOUT), 0);
  return generateToDebug();
}

void Driver::debug() {
  if (!begin()) return;
  if (!prepareToDebug() || ks_.objects->solverModel == nullptr)
    return showMessage(ks_, msg::UndefinedSolution);
  if (ks_.vars.explicitCount == 0 && ks_.rows.count <= ks_.vars.fixedCount)
    return showMessage(ks_, msg::NothingToDebug);
  explainFailure(ks_);
}

}  // namespace

void debugModel(KSTTYPE& ks, bool withinRun, std::span<const int> submodels) {
  if (ks.model.hidden != 0) return showMessage(ks, msg::HiddenModel);
  // A model with a solution has no conflict to explain, and the search for one would discard the solution.
  if (!withinRun && isSolutionPresent(ks)) return showMessage(ks, msg::NothingToDebug);
  if (!withinRun) {
    startClock(ks);
    const Restore regeneration(integerOption(ks, opt::MREGEN), 0);
    if (needsGenerating(ks))
      ks.solver.valuesKnown = 0;  // options have changed: the model in hand is another one
  }
  try {
    Driver(ks, withinRun ? SolverOperation::SolveSubmodels : SolverOperation::Generate, submodels, "", 0)
        .debug();
  } catch (const std::bad_alloc&) {
    showMessage(ks, msg::OutOfSystemMemory);
  }
}

bool runSolver(KSTTYPE& ks, SolverOperation operation, std::span<const int> submodels, bool freshClock,
               const std::string& file, int number) {
  if (ks.model.hidden != 0 && showsModel(operation)) {
    showMessage(ks, msg::HiddenModel);
    return false;
  }
  if (!keepsSolution(ks, operation)) freshClock ? startClock(ks) : resumeClock(ks);
  bool done = false, hasWritten = false;
  try {
    Driver driver(ks, operation, submodels, file, number);
    done = driver.run();
    hasWritten = driver.hasWritten;
  } catch (const std::bad_alloc&) {
    showMessage(ks, msg::OutOfSystemMemory);
  }
  if (writesFile(operation) && !hasWritten) showMessage(ks, msg::OutputIncomplete);
  return done;
}

void showResult(KSTTYPE& ks, bool ownRun, bool withOutputs) {
  writeResultSummary(ks);
  if (withOutputs) runOutputOperations(ks);
  const int status = ks.model.solutionStatus;
  const bool nothing = status == NB_STATUS_INFEASIBLE_OR_UNBOUNDED || status == NB_STATUS_NUMERIC_ERROR ||
                       status == NB_STATUS_UNKNOWN;
  if (nothing || integerOption(ks, opt::TERSEO) != 0) return;
  if (ownRun) stopClock(ks);
  writeSolution(ks, true);
}

bool haveModel(KSTTYPE& ks, bool report) {
  const bool have = ks.model.lineCount > 0 && at(ks, ks.model.lineStart, ks.model.lineCount + 1) > 1;
  if (!have && report) showMessage(ks, msg::NoModel);
  return have;
}

}  // namespace karst
