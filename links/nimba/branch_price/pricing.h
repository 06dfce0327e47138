#pragma once

#include <ClpSimplex.hpp>
#include <functional>
#include <memory>
#include <optional>

#include "links/nimba/branch_price/block_split.h"
#include "links/nimba/integer/knapsack.h"

namespace karst::nimba {

// The pricing problem of column generation: the best point of one block under changing costs and bounds. Each
// has solvers of its own, so that several can run at once.
class PricingProblem {
 public:
  enum class End { Solved, Infeasible, Unbounded, Stopped };
  struct Answer {
    End end = End::Stopped;
    double bound = 0;            // no point costs less
    std::vector<double> values;  // of the block's columns: the best point, or a ray
  };

  PricingProblem(NBmodel& model, const ModelData& whole, const Block& block);

  using ShallStop = std::function<bool()>;

  // Minimises `cost` between the bounds; each has one entry for each column of the whole problem.
  Answer solve(const std::vector<double>& cost, const std::vector<double>& lower,
               const std::vector<double>& upper, const ShallStop& shallStop);

 private:
  Answer solveLinear(const ShallStop& shallStop);
  Answer searchTree(const ShallStop& shallStop);
  bool isIntegral(const std::vector<double>& values) const;

  std::vector<int> columns_;
  ModelData data_;  // with the costs and bounds of the last call
  std::optional<Knapsack> knapsack_;
  std::unique_ptr<ClpSimplex> simplex_;
};

}  // namespace karst::nimba
