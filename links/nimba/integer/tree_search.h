#pragma once

#include <functional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

struct TreeResult {
  bool finished = false;     // no open node is left
  bool closeEnough = false;  // or none beyond the gap that the parameters allow
  std::vector<double> best;  // the incumbent, empty when there is none
  double bound = 0;          // no solution is better
  int nodes = 0;
  int simplexIterations = 0;
};

using SolutionTaker = std::function<void(const std::vector<double>&)>;

// Solves a linear problem with integer columns by the MIP solver's branch and cut; ordered sets are ignored.
// Only solutions with costs below `cutoff`, which is in terms of minimising, count. Incumbents go to `take`
// where the problem is part of another search, else to the host's callback.
TreeResult searchTree(NBmodel& model, const ModelData& data, double cutoff, RunWatch& watch,
                      const SolutionTaker& take);

}  // namespace karst::nimba
