#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a linear problem with integer columns into `solution`. Gives 0 or the code of what stopped it; the
// incumbent is kept then.
//
// `blockOfRow` gives the block of every row, 0 for those that link the blocks. Then column generation
// (Dantzig-Wolfe decomposition) within branch and bound comes first, and the search in one piece goes on
// where that takes long or doesn't help. The same is tried for a moment for generalised assignment problems,
// with each capacity row as a block.
int solveMip(NBmodel& model, RunWatch& watch, Solution& solution, const std::vector<int>& blockOfRow = {});

}  // namespace karst::nimba
