#include "links/nimba/nonlinear_turn.h"

#include <mutex>

namespace karst::nimba {
namespace {

std::recursive_timed_mutex turn;  // recursive: a callback may solve another model

}  // namespace

NonlinearTurn::NonlinearTurn(RunWatch& watch) {
  while (!taken_ && !watch.shallStop()) taken_ = turn.try_lock_for(std::chrono::milliseconds(60));
}

NonlinearTurn::~NonlinearTurn() {
  if (taken_) turn.unlock();
}

}  // namespace karst::nimba
