#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Column generation (Dantzig-Wolfe decomposition) within branch and bound: solves a linear problem with
// integer columns, block by block where that helps, into `solution`. Each of `partitions` gives the block of
// every row, 0 for those that link the blocks; the one that bounds the problem most tightly is taken. Gives 0
// or the code of what stopped it; the incumbent is kept then.
int solveByBlocks(NBmodel& model, const std::vector<std::vector<int>>& partitions, RunWatch& watch,
                  Solution& solution);

// Solves a linear problem with integer columns, in one piece unless it is a generalised assignment problem:
// there column generation, with each capacity row as a block, is mostly faster, and is tried first.
int solveMip(NBmodel& model, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
