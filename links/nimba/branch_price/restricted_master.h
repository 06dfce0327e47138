#pragma once

#include <ClpSimplex.hpp>

#include "links/nimba/branch_price/block_split.h"

namespace karst::nimba {

// The restricted master problem of column generation: a linear program over the convex combinations of the
// blocks' points, and their rays, that satisfy the linking rows. Rows that the columns can't satisfy yet get
// artificial variables with a penalty cost.
class RestrictedMaster {
 public:
  RestrictedMaster(NBmodel& model, const ModelData& data, const BlockSplit& split,
                   const std::vector<double>& cost, double penalty);

  // Adds a column for a point or, with `isRay`, a ray of a block; values for the block's columns.
  void add(int block, const std::vector<double>& values, bool isRay);

  // Columns for points outside these bounds aren't used any more.
  void setBounds(const std::vector<double>& lower, const std::vector<double>& upper);

  // Artificial variables: at their penalty cost, fixed at 0, or as the only costs (phase 1).
  enum class Artificials { Penalised, Fixed, PhaseOne };
  void setArtificials(Artificials artificials);
  void raisePenalty() { penalty_ *= 2; }  // from the next `setArtificials` on

  // False when there is no optimum, for whatever reason.
  bool solve();
  double value() const { return simplex_.objectiveValue(); }
  double sumOfArtificials() const;

  // Duals of the linking rows, with the signs that their types allow, and of the blocks' convexity rows.
  std::vector<double> linkingDuals() const;
  double convexityDual(int block) const;

  // The master problem's solution in terms of the whole problem.
  std::vector<double> values() const;

  long iterations() const { return iterations_; }

 private:
  struct MasterColumn {
    int block;
    bool isRay;
    double cost;
    std::vector<std::pair<int, double>> values;  // that aren't 0, by column of the whole problem
  };

  bool keeps(const MasterColumn& extreme, const std::vector<double>& lower,
             const std::vector<double>& upper) const;

  const ModelData& data_;
  const BlockSplit& split_;
  const std::vector<double>& cost_;
  std::vector<int> placeOfRow_;  // among the linking rows
  ClpSimplex simplex_;
  int firstArtificial_, firstGenerated_;
  double penalty_;
  Artificials artificials_ = Artificials::Penalised;
  std::vector<MasterColumn> columns_;
  std::vector<int> blockOf_;  // of a column, -1 = none
  long iterations_ = 0;
};

}  // namespace karst::nimba
