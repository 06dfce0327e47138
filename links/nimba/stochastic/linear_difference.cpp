/*
 * Lists the numbers in which two linear models of the same shape differ, walking both matrices
 * column by column and then down the sides, and defines the order of such entries.
 */
#include "links/nimba/stochastic/linear_difference.h"

#include <algorithm>
#include <utility>

namespace karst::nimba {

// As unsigned, column -1 becomes the largest number and sorts last, while row -1 stays signed and
// comes before row 0.
bool operator<(const LinearEntry& a, const LinearEntry& b) {
  return std::pair(static_cast<unsigned>(a.column), a.row) <
         std::pair(static_cast<unsigned>(b.column), b.row);
}

std::vector<LinearEntry> compareLinear(const ModelData& first, const ModelData& other) {
  std::vector<LinearEntry> entries;
  const auto compare = [&](int row, int column, double a, double b) {
    if (a != b) entries.push_back({row, column, b});
  };
  const SparseMatrix &a = first.matrix, &b = other.matrix;
  for (int j = 0; j < first.columns; ++j) {
    compare(-1, j, first.cost[j], other.cost[j]);
    // Both list a column's rows in their order; a coefficient of 0 is left out.
    for (int k = a.start[j], l = b.start[j]; k < a.start[j + 1] || l < b.start[j + 1];) {
      // A list that has run out stands at row `first.rows`, behind all real rows, so the other
      // goes on alone. With rows 1 and 3 against row 3, row 1 is compared with 0, then 3 with 3.
      const int rowA = k < a.start[j + 1] ? a.row[k] : first.rows;
      const int rowB = l < b.start[j + 1] ? b.row[l] : first.rows;
      const double valueA = rowA <= rowB ? a.value[k++] : 0, valueB = rowB <= rowA ? b.value[l++] : 0;
      compare(std::min(rowA, rowB), j, valueA, valueB);
    }
  }
  compare(-1, -1, first.constant, other.constant);
  for (int i = 0; i < first.rows; ++i) compare(i, -1, first.rhs[i], other.rhs[i]);
  return entries;
}

}  // namespace karst::nimba
