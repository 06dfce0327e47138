/*
 * Finds groups of variables whose squares and mutual products all have columns, and derives linear
 * rows from them that a given point violates. The constructor builds the groups once; `add` then
 * tests the point against each group's matrix and turns sufficiently negative eigenvalues into
 * rows. These rows are in the original columns and hold in any box, as the box only sets the scale
 * of the test.
 */
#include "links/nimba/global/semidefinite_cuts.h"

#include <map>

#include "links/nimba/lapack.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr size_t LARGEST_GROUP = 12;
constexpr double NOTABLE = 1e-5;  // by which a weighted square must be negative, in a box of length 1

}  // namespace

SemidefiniteCuts::SemidefiniteCuts(const Relations& form) {
  // The key has the smaller column first, and a square has the same column twice.
  std::map<std::pair<int, int>, int> products;
  for (const Relation& relation : form.relations) {
    if (relation.kind == Relation::Product)
      products[std::minmax(relation.first, relation.second)] = relation.result;
    if (relation.kind == Relation::Univariate &&
        form.functions[relation.function] == UnivariateFunction::power(2))
      products[{relation.first, relation.first}] = relation.result;
  }
  const auto productOf = [&](int a, int b) {
    const auto found = products.find(std::minmax(a, b));
    return found == products.end() ? -1 : found->second;
  };
  std::map<std::pair<int, int>, bool> isCovered;
  // A group starts from a pair not yet covered and takes in variables that have a square and a
  // product with each member. If xy, xz, yz and all squares exist, x and y start it, z joins, and
  // the other pairs start none. Without yz there are two groups, x with y and x with z.
  for (const auto& [pair, result] : products) {
    if (pair.first == pair.second || isCovered[pair] || productOf(pair.first, pair.first) < 0 ||
        productOf(pair.second, pair.second) < 0)
      continue;
    Group group{{pair.first, pair.second}, {}};
    for (const auto& [next, square] : products) {
      if (next.first != next.second || group.variables.size() == LARGEST_GROUP) continue;
      const auto joins = [&](int member) {
        return member != next.first && productOf(member, next.first) >= 0;
      };
      if (std::all_of(group.variables.begin(), group.variables.end(), joins))
        group.variables.push_back(next.first);
    }
    // The order (0,0), (1,0), (1,1), (2,0) must match the loops in `addFor`, which count through
    // `products` with `k`.
    for (size_t i = 0; i < group.variables.size(); ++i)
      for (size_t j = 0; j <= i; ++j) {
        group.products.push_back(productOf(group.variables[i], group.variables[j]));
        isCovered[std::minmax(group.variables[i], group.variables[j])] = true;
      }
    groups_.push_back(std::move(group));
  }
}

// The matrix of all products of (1, x), with x scaled to its range, is positive semidefinite. Where the
// point's matrix has a negative eigenvalue, the eigenvector gives a violated cut.
void SemidefiniteCuts::addFor(const Group& group, const Box& box, const std::vector<double>& point,
                              std::vector<BoundedRow>& rows) const {
  const int count = static_cast<int>(group.variables.size()), size = count + 1;
  std::vector<double> base(count), width(count), matrix(static_cast<size_t>(size) * size);
  for (int i = 0; i < count; ++i) {
    const Interval& values = box[group.variables[i]];
    const double length = values.high - values.low;
    // The least width avoids a division by zero for fixed variables.
    width[i] = std::isfinite(length) ? std::max(length, 1e-9) : scaleOf(point[group.variables[i]]);
    base[i] = point[group.variables[i]];
  }
  // Around the point itself the first row and column vanish, except for the 1.
  matrix[0] = 1;
  // With x = 1 in [0, 2] and a square column at 0.5, the entry is (0.5 - 1) / 4 = -0.125, which is
  // negative enough for a cut.
  for (int i = 0, k = 0; i < count; ++i)
    for (int j = 0; j <= i; ++j, ++k)
      matrix[(j + 1) * size + i + 1] = (point[group.products[k]] - base[i] * base[j]) / (width[i] * width[j]);
  std::vector<double> eigenvalues(size);
  // LAPACK reads just the lower triangle, the part filled above, and overwrites the matrix with
  // eigenvectors, one per column. Eigenvalues come in ascending order, so the loop below can stop
  // at the first that isn't negative enough.
  if (withWork([&](double* work, const int* length, int* info) {
        dsyev_("V", "L", &size, matrix.data(), &size, eigenvalues.data(), work, length, info);
      }))
    return;
  for (int e = 0; e < size && eigenvalues[e] < -NOTABLE; ++e) {
    // (sum of weight * (x - base) / width + rest)^2 >= 0, multiplied out
    const double* vector = matrix.data() + static_cast<size_t>(e) * size;
    std::vector<double> weight(count);
    double rest = vector[0];
    for (int i = 0; i < count; ++i) {
      weight[i] = vector[i + 1] / width[i];
      rest -= weight[i] * base[i];
    }
    // The constant rest^2 moves to the lower limit, loosened slightly for rounding. In the example
    // above the weight is 0.5 and the rest -0.5, so the row is 0.25 * square - 0.5x >= -0.25: the
    // tangent square >= 2x - 1.
    BoundedRow row{-rest * rest * (1 + 1e-13), UNLIMITED, {}};
    for (int i = 0, k = 0; i < count; ++i) {
      row.terms.push_back({group.variables[i], 2 * rest * weight[i]});
      for (int j = 0; j <= i; ++j, ++k)
        row.terms.push_back({group.products[k], (i == j ? 1 : 2) * weight[i] * weight[j]});
    }
    rows.push_back(std::move(row));
  }
}

void SemidefiniteCuts::add(const Box& box, const std::vector<double>& point,
                           std::vector<BoundedRow>& rows) const {
  for (const Group& group : groups_) addFor(group, box, point, rows);
}

}  // namespace karst::nimba
