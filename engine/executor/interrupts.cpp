/*
 * Gathers the reasons to stop a run in one code, ks.executor.interrupt, and turns that code into
 * the RunEnd that is thrown. Polling and solver statuses both feed it, and once above zero it is
 * returned as it stands, so the first reason found wins. endInterrupted returns on 0 and throws
 * otherwise.
 */
#include <omp.h>

#include <atomic>

#include "engine//executor/interpreter.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/status_items.h"
#include "links/nimba/nimba.h"

namespace karst {

int interruptCode(KSTTYPE& ks) {
  const std::atomic_ref<int> interrupt(ks.executor.interrupt);
  const int known = interrupt.load(std::memory_order_relaxed);
  // Thread 0 alone asks for user interrupts and the time limit; other OpenMP threads just read
  // what it stored, hence the atomic access.
  if (known > 0 || omp_get_thread_num() != 0) return known;
  if (const int asked = userInterrupts(ks); asked > 0)
    interrupt = asked;
  else if (timeLimitReached(ks))
    interrupt = BY_TIME_LIMIT;
  return interrupt;
}

bool isStopFromOutside(int runStatus) {
  const auto status = static_cast<RunStatus>(runStatus);
  return status == RunStatus::Interrupted || status == RunStatus::TimeLimitReached ||
         status == RunStatus::IterationLimitReached;
}

int pollHost(KSTTYPE& ks) {
  showStatusItem(ks, item::SignOfLife, 0);
  return interruptCode(ks);
}

void endInterrupted(int interrupt) {
  switch (interrupt) {
    case 0:
      return;
    case BY_TIME_LIMIT:
      throw RunEnd{RunStatus::TimeLimitReached};
    case BY_ITERATION_LIMIT:
      throw RunEnd{RunStatus::IterationLimitReached};
    default:
      throw RunEnd{RunStatus::Interrupted};
  }
}

int solverInterruptCode(KSTTYPE& ks, int solverStatus) {
  int& interrupt = ks.executor.interrupt;
  if (interrupt > 0) return interrupt;
  if (solverStatus == NB_ERR_ITERATION_LIMIT) interrupt = BY_ITERATION_LIMIT;
  if (solverStatus == NB_ERR_TIME_LIMIT) interrupt = BY_TIME_LIMIT;
  if (solverStatus == NB_ERR_INTERRUPTED) interrupt = userInterrupts(ks);
  return interrupt;
}

}  // namespace karst
