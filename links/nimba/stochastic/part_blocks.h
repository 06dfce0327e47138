#pragma once

#include <memory>
#include <span>
#include <vector>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/stochastic/linear_difference.h"

namespace karst::nimba {

// How the rows and columns behind stage 0 fall apart into small blocks that have nothing in common.
struct PartBlocks {
  struct Block {
    std::vector<int> rows, columns;  // of the part
    std::vector<double> matrix;      // column after column
  };
  int ownColumns, ownRows;  // of stage 0
  std::vector<Block> blocks;
};

// Nothing when a block is large, or when the parts differ within the blocks in more than sides and costs.
std::unique_ptr<PartBlocks> findPartBlocks(const ModelData& first, int ownColumns, int ownRows,
                                           const std::vector<LinearDifference>& differences);

// A block has the same few optimal bases in all parts. Here are those that all solvers know.
struct BlockBases {
  struct Basis {
    std::vector<int> basic;       // places of columns; behind them those of rows with a slack
    std::vector<double> inverse;  // column after column
    std::vector<double> resting;  // value of each column that isn't basic
    std::vector<double> used;     // of each row, by these
  };
  explicit BlockBases(size_t blocks) : ofBlock(blocks) {}
  std::vector<int> counts() const;

  std::vector<std::vector<Basis>> ofBlock;
};

// Solves parts with stage 0 fixed, block by block. A block is solved once for each of its bases, and from
// then on a part costs multiplications with their inverses.
class BlockSolver {
 public:
  // `common` isn't to change but between the solves.
  BlockSolver(NBmodel& model, const ModelData& first, const PartBlocks& shape, const BlockBases& common);
  ~BlockSolver();

  // `bases` has the number of the basis that each block begins with, and then of the one that is optimal.
  // False when there is no optimum.
  bool solve(const double* stageZero, const LinearDifference& difference, std::span<unsigned char> bases);

  // Gives back the memory of its searches.
  void rest();

  // Moves the bases that it has found behind the `known` first ones of the common bases. `bases` has the
  // numbers of some parts; they get the new ones.
  void handOver(const std::vector<int>& known, BlockBases& common, std::vector<unsigned char>& bases);

  // What the last part came to, in terms of minimising and without the constant.
  double value() const { return value_; }
  const std::vector<double>& primal() const { return primal_; }
  const std::vector<double>& dual() const { return dual_; }
  const std::vector<double>& reducedCost() const { return reducedCost_; }

 private:
  using Basis = BlockBases::Basis;

  bool solveBlock(size_t which, unsigned char& number);
  bool apply(const PartBlocks::Block& block, const Basis& basis, double margin);
  void fill(const PartBlocks::Block& block);
  bool findBasis(const PartBlocks::Block& block, Basis& basis);

  NBmodel& model_;
  const ModelData& first_;
  const PartBlocks& shape_;
  const BlockBases& common_;
  CoinLog log_;
  std::unique_ptr<ClpSimplex> simplex_;
  const PartBlocks::Block* filledWith_ = nullptr;
  std::vector<std::vector<Basis>> found_;  // by block: those that aren't common yet, numbered behind these
  std::vector<unsigned char> latest_;      // by block: the basis that was optimal last
  std::vector<double> planned_;            // what the plan for stage 0 leaves of the first part's sides
  // Of the part in work.
  std::vector<double> side_, cost_;
  double value_ = 0;
  std::vector<double> primal_, dual_, reducedCost_;
};

}  // namespace karst::nimba
