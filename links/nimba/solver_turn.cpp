/*
 * Serialises threads per shared state; a thread that already holds a turn may nest another.
 */
#include "links/nimba/solver_turn.h"

namespace karst::nimba {
namespace {

std::recursive_timed_mutex mutexes[2];

}  // namespace

// Waits in slices of 60 ms to ask the watch in between; after a stop, the turn holds no lock.
SolverTurn::SolverTurn(SharedState state, RunWatch& watch) : mutex_(mutexes[static_cast<int>(state)]) {
  while (!taken_ && !watch.shallStop()) taken_ = mutex_.try_lock_for(std::chrono::milliseconds(60));
}

SolverTurn::SolverTurn(SharedState state) : mutex_(mutexes[static_cast<int>(state)]), taken_(true) {
  mutex_.lock();
}

void SolverTurn::end() {
  if (taken_) mutex_.unlock();
  taken_ = false;
}

}  // namespace karst::nimba
