// Loaded before a program's libraries, makes its clocks run CLOCK_SPEED times as fast: as if the machine were
// that much slower.
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <initializer_list>

namespace {

// In seconds.
struct Moment {
  time_t whole;
  double part;
  double since(const Moment& other) const {
    return static_cast<double>(whole - other.whole) + part - other.part;
  }
};

Moment later(const Moment& start, double seconds) {
  const double part = start.part + seconds, whole = std::floor(part);
  return {start.whole + static_cast<time_t>(whole), part - whole};
}

double speed() {
  const char* text = std::getenv("CLOCK_SPEED");
  return text ? std::atof(text) : 1;
}

// Each clock goes on from where it stood when it was first asked; those of processor time begin with the
// program.
Moment read(clockid_t clock) {
  static Moment first[16];
  timespec time{};
  syscall(SYS_clock_gettime, clock, &time);
  const Moment now{time.tv_sec, 1e-9 * static_cast<double>(time.tv_nsec)};
  const bool isOfProgram = clock == CLOCK_PROCESS_CPUTIME_ID || clock == CLOCK_THREAD_CPUTIME_ID;
  if (clock < 0 || clock > 15) return now;
  if (!isOfProgram && first[clock].whole == 0) first[clock] = now;
  return later(first[clock], now.since(first[clock]) * speed());
}

}  // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept {
  const Moment now = read(clock);
  *time = {now.whole, static_cast<long>(now.part * 1e9)};
  return 0;
}

int gettimeofday(timeval* time, void*) noexcept {
  const Moment now = read(CLOCK_REALTIME);
  *time = {now.whole, static_cast<long>(now.part * 1e6)};
  return 0;
}

clock_t clock() noexcept {
  return static_cast<clock_t>(read(CLOCK_PROCESS_CPUTIME_ID).since({0, 0}) * CLOCKS_PER_SEC);
}

int getrusage(__rusage_who_t who, rusage* usage) noexcept {
  const auto result = static_cast<int>(syscall(SYS_getrusage, who, usage));
  for (timeval* time : {&usage->ru_utime, &usage->ru_stime}) {
    const double used = static_cast<double>(time->tv_sec) + 1e-6 * static_cast<double>(time->tv_usec);
    const Moment shown = later({0, 0}, used * speed());
    *time = {shown.whole, static_cast<long>(shown.part * 1e6)};
  }
  return result;
}
}
