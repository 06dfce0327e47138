#pragma once

namespace karst {

/// What a run of instructions keeps in the record between its operations.
struct ExecutorState {
  int running;       ///< 1 while statements run
  int interrupt;     ///< why all work stops, see CHKINTERRUPT; 0 = it goes on
  double lastValue;  ///< the first value that the last run of statements pushed
};

}  // namespace karst
