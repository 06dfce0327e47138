#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Whether the objective keeps improving, at least as fast as a logarithm, when the large values of a feasible
// point are scaled up further.
bool improvesAtHugeValues(NBmodel& model, const ModelData& data, const Solution& solution);

// The same when a column of the point approaches one of its limits: a pole.
bool improvesAtPole(NBmodel& model, const ModelData& data, const Solution& solution);

}  // namespace karst::nimba
