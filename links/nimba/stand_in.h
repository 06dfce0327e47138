#pragma once

#include <atomic>

#include "links/nimba/model.h"

namespace karst::nimba {

// Solves ordinary models that stand in for the host's stochastic one. The host's callback is asked as if the
// solve was its own, and on its own thread only: solves on other threads hear what it said last.
class StandIns {
 public:
  explicit StandIns(NBmodel& host) : host_(host) {}

  // Gives 0 or the code of what stopped it.
  int solve(NBmodel& model);

 private:
  NBmodel& host_;
  std::atomic<bool> stopped_ = false;
};

}  // namespace karst::nimba
