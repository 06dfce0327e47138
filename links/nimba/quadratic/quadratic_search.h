#pragma once

#include <optional>

#include "links/nimba/incumbent.h"

namespace karst::nimba {

// How branch and bound ended, beside what it offered to the incumbent.
struct TreeEnd {
  bool finished = false;  // no open node is left
  bool unbounded = false;
  double bound = 0;  // no solution is better
  int nodes = 0, iterations = 0, errorRow = -2;
};

// The sum of the objective's terms at a point, by their absolute values.
double sizeOf(const ModelData& data, const Solution& point);

// Branch and bound with diving for a problem with integer columns, a convex quadratic objective and linear
// rows: a node takes some microseconds. `relaxed` is the relaxation's optimum.
// Nothing where the problem is of another kind, too large or too flat.
std::optional<TreeEnd> searchQuadratic(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                       RunWatch& watch, Incumbent& incumbent);

}  // namespace karst::nimba
