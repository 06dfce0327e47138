#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// A good solution where all whole decisions tell which of two jobs of a machine comes first; empty where
// there are others, or none is found. It begins with the order of the relaxed solution and turns round the
// pairs that hold back the rest.
std::vector<double> findSchedule(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                 RunWatch& watch);

}  // namespace karst::nimba
