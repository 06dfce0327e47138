#include "links/nimba/runs/solver_lock.h"

#include <pthread.h>

#include <new>
#include <utility>

#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

std::recursive_timed_mutex mutexes[2];
thread_local int turns = 0;  // locks that this thread holds

// A host may fork while another thread is in a solver: the copy would have that thread's work half done, and
// its locks. So a thread without locks takes both before it forks, but doesn't wait long: the other thread
// may be waiting for this one.
thread_local bool takenForCopy[2];

void prepareCopy() {
  constexpr std::chrono::seconds mostPatience(1);
  if (turns > 0) return;
  for (int i = 0; i < 2; ++i) takenForCopy[i] = mutexes[i].try_lock_for(mostPatience);
}

void goOnAfterCopy() {
  for (int i = 0; i < 2; ++i)
    if (std::exchange(takenForCopy[i], false)) mutexes[i].unlock();
}

void beginCopy() {
  for (int i = 0; i < 2; ++i) {
    takenForCopy[i] = false;
    new (&mutexes[i]) std::recursive_timed_mutex;
  }
}

[[maybe_unused]] const int IS_WATCHED = pthread_atfork(prepareCopy, goOnAfterCopy, beginCopy);

}  // namespace

// A search process has the solvers for itself and needs no locks.
SolverLock::SolverLock(SharedState state, RunWatch& watch)
    : mutex_(mutexes[static_cast<int>(state)]), taken_(inSearchProcess()) {
  while (!taken_ && !watch.isOver()) taken_ = mutex_.try_lock_for(std::chrono::milliseconds(60));
  turns += taken_;
}

SolverLock::SolverLock(SharedState state) : mutex_(mutexes[static_cast<int>(state)]), taken_(true) {
  if (!inSearchProcess()) mutex_.lock();
  ++turns;
}

void SolverLock::end() {
  if (taken_ && !inSearchProcess()) mutex_.unlock();
  turns -= taken_;
  taken_ = false;
}

}  // namespace karst::nimba
