#pragma once

#include "links/nimba/branch_price/block_split.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// How a search by branch and price ended.
struct PriceSearchResult {
  enum class End {
    Finished,  // nothing better is left
    Stopped,   // the watch has said so
    Helpless,  // the blocks don't help here, or something went wrong: another solver has to go on
  };
  End end = End::Helpless;
  std::vector<double> best;  // the best solution found, empty when there is none
  double bound = 0;          // no solution is better
  int nodes = 0;
  int simplexIterations = 0;
};

// Searches the best solution of a linear problem with integer columns. In every node of the tree a master
// program mixes what the blocks propose at its prices, until no block has anything better to propose; that
// bounds the node more tightly than the continuous problem does.
//
// `relaxed` is the optimum of the continuous problem, with its duals. Only solutions whose costs, to be
// minimised, lie below `cutoff` count.
PriceSearchResult searchByPrices(NBmodel& model, const ModelData& data, const BlockSplit& split,
                                 const Solution& relaxed, double cutoff, RunWatch& watch);

// The bound that the blocks give at the prices of the continuous problem, in terms of minimising; -infinite
// when they give none.
double boundOfBlocks(NBmodel& model, const ModelData& data, const BlockSplit& split, const Solution& relaxed,
                     RunWatch& watch);

}  // namespace karst::nimba
