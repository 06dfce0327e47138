#include "engine/executor/interpreter.h"
#include "engine/executor/row_analysis.h"
#include "engine/kernel/host.h"
#include "fast_paths/fast_paths.h"

namespace karst {
namespace {

constexpr int MOST_DOUBTFUL_PASSES = 10000;

}  // namespace

void Interpreter::openLoop(int set) {
  build(set);
  if (!loops.open(ks_, set, words_, position, frame_.firstIndex)) overflow();
}

/// Now and then a jump asks whether the run may go on.
void Interpreter::jump(int target) {
  constexpr int jumpsBetweenPolls = 1000;
  position = target;
  if (++jumps_ <= jumpsBetweenPolls) return;
  jumps_ = 0;
  endInterrupted(mode_ == Mode::Statements ? pollHost(ks_) : interruptCode(ks_));
}

/// The jump back at the end of a loop's body. A loop that goes on for long and only computes gets register
/// code (LoopCode).
void Interpreter::closePass(int target) {
  constexpr int fewPasses = 16;
  const int last = at_ + 1;
  // The condition of a @WHILE may wait for a result that the dry run has skipped, so the passes are limited.
  ExecutorState& executor = ks_.executor;
  if (executor.skipped == ExecutorState::RESULT && readInstruction(words_, target).op != Op::GETNEXT) {
    if (executor.doubtfulPasses < MOST_DOUBTFUL_PASSES) {
      ++executor.doubtfulPasses;
      jump(target);
    }
    return;
  }
  jump(target);
  if (!enabled(FastPath::LoopCode)) return;
  ClosedLoop& loop = closedLoops_[{frame_.code.handle, target, loops.depth(), frame_.firstIndex}];
  if (!loop.onlyComputes) return;
  const bool insideExpression = top_ > frame_.firstEntry;
  if (loop.code == nullptr || loop.tables != tables_) {
    if (++loop.passes < fewPasses) return;
    loop.passes = 0;
    loop.tables = tables_;
    const std::span<const Entry> arguments(&stack_[frame_.firstArgument],
                                           frame_.firstEntry - frame_.firstArgument);
    loop.code = LoopCode::translate(
        ks_, {words_, target, last, frame_.firstIndex, arguments, insideExpression}, loops);
    loop.onlyComputes = loop.code != nullptr;
    if (!loop.onlyComputes) return;
  }
  if (insideExpression && top().kind != Kind::Number) return;
  double nothing = 0;
  const LoopCode::Place next = loop.code->run(ks_, words_, loops, insideExpression ? top().value : nothing);
  position = next.position;
  if (next.modelLine > 0) modelLine = next.modelLine;
  endInterrupted(ks_.executor.interrupt);
}

void Interpreter::jumpUnless(int target) {
  need(top());
  const Entry e = stack_[--top_];
  if (e.kind == Kind::Undetermined) raise(e);
  if (!isNumber(e)) end(BadTextArithmetic);
  if (e.value == 0 || (rows_ != nullptr && rows_->waits())) jump(target);
}

}  // namespace karst
