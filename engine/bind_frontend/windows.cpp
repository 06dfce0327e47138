/*
 * Adapts the engine's calls to the C interface of the windows: a bool becomes an int whose address
 * can be passed, and text is copied into a std::string that lives until the call returns. Calls
 * that belong to one engine and need its host also hand over the address of its hostArea. The
 * return values of the callbacks are ignored.
 */
#include <string>

#include "engine/bind_frontend/callbacks.h"
#include "engine/kernel/host.h"
#include "engine/kernel/state.h"

// Progress, status and results for the windows.

namespace karst {

namespace {

/// Calls that know of no engine state name no host either.
int noHost = 0;

}  // namespace

void startProgressBox(KSTTYPE& ks, int total, std::string_view text) {
  ::KSBPOST(&ks.run.hostArea, &total, std::string(text).c_str(), static_cast<int>(text.size()));
}
void postReportBox(int total, std::string_view text) {
  ::KSBPOST(&noHost, &total, std::string(text).c_str(), static_cast<int>(text.size()));
}
void moveProgressBox(int position) {
  ::KSBUPDT(&position);
}
void endProgressBox() {
  ::KSBREMV();
}
void lockStatusText(KSTTYPE& ks, std::string_view text) {
  ::SETPANE0LOCK2(&ks.run.hostArea, std::string(text).c_str(), static_cast<int>(text.size()));
}
void unlockStatusText(std::string_view text) {
  ::SETPANE0UNLOCK(std::string(text).c_str(), static_cast<int>(text.size()));
}

void SHOWSTATUSWINDOW(bool on) {
  const int show = on;
  ::SHOWSTATUSWINDOW(&show);
}
void DISPLAYSTATUSBAR(bool on) {
  const int show = on;
  ::DISPLAYSTATUSBAR(&show);
}
void SETINTBUTTON(bool on) {
  const int enable = on;
  ::SETINTBUTTON(&enable);
}
void CLRSTS(bool full) {
  const int all = full;
  ::CLRSTS(&all);
}
void CLRSTAT(bool full) {
  const int all = full;
  ::CLRSTAT(&all);
}
void STSMEM(KSTTYPE&, int freeWords, int totalWords) {
  ::STSMEM(&freeWords, &totalWords);
}
// The windows get the engine's own arrays and no copy, so they see the figures as they stand at
// the moment of the call.
void showSolveProgress(KSTTYPE& ks) {
  ::NWATSUPC(&ks.run.hostArea, ks.solver.integers, ks.solver.reals);
}
void SETKARSTSTABILITYFLAG(bool stable) {
  const int idle = stable;
  ::SETKARSTSTABILITYFLAG(&idle);
}
void UPDATESOLVEBUTTONS(bool on) {
  // The windows receive a step and not a state: on sends 1 and off sends -1.
  const int delta = on ? 1 : -1;
  ::UPDATESOLVEBUTTONS(&delta);
}
void NEWOUTLINESREADY() {
  ::NEWOUTLINESREADY();
}
void NULLNAME() {
  ::NULLNAME();
}
void GETGENERATESTATUS(int (&counts)[7]) {
  ::GETGENERATESTATUS(counts);
}

bool showsFoundSolutions() {
  return true;
}
void SELECTMULTIMIPSOLUTION(KSTTYPE& ks) {
  ::SELECTMULTIMIPSOLUTION(&ks.run.hostArea);
}
void RECVAR(std::string_view name, double value, double dual) {
  ::RECVAR(std::string(name).c_str(), static_cast<int>(name.size()), &value, &dual);
}

// These two offer nothing to @POINTER sets, whose names a program with windows has no place for.
bool GETPTRNAMES(KSTTYPE&, int, int, std::span<char>, int& count, int& needed) {
  // Both outputs are set even though the answer is false, so a caller can read them in either
  // case.
  count = needed = 0;
  return false;
}
bool PUTPTRSET(KSTTYPE&, int, std::string_view) {
  // True is the answer that the library also gives when its host accepts a set; here the members
  // are dropped.
  return true;
}

}  // namespace karst
