#pragma once

#include <memory>
#include <span>
#include <vector>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/stochastic/linear_difference.h"

namespace karst::nimba {

// The small independent blocks into which a subproblem decomposes once the first stage is fixed.
struct SubproblemBlocks {
  struct Block {
    std::vector<int> rows, columns;  // of the subproblem
    std::vector<double> matrix;      // dense, column by column
  };
  int firstStageColumns;
  std::vector<Block> blocks;
};

// Null when a block is large, or when the subproblems' blocks differ in more than right-hand sides and costs.
std::unique_ptr<SubproblemBlocks> findSubproblemBlocks(const ModelData& first, int firstStageColumns,
                                                       int firstStageRows,
                                                       const std::vector<LinearDifference>& differences);

// A block has the same few optimal bases in all subproblems. These are the ones that all solvers know.
struct BlockBases {
  struct Basis {
    std::vector<int> basic;       // places of basic columns; slacks of rows are counted on behind the columns
    std::vector<double> inverse;  // of the basis matrix, column by column
    std::vector<double> nonbasicValue;     // of each column
    std::vector<double> nonbasicActivity;  // of each row, from the nonbasic columns
  };
  explicit BlockBases(size_t blocks) : ofBlock(blocks) {}
  std::vector<int> counts() const;

  std::vector<std::vector<Basis>> ofBlock;
};

// Solves subproblems with the first stage fixed, block by block. The simplex method runs once for each
// optimal basis of a block; from then on a subproblem costs multiplications with the inverses.
class BlockSolver {
 public:
  // `common` must change between the solves only.
  BlockSolver(NBmodel& model, const ModelData& first, const SubproblemBlocks& shape,
              const BlockBases& common);
  ~BlockSolver();

  // `bases` has the number of the basis that each block tries first, and gets that of the optimal one. False
  // when there is no optimum.
  bool solve(const double* firstStage, const LinearDifference& difference, std::span<unsigned char> bases);

  void freeSimplex();

  // Adds the bases that it has found to the common ones, of which there were `known` during the solve, but
  // none twice. `bases` has the basis numbers of some subproblems; they are updated.
  void handOver(const std::vector<int>& known, BlockBases& common, std::vector<unsigned char>& bases);

  // The last subproblem's solution, of the minimised objective without its constant.
  double value() const { return value_; }
  const std::vector<double>& primal() const { return primal_; }
  const std::vector<double>& dual() const { return dual_; }
  const std::vector<double>& reducedCost() const { return reducedCost_; }

 private:
  using Basis = BlockBases::Basis;

  bool solveBlock(size_t which, unsigned char& number);
  bool apply(const SubproblemBlocks::Block& block, const Basis& basis, double margin);
  void fill(const SubproblemBlocks::Block& block);
  bool findBasis(const SubproblemBlocks::Block& block, Basis& basis);

  NBmodel& model_;
  const ModelData& first_;
  const SubproblemBlocks& shape_;
  const BlockBases& common_;
  CoinLog log_;
  std::unique_ptr<ClpSimplex> simplex_;
  const SubproblemBlocks::Block* filledWith_ = nullptr;
  std::vector<std::vector<Basis>> found_;  // by block: not common yet, numbered behind the common ones
  std::vector<unsigned char> latest_;      // by block: the basis that was optimal last
  std::vector<double> remainingRhs_;  // the first subproblem's right-hand sides less the first stage's terms
  // Of the subproblem that is being solved.
  std::vector<double> rhs_, cost_;
  double value_ = 0;
  std::vector<double> primal_, dual_, reducedCost_;
};

}  // namespace karst::nimba
