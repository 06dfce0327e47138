#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {
namespace {

constexpr std::chrono::milliseconds CALL_INTERVAL(50);

}  // namespace

RunWatch::RunWatch(NBmodel& model, double secondsAllowed)
    : model_(model), start_(Clock::now()), lastCall_(start_), allowed_(secondsAllowed) {}

double RunWatch::secondsUsed() const {
  return std::chrono::duration<double>(Clock::now() - start_).count();
}

double RunWatch::secondsLeft() const {
  return allowed_ > 0 ? allowed_ - secondsUsed() : NB_INFINITY;
}

bool RunWatch::shallStop() {
  if (reason_ != NB_OK) return true;
  const Clock::time_point now = Clock::now();
  if (now - lastCall_ < CALL_INTERVAL) return false;
  if (secondsLeft() <= 0)
    reason_ = NB_ERR_TIME_LIMIT;
  else if (callbackStops(model_, NB_AT_SOLVE))
    reason_ = NB_ERR_INTERRUPTED;
  lastCall_ = Clock::now();
  return reason_ != NB_OK;
}

void RunWatch::finish() {
  callbackStops(model_, NB_AT_SOLVE);
}

}  // namespace karst::nimba
