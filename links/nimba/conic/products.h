/*
 * Vector and sparse matrix products for the solver's inner loops. The functions that add leave
 * what is already in their output and only add to it, so callers set it first; the output must not
 * be the vector that is multiplied.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// The maximum norm, 0 for an empty vector. NaN is passed over, since std::max keeps its first
// argument then.
inline double largest(const std::vector<double>& values) {
  double most = 0;
  for (const double value : values) most = std::max(most, std::abs(value));
  return most;
}

inline double product(const std::vector<double>& a, const std::vector<double>& b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
}

inline void addTo(std::vector<double>& sum, double factor, const std::vector<double>& values) {
  for (size_t i = 0; i < sum.size(); ++i) sum[i] += factor * values[i];
}

// out += factor * matrix * x, or with the matrix transposed.
inline void addProduct(const SparseMatrix& matrix, const std::vector<double>& x, double factor,
                       std::vector<double>& out) {
  for (size_t j = 0; j < x.size(); ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      out[matrix.row[k]] += factor * matrix.value[k] * x[j];
}
inline void addTransposed(const SparseMatrix& matrix, const std::vector<double>& z, double factor,
                          std::vector<double>& out) {
  for (size_t j = 0; j < out.size(); ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      out[j] += factor * matrix.value[k] * z[matrix.row[k]];
}
// The terms of a column stand together, so that one entry of `out` is written for all of them.
inline void addProduct(const std::vector<QuadraticTerm>& terms, const std::vector<double>& x, double factor,
                       std::vector<double>& out) {
  // Each term off the diagonal is given once but works on both sides: with terms (0,0): 2 and
  // (0,1): 3, x = (1, 2) gives 2 * 1 + 3 * 2 = 8 and 3 * 1 = 3. The term's row isn't looked at.
  for (size_t k = 0; k < terms.size();) {
    const int column = terms[k].column1;
    const double value = factor * x[column];
    double sum = 0;
    for (; k < terms.size() && terms[k].column1 == column; ++k) {
      const auto& [row, first, second, coefficient] = terms[k];
      sum += coefficient * x[second];
      if (second != column) out[second] += coefficient * value;
    }
    out[column] += factor * sum;
  }
}

}  // namespace karst::nimba
