#pragma once

#include <functional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// How much of its cleverness the search may use. What one way can't solve, the next one may. `Small` is
// searchSmall in place of searchTree.
enum class SearchWay { Small, Presolved, Unpresolved, Plain };

struct TreeResult {
  bool finished = false;     // nothing is left to look at
  bool closeEnough = false;  // or nothing that would be worth it, by the parameters
  std::vector<double> best;  // the best solution found, empty when there is none
  double bound = 0;          // no solution is better
  int nodes = 0;
  int simplexIterations = 0;
};

// Searches the best solution of a linear problem with integer columns; ordered sets are left aside. Only
// solutions with costs below `cutoff`, which is in terms of minimising, count.
TreeResult searchTree(NBmodel& model, const ModelData& data, double cutoff, SearchWay way, RunWatch& watch);

// The same for a problem that stands for another one: `take` gets the values of each solution on its way, in
// place of the host.
using SolutionTaker = std::function<void(const std::vector<double>&)>;
TreeResult searchStandIn(NBmodel& model, const ModelData& data, double cutoff, SearchWay way, RunWatch& watch,
                         const SolutionTaker& take);

}  // namespace karst::nimba
