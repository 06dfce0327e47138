#pragma once

#include <utility>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// How a linear model differs from another one with the same rows and columns.
struct LinearDifference {
  struct Coefficient {
    int row, column;
    double value, firstValue;
  };
  std::vector<std::pair<int, double>> cost, rhs;
  std::vector<Coefficient> coefficients;
  double constant = 0;  // more than the first one has
};

LinearDifference compareLinear(const ModelData& first, const ModelData& other);

}  // namespace karst::nimba
