#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether a quadratic problem with a feasible point is unbounded along a recession direction. False for
// problems of other kinds.
bool hasRecessionDirection(NBmodel& model, const ModelData& data, RunWatch& watch);

// Whether the objective keeps improving, at least as fast as a logarithm, when the large values of a feasible
// point are scaled up further.
bool improvesAtHugeValues(NBmodel& model, const ModelData& data, const Solution& solution);

// The same when a column of the point approaches one of its limits: a pole.
bool improvesAtPole(NBmodel& model, const ModelData& data, const Solution& solution);

}  // namespace karst::nimba
