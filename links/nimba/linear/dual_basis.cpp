/*
 * Judges by the shape of a linear program whether its dual is worth solving, and turns the basis
 * of the solved dual into one for the program itself. Rows here answer to the dual's first
 * columns, columns to its rows, and its further columns to bounds. What is basic there becomes
 * nonbasic here; the rest stays basic.
 */
#include "links/nimba/linear/dual_basis.h"

#include <ClpSimplex.hpp>
#include <algorithm>

namespace karst::nimba {

bool hasManyLongRows(const ModelData& data) {
  constexpr int manyRows = 1000, manyForEachColumn = 10, longRow = 10;
  const std::vector<int>& start = data.matrix.start;
  int columns = 0;  // without those that are only bounds in the dual
  for (int j = 0; j < data.columns; ++j) columns += start[j + 1] > start[j] + 1;
  // With 2000 rows, this takes at most 200 such columns and at least 20000 coefficients.
  return data.rows > manyRows && data.rows / manyForEachColumn >= columns &&
         data.matrix.value.size() / longRow >= static_cast<size_t>(data.rows) &&
         std::none_of(data.rhs.begin(), data.rhs.end(), isInfinite);
}

std::vector<unsigned char> basisFromDual(const ModelData& data, const ModelData& dual,
                                         const ClpSimplex& solved) {
  std::vector<unsigned char> states(static_cast<size_t>(data.columns) + data.rows, ClpSimplex::basic);
  for (int i = 0; i < data.rows; ++i)
    if (solved.getColumnStatus(i) == ClpSimplex::basic)
      states[data.columns + i] = data.rowType[i] == 'L'   ? ClpSimplex::atUpperBound
                                 : data.rowType[i] == 'G' ? ClpSimplex::atLowerBound
                                                          : ClpSimplex::isFixed;
  for (int j = 0; j < data.columns; ++j) {
    if (solved.getRowStatus(j) != ClpSimplex::basic) continue;
    const bool isFree = isInfinite(data.lower[j]) && isInfinite(data.upper[j]);
    // A column from -5 to 0 goes to its upper bound, one from 0 to 8 to its lower.
    const bool isBelow = data.upper[j] == 0 || isInfinite(data.lower[j]);
    states[j] = isFree ? ClpSimplex::isFree : isBelow ? ClpSimplex::atUpperBound : ClpSimplex::atLowerBound;
  }
  for (int k = data.rows; k < dual.columns; ++k) {
    if (solved.getColumnStatus(k) != ClpSimplex::basic) continue;
    const int j = dual.matrix.row[dual.matrix.start[k]];
    // The cost of such a dual column is the bound itself: with bounds 2 and 8, cost 8 means the
    // upper.
    states[j] = dual.cost[k] == data.lower[j] ? ClpSimplex::atLowerBound : ClpSimplex::atUpperBound;
  }
  return states;
}

}  // namespace karst::nimba
