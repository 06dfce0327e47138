#pragma once

namespace karst {

/// Why all work stops; hosts give the numbers of the first one and of those above it.
enum Interrupt : int { BY_USER = 1, BY_TIME_LIMIT = 2, BY_ITERATION_LIMIT = 3, BY_MODEL = 4 };

/// What a run of instructions keeps in the record between its operations.
struct ExecutorState {
  int running;    ///< 1 while statements run
  int interrupt;  ///< an Interrupt; 0 = all work goes on

  /// 1 during a dry run, which only finds out the model's names: nothing is solved, written, drawn or asked
  /// then.
  int dryRun;
  /// The strongest thing that the dry run has skipped, which the next real run has to do: an effect, or a
  /// result that later statements may need.
  enum Skipped : int { NOTHING, EFFECT, RESULT };
  int skipped;
  int doubtfulPasses;  ///< of loops that may wait for such a result
  /// Whether this is to be left out.
  bool skipsInDryRun(Skipped what = EFFECT) {
    if (dryRun != 0 && skipped < what) skipped = what;
    return dryRun != 0;
  }
};

}  // namespace karst
