#pragma once

#include "links/nimba/run_watch.h"

namespace karst::nimba {

// The linear algebra below the nonlinear solvers keeps global state: one of them runs at a time.
class NonlinearTurn {
 public:
  // Waits for its turn; gives up when the watch says so.
  explicit NonlinearTurn(RunWatch& watch);
  ~NonlinearTurn();
  NonlinearTurn(const NonlinearTurn&) = delete;
  NonlinearTurn& operator=(const NonlinearTurn&) = delete;

  explicit operator bool() const { return taken_; }

 private:
  bool taken_ = false;
};

}  // namespace karst::nimba
