#include "links/nimba/runs/solver_lock.h"

#include <pthread.h>

#include <new>
#include <utility>

#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

std::recursive_timed_mutex algebra;
thread_local int locksHeld = 0;  // locks that this thread holds

// A host may fork while another thread is in a solver: the copy would have that thread's work half done, and
// its lock. So a thread without locks takes it before it forks, but doesn't wait long: the other thread may
// be waiting for this one.
thread_local bool lockedForFork = false;

void beforeFork() {
  constexpr std::chrono::seconds longestWait(1);
  if (locksHeld > 0) return;
  lockedForFork = algebra.try_lock_for(longestWait);
}

void afterForkInParent() {
  if (std::exchange(lockedForFork, false)) algebra.unlock();
}

void afterForkInChild() {
  lockedForFork = false;
  new (&algebra) std::recursive_timed_mutex;
}

[[maybe_unused]] const int HAS_FORK_HANDLERS =
    pthread_atfork(beforeFork, afterForkInParent, afterForkInChild);

std::recursive_timed_mutex* mutexOf(SharedState state) {
  return state == SharedState::None ? nullptr : &algebra;
}

}  // namespace

// A search process has the solvers for itself and needs no locks.
SolverLock::SolverLock(SharedState state, RunWatch& watch)
    : mutex_(mutexOf(state)), isLocked_(!mutex_ || inSearchProcess()) {
  while (!isLocked_ && !watch.isOver()) isLocked_ = mutex_->try_lock_for(std::chrono::milliseconds(60));
  locksHeld += isLocked_;
}

SolverLock::SolverLock(SharedState state) : mutex_(mutexOf(state)), isLocked_(true) {
  if (mutex_ && !inSearchProcess()) mutex_->lock();
  ++locksHeld;
}

void SolverLock::unlock() {
  if (isLocked_ && mutex_ && !inSearchProcess()) mutex_->unlock();
  locksHeld -= isLocked_;
  isLocked_ = false;
}

}  // namespace karst::nimba
