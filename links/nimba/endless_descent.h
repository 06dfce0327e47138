#pragma once

#include "links/nimba/run_watch.h"

namespace karst::nimba {

// Whether the objective of a quadratic problem with linear rows gets better for ever along some direction.
// The problem has a feasible point. False for problems of other kinds.
bool hasEndlessDescent(NBmodel& model, const ModelData& data, RunWatch& watch);

}  // namespace karst::nimba
