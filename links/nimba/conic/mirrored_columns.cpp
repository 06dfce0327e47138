/*
 * Takes columns out of a model that an equation of two terms ties to an element of a semidefinite
 * matrix, and puts them back into the solution. `find` collects such pairs and adds the cost,
 * bounds, coefficients and quadratic terms of the column that goes to those of the one that stays,
 * without renumbering anything. After the smaller model is solved, `completeValues` has to run
 * before `completeDuals`, which reads the values of both columns and needs the model as it was
 * given.
 */
#include "links/nimba/conic/mirrored_columns.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <tuple>
#include <utility>

#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

using Pair = MirroredColumns::Pair;

std::vector<Pair> findPairs(const ModelData& data) {
  enum Place : char { OUTSIDE, IN_MATRIX, IN_CONE, IN_PAIR };
  std::vector<Place> place(data.columns, OUTSIDE);
  for (const SemidefiniteMatrix& matrix : data.matrices)
    for (const SemidefiniteMatrix::Element& element : matrix.elements) place[element.column] = IN_MATRIX;
  // Cones come second, so a column in both a matrix and a cone counts as IN_CONE and can't be part
  // of a pair.
  for (const Cone& cone : data.cones)
    for (const int column : cone.columns) place[column] = IN_CONE;

  struct Terms {
    int count = 0, columns[2] = {};
    double sum = 0;
  };
  std::vector<Terms> terms(data.rows);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      Terms& row = terms[data.matrix.row[k]];
      if (row.count < 2) row.columns[row.count] = j;
      ++row.count;
      row.sum += data.matrix.value[k];
    }
  // A count of 0 rules out rows with quadratic terms, which don't simply make two columns equal.
  for (const QuadraticTerm& term : data.quadratic)
    if (term.row >= 0) terms[term.row].count = 0;

  std::vector<Pair> pairs;
  for (int i = 0; i < data.rows; ++i) {
    // The coefficients must cancel exactly: 2x - 2y = 0 passes, while 2x - y = 0 has the sum 1.
    if (terms[i].count != 2 || terms[i].sum != 0 || data.rhs[i] != 0 || data.rowType[i] != 'E') continue;
    auto [kept, gone] = terms[i].columns;
    if (place[kept] != IN_MATRIX) std::swap(kept, gone);
    if (place[kept] != IN_MATRIX || place[gone] != OUTSIDE) continue;
    // Keeps a second row from removing the same column again. The kept one stays IN_MATRIX and may
    // serve several pairs.
    place[gone] = IN_PAIR;
    pairs.push_back({i, kept, gone});
  }
  return pairs;
}

SparseMatrix joinColumns(const ModelData& given, const std::vector<int>& representative) {
  const SparseMatrix& matrix = given.matrix;
  std::vector<std::map<int, double>> joined(given.columns);
  for (int j = 0; j < given.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      joined[representative[j]][matrix.row[k]] += matrix.value[k];
  // The two coefficients of a pair's row add up to 0 and are left out, which empties the row.
  return columnWise(given.columns, [&](auto take) {
    for (int j = 0; j < given.columns; ++j)
      for (const auto& [row, value] : joined[j])
        if (value != 0) take(row, j, value);
  });
}

std::vector<QuadraticTerm> joinTerms(const std::vector<QuadraticTerm>& given,
                                     const std::vector<int>& representative) {
  std::map<std::tuple<int, int, int>, double> joined;
  for (const QuadraticTerm& term : given) {
    const auto [first, last] = std::minmax(representative[term.column1], representative[term.column2]);
    const bool isNewSquare = first == last && term.column1 != term.column2;
    // A square counts half, as its derivative in `completeDuals` shows: 3xy becomes 3x² where y =
    // x, and that is stored as 6.
    joined[{term.row, first, last}] += (isNewSquare ? 2 : 1) * term.coefficient;
  }
  std::vector<QuadraticTerm> terms;
  for (const auto& [place, coefficient] : joined)
    if (coefficient != 0)
      terms.push_back({std::get<0>(place), std::get<1>(place), std::get<2>(place), coefficient});
  return terms;
}

}  // namespace

std::optional<MirroredColumns> MirroredColumns::find(const ModelData& given) {
  if (given.matrices.empty()) return std::nullopt;
  std::vector<Pair> pairs = findPairs(given);
  if (pairs.empty()) return std::nullopt;
  MirroredColumns result{given, std::move(pairs)};
  ModelData& data = result.data;
  std::vector<int> representative(data.columns);
  std::iota(representative.begin(), representative.end(), 0);
  for (const auto& [row, kept, gone] : result.pairs) {
    representative[gone] = kept;
    data.cost[kept] += std::exchange(data.cost[gone], 0);
    // The kept column has to respect both ranges: [0, 5] and [1, 9] leave [1, 5].
    data.lower[kept] = std::max(data.lower[kept], data.lower[gone]);
    data.upper[kept] = std::min(data.upper[kept], data.upper[gone]);
  }
  data.matrix = joinColumns(given, representative);
  data.quadratic = joinTerms(given.quadratic, representative);
  return result;
}

void MirroredColumns::completeValues(std::vector<double>& values) const {
  for (const auto& [row, kept, gone] : pairs) values[gone] = values[kept];
}

void MirroredColumns::completeDuals(const ModelData& given, Solution& solution) const {
  std::vector<double> left = given.cost;
  for (const auto& [row, column1, column2, coefficient] : given.quadratic) {
    const double worth = coefficient * (row < 0 ? 1 : -solution.dual[row]);
    left[column1] += worth * solution.primal[column2];
    if (column1 != column2) left[column2] += worth * solution.primal[column1];
  }
  // With 5 from cost and quadratic terms, 2 taken by other rows and own = -1, the dual is (5 - 2)
  // / -1 = -3. A column that is gone stands in one pair's row only, so the pairs' order doesn't
  // matter.
  for (const auto& [row, kept, gone] : pairs) {
    double own = 0;
    for (int k = given.matrix.start[gone]; k < given.matrix.start[gone + 1]; ++k) {
      if (given.matrix.row[k] == row)
        own = given.matrix.value[k];
      else
        left[gone] -= given.matrix.value[k] * solution.dual[given.matrix.row[k]];
    }
    solution.dual[row] = left[gone] / own;
    solution.reducedCost[gone] = 0;
  }
}

}  // namespace karst::nimba
