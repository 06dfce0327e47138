#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"
#include "engine/kernel/host.h"

namespace karst {

void Interpreter::openLoop(int set) {
  build(set);
  if (!loops.open(ks_, set)) overflow();
}

/// Now and then a jump asks whether the run may go on.
void Interpreter::jump(int target) {
  constexpr int jumpsBetweenPolls = 1000;
  position = target;
  if (++jumps_ <= jumpsBetweenPolls) return;
  jumps_ = 0;
  switch (CHKINTERRUPT(ks_)) {
    case 0:
      return;
    case 2:
      end(TIME_LIMIT);
    case 3:
      end(ITERATION_LIMIT);
    default:
      end(INTERRUPTED);
  }
}

void Interpreter::jumpUnless(int target) {
  if (mode_ == Mode::Statements) STATUPD(ks_, 1024, 0);
  const Entry e = stack_[--top_];
  if (e.kind == Kind::Undetermined) raise(e);
  if (!isNumber(e)) end(TEXT_ARITHMETIC);
  if (e.value == 0 || (rows_ != nullptr && rows_->waits())) jump(target);
}

}  // namespace karst
