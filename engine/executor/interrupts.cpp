#include <omp.h>

#include <atomic>

#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

enum Interrupt : int { BY_USER = 1, BY_TIME = 2, BY_ITERATIONS = 3 };

}  // namespace

int CHKINTERRUPT(KSTTYPE& ks) {
  const std::atomic_ref<int> interrupt(ks.executor.interrupt);
  const int known = interrupt.load(std::memory_order_relaxed);
  if (known > 0 || omp_get_thread_num() != 0) return known;
  if (const int asked = USERINTERRUPT(ks); asked > 0)
    interrupt = asked;
  else if (TIMELIMITHIT(ks))
    interrupt = BY_TIME;
  return interrupt;
}

int MAPSOLVERINTR(KSTTYPE& ks, int solverStatus) {
  int& interrupt = ks.executor.interrupt;
  if (interrupt > 0) return interrupt;
  if (solverStatus == NB_ERR_ITERATION_LIMIT) interrupt = BY_ITERATIONS;
  if (solverStatus == NB_ERR_TIME_LIMIT) interrupt = BY_TIME;
  if (solverStatus == NB_ERR_INTERRUPTED) interrupt = USERINTERRUPT(ks);
  return interrupt;
}

}  // namespace karst
