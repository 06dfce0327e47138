#pragma once

#include <ClpSimplex.hpp>

#include "links/nimba/branch_price/block_split.h"

namespace karst::nimba {

// The restricted master problem of column generation: a linear program over the convex combinations of the
// blocks' points, and their rays, that satisfy the linking rows. Rows that the columns can't satisfy yet get
// artificial variables with a penalty cost.
class BlockMaster {
 public:
  BlockMaster(NBmodel& model, const ModelData& data, const BlockSplit& split, const std::vector<double>& cost,
              double price);

  // Adds a column for a point or, with `isWay`, a ray of a block; values for the block's columns.
  void add(int block, const std::vector<double>& values, bool isWay);

  // Columns for points outside these bounds aren't used any more.
  void setBounds(const std::vector<double>& lower, const std::vector<double>& upper);

  // Artificial variables: at their penalty cost, fixed at 0, or as the only costs (phase 1).
  enum class Help { Priced, None, Only };
  void setHelp(Help help);
  void raisePrice() { price_ *= 2; }  // from the next `setHelp` on

  // False when there is no optimum, for whatever reason.
  bool solve();
  double value() const { return simplex_.objectiveValue(); }
  double helpInUse() const;

  // Duals of the linking rows, with the signs that their types allow, and of the blocks' convexity rows.
  std::vector<double> rowPrices() const;
  double blockPrice(int block) const;

  // The master problem's solution in terms of the whole problem.
  std::vector<double> values() const;

  long iterations() const { return iterations_; }

 private:
  struct Proposal {
    int block;
    bool isWay;
    double cost;
    std::vector<std::pair<int, double>> values;  // that aren't 0, by column of the whole problem
  };

  bool keeps(const Proposal& proposal, const std::vector<double>& lower,
             const std::vector<double>& upper) const;

  const ModelData& data_;
  const BlockSplit& split_;
  const std::vector<double>& cost_;
  std::vector<int> placeOfRow_;  // among the linking rows
  ClpSimplex simplex_;
  int firstHelp_, firstProposal_;
  double price_;
  Help help_ = Help::Priced;
  std::vector<Proposal> proposals_;
  std::vector<int> blockOf_;  // of a column, -1 = none
  long iterations_ = 0;
};

}  // namespace karst::nimba
