#pragma once

#include <optional>

#include "links/nimba/incumbent.h"
#include "links/nimba/runs/node_limit.h"

namespace karst::nimba {

// The sum of the objective's terms at a point, by their absolute values.
double sizeOf(const ModelData& data, const Solution& point);

// Branch and bound with diving for a problem with integer columns, a convex quadratic objective and linear
// rows: a node takes some microseconds. `relaxed` is the relaxation's optimum.
// Nothing where the problem is of another kind, too large or too flat.
std::optional<TreeEnd> searchQuadratic(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                       RunWatch& watch, Incumbent& incumbent);

}  // namespace karst::nimba
