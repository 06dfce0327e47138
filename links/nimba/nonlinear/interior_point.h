#pragma once

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// How one run of the solver ended.
enum class RunEnd {
  Solved,
  Infeasible,  // the violation of the rows has a minimum there
  Lost,        // the violation couldn't be lowered any more
  RanAway,     // the values grow without limit
  Undefined,   // a function has no value there
  Unfinished,  // at a limit, or for any other reason
};

struct RunResult {
  RunEnd end = RunEnd::Unfinished;
  std::vector<double> values, multipliers;
  int iterations = 0;
  bool stuck = false;    // far from feasible points, and not coming nearer
  bool endless = false;  // the objective gets better for ever
};

// How the barrier is lowered. Adaptive and Monotone each find a way where the other is lost; Last begins
// where they end.
enum class Descent { Adaptive, Monotone, Last };

// Counts the work of one iteration.
void countInteriorStep(const ProblemEvaluation& evaluation);

// One run of the interior point method from one start point. `data` has the bounds, row types and right-hand
// sides, `evaluation` computes the rest.
RunResult runInterior(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                      const std::vector<double>& start, int iterationsLeft, double tolerance,
                      Descent descent);

}  // namespace karst::nimba
