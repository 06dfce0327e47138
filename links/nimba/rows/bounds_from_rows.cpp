/*
 * Narrows the bounds of columns: what a row's right-hand side leaves over when its other terms are
 * as small as they can be limits each term. tightenBounds() rounds the bounds of integer columns,
 * then makes passes with one RowSide for each direction of the rows. All of this writes into
 * `data` in place, so bounds may have changed even where the result is false.
 */
#include "links/nimba/rows/bounds_from_rows.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr int MOST_PASSES = 5;
constexpr double ROUNDING = 1e-9, CONTRADICTION = 1e-6;

// The least value that a row's terms can add up to; infinite ones are counted apart.
struct LeastActivity {
  double sum = 0, size = 1;
  int infinite = 0;

  void add(double term) {
    if (isInfinite(term)) {
      ++infinite;
    } else {
      sum += term;
      size = std::max(size, std::abs(term));
    }
  }
  // Without one of the terms.
  double without(double term) const {
    // With the terms 3 and -infinity, the others of the infinite one add up to 3, while those of
    // the 3 have no limit.
    if (isInfinite(term)) return infinite == 1 ? sum : -NB_INFINITY;
    return infinite == 0 ? sum - term : -NB_INFINITY;
  }
};

// Takes a row as `sign` times its terms <= `sign` times the right-hand side.
class RowSide {
 public:
  RowSide(ModelData& data, double sign) : data_(data), sign_(sign), least_(data.rows) {
    forEachTerm([&](int row, int, double, double term) { least_[row].add(term); });
  }

  bool tighten(const std::vector<bool>& linearRows) {
    const char otherSide = sign_ > 0 ? 'G' : 'L';
    bool possible = true;
    for (int i = 0; i < data_.rows; ++i)
      if (linearRows[i] && data_.rowType[i] != otherSide && least_[i].infinite == 0)
        possible &= least_[i].sum <= sign_ * data_.rhs[i] + CONTRADICTION * sizeOf(i);
    forEachTerm([&](int row, int column, double coefficient, double term) {
      if (!linearRows[row] || data_.rowType[row] == otherSide) return;
      const double others = least_[row].without(term);
      if (isInfinite(others)) return;
      // With x >= 0, y >= 2 and 2x + 3y <= 12, the others of x come to 6, so x <= 3. A negative
      // coefficient makes it a lower bound.
      const double limit = (sign_ * data_.rhs[row] - others) / coefficient;
      const double tolerance = ROUNDING * sizeOf(row) / std::abs(coefficient);
      possible &= move(column, coefficient > 0 ? 1 : -1, limit, tolerance);
    });
    return possible;
  }

  bool changed = false;

 private:
  double sizeOf(int row) const { return std::max(least_[row].size, std::abs(data_.rhs[row])); }

  template <class Visit>
  void forEachTerm(Visit visit) {
    const SparseMatrix& matrix = data_.matrix;
    for (int j = 0; j < data_.columns; ++j) {
      // Copies, since move() changes the bounds during the visit: without() must take off the very
      // term that the constructor added. Bounds moved in other columns leave least_ too low, which
      // only weakens the limits.
      const double lower = data_.lower[j], upper = data_.upper[j];
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
        const double coefficient = sign_ * matrix.value[k];
        if (coefficient == 0) continue;
        const double bound = coefficient > 0 ? lower : upper;
        visit(matrix.row[k], j, coefficient, isInfinite(bound) ? -NB_INFINITY : coefficient * bound);
      }
    }
  }

  // Moves an upper bound (side 1), or a lower one (-1): the upper bound of the column's negative.
  bool move(int column, double side, double limit, double tolerance) {
    double& bound = side > 0 ? data_.upper[column] : data_.lower[column];
    const double other = side * (side > 0 ? data_.lower[column] : data_.upper[column]);
    // From here on both sides read as upper bounds: x >= 2.3 is -x <= -2.3, which becomes -3 for
    // an integer column, so x >= 3.
    limit *= side;
    if (data_.columnType[column] != 'C') limit = std::floor(limit + std::max(tolerance, CONTRADICTION));
    if (limit >= side * bound - tolerance) return true;
    const double size = scaleOf(limit);
    // A smaller gain is kept but calls for no further pass.
    changed |= side * bound - limit > 1e-3 * size;
    // Stops at the other bound, so that the two don't cross; the return value tells of a
    // contradiction.
    bound = side * std::max(limit, other);
    return limit >= other - CONTRADICTION * size - tolerance;
  }

  ModelData& data_;
  double sign_;
  std::vector<LeastActivity> least_;
};

}  // namespace

bool tightenBounds(ModelData& data, const std::vector<bool>& linearRows) {
  for (int j = 0; j < data.columns; ++j) {
    if (data.columnType[j] != 'C') {
      data.lower[j] = std::ceil(data.lower[j] - CONTRADICTION);
      data.upper[j] = std::floor(data.upper[j] + CONTRADICTION);
    }
    if (data.lower[j] > data.upper[j]) return false;
  }
  bool changed = true;
  for (int pass = 0; changed && pass < MOST_PASSES; ++pass) {
    changed = false;
    for (const double sign : {1.0, -1.0}) {
      // Made anew for each sign, so that its sums start from the bounds just moved.
      RowSide side(data, sign);
      if (!side.tighten(linearRows)) return false;
      changed |= side.changed;
    }
  }
  return true;
}

}  // namespace karst::nimba
