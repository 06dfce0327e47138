#pragma once

#include "links/nimba/branch_price/block_split.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// How a search by branch and price ended.
struct PriceSearchResult {
  enum class End {
    Finished,  // no open node is left
    Stopped,   // by a limit or an interrupt
    Failed,    // the blocks don't help here, or something went wrong: another solver has to go on
  };
  End end = End::Failed;
  std::vector<double> best;  // the incumbent, empty when there is none
  double bound = 0;          // no solution is better
  int nodes = 0;
  int simplexIterations = 0;
};

// Branch and price for a linear problem with integer columns. Every node solves the restricted master problem
// and the blocks' pricing problems in turn, until no column has a negative reduced cost; that bounds the node
// more tightly than the LP relaxation does.
//
// `relaxed` is the optimum of the LP relaxation, with its duals. Only solutions whose costs, to be minimised,
// lie below `cutoff` count.
PriceSearchResult branchAndPrice(NBmodel& model, const ModelData& data, const BlockSplit& split,
                                 const Solution& relaxed, double cutoff, RunWatch& watch);

// The Lagrangian bound at the duals of the LP relaxation, in terms of minimising; -infinite when there is
// none.
double lagrangianBound(NBmodel& model, const ModelData& data, const BlockSplit& split,
                       const Solution& relaxed, RunWatch& watch);

}  // namespace karst::nimba
