#pragma once

#include <functional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Concurrent solvers: runs several searches for the same optimum in parallel, which share the threads. The
// first that ends counts. When all are stopped, `solution` has the best incumbent and the best bound of all;
// NB_ERR_SOLVER tells that none was able to end. `search` gets its number and a solution to fill.
int runConcurrentSearches(NBmodel& model, RunWatch& watch, Solution& solution, int count,
                          const std::function<int(int, Solution&)>& search);

}  // namespace karst::nimba
