#pragma once

#include <ClpSimplex.hpp>

#include "links/nimba/branch_price/block_split.h"

namespace karst::nimba {

// The restricted master problem of column generation: the linear program that mixes what the blocks propose
// so that the linking rows hold. Rows that proposals can't satisfy yet are helped out at a price.
class BlockMaster {
 public:
  BlockMaster(NBmodel& model, const ModelData& data, const BlockSplit& split, const std::vector<double>& cost,
              double price);

  // Takes a point of a block, or a way that has no end; values for the block's columns.
  void add(int block, const std::vector<double>& values, bool isWay);

  // Proposals that leave these bounds aren't used any more.
  void setBounds(const std::vector<double>& lower, const std::vector<double>& upper);

  // How the rows are helped out: at the price, not at all, or with nothing else that costs.
  enum class Help { Priced, None, Only };
  void setHelp(Help help);
  void raisePrice() { price_ *= 2; }  // from the next change of help on

  // False when there is no optimum, for whatever reason.
  bool solve();
  double value() const { return simplex_.objectiveValue(); }
  double helpInUse() const;

  // Prices of the linking rows, with the signs that their types allow, and of the blocks.
  std::vector<double> rowPrices() const;
  double blockPrice(int block) const;

  // What the mix of proposals means for the whole problem.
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
