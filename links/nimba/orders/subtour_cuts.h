#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Subtour elimination and capacity cuts: rows such as AT(J) >= AT(I) + 5 - BIG*(1 - GO(I,J)) put places in an
// order, as tours and routes need it. So the chosen arcs can't form a cycle, and one route can't serve more
// than AT's limit allows; the relaxation of such big-M rows hardly shows that. Only arcs of which at most one
// leads to each place are taken.
//
// Adds those that the relaxation's solution violates as rows, and solves again until none is violated.
// `relaxed` and `basis` are that solution and its basis, before and after.
void addSubtourCuts(NBmodel& model, ModelData& data, Solution& relaxed, std::vector<unsigned char> basis,
                    RunWatch& watch);

}  // namespace karst::nimba
