#pragma once

#include <functional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// How much the MIP solver does besides branching: presolve and cuts, cuts only, or neither. If one level
// fails, the next is tried. `Small` is searchSmall in place of searchTree.
enum class SearchWay { Small, Presolved, Unpresolved, Plain };

struct TreeResult {
  bool finished = false;     // no open node is left
  bool closeEnough = false;  // or none beyond the gap that the parameters allow
  std::vector<double> best;  // the incumbent, empty when there is none
  double bound = 0;          // no solution is better
  int nodes = 0;
  int simplexIterations = 0;
};

// Solves a linear problem with integer columns by the MIP solver's branch and cut; ordered sets are ignored.
// Only solutions with costs below `cutoff`, which is in terms of minimising, count.
TreeResult searchTree(NBmodel& model, const ModelData& data, double cutoff, SearchWay way, RunWatch& watch);

// As `searchTree`, for a subproblem: incumbents go to `take` and not to the host's callback.
using SolutionTaker = std::function<void(const std::vector<double>&)>;
TreeResult searchSubproblem(NBmodel& model, const ModelData& data, double cutoff, SearchWay way,
                            RunWatch& watch, const SolutionTaker& take);

}  // namespace karst::nimba
