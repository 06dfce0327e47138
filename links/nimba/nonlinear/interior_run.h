#pragma once

#include <IpReturnCodes.hpp>

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// What one run of the solver ended with, in the solver's terms.
struct RunResult {
  Ipopt::ApplicationReturnStatus status = Ipopt::Internal_Error;
  std::vector<double> values, multipliers;
  int iterations = 0;
  bool stuck = false;    // far from feasible points, and not coming nearer
  bool endless = false;  // the objective gets better for ever
};

// How the barrier is lowered. Adaptive needs fewer steps, Steady finds some solutions that it misses.
enum class Descent { Adaptive, Steady };

// One run of the interior point method from one start point. `data` has the bounds, row types and right-hand
// sides, `evaluation` computes the rest.
RunResult runInterior(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                      const std::vector<double>& start, int iterationsLeft, double tolerance,
                      Descent descent = Descent::Adaptive);

}  // namespace karst::nimba
