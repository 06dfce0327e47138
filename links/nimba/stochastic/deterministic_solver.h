#pragma once

#include <atomic>
#include <thread>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves the deterministic models that are made from the host's stochastic one. The host's callback is called
// as if the solve was its own, but on its own thread only; when it stops the solve, those on other threads
// stop, too.
class DeterministicSolver {
 public:
  // The solves end with the watch's time limit.
  DeterministicSolver(NBmodel& host, const RunWatch& watch) : host_(host), watch_(watch) {}

  // Gives 0 or the code of what stopped it.
  int solve(NBmodel& model);

 private:
  NBmodel& host_;
  const RunWatch& watch_;
  const std::thread::id hostThread_ = std::this_thread::get_id();
  std::atomic<bool> stopped_ = false;
};

}  // namespace karst::nimba
