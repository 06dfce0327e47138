/*
 * Turns the engine's calls into work for the current EngineHost: text goes to its output,
 * questions and news to its windows, figures to its status, and reported values to its values.
 * Command lines come from its queue through EVENTLOOP. An interrupt code waits in the host's
 * atomic until WATSUPGEN or USERINTERRUPT takes it out and hands it to the engine. Since host()
 * dereferences a static pointer, an EngineHost must exist for as long as such calls can come.
 */
#include <QCoreApplication>
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "engine/bind_frontend/callbacks.h"
#include "frontend/core/engine_host.h"
#include "frontend/core/front_end_errors.h"

// What the engine calls while it works, on the thread that called it. Results are 1 unless their meaning is
// told beside the declaration.

karst::EngineHost* karst::EngineHost::current_ = nullptr;

namespace {

using karst::EngineHost;
using karst::StateItem;

EngineHost& host() {
  return EngineHost::current();
}

bool showsErrors() {
  return host().calls.integerItem(StateItem::ERRDLG) != 0;
}

/// The windows can't ask while the engine works.
void noteDepth() {
  const karst::EngineCalls& calls = host().calls;
  // Both depths count: a SolveDepth of 2 with a RunDepth of 1 gives true, a SolveDepth of 1 gives
  // false. The result is kept in an atomic because the GUI thread reads it while the engine works.
  host().solvesInCalculation =
      calls.integerItem(StateItem::SolveDepth) > 1 && calls.integerItem(StateItem::RunDepth) != 0;
}

/// Copies a text into the engine's buffer, with a NUL at its end; returns its length.
int copyText(const QString& text, char* buffer, int size) {
  // One byte is kept back for the NUL: with a size of 10, at most 9 bytes of text are copied. The
  // buffer must have room for at least that NUL, which is written even for an empty text.
  const std::string bytes = text.toStdString().substr(0, static_cast<std::size_t>(std::max(size - 1, 0)));
  std::memcpy(buffer, bytes.c_str(), bytes.size() + 1);
  return static_cast<int>(bytes.size());
}

}  // namespace

// --- text

int TEXTOUTF(const char* text, int, const int* newline, const int* immediate) {
  // Immediate text skips the log and any capture; the rest gathers in the output until a flush.
  if (*immediate != 0)
    host().output.writeNow(text, *newline != 0);
  else
    host().output.write(text, *newline != 0);
  return 1;
}

int PRINTB() {
  host().output.flush();
  return 1;
}

int MORE() {
  // Caught text doesn't reach the command window, so there is nothing to hold up for reading.
  if (!host().output.isCaught()) host().windows.waitForMore();
  return 1;
}

int EVENTLOOP(char* line, int size, int* length, int* quit) {
  // From here on STSMEM passes its memory figures to the status; earlier ones are dropped.
  host().hasWaited = true;
  const karst::CommandQueue::Next next = host().commands.nextLine();
  host().interrupt = 0;  // what it would have stopped is over
  // The line goes back without a NUL and is cut at the buffer's size, so the engine has to go by
  // the length.
  host().output.logCommand(next.line);
  *quit = next.quits;
  *length = static_cast<int>(next.line.copy(line, static_cast<std::size_t>(size)));
  return 1;
}

int READCL(char* line, int size) {
  const QString last = host().windows.lastCommandLine();  // by then all of a pasted text has come
  const std::string ahead = host().commands.lineAhead();
  copyText(ahead.empty() ? last : QString::fromStdString(ahead), line, size);
  return 1;
}

// --- questions

namespace {

// Shows the status as waiting for as long as the object lives. The destructor ends that on every
// way out of a callback, so a new question only has to declare one before it asks.
struct WaitForPerson {
  WaitForPerson() { host().status.waitForUser(true); }
  ~WaitForPerson() { host().status.waitForUser(false); }
};

}  // namespace

int GETRSPC(const char* prompt, int, char* answer, int size, int* length) {
  // A cancelled question gives an empty answer of length 0, the same as an empty text.
  const WaitForPerson wait;
  *length = copyText(host().windows.askText(prompt).value_or(QString()), answer, size);
  return 1;
}

int GETRTIC(const char* name, int, const int* kind, double* value, int* cancel) {
  const WaitForPerson wait;
  constexpr int startingValue = 2;
  // Without an answer the value is 0 and cancel is 1, so only cancel tells this from a typed 0.
  const std::optional<double> answer = host().windows.askNumber(name, *kind == startingValue);
  *value = answer.value_or(0);
  *cancel = !answer.has_value();
  return 1;
}

int WARN(const char* text, int, int* cancel) {
  const WaitForPerson wait;
  // Text written before the warning must not still be pending while the question is open.
  host().output.flush();
  *cancel = host().windows.warn(text);
  return 1;
}

int PAWS(int*, const char* text, int, const int* length) {
  const WaitForPerson wait;
  // The text is read by its length, with a negative one taken as 0. An empty text gives way to the
  // standard sentence below.
  const QString message = QString::fromUtf8(text, std::max(*length, 0));
  return host().windows.pause(
      !message.isEmpty()
          ? message
          : "Karst has encountered a pause commmand.  Please press the Resume button to proceed.");
}

int MARKASNIMBAMODEL(int*) {
  const WaitForPerson wait;
  return host().windows.useRowSyntax();
}

int SIGBOXF(const char* text, int) {
  const WaitForPerson wait;
  host().windows.notice(text);
  return 1;
}

// --- messages

int RECORD(int*, const int* on) {
  // Without error dialogs no message is started, so its text takes the usual way through the
  // output.
  if (!showsErrors()) return 1;
  if (*on == 1)
    host().output.startMessage();
  else
    host().output.endMessage();
  return 1;
}

int EBOX(const int* number) {
  // A message that went into a file has been told there.
  const std::string message = host().output.message();
  // The message is also empty when RECORD has started none, as when error dialogs are off.
  if (message.empty() || host().commands.isLeaving())
    return 1;  // the user, who has left the command, knows that it is cancelled
  const WaitForPerson wait;
  host().windows.showError(*number, QString::fromStdString(message));
  return 1;
}

int GOTOLF(const int* line) {
  host().windows.goToLine(*line);
  return 1;
}

// --- the main window

int KSBPOST(int*, const int* total, const char* text, int) {
  host().windows.startProgress(*total, text);
  return 1;
}

int KSBUPDT(const int* position) {
  host().windows.stepProgress(*position);
  return 1;
}

int KSBREMV() {
  host().windows.endProgress();
  return 1;
}

int SETPANE0LOCK2(int*, const char* text, int) {
  host().windows.lockMessage(text);
  return 1;
}

int SETPANE0UNLOCK(const char* text, int) {
  host().windows.unlockMessage(text);
  return 1;
}

int DISPLAYSTATUSBAR(const int* on) {
  host().windows.showStatusBar(*on != 0);
  return 1;
}

int NEWOUTLINESREADY() {
  host().windows.outlineChanged();
  return 1;
}

int SELECTMULTIMIPSOLUTION(int*) {
  host().windows.showFoundSolutions();
  return 1;
}

int SETKARSTSTABILITYFLAG(const int* stable) {
  // The new state has to be set first, since the windows are told next and may ask for it.
  host().commands.setFree(*stable != 0);
  host().windows.engineStateChanged();
  return 1;
}

int UPDATESOLVEBUTTONS(const int*) {
  host().windows.engineStateChanged();
  return 0;
}

// --- the status window

int STATUPD(int*, const int* code, const int* value) {
  // Code 0 reports a run, and its value 0 tells that the run begins; other values end it. Other
  // codes carry a figure for the status.
  constexpr int run = 0, begins = 0, modelClass = 8;
  noteDepth();
  // Code 8 counts with either sign. The number of semidefinite rows is sent before the figure
  // itself.
  if (std::abs(*code) == modelClass)
    host().status.semidefiniteRows(host().calls.integerItem(StateItem::SemidefiniteRows));
  if (*code != run) {
    host().status.figure(*code, *value);
    return 1;
  }
  // Set before the windows are told below, so that they find the new state when they ask.
  host().isSolving = *value == begins;
  if (*value == begins) host().lastModel = MODELINUSE(host().calls.state);
  if (*value == begins)
    host().status.runStarted();
  else
    host().status.runEnded();
  host().windows.engineStateChanged();
  return 1;
}

int WATSUPGEN(int*, int* counters, const double* values) {
  constexpr int hostInterrupt = 5;
  noteDepth();
  // Reading and clearing are one step, so a code that the GUI thread sets meanwhile isn't lost,
  // and each is delivered once. It is in place before the counters go to the status.
  counters[hostInterrupt] = host().interrupt.exchange(0);
  host().status.progress(counters, values);
  return 1;
}

int NWATSUPC(int* none, int* counters, const double* values) {
  return WATSUPGEN(none, counters, values);
}

int CLRSTS(const int* full) {
  host().status.clear(*full != 0);
  // Only this variant, not CLRSTAT, may also have the windows watch the run, namely when STAWIN is
  // 1.
  if (host().calls.integerItem(StateItem::STAWIN) == 1) host().windows.watchRun();
  return 1;
}

int CLRSTAT(const int* full) {
  host().status.clear(*full != 0);
  return 1;
}

int STSMEM(const int* freeWords, const int* totalWords) {
  if (host().hasWaited) host().status.memory(*freeWords, *totalWords);
  return 1;
}

int NULLNAME() {
  host().status.clearModelName();
  return 1;
}

int SHOWSTATUSWINDOW(const int* on) {
  host().windows.showStatusWindow(*on != 0);
  return 1;
}

int SETINTBUTTON(const int* on) {
  // A code left from before must not stop what becomes interruptible now.
  if (*on != 0) host().interrupt = 0;
  host().status.interruptible(*on != 0);
  return 1;
}

int GETGENERATESTATUS(int* counts) {
  // The engine's array must have room for all seven figures, which are copied without a check.
  int figures[7];
  host().status.counters(figures);
  std::ranges::copy(figures, counts);
  return 1;
}

int USERINTERRUPT(int*, int* flag) {
  // Asked once: what stops is the solver, not the report on what it has found so far.
  *flag = host().interrupt.exchange(0);
  return 1;
}

int WINDOZ() {
  return 1;  // the windows have a thread of their own
}

// --- results

int RECVAR(const char* name, int, const double* primal, const double* dual) {
  // Values gather here one by one until RLSVAR ends the series.
  host().values.add(name, *primal, *dual);
  return 1;
}

// No program has lent numbers to @POINTER: all are 0, and what is written is lost.

int GETPTRVALS(int*, const int*, const int* count, double* values) {
  // A negative count is taken as 0 and writes nothing.
  std::fill_n(values, std::max(*count, 0), 0.0);
  return 0;
}

int PUTPTRVALS(int*, const int*, const int*, const double*) {
  return 0;
}

// --- for other engines

int SETPANE0LOCK(const char* text, int) {
  host().windows.lockMessage(text);
  return 1;
}

int UPDTST(const int* state) {
  host().status.state(*state);
  return 1;
}

int CLRSOLVETIME() {
  host().status.restartClock();
  return 1;
}

int SETFEINTFLAG(const int* code) {
  // The code isn't acted on here; the next WATSUPGEN or USERINTERRUPT hands it over.
  host().interrupt = *code;
  return 1;
}

int WATSUPC(int*, int*) {
  return 1;
}

int LOADW() {
  const karst::EngineCalls& engine = host().calls;
  int size = 0;
  // The size is asked first, so that the buffer can be made to fit before the text is fetched into
  // it.
  GETMODELSIZE(engine.pool, engine.state, &size);
  std::string text(static_cast<std::size_t>(size), '\0');
  GETMODEL(engine.pool, engine.state, text.data(), size);
  // The text ends at its first NUL, whatever the size was, and loses its carriage returns.
  host().windows.openModel(QString::fromUtf8(text.c_str()).remove('\r'));
  return 1;
}

int FGETFILENAME2(const int* mode, int* length, char* path, int) {
  constexpr int open = 1;
  const std::string chosen = host().windows.chooseFile(*mode != open).toStdString();
  // On entry the length is the room in the buffer, and the NUL needs a byte of it: with 10, a path
  // of 9 bytes fits and one of 10 doesn't. On return it is the path's length, or 0 when nothing
  // was chosen or the path was too long.
  const bool fits = static_cast<int>(chosen.size()) < *length;
  *length = fits ? static_cast<int>(chosen.size()) : 0;
  if (*length > 0) std::memcpy(path, chosen.c_str(), chosen.size() + 1);
  return 1;
}

int GETSTARTUPDIR(char* folder, int, int* length) {
  const std::string path = QCoreApplication::applicationDirPath().toStdString() + '/';
  // The length is the room on entry, one byte of it for the NUL. If the path doesn't fit, the
  // result is 0 and both arguments stay as they were.
  if (static_cast<int>(path.size()) > *length - 1) return 0;
  *length = static_cast<int>(path.size());
  std::memcpy(folder, path.c_str(), path.size() + 1);
  return 1;
}

int GETYESORNO(const char* question, int) {
  // The person's answer is itself the result here.
  return host().windows.confirm(question);
}

int IN2WND(int*) {
  constexpr auto error = karst::FrontEndError::NoEditCommand;
  host().windows.showError(static_cast<int>(error), textOf(error));
  return 1;
}

int RLSVAR() {
  host().values.end();
  return 1;
}

int QV() {
  return 0;
}

int TIMETOUPDATE(int* answer) {
  *answer = 1;
  return 0;
}
