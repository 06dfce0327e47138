#include "links/nimba/conic/independent_equations.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-11;      // what may be left of numbers that cancel out,
constexpr double CONTRADICTION = 1e-7;  // and what is too much to be taken for an equation that holds
constexpr double MUCH_WORK = 1e8;       // multiplications

// Finds the equations that may be dependent. One with a column that no other has is independent, whatever the
// others are; without it, further ones may have such a column.
std::vector<int> findPossiblyDependent(const std::vector<LinearEquation>& equations, int columns) {
  std::vector<int> uses(columns), sums(columns);  // of the equations in which each column still stands
  const auto count = [&](int equation, int sign) {
    for (const LinearTerm& term : equations[equation].terms) {
      uses[term.column] += sign;
      sums[term.column] += sign * equation;
    }
  };
  const int all = static_cast<int>(equations.size());
  for (int i = 0; i < all; ++i) count(i, 1);
  std::vector<int> single;
  for (int j = 0; j < columns; ++j)
    if (uses[j] == 1) single.push_back(j);
  std::vector<bool> isFree(all);
  while (!single.empty()) {
    const int column = single.back();
    single.pop_back();
    if (uses[column] != 1) continue;
    const int equation = sums[column];
    isFree[equation] = true;
    count(equation, -1);
    for (const LinearTerm& term : equations[equation].terms)
      if (uses[term.column] == 1) single.push_back(term.column);
  }
  std::vector<int> candidates;
  for (int i = 0; i < all; ++i)
    if (!isFree[i]) candidates.push_back(i);
  return candidates;
}

}  // namespace

std::optional<std::vector<bool>> findIndependent(const std::vector<LinearEquation>& equations, int columns) {
  std::vector<bool> isIndependent(equations.size(), true);
  std::vector<int> candidates = findPossiblyDependent(equations, columns);
  std::stable_sort(candidates.begin(), candidates.end(),
                   [&](int a, int b) { return equations[a].terms.size() < equations[b].terms.size(); });

  // Gaussian elimination: each equation without the pivots of those before it.
  struct Reduced {
    int pivot;
    std::vector<LinearTerm> others;  // where the pivot is 1
    double rhs, size;                // size: of the numbers behind the right-hand side
  };
  std::vector<Reduced> reduced;
  std::vector<double> row(columns), sizes(columns);
  double work = 0;
  for (const int i : candidates) {
    std::fill(row.begin(), row.end(), 0.0);
    std::fill(sizes.begin(), sizes.end(), 0.0);
    double most = 0;
    for (const LinearTerm& term : equations[i].terms) most = std::max(most, std::abs(term.coefficient));
    if (most == 0) most = 1;
    for (const LinearTerm& term : equations[i].terms) {
      row[term.column] += term.coefficient / most;
      sizes[term.column] = 1;
    }
    double rhs = equations[i].rhs / most, size = std::abs(rhs);
    for (const Reduced& known : reduced) {
      const double factor = row[known.pivot];
      if (factor == 0) continue;
      row[known.pivot] = 0;
      for (const auto& [column, coefficient] : known.others) {
        row[column] -= factor * coefficient;
        sizes[column] = std::max(sizes[column], std::abs(factor * coefficient));
        if (std::abs(row[column]) < ROUNDING * sizes[column]) row[column] = 0;
      }
      rhs -= factor * known.rhs;
      size = std::max(size, std::abs(factor) * known.size);
      work += known.others.size();
    }
    work += columns + reduced.size();
    if (work > MUCH_WORK) break;

    int pivot = 0;
    for (int j = 0; j < columns; ++j)
      if (std::abs(row[j]) > std::abs(row[pivot])) pivot = j;
    if (columns == 0 || row[pivot] == 0) {
      if (std::abs(rhs) > CONTRADICTION * std::max(1.0, size)) return std::nullopt;
      isIndependent[i] = false;
      continue;
    }
    Reduced& next = reduced.emplace_back(Reduced{pivot, {}, rhs / row[pivot], size / std::abs(row[pivot])});
    for (int j = 0; j < columns; ++j)
      if (j != pivot && row[j] != 0) next.others.push_back({j, row[j] / row[pivot]});
  }
  return isIndependent;
}

}  // namespace karst::nimba
