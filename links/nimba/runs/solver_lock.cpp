#include "links/nimba/runs/solver_lock.h"

#include <pthread.h>

#include <new>
#include <utility>

#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

std::recursive_timed_mutex mutexes[2];
thread_local int locksHeld = 0;  // locks that this thread holds

// A host may fork while another thread is in a solver: the copy would have that thread's work half done, and
// its locks. So a thread without locks takes both before it forks, but doesn't wait long: the other thread
// may be waiting for this one.
thread_local bool lockedForFork[2];

void beforeFork() {
  constexpr std::chrono::seconds longestWait(1);
  if (locksHeld > 0) return;
  for (int i = 0; i < 2; ++i) lockedForFork[i] = mutexes[i].try_lock_for(longestWait);
}

void afterForkInParent() {
  for (int i = 0; i < 2; ++i)
    if (std::exchange(lockedForFork[i], false)) mutexes[i].unlock();
}

void afterForkInChild() {
  for (int i = 0; i < 2; ++i) {
    lockedForFork[i] = false;
    new (&mutexes[i]) std::recursive_timed_mutex;
  }
}

[[maybe_unused]] const int HAS_FORK_HANDLERS =
    pthread_atfork(beforeFork, afterForkInParent, afterForkInChild);

}  // namespace

// A search process has the solvers for itself and needs no locks.
SolverLock::SolverLock(SharedState state, RunWatch& watch)
    : mutex_(mutexes[static_cast<int>(state)]), isLocked_(inSearchProcess()) {
  while (!isLocked_ && !watch.isOver()) isLocked_ = mutex_.try_lock_for(std::chrono::milliseconds(60));
  locksHeld += isLocked_;
}

SolverLock::SolverLock(SharedState state) : mutex_(mutexes[static_cast<int>(state)]), isLocked_(true) {
  if (!inSearchProcess()) mutex_.lock();
  ++locksHeld;
}

void SolverLock::unlock() {
  if (isLocked_ && !inSearchProcess()) mutex_.unlock();
  locksHeld -= isLocked_;
  isLocked_ = false;
}

}  // namespace karst::nimba
