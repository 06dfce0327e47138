#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether all columns that matter are binary, and their products stand in the objective alone.
bool canExchange(const ModelData& data);

// Tabu search: looks for good solutions of such a problem by flipping single binaries, and by swaps that flip
// two or four. Proves nothing. `start` may be incomplete or infeasible. The result is empty when no solution
// was found.
std::vector<double> searchByTabu(const ModelData& data, const std::vector<double>& start, RunWatch& watch);

}  // namespace karst::nimba
