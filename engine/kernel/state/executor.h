#pragma once

namespace karst {

/// Why all work stops; hosts give the numbers of the first one and of those above it.
enum Interrupt : int { BY_USER = 1, BY_TIME_LIMIT = 2, BY_ITERATION_LIMIT = 3, BY_MODEL = 4 };

/// What a run of instructions keeps in the record between its operations.
struct ExecutorState {
  int running;    ///< 1 while statements run
  int interrupt;  ///< an Interrupt; 0 = all work goes on
};

}  // namespace karst
