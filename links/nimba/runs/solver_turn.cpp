#include "links/nimba/runs/solver_turn.h"

#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

std::recursive_timed_mutex mutexes[2];

}  // namespace

// A search process has the solvers for itself, and the locks as they stood when it began: it leaves them
// alone.
SolverTurn::SolverTurn(SharedState state, RunWatch& watch)
    : mutex_(mutexes[static_cast<int>(state)]), taken_(inSearchProcess()) {
  while (!taken_ && !watch.isOver()) taken_ = mutex_.try_lock_for(std::chrono::milliseconds(60));
}

SolverTurn::SolverTurn(SharedState state) : mutex_(mutexes[static_cast<int>(state)]), taken_(true) {
  if (!inSearchProcess()) mutex_.lock();
}

void SolverTurn::end() {
  if (taken_ && !inSearchProcess()) mutex_.unlock();
  taken_ = false;
}

}  // namespace karst::nimba
