/*
 * Measures a run on the steady clock, which changes of the system time don't move, and converts
 * between dates and standard time by the option BASEYR. stopClock freezes the elapsed seconds;
 * after resumeClock they count from the original start again, so the pause is included.
 */
#include <chrono>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "links/nimba/nimba.h"

namespace karst {

namespace {
constexpr double NOT_SET = -1;
}

double steadySeconds() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void startClock(KSTTYPE& ks) {
  ks.clock = {steadySeconds(), NOT_SET, NOT_SET};
}

void stopClock(KSTTYPE& ks) {
  // A second stop keeps the time of the first.
  if (ks.clock.stop != NOT_SET) return;
  ks.clock.stop = steadySeconds();
  ks.clock.elapsed = ks.clock.stop - ks.clock.start;
}

void resumeClock(KSTTYPE& ks) {
  ks.clock.stop = ks.clock.elapsed = NOT_SET;
}

double runSeconds(KSTTYPE& ks) {
  return ks.clock.elapsed != NOT_SET ? ks.clock.elapsed : steadySeconds() - ks.clock.start;
}

bool timeLimitReached(KSTTYPE& ks) {
  const int limit = integerOption(ks, opt::TIMLIM);
  // Fractions are cut off: with a limit of 10, 9.9 seconds don't reach it. A limit of 0 means
  // none.
  return limit > 0 && static_cast<int>(runSeconds(ks)) >= limit;
}

double standardTimeNow(KSTTYPE& ks) {
  DateTime now;
  int weekday;
  NBdateToday(&now.year, &now.month, &now.day, &now.hour, &now.minute, &now.second, &weekday);
  double seconds = 0;
  standardTimeOf(ks, now, seconds);
  return seconds;
}

bool standardTimeOf(KSTTYPE& ks, const DateTime& date, double& seconds) {
  if (standardTime(integerOption(ks, opt::BASEYR), date, seconds)) return true;
  seconds = NO_STANDARD_TIME;
  return false;
}

bool dateOfStandardTime(KSTTYPE& ks, double seconds, DateTime& date) {
  return fromStandardTime(integerOption(ks, opt::BASEYR), seconds, date);
}

}  // namespace karst
