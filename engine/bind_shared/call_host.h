#pragma once

#include <atomic>

#include "engine/kernel/state.h"

namespace karst {

/// Calls back into the host. Threads and solvers lie between it and its own call of the engine, so what the
/// callback throws ends here; it stops the run. False then.
template <class Callback>
bool callHost(KSTTYPE& ks, Callback callback) {
  try {
    callback();
    return true;
  } catch (...) {
    std::atomic_ref(ks.executor.interrupt) = BY_USER;
    ks.run.userStopped = 1;
    return false;
  }
}

}  // namespace karst
