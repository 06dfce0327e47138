#pragma once

#include <chrono>

#include "links/nimba/model.h"

namespace karst::nimba {

// Watches over one solve: calls the progress callback now and then, and knows when to stop. Solvers ask it
// from their own hooks, as often as they like.
class RunWatch {
 public:
  // A limit of 0 seconds or less is none.
  RunWatch(NBmodel& model, double secondsAllowed);

  // True when the solve shall stop.
  bool shallStop();
  // Ends the run for a reason that the solver's hook has seen.
  void stop(int reason) { reason_ = reason; }
  // Tells the callback the final state of model.progress.
  void finish();

  double secondsUsed() const;
  double secondsLeft() const;  // NB_INFINITY without a limit
  // NB_OK while nothing stopped the run, else NB_ERR_TIME_LIMIT or NB_ERR_INTERRUPTED.
  int reason() const { return reason_; }

 private:
  using Clock = std::chrono::steady_clock;

  NBmodel& model_;
  Clock::time_point start_, lastCall_;
  double allowed_;
  int reason_ = NB_OK;
};

}  // namespace karst::nimba
