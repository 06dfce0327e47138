#pragma once

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// How one run of the solver ended.
enum class RunEnd {
  Solved,
  Infeasible,  // a local minimum of the rows' violation
  RestorationFailed,
  Diverged,
  Undefined,   // a function has no value there
  Unfinished,  // at a limit, or for any other reason
};

struct RunResult {
  RunEnd end = RunEnd::Unfinished;
  std::vector<double> values, multipliers;
  int iterations = 0;
  bool stalled = false;    // at an infeasible point
  bool unbounded = false;  // the problem is
};

// How the barrier parameter is lowered. Where one of Adaptive and Monotone fails, the other may succeed; Last
// is a warm start at their solution.
enum class BarrierUpdate { Adaptive, Monotone, Last };

// One run of the interior point method from one start point. `data` has the bounds, row types and right-hand
// sides, `evaluation` computes the rest.
RunResult runInterior(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                      const std::vector<double>& start, int iterationsLeft, double tolerance,
                      BarrierUpdate barrierUpdate);

}  // namespace karst::nimba
