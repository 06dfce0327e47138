#include <string>

#include "engine/karst.h"
#include "engine/kernel/host.h"
#include "engine/kernel/state.h"

// Calls that go straight to the host's callbacks, whichever host it is.

namespace karst {

void showNotice(std::string_view text) {
  ::SIGBOXF(std::string(text).c_str(), static_cast<int>(text.size()));
}

void showStatusItem(KSTTYPE& ks, int code, int value) {
  ::STATUPD(&ks.run.hostArea, &code, &value);
}

void showGenerationProgress(KSTTYPE& ks) {
  ::WATSUPGEN(&ks.run.hostArea, ks.solver.integers, ks.solver.reals);
}

void runHostEvents() {
  ::WINDOZ();
}

int userInterrupts(KSTTYPE& ks) {
  int flag = 0;
  ::USERINTERRUPT(&ks.run.hostArea, &flag);
  if (flag > 0) ks.run.userStopped = 1;
  return flag;
}

bool GETPTRVALS(KSTTYPE& ks, int index, std::span<double> values) {
  const int count = static_cast<int>(values.size());
  return ::GETPTRVALS(&ks.run.hostArea, &index, &count, values.data()) <= 0;
}

bool PUTPTRVALS(KSTTYPE& ks, int index, std::span<const double> values) {
  const int count = static_cast<int>(values.size());
  return ::PUTPTRVALS(&ks.run.hostArea, &index, &count, values.data()) <= 0;
}

}  // namespace karst
