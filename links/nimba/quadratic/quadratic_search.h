#pragma once

#include <functional>
#include <optional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

struct QuadraticSearchResult {
  bool finished = false;  // nothing better is left
  double bound = 0;       // no solution is better
  int nodes = 0;
};

// What the objective's terms add up to there, whatever their signs.
double sizeOf(const ModelData& data, const Solution& point);

// Searches the best whole numbers of a problem whose objective is a convex quadratic function and whose rows
// are linear. It goes down at once to where the next whole number is and comes back for the others: a node
// takes some microseconds. `offer` takes each better solution and gives the best objective that is known
// then; `known` is the one to begin with, infinite without any. `relaxed` is the continuous optimum. Nothing
// where the problem is of another kind, too large or too flat.
std::optional<QuadraticSearchResult> searchQuadratic(
    NBmodel& model, const ModelData& data, const Solution& relaxed, double known, RunWatch& watch,
    const std::function<double(const std::vector<double>&)>& offer);

}  // namespace karst::nimba
