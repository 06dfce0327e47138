/*
 * Passes notices, status, progress and @POINTER values to the host, each inside callHost, so that
 * an exception of a callback stops the run and goes no further. userInterrupts also asks the host
 * whether to stop and records the answer in the state.
 */
#include <string>

#include "engine/bind_shared/call_host.h"
#include "engine/karst.h"
#include "engine/kernel/host.h"

// Calls that go straight to the host's callbacks, whichever host it is.

namespace karst {

void showNotice(KSTTYPE& ks, std::string_view text) {
  callHost(ks, [&] { ::SIGBOXF(std::string(text).c_str(), static_cast<int>(text.size())); });
}

void showStatusItem(KSTTYPE& ks, int code, int value) {
  callHost(ks, [&] { ::STATUPD(&ks.run.hostArea, &code, &value); });
}

void showGenerationProgress(KSTTYPE& ks) {
  callHost(ks, [&] { ::WATSUPGEN(&ks.run.hostArea, ks.solver.integers, ks.solver.reals); });
}

void runHostEvents(KSTTYPE& ks) {
  callHost(ks, [] { ::WINDOZ(); });
}

int userInterrupts(KSTTYPE& ks) {
  int flag = 0;
  // An exception counts as a stop by the user, whatever the callback had written to the flag
  // before.
  if (!callHost(ks, [&] { ::USERINTERRUPT(&ks.run.hostArea, &flag); })) flag = BY_USER;
  if (flag > 0) ks.run.userStopped = 1;
  return flag;
}

bool GETPTRVALS(KSTTYPE& ks, int index, std::span<double> values) {
  const int count = static_cast<int>(values.size());
  // Refused until the host answers: the value stays 1 if the callback throws, and a default
  // callback returns 1 too.
  int refused = 1;
  callHost(ks, [&] { refused = ::GETPTRVALS(&ks.run.hostArea, &index, &count, values.data()); });
  return refused <= 0;
}

bool PUTPTRVALS(KSTTYPE& ks, int index, std::span<const double> values) {
  const int count = static_cast<int>(values.size());
  int refused = 1;
  callHost(ks, [&] { refused = ::PUTPTRVALS(&ks.run.hostArea, &index, &count, values.data()); });
  return refused <= 0;
}

}  // namespace karst
