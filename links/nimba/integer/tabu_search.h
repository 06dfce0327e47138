#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether all columns that matter are decisions, 0 or 1, and their products stand in the objective alone.
bool canExchange(const ModelData& data);

// Tabu search: looks for good solutions of such a problem by turning single decisions over, and by letting
// two or four change places. Proves nothing. `start` may be incomplete or no solution; empty when none was
// found.
std::vector<double> searchByTabu(const ModelData& data, const std::vector<double>& start, RunWatch& watch);

}  // namespace karst::nimba
