/*
 * Routes the solver library's log to the standard output or a file, sets how much it tells, and
 * keeps the name of the parameter file. The state is in ks.solverSettings: openSolverLog fills it,
 * closeSolverLog zeroes it, and both then call setLogCallbacks, which goes by logOpen. The
 * callbacks get the engine's state as their data and pass the text to writeLog. passLogLevel
 * depends on the solver type, which must be chosen before it.
 */
#include <omp.h>

#include <algorithm>
#include <string>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/library_parameters.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

// The solver library's log, and the file that keeps its parameters.

namespace karst {
namespace {

// Host events are served before logOpen is tested, so they get their turn even when nothing is
// written.
void writeLog(KSTTYPE& ks, std::string_view text) {
  if (omp_get_thread_num() != 0) return;  // only one of the concurrent solvers writes its log
  runHostEvents(ks);
  const SolverSettings& s = ks.solverSettings;
  if (s.logOpen == 0) return;
  if (s.logUnit != ks.io.standardOutputUnit) return writeToFile(ks, s.logUnit, text, false);
  // Both options hold these values until the function returns, so showOutput has to stay inside
  // this scope.
  const Restore route(integerOption(ks, opt::OROUTE), 1), width(integerOption(ks, opt::LINLEN), 800);
  writePiece(ks, s.logUnit, text);  // the library's text brings its own line ends
  showOutput();
}

// Dereferences its data pointer, so it must be registered together with the engine's state, as
// setLogCallbacks does.
int modelLog(NBmodel*, char* text, void* ks) {
  writeLog(*static_cast<KSTTYPE*>(ks), text);
  return 0;
}
int environmentLog(NBenv*, char* text, void* ks) {
  writeLog(*static_cast<KSTTYPE*>(ks), text);
  return 0;
}

// Strips spaces only, not tabs. For two blanks, "A B" and a blank, first is 2 and the last index
// 4, which gives 4 + 1 - 2 = 3 characters. A text of blanks becomes empty.
std::string withoutOuterBlanks(std::string_view text) {
  const std::size_t first = text.find_first_not_of(' ');
  return first == text.npos ? std::string()
                            : std::string(text.substr(first, text.find_last_not_of(' ') + 1 - first));
}

// Ignores case in the name and compares it whole: "con" is the window, "CON.TXT" a file.
bool isWindow(std::string_view name) {
  return std::ranges::equal(name, std::string_view("CON"), {}, upperCase);
}

/// The model parameter that sets how much the solver of the coming run tells.
int logParameter(const KSTTYPE& ks) {
  // A stochastic model is decided before the solver type is looked at. The result 0 means that no
  // parameter fits.
  if (ks.stochastic.stageCount >= 0) return param::StochasticLogLevel;
  const int modelClass = ks.generated.modelClass;
  switch (ks.solver.type) {
    case SOLVER_GLOBAL:
      return param::GlobalLogLevel;
    case SOLVER_MULTISTART:
      return param::NonlinearLogLevel;
    case SOLVER_BRANCHING:
      return param::MipLogLevel;
    case SOLVER_CONTINUOUS:
      return modelClass == CLASS_LP || modelClass == CLASS_PILP || modelClass == CLASS_CONE
                 ? param::LinearLogLevel
                 : param::NonlinearLogLevel;
    case SOLVER_DEBUGGER:
      return param::DebugLogLevel;
    case SOLVER_BRANCH_PRICE:
      return param::BlockLogLevel;
    default:
      return 0;
  }
}

}  // namespace

// Closes the current log first, even a locked one, so a blank name or a file that can't be opened
// leaves no log open.
int openSolverLog(KSTTYPE& ks, std::string_view name, bool append, bool lock, int level) {
  closeSolverLog(ks, true);
  const std::string file = withoutOuterBlanks(name);
  if (file.empty()) return 1;
  SolverSettings& s = ks.solverSettings;
  const bool window = isWindow(file);
  s.logUnit = window ? ks.io.standardOutputUnit : openUnit(ks, file, append ? "a" : "w");
  if (!window && s.logUnit == 0) {
    setSourceText(ks, file);
    return 1;
  }
  s.logOpen = 1;
  // The window is never locked, whatever the caller asks for.
  s.logLocked = lock && !window;
  s.logLevel = level;
  return setLogCallbacks(ks) ? 0 : 2;
}

// The standard output isn't closed, as it serves more than the log. The fields must be zero before
// setLogCallbacks, which then unregisters the callbacks.
void closeSolverLog(KSTTYPE& ks, bool evenLocked) {
  SolverSettings& s = ks.solverSettings;
  if (s.logOpen == 0 || (s.logLocked != 0 && !evenLocked)) return;
  if (s.logUnit != ks.io.standardOutputUnit) closeUnit(ks, s.logUnit);
  s.logOpen = s.logUnit = s.logLocked = s.logLevel = 0;
  setLogCallbacks(ks);
}

// A model or environment that doesn't exist is skipped; with neither, the call succeeds.
bool setLogCallbacks(KSTTYPE& ks) {
  const EngineObjects& objects = *ks.objects;
  const bool open = ks.solverSettings.logOpen != 0;
  void* const data = open ? &ks : nullptr;
  int code = 0;
  if (objects.solverModel != nullptr)
    code = NBsetModelLogfunc(objects.solverModel, open ? modelLog : nullptr, data);
  if (code == 0 && objects.environment != nullptr)
    code = NBsetEnvLogfunc(objects.environment, open ? environmentLog : nullptr, data);
  return !solverFailed(ks, code, "NBsetModelLogfunc");
}

void passLogLevel(KSTTYPE& ks) {
  NBmodel* const model = ks.objects->solverModel;
  // Clears these levels first, so that one from an earlier run doesn't stay beside the one chosen
  // below.
  for (const int id : {param::StochasticLogLevel, param::MipLogLevel, param::LinearLogLevel,
                       param::NonlinearLogLevel, param::DebugLogLevel})
    NBsetModelIntParameter(model, id, 0);
  const int parameter = logParameter(ks);
  if (parameter == 0) return;
  // A closed log or a negative level gives 0. The debugger gets at most 100, so 250 becomes 100.
  int level = ks.solverSettings.logOpen != 0 ? std::max(ks.solverSettings.logLevel, 0) : 0;
  if (ks.solver.type == SOLVER_DEBUGGER) level = std::min(level, 100);
  if (solverFailed(ks, NBsetModelIntParameter(model, parameter, level), "NBsetParameter"))
    showMessage(ks, msg::SolverLibraryFailed);
}

// An empty name closes the log. A file opened here is locked, so only a call with evenLocked ends
// it.
void solverLogCommand(KSTTYPE& ks) {
  const std::string name = promptFileName(ks);
  if (name.empty()) return closeSolverLog(ks, true);
  const int status = openSolverLog(ks, name, true, true, 1);
  if (status == 0) return;
  closeSolverLog(ks, true);
  showMessage(ks, status == 1 ? msg::CannotOpenFile : msg::SolverLibraryFailed);
}

// Opens the file for writing and closes it again to prove that it can be written, which empties an
// existing file. A name must leave room for the terminator. After a failure the earlier name
// stays; an empty name is accepted and turns the writing off.
bool setParameterFile(KSTTYPE& ks, std::string_view name) {
  char(&kept)[FILE_NAME_LENGTH] = ks.solverSettings.parameterFile;
  const std::string file = withoutOuterBlanks(name);
  const int unit = file.empty() || file.size() >= sizeof kept ? 0 : openUnit(ks, file, "w");
  if (!file.empty() && (unit == 0 || !closeUnit(ks, unit))) {
    setSourceText(ks, file);
    return false;
  }
  // copy returns the number of characters copied, which is where the terminator belongs: index 0
  // for an empty name.
  kept[file.copy(kept, sizeof kept - 1)] = '\0';
  return true;
}

void solverParCommand(KSTTYPE& ks) {
  if (!setParameterFile(ks, promptFileName(ks))) showMessage(ks, msg::CannotOpenFile);
}

}  // namespace karst
