#pragma once

#include <optional>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// Integer knapsack problem, a single row with integer coefficients: solved by dynamic programming over the
// capacity.
class Knapsack {
 public:
  // Nothing where the block is no knapsack problem.
  static std::optional<Knapsack> of(const ModelData& block);

  enum class End { Solved, Infeasible, TooLarge };
  // Minimises `cost` between the bounds.
  End solve(const std::vector<double>& cost, const std::vector<double>& lower,
            const std::vector<double>& upper, std::vector<double>& values);

 private:
  struct Item {
    int column;
    double weight, gain;  // of all its units together
    double units;
  };

  std::vector<double> weights_;
  double capacity_ = 0;
  std::vector<Item> items_;
  std::vector<double> bestGain_;
  std::vector<char> taken_;
};

}  // namespace karst::nimba
