#include "links/nimba/stochastic/linear_difference.h"

#include <algorithm>

namespace karst::nimba {

LinearDifference compareLinear(const ModelData& first, const ModelData& other) {
  LinearDifference difference;
  difference.constant = other.constant - first.constant;
  for (int i = 0; i < first.rows; ++i)
    if (other.rhs[i] != first.rhs[i]) difference.rhs.emplace_back(i, other.rhs[i]);
  const SparseMatrix &a = first.matrix, &b = other.matrix;
  for (int j = 0; j < first.columns; ++j) {
    if (other.cost[j] != first.cost[j]) difference.cost.emplace_back(j, other.cost[j]);
    // Both list a column's rows in their order; a coefficient of 0 is left out.
    for (int k = a.start[j], l = b.start[j]; k < a.start[j + 1] || l < b.start[j + 1];) {
      const int rowA = k < a.start[j + 1] ? a.row[k] : first.rows;
      const int rowB = l < b.start[j + 1] ? b.row[l] : first.rows;
      const double valueA = rowA <= rowB ? a.value[k++] : 0, valueB = rowB <= rowA ? b.value[l++] : 0;
      if (valueA != valueB) difference.coefficients.push_back({std::min(rowA, rowB), j, valueB, valueA});
    }
  }
  return difference;
}

}  // namespace karst::nimba
