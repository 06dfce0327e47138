#pragma once

#include "links/nimba/branch_price/block_split.h"
#include "links/nimba/integer/tree_search.h"

namespace karst::nimba {

// Branch and price for a linear problem with integer columns. Every node solves the restricted master problem
// and the blocks' pricing problems in turn, until no column has a negative reduced cost; that bounds the node
// more tightly than the LP relaxation does. Where the blocks' bound isn't above `leastBound`, or something
// goes wrong, the search ends unfinished, though nothing has stopped it.
//
// `relaxed` is the optimum of the LP relaxation, with its duals. Only solutions whose costs, to be minimised,
// lie below `cutoff` count.
TreeResult branchAndPrice(NBmodel& model, const ModelData& data, const BlockSplit& split,
                          const Solution& relaxed, double leastBound, double cutoff, RunWatch& watch);

}  // namespace karst::nimba
