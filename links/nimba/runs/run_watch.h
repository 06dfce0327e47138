#pragma once

#include <chrono>

#include "links/nimba/model.h"

namespace karst::nimba {

// Deterministic time, called work: what searches do, counted in seconds that an ordinary machine needs for
// it. Searches that stop after a while, or change their method, go by it and never by a clock. So every run
// takes the same steps, on a quiet machine and on a busy one.
//
// Counts work of the calling thread.
void countWork(double seconds);
double workDone();

// Watches over one solve: calls the progress callback now and then, and knows when to stop. Solvers ask it
// from their own hooks, as often as they like.
class RunWatch {
 public:
  // A limit that a user has set, by the clock; 0 seconds or less is none.
  RunWatch(NBmodel& model, double secondsAllowed);
  // For a part of a run: it ends with the whole run, or after so much work.
  RunWatch(NBmodel& model, RunWatch& whole, double workAllowed = NB_INFINITY);
  // Short work that the user's limit doesn't end.
  static RunWatch forWork(NBmodel& model, double workAllowed);

  // Begins anew, with so much work.
  void restart(double workAllowed);
  // True when the solve shall stop.
  bool shallStop();
  // The same for a thread that waits while others work.
  bool isOver();
  // Ends the run for a reason that the solver's hook has seen. An interrupt ends the whole run.
  void stop(int reason);
  // Tells the callback the final state of model.progress.
  void finish();

  double workUsed() const { return workDone() - start_; }
  double workLeft() const { return workEnds_ - workDone(); }  // NB_INFINITY without a limit
  // By the clock, for what users limit by it; NB_INFINITY without a limit.
  double secondsUsed() const;
  double secondsLeft() const;
  // NB_OK while nothing stopped the run, else NB_ERR_TIME_LIMIT or NB_ERR_INTERRUPTED.
  int reason() const { return reason_; }

 private:
  using Clock = std::chrono::steady_clock;

  NBmodel& model_;
  RunWatch* whole_ = nullptr;
  const Clock::time_point began_ = Clock::now();
  Clock::time_point lastCall_ = began_, ends_ = Clock::time_point::max();
  double start_ = workDone(), workEnds_ = NB_INFINITY;
  int reason_ = NB_OK;
};

}  // namespace karst::nimba
