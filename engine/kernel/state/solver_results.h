#pragma once

namespace karst {

/// What the last solve gave, and where it stands while it runs.
struct SolverResults {
  int integers[16];
  double reals[16];
  int userInterrupt;
};

}  // namespace karst
