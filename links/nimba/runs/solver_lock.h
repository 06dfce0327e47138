#pragma once

#include <mutex>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Global state of some solvers, which only one run at a time may use.
enum class SharedState {
  None,
  NonlinearAlgebra,  // below the nonlinear solvers, in use all the time
};

class SolverLock {
 public:
  // Waits for the lock; gives up when the watch says so. A callback that solves another model on the same
  // thread gets it at once.
  SolverLock(SharedState state, RunWatch& watch);
  // Waits as long as it takes, for short work.
  explicit SolverLock(SharedState state);
  ~SolverLock() { unlock(); }
  SolverLock(const SolverLock&) = delete;
  SolverLock& operator=(const SolverLock&) = delete;

  void unlock();
  explicit operator bool() const { return isLocked_; }

 private:
  std::recursive_timed_mutex* mutex_;  // null where there is no state
  bool isLocked_ = false;
};

}  // namespace karst::nimba
