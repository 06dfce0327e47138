#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a linear problem with integer columns into `solution` by column generation (Dantzig-Wolfe
// decomposition) within branch and bound. `blockOfRow` gives the block of every row, 0 for those that link
// the blocks. Gives 0 or the code of what stopped it; NB_ERR_SOLVER where another solver has to go on.
int searchByPrices(NBmodel& model, const std::vector<int>& blockOfRow, RunWatch& watch, Solution& solution);

// Recognises the generalised assignment problem (each binary column in one capacity row and in assignment
// rows) and makes each capacity row a block; empty for other models.
std::vector<int> assignmentBlocks(const NBmodel& model);

}  // namespace karst::nimba
