#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Adds what a SubtourCuts and MachineOrders know of the problem where the relaxed solution breaks it, and
// solves again until nothing is broken. `relaxed` is that of the problem, before and after, and `basis` where
// it stands.
void addOrderRows(NBmodel& model, ModelData& data, Solution& relaxed, std::vector<unsigned char> basis,
                  RunWatch& watch);

}  // namespace karst::nimba
