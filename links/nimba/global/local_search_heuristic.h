#pragma once

#include <deque>

#include "links/nimba/incumbent.h"
#include "links/nimba/nonlinear/local_solver.h"

namespace karst::nimba {

// Runs the local solver from the point, with the integer columns rounded and fixed, and offers what it finds.
// `data` is the model as it was written out for the global search. Gives the local solver's status.
int searchFrom(NBmodel& model, const ModelData& data, const std::vector<double>& point, Effort effort,
               RunWatch& watch, Incumbent& best);

// Primal heuristic that runs in turns with the global search: the local solver, from points spread over the
// bounds (multistart) and from relaxation solutions that the search suggests.
class LocalSearchHeuristic {
 public:
  LocalSearchHeuristic(const NBmodel& model, const ModelData& data, Incumbent& best);

  void suggest(const std::vector<double>& point);
  // Runs the next local search, unless the heuristic has used up its share of the work.
  void takeTurn(NBmodel& model, RunWatch& watch);

 private:
  std::vector<double> nextPoint();

  const ModelData& data_;
  Incumbent& best_;
  const int starts_;       // from points of its own
  bool hasBegun_ = false;  // at the model's own start point
  int started_ = 0;
  double work_ = 0;
  std::deque<std::vector<double>> suggested_;
};

}  // namespace karst::nimba
