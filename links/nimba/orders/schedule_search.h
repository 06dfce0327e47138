#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Tabu search for a schedule where all integer columns tell which of two jobs of a machine comes first; empty
// where there are others, or none is found. It starts from the order in the relaxation's solution and
// reverses the pairs that delay the rest.
std::vector<double> findSchedule(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                 RunWatch& watch);

}  // namespace karst::nimba
