#pragma once

#include <deque>

#include "links/nimba/global/global_incumbent.h"

namespace karst::nimba {

// Primal heuristic that runs in turns with the global search: the local solver, from points spread over the
// bounds (multistart) and from relaxation solutions that the search suggests.
class LocalSearchHeuristic {
 public:
  LocalSearchHeuristic(const NBmodel& model, const ModelData& data, GlobalIncumbent& best);

  void suggest(const std::vector<double>& point);
  // Runs the next local search, unless the heuristic has used up its share of the work.
  void takeTurn(NBmodel& model, RunWatch& watch);

 private:
  std::vector<double> nextPoint();

  const ModelData& data_;
  GlobalIncumbent& best_;
  const int starts_;       // from points of its own
  bool hasBegun_ = false;  // at the model's own start point
  int started_ = 0;
  double work_ = 0;
  std::deque<std::vector<double>> suggested_;
};

}  // namespace karst::nimba
