#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether a quadratic problem with a feasible point is unbounded along a recession direction. False for
// problems of other kinds.
bool hasRecessionDirection(NBmodel& model, const ModelData& data, RunWatch& watch);

}  // namespace karst::nimba
