/*
 * Reads command lines, finds the command each one means and calls its handler, until QUIT, the end
 * of the input or too many errors stop the loop. runCommandPrompt repeats runNextCommand, which
 * takes a line from readCommandLine through findCommand to showHelp, refuseCommand or obey. From
 * obey the command passes through runBesideModelsOfHost, which settles the model to work on, to
 * the switch in run. The counter of errors in a row belongs to the loop and is handed down by
 * reference. The engine counts as busy from obey until the next wait for a line.
 */
#include <algorithm>
#include <new>

#include "engine/commands/command_handlers.h"
#include "engine/compiler/compiler.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/several_models.h"
#include "engine/kernel/trusted_files.h"
#include "engine/solver/solver.h"

namespace karst {

namespace {

// Five errors in a row only bring their messages; the sixth ends a batch session or closes the
// open command files.
constexpr int ERRORS_FORGIVEN = 5;

/// Tells the host whether the engine is at work.
void tellStability(KSTTYPE& ks, bool busy) {
  // The two flags run opposite ways: busy is -1 during work, while the host is told true when the
  // engine is idle.
  ks.run.busy = busy ? -1 : 0;
  SETKARSTSTABILITYFLAG(!busy);
}

void setPrompt(KSTTYPE& ks, std::string_view prompt) {
  // Takes two characters at most. The result of copy is the number taken, so the zero lands right
  // behind them for a shorter prompt as well.
  ks.line.prompt[prompt.copy(ks.line.prompt, 2)] = '\0';
}

/// Waits for a line with something on it; false at the end of the input.
bool readCommandLine(KSTTYPE& ks) {
  CommandLine& line = ks.line;
  do {
    // With length and cursor at 0, goToNextItem steps to place 1, finds it past the end and asks
    // for a new line at once.
    line.length = line.cursor = line.lineCounter = 0;
    // Output has to appear before the wait, or the user would type without having seen the last
    // results.
    showOutput();
    tellStability(ks, false);
    STSMEM(ks, -ks.blocks.free, ks.blocks.total);
    setPrompt(ks, COMMAND_PROMPT);
    goToNextItem(ks);
    if (ks.io.inputEnded != 0) return false;
  } while (line.length < 1);
  // Set only after the command line has arrived: goToNextItem asks with line.prompt, so further
  // items of this command are asked for with the other prompt.
  setPrompt(ks, QUESTION_PROMPT);
  return true;
}

/// Moves from HELP to the word after it; false when there is none.
bool moveToSubject(KSTTYPE& ks) {
  // The first loop passes the word HELP, the second the blanks behind it. A line with HELP alone
  // leaves the cursor past the end, which makes the result false.
  CommandLine& line = ks.line;
  while (line.cursor <= line.length && line.text[line.cursor - 1] != ' ') ++line.cursor;
  while (line.cursor <= line.length && line.text[line.cursor - 1] == ' ') ++line.cursor;
  return line.cursor <= line.length;
}

// While output is diverted, the text goes both to the standard unit and to the diversion; the
// comparison keeps it from appearing twice when they are the same unit.
void showHelp(KSTTYPE& ks, Command command) {
  writeHelp(ks, command, ks.io.standardOutputUnit);
  if (ks.io.outputUnit != ks.io.standardOutputUnit) writeHelp(ks, command, ks.io.outputUnit);
}

/// Reports a word that is no command; false when that ends the session.
bool refuseCommand(KSTTYPE& ks, Command found, int& errorsInARow) {
  // An abbreviation may stand for a command that a password follows.
  setSourceText(ks, withoutPassword(std::string(restOfLine(ks))).substr(0, 64));
  showMessage(ks, found == Command::Ambiguous ? msg::AmbiguousCommand : msg::UnknownCommand);
  if (++errorsInARow <= ERRORS_FORGIVEN) return true;
  if (ks.io.batchMode > 0) {
    showMessage(ks, msg::TooManyBatchErrors);
    return false;
  }
  // Outside batch mode the session goes on with a fresh count. Command files are closed, since the
  // rest of a file that isn't made of commands would only bring more of these messages.
  errorsInARow = 0;
  if (ks.io.takeDepth > 0) {
    showMessage(ks, msg::TooManyCommandErrors);
    closeCommandFiles(ks);
  }
  return true;
}

void divert(KSTTYPE& ks) {
  const int status = divertOutput(ks, "", "w");
  if (status == 1) showMessage(ks, msg::DivertTooDeep);
  if (status == 2 && ks.message.sourceText[0] != '\0')
    showMessage(ks, msg::DivertFailed);  // no name, no diversion, no complaint
}

// The cursor still stands on the command word when a handler starts. A command that is in the
// table but has no case here ends in the message of the default branch.
void run(KSTTYPE& ks, Command command) {
  switch (command) {
    case Command::MODEL:
      return enterModel(ks);
    case Command::MIN:
    case Command::MAX:
      return enterRowSyntaxModel(ks);
    case Command::EXT:
      return extendModel(ks);
    case Command::HMODEL:
      return enterHiddenModel(ks);
    case Command::HEXT:
      return extendHiddenModel(ks);
    case Command::INT:
    case Command::GIN:
    case Command::FREE:
    case Command::SLB:
    case Command::SUB:
      return addRowSyntaxLine(ks);
    case Command::LOOK:
      return listModel(ks);
    case Command::SAVE:
      return saveModel(ks);
    case Command::HIDE:
      return hideModel(ks);
    case Command::DEL:
      return deleteLines(ks);
    case Command::ALT:
      return alterLines(ks);

    case Command::GO:
      CLRSTS(true);
      runSolver(ks, SolverOperation::Solve);
      return;
    case Command::SOLU:
      return showSolution(ks, true);
    case Command::NONZ:
      return showSolution(ks, false);
    case Command::RANGE:
      return showRanges(ks);
    case Command::GEN:
      runSolver(ks, SolverOperation::Formulation);
      return;
    case Command::VECTOR:
      runSolver(ks, SolverOperation::Vectorized);
      return;
    case Command::DUAL:
      runSolver(ks, SolverOperation::Dual);
      return;
    case Command::XDETEQ:
      runSolver(ks, SolverOperation::DeterministicEquivalent);
      return;
    case Command::SCENE:
      return showScenarioModel(ks);
    case Command::SHOWNL:
      runSolver(ks, SolverOperation::NonlinearRows);
      return;
    case Command::STATS:
      runSolver(ks, SolverOperation::Statistics);
      return;
    case Command::PICTURE:
      return showPicture(ks);
    case Command::LISTFIX:
      runSolver(ks, SolverOperation::FixedVariables);
      return;
    case Command::BIP:
      return setIntegerBound(ks);
    case Command::DEBUG:
      return debugModel(ks);

    case Command::TAKE:
      return takeCommandFile(ks);
    case Command::DIV:
      return divert(ks);
    case Command::RVRT:
    case Command::REV:
      return endDiversion(ks);

    case Command::RMPS:
      return readSolverFile(ks, SolverFile::FixedMps);
    case Command::FRMPS:
      return readSolverFile(ks, SolverFile::FreeMps);
    case Command::RMPI:
      return readSolverFile(ks, SolverFile::Mpi);
    case Command::RLPF:
      return readSolverFile(ks, SolverFile::Lp);
    case Command::SMPS:
      return writeSolverFile(ks, SolverOperation::WriteMps);
    case Command::SMPI:
    case Command::SLPF:
      return writeSolverFile(ks, SolverOperation::WriteMpi);

    case Command::SET:
      return setCommand(ks);
    case Command::TRACE:
      return setTraceLevel(ks);
    case Command::PAGE:
      return setPageLength(ks);
    case Command::IPTOL:
      return setIntegerTolerance(ks);
    case Command::WIDTH:
      return setWidth(ks);
    case Command::TERS:
      integerOption(ks, opt::TERSEO) = 1;
      return;
    case Command::VERB:
      integerOption(ks, opt::TERSEO) = 0;
      return;
    case Command::BAT:
      // Switches batch mode: 0 becomes 1, and 1 or more becomes 0.
      ks.io.batchMode = ks.io.batchMode < 1;
      return;
    case Command::FREEZE:
      return saveSettings(ks);
    case Command::DBUID:
      return setDatabaseUser(ks);
    case Command::DBPWD:
      return setDatabasePassword(ks);
    case Command::APISET:
      return apiSetCommand(ks);
    case Command::SOLVERLOG:
      return solverLogCommand(ks);
    case Command::SOLVERPAR:
      return solverParCommand(ks);

    case Command::COM:
      return listCommands(ks);
    case Command::CAT:
      return listCategories(ks);
    case Command::MEM:
      return showPoolStatistics(ks);
    case Command::CLRMEM:
      closeAllFileSlots(ks);  // the files' line buffers lie in the pool
      return startPool(ks);
    case Command::TIME:
      return showElapsedTime(ks);
    case Command::VERSION:
      writeBlank(ks);
      return showVersion(ks);
    case Command::PAUS:
      return pauseEngine(ks);

    case Command::GENL:
      return showMessage(ks, msg::CommandDisregarded);
    default:
      return showMessage(ks, msg::Unavailable);
  }
}

/// These keep their line, however long, as text of the model.
bool entersModelText(Command command) {
  constexpr Command commands[] = {Command::MODEL, Command::MIN,  Command::MAX, Command::INT,
                                  Command::GIN,   Command::FREE, Command::SLB, Command::SUB};
  return std::ranges::find(commands, command) != std::end(commands);
}

/// The same, from a file of one of the solver's formats.
bool importsModel(Command command) {
  constexpr Command commands[] = {Command::RMPS, Command::FRMPS, Command::RMPI, Command::RLPF};
  return std::ranges::find(commands, command) != std::end(commands);
}

// Commands that work on a text already there. INT, GIN, FREE, SLB and SUB are in entersModelText
// too, because both their long lines and their effect on the present model matter.
bool changesModelText(Command command) {
  constexpr Command commands[] = {Command::EXT, Command::HEXT, Command::INT, Command::GIN, Command::FREE,
                                  Command::SLB, Command::SUB,  Command::DEL, Command::ALT, Command::HIDE};
  return std::ranges::find(commands, command) != std::end(commands);
}

/// Where a host wants its own models to stay as they are.
void runBesideModelsOfHost(KSTTYPE& ks, Command command) {
  // Has to be noted before goToModelOfCommands can put another model in work, for a failed command
  // returns to this one.
  const int before = modelInWork(ks);
  const bool changes = changesModelText(command);
  // A command in both lists, such as INT, counts as a change and not as a beginning; otherwise it
  // would get an empty model instead of a copy of the text.
  const bool begins =
      !changes && (entersModelText(command) || importsModel(command) || command == Command::HMODEL);
  if (begins || changes) goToModelOfCommands(ks, changes);
  run(ks, command);
  // No lines after a command that begins a model means that nothing came of it, so the earlier
  // model is put back in work. A changing command may leave an empty model rightly, as DEL ALL
  // does, and stays where it is.
  const bool hasFailed = begins && ks.model.lineCount == 0;
  if (hasFailed && modelInWork(ks) != before) useModel(ks, before);
}

/// Runs a command that is known; a message tells when it can't.
void obey(KSTTYPE& ks, Command command) {
  // The command must be in the table, for commandEntry doesn't check; runNextCommand has refused
  // None and Ambiguous by now.
  const CommandEntry& entry = commandEntry(command);
  if (ks.model.hidden != 0 && entry.allowed == CommandAllowed::Unhidden)
    return showMessage(ks, msg::HiddenModel);
  if (!entersModelText(command)) tellOverlengthLine(ks);
  ks.line.lineCounter = 0;
  // Cleared before the run, so that the test at the end sees an interrupt of this command and not
  // an older one.
  ks.run.userStopped = 0;
  // Nothing here takes this back, even if the command throws; readCommandLine does so before the
  // next wait.
  tellStability(ks, true);
  showOutput();
  runBesideModelsOfHost(ks, command);
  // After an interrupt the user gets the prompt, not the file's next command.
  if (ks.run.userStopped != 0) closeCommandFiles(ks);
}

/// Reads a command and runs it; false when there is none any more.
bool runNextCommand(KSTTYPE& ks, int& errorsInARow) {
  if (!readCommandLine(ks)) return false;
  Command command = findCommand(restOfLine(ks));
  const bool help = command == Command::HELP;
  if (help) {
    if (!moveToSubject(ks)) {
      showHelp(ks, Command::None);
      return true;
    }
    command = findCommand(restOfLine(ks));
  }
  // EDIT has a help text and nothing else.
  if (command == Command::Ambiguous || command == Command::None || (command == Command::EDIT && !help))
    return refuseCommand(ks, command, errorsInARow);
  // A known word ends the row of errors before its command runs, whatever comes of it.
  errorsInARow = 0;
  if (help) {
    showHelp(ks, command);
    return true;
  }
  // Tested behind the help branch, so that HELP QUIT explains the command and doesn't end the
  // session.
  if (command == Command::QUIT) return false;
  obey(ks, command);
  return true;
}

}  // namespace

void runCommandPrompt(KSTTYPE& ks, int host) {
  setModelSyntax(ks, 0);
  ks.run.hostArea = host;
  const Restore takesCommands(ks.run.takesCommands, 1);
  int errorsInARow = 0;
  for (bool goesOn = true; goesOn;) {
    // The try block lies inside the loop, so that a lack of memory costs one command and not the
    // whole session.
    try {
      goesOn = runNextCommand(ks, errorsInARow);
    } catch (const std::bad_alloc&) {
      showMessage(ks, msg::GeneratorOutOfMemory);
      // Uses the counter of the unknown words, so errors of both kinds add up until a known word
      // clears it.
      goesOn = ++errorsInARow <= ERRORS_FORGIVEN;
    }
  }
  showOutput();
  tellStability(ks, false);
  closeSolverLog(ks, true);
}

// A file that is turned down or can't be opened is passed over without a message here, and the
// commands then come from the usual input. The check comes before the opening, so no line of a
// file turned down is run.
void openStartUpFile(KSTTYPE& ks) {
  constexpr const char* name = "AUTOKR.DAT";
  if (!isTrustedFile(ks, name)) return;
  if (const int unit = openUnit(ks, name, "r")) pushCommandFile(ks, unit);
}

}  // namespace karst
