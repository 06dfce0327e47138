#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Recession directions: whether the objective of a quadratic problem with linear rows gets better for ever
// along one.
// The problem has a feasible point. False for problems of other kinds.
bool hasRecessionDirection(NBmodel& model, const ModelData& data, RunWatch& watch);

// Whether the objective goes on getting better, at least as fast as a logarithm, in the direction in which a
// feasible point lies far out.
bool growsOutwards(NBmodel& model, const ModelData& data, const Solution& solution);

// The same where a column of the point comes ever closer to one of its limits: a pole.
bool growsInwards(NBmodel& model, const ModelData& data, const Solution& solution);

}  // namespace karst::nimba
