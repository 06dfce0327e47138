/*
 * Keeps a work counter per thread and ends a solve by that, the clock or the progress callback.
 * shallStop() charges a little work and tests the work limit, then isOver() looks at the clock and
 * the callback. Once a reason is set, both return true until restart().
 */
#include "links/nimba/runs/run_watch.h"

#include <algorithm>
#include <cmath>

namespace karst::nimba {
namespace {

constexpr std::chrono::milliseconds CALL_INTERVAL(50);
// Each check adds 100 ns, so 1 s of work is used up after 10 million checks.
constexpr double OF_CHECK = 1e-7;  // seconds: so that a loop that does nothing but check the limit ends, too

// An integer, since sums of integers don't depend on the order.
thread_local long long nanoseconds = 0;

}  // namespace

void countWork(double seconds) {
  nanoseconds += std::llround(seconds * 1e9);
}

double workDone() {
  return static_cast<double>(nanoseconds) / 1e9;
}

RunWatch::RunWatch(NBmodel& model, double secondsAllowed)
    : model_(model), workEnds_(start_ + model.workAllowed) {
  if (secondsAllowed > 0 && secondsAllowed < NB_INFINITY)
    ends_ =
        began_ + std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(secondsAllowed));
}

RunWatch::RunWatch(NBmodel& model, RunWatch& whole, double workAllowed)
    : model_(model),
      whole_(&whole),
      ends_(whole.ends_),
      workEnds_(std::min(whole.workEnds_, start_ + workAllowed)) {}

RunWatch RunWatch::forWork(NBmodel& model, double workAllowed) {
  // 0 seconds sets no clock limit, and restart() replaces the model's workAllowed.
  RunWatch watch(model, 0);
  watch.restart(workAllowed);
  return watch;
}

void RunWatch::restart(double workAllowed) {
  start_ = workDone();
  workEnds_ = start_ + workAllowed;
  reason_ = NB_OK;
}

double RunWatch::secondsUsed() const {
  return std::chrono::duration<double>(Clock::now() - began_).count();
}

double RunWatch::secondsLeft() const {
  if (ends_ == Clock::time_point::max()) return NB_INFINITY;
  return std::chrono::duration<double>(ends_ - Clock::now()).count();
}

void RunWatch::stop(int reason) {
  reason_ = reason;
  // A time limit stays with this part, so that the whole run can go on.
  if (whole_ && reason == NB_ERR_INTERRUPTED) whole_->stop(reason);
}

bool RunWatch::shallStop() {
  countWork(OF_CHECK);
  if (reason_ == NB_OK && workDone() >= workEnds_) reason_ = NB_ERR_TIME_LIMIT;
  return isOver();
}

bool RunWatch::isOver() {
  if (reason_ != NB_OK) return true;
  const Clock::time_point now = Clock::now();
  // lastCall_ starts as began_, so the first 50 ms pass without a look at clock or callback.
  if (now - lastCall_ < CALL_INTERVAL) return false;
  if (now >= ends_)
    reason_ = NB_ERR_TIME_LIMIT;
  else if (callbackStops(model_, NB_AT_SOLVE))
    stop(NB_ERR_INTERRUPTED);
  // Read anew, so that a slow callback's own time doesn't count towards the interval.
  lastCall_ = Clock::now();
  return reason_ != NB_OK;
}

void RunWatch::finish() {
  callbackStops(model_, NB_AT_SOLVE);
}

}  // namespace karst::nimba
