#pragma once

#include <atomic>

#include "engine/kernel/state.h"

namespace karst {

/// Calls back into the host. An exception of the callback must not pass through the solver's frames or end a
/// thread, so it is caught here and stops the run. False then.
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
