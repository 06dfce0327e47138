/*
 * Stands in for the user interface, so the engine can run in tests without a window or a person.
 * The engine calls the host functions below, which take their answers from the one global
 * test::host and record in it what was printed or sent. Building an Engine resets that host, so a
 * test sets names, answers or patience afterwards and keeps only one Engine at a time. calculate
 * does the whole round for a calculation section and returns its output.
 */
#include "tests/engine/test_host.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/engine.h"
#include "engine/kernel/host.h"
#include "engine/kernel/number_text.h"
#include "engine/solver/solver.h"

namespace karst {

namespace test {

Host host;

// The engine works in memory that pool_ owns, so pool_ must not be resized while the engine lives.
// The pool's address and size are entered after INIT and before startPool.
Engine::Engine(int poolWords) : ks(*new KSTTYPE), record_(&ks), pool_(poolWords) {
  host = {};
  INIT(ks);
  ks.objects->pool = pool_.data();
  ks.blocks.total = poolWords;
  startPool(ks);
}

Engine::~Engine() {
  // Members are destroyed after this body, so record_ and pool_ still exist while the engine shuts
  // down.
  endEngine(ks);
}

std::string calculate(const std::string& sections, const std::string& statements,
                      const std::vector<std::string>& hostNames, ChartHost* charts) {
  Engine engine;
  host.names = hostNames;
  host.charts = charts;
  createSolverEnvironment(engine.ks);
  loadModelText(engine.ks, sections + "CALC:\r" + statements + "\rENDCALC\r");
  // The section runs during this call. Its result is not needed, as a failed section shows in the
  // text it printed.
  compileModel(engine.ks, 0);
  std::string text = host.window;
  std::ranges::replace(text, '\n', '/');
  return text;
}

}  // namespace test

void hostWriteLine(KSTTYPE& ks, int unit, std::string_view text, bool newline) {
  if (ks.io.suppressOutput > 0) return;
  text = fitToLine(ks, text);
  // Lines for other units go to their files and never reach the window, though they are fitted to
  // the line width as well.
  if (unit != ks.io.standardOutputUnit) return writeToFile(ks, unit, text, newline);
  test::host.window.append(text).append(newline ? "\n" : "");
}

bool hostReadLine(KSTTYPE&, std::string_view, std::string& line) {
  // With no answers left, line stays as the caller passed it.
  if (test::host.answers.empty()) return false;
  line = test::host.answers.front();
  test::host.answers.pop_front();
  return true;
}

bool personAnswers() {
  return true;
}

void ERRCODELINE(KSTTYPE& ks, int unit, int number) {
  // The bare number keeps expected texts free of the wording of messages: error 70 prints as [70].
  writeLineTo(ks, unit, "[" + std::to_string(number) + "]");
}

// The following stubs show nothing and answer no or 0, so a run never waits for a person.
void showOutput() {}
void showPrompt(KSTTYPE&, std::string_view) {}
int pauseForUser(KSTTYPE&, std::string_view) {
  return 0;
}
void showNotice(KSTTYPE&, std::string_view) {}
bool WARNFN(KSTTYPE&, std::string_view) {
  return false;
}
bool MARKASNIMBAMODEL(KSTTYPE&) {
  return false;
}
bool ASKVARVALUE(KSTTYPE&, int) {
  return false;
}
void ERRHOOK() {}
void RECORD(KSTTYPE&, bool) {}
void startProgressBox(KSTTYPE&, int, std::string_view) {}
void lockStatusText(KSTTYPE&, std::string_view) {}
void showStatusItem(KSTTYPE&, int, int) {}
void showGenerationProgress(KSTTYPE&) {}
void showSolveProgress(KSTTYPE&) {
  // Each report of progress uses up one unit, and at 0 userInterrupts says yes. A negative
  // patience is never counted down and so never interrupts.
  if (test::host.patience > 0) --test::host.patience;
}
void runHostEvents(KSTTYPE&) {}
int userInterrupts(KSTTYPE&) {
  return test::host.patience == 0;
}
ChartHost* chartHost() {
  return test::host.charts;
}
bool GETPTRNAMES(KSTTYPE&, int, int, std::span<char> names, int& count, int& needed) {
  const std::vector<std::string>& kept = test::host.names;
  // Each name gets a slot of sizeof(Name) bytes. A longer name is cut off, and a shorter one
  // leaves the rest of its slot untouched, without a terminator. The caller's span needs a slot
  // for every name kept.
  for (std::size_t i = 0; i < kept.size(); ++i) kept[i].copy(&names[i * sizeof(Name)], sizeof(Name));
  count = needed = static_cast<int>(kept.size());
  return !kept.empty();
}
bool GETPTRVALS(KSTTYPE&, int index, std::span<double> values) {
  constexpr int unfinished = 98;
  // Three values become 1, 2, 3, or 1, 2 and NaN for index 98, which needs at least one value.
  std::iota(values.begin(), values.end(), 1);
  if (index == unfinished) values.back() = std::numeric_limits<double>::quiet_NaN();
  return true;
}
bool PUTPTRSET(KSTTYPE&, int index, std::string_view members) {
  test::host.sent.append(std::to_string(index)).append(": ").append(members) += ';';
  return true;
}
bool PUTPTRVALS(KSTTYPE&, int index, std::span<const double> values) {
  constexpr int refused = 99;
  // A refused transfer leaves no trace in sent. Otherwise the index, a colon, the values and a
  // semicolon are added, so no values at index 5 give "5:;".
  if (index == refused) return false;
  test::host.sent.append(std::to_string(index)) += ':';
  for (const double value : values) test::host.sent.append(" ").append(numberText(value));
  test::host.sent += ';';
  return true;
}

}  // namespace karst
