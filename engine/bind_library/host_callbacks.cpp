/*
 * Translates between the engine's types and the host's callbacks: integers go by address, texts as
 * NUL-terminated copies and spans as a pointer with a count. The functions for @POINTER return
 * true when the callback's result is zero or less, so a default callback, which returns 1, counts
 * as a refusal.
 */
#include <string>

#include "engine/bind_library/progress_line.h"
#include "engine/karst.h"
#include "engine/kernel/host.h"
#include "engine/kernel/state.h"

// Calls that go straight to the host's callbacks.

namespace karst {

void SIGBOXF(std::string_view text) {
  ::SIGBOXF(std::string(text).c_str(), static_cast<int>(text.size()));
}

void STATUPD(KSTTYPE& ks, int code, int value) {
  ::STATUPD(&ks.run.hostArea, &code, &value);
}

void WATSUPGEN(KSTTYPE& ks) {
  ::WATSUPGEN(&ks.run.hostArea, ks.solver.integers, ks.solver.reals);
}

void NWATSUPC(KSTTYPE& ks) {
  showProgress(ks);
  ::NWATSUPC(&ks.run.hostArea, ks.solver.integers, ks.solver.reals);
}

void WINDOZ() {
  ::WINDOZ();
}

int USERINTERRUPT(KSTTYPE& ks) {
  int flag = 0;
  ::USERINTERRUPT(&ks.run.hostArea, &flag);
  // Sets the stop but doesn't clear it: a later answer of 0 leaves userStopped as it is.
  if (flag > 0) ks.run.userStopped = 1;
  return flag;
}

bool GETPTRNAMES(KSTTYPE& ks, int index, int capacity, std::span<char> names, int& count, int& needed) {
  // The host learns the capacity and the width of one name, but not the size of the span, so the
  // caller must pass a span that fits both.
  const int nameWidth = sizeof(Name);
  return ::GETPTRNAMES(&ks.run.hostArea, &index, &capacity, &nameWidth, names.data(), &count, &needed) <= 0;
}

bool GETPTRVALS(KSTTYPE& ks, int index, std::span<double> values) {
  const int count = static_cast<int>(values.size());
  return ::GETPTRVALS(&ks.run.hostArea, &index, &count, values.data()) <= 0;
}

bool PUTPTRSET(KSTTYPE& ks, int index, std::string_view members) {
  const int length = static_cast<int>(members.size());
  return ::PUTPTRSET(&ks.run.hostArea, &index, &length, std::string(members).c_str()) <= 0;
}

bool PUTPTRVALS(KSTTYPE& ks, int index, std::span<const double> values) {
  const int count = static_cast<int>(values.size());
  return ::PUTPTRVALS(&ks.run.hostArea, &index, &count, values.data()) <= 0;
}

}  // namespace karst
