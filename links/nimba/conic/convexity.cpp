#include <algorithm>
#include <cmath>
#include <span>

#include "links/nimba/conic/symmetric_factors.h"
#include "links/nimba/model.h"
#include "links/nimba/runs/solver_lock.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-9;  // of the eigenvalues, relative to the largest number
constexpr double SIZE = 1e3;       // of that number, so that the factors don't replace pivots

// Whether the matrix of a row's quadratic terms, times `sign`, is positive semidefinite: a sparse
// factorisation counts the negative eigenvalues, with a little more on the diagonal for rounding.
bool isSemidefinite(std::span<const QuadraticTerm> terms, double sign) {
  if (std::all_of(terms.begin(), terms.end(),
                  [](const QuadraticTerm& term) { return term.column1 == term.column2; }))
    return std::all_of(terms.begin(), terms.end(),
                       [&](const QuadraticTerm& term) { return sign * term.coefficient >= 0; });
  std::vector<int> columns;
  double largest = 0;
  for (const QuadraticTerm& term : terms) {
    columns.insert(columns.end(), {term.column1, term.column2});
    largest = std::max(largest, std::abs(term.coefficient));
  }
  sortUnique(columns);
  const auto placeOf = [&](int column) {
    return static_cast<int>(std::lower_bound(columns.begin(), columns.end(), column) - columns.begin());
  };
  const int size = static_cast<int>(columns.size());
  std::vector<int> rowIndices, columnIndices;
  std::vector<double> values;
  const auto add = [&](int row, int column, double value) {
    rowIndices.push_back(row);
    columnIndices.push_back(column);
    values.push_back(value);
  };
  for (const QuadraticTerm& term : terms)
    add(placeOf(term.column2), placeOf(term.column1), SIZE / largest * sign * term.coefficient);
  for (int i = 0; i < size; ++i) add(i, i, SIZE * ROUNDING);

  SymmetricFactors factors(rowIndices, columnIndices, std::vector<bool>(size, true));
  factors.values = std::move(values);
  return factors.factorize() && factors.negativePivots() == 0;
}

}  // namespace

bool quadraticIsConvex(const ModelData& data) {
  const SolverLock lock(SharedState::NonlinearAlgebra);
  for (size_t first = 0, end = 0; first < data.quadratic.size(); first = end) {
    const int row = data.quadratic[first].row;
    while (end < data.quadratic.size() && data.quadratic[end].row == row) ++end;
    if (row >= 0 && data.rowType[row] == 'E') return false;
    const double sign = row < 0 ? data.sense : data.rowType[row] == 'L' ? 1 : -1;
    if (!isSemidefinite({data.quadratic.data() + first, end - first}, sign)) return false;
  }
  return true;
}

}  // namespace karst::nimba
