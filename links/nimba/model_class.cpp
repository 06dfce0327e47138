#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <span>

#include "links/nimba/nonlinear.h"

extern "C" void dpotrf_(const char* triangle, const int* n, double* matrix, const int* stride, int* info);

namespace karst::nimba {
namespace {

enum ModelClass {
  kLinear = 10,
  kQuadratic = 11,
  kNonlinear = 14,
  kLinearInteger = 15,
  kQuadraticInteger = 16,
  kNonlinearInteger = 19,
  kConvexQuadratic = 20,
  kConvexQuadraticInteger = 22,
};

// The largest group of columns, joined by quadratic terms, that is tested.
constexpr int kLargestGroup = 2000;

int rootOf(std::vector<int>& parent, int index) {
  while (parent[index] != index) index = parent[index] = parent[parent[index]];
  return index;
}

// Whether the matrix of a row's quadratic terms, times `sign`, has no negative eigenvalue. It falls into
// groups of columns that never meet; each is factorised by itself, with a little more on the diagonal for
// rounding.
bool isSemidefinite(std::span<const QuadraticTerm> terms, double sign) {
  std::vector<int> columns;
  for (const QuadraticTerm& term : terms) columns.insert(columns.end(), {term.column1, term.column2});
  std::sort(columns.begin(), columns.end());
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  const auto placeOf = [&](int column) {
    return static_cast<int>(std::lower_bound(columns.begin(), columns.end(), column) - columns.begin());
  };
  std::vector<int> parent(columns.size());
  std::iota(parent.begin(), parent.end(), 0);
  for (const QuadraticTerm& term : terms)
    parent[rootOf(parent, placeOf(term.column1))] = rootOf(parent, placeOf(term.column2));

  std::map<int, std::vector<const QuadraticTerm*>> groups;
  for (const QuadraticTerm& term : terms) groups[rootOf(parent, placeOf(term.column1))].push_back(&term);
  std::vector<int> size(columns.size()), placeInGroup(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) placeInGroup[i] = size[rootOf(parent, static_cast<int>(i))]++;
  for (const auto& [root, members] : groups) {
    const int n = size[root];
    if (n > kLargestGroup) return false;
    std::vector<double> matrix(static_cast<size_t>(n) * n);
    double largest = 0;
    for (const QuadraticTerm* term : members) {
      const int a = placeInGroup[placeOf(term->column1)], b = placeInGroup[placeOf(term->column2)];
      matrix[static_cast<size_t>(a) * n + b] = matrix[static_cast<size_t>(b) * n + a] =
          sign * term->coefficient;
      largest = std::max(largest, std::abs(term->coefficient));
    }
    for (int i = 0; i < n; ++i) matrix[static_cast<size_t>(i) * n + i] += 1e-10 * n * largest;
    int info = 0;
    dpotrf_("L", &n, matrix.data(), &n, &info);
    if (info != 0) return false;
  }
  return true;
}

bool quadraticIsConvex(const ModelData& data) {
  for (size_t first = 0, end = 0; first < data.quadratic.size(); first = end) {
    const int row = data.quadratic[first].row;
    while (end < data.quadratic.size() && data.quadratic[end].row == row) ++end;
    if (row >= 0 && data.rowType[row] == 'E') return false;
    const double sign = row < 0 ? data.sense : data.rowType[row] == 'L' ? 1 : -1;
    if (!isSemidefinite({data.quadratic.data() + first, end - first}, sign)) return false;
  }
  return true;
}

}  // namespace

int modelClass(const NBmodel& model) {
  const ModelData& data = model.data;
  const bool integer = isDiscrete(data);
  if (model.nonlinear) return integer ? kNonlinearInteger : kNonlinear;
  if (data.quadratic.empty()) return integer ? kLinearInteger : kLinear;
  if (isConvex(model)) return integer ? kConvexQuadraticInteger : kConvexQuadratic;
  return integer ? kQuadraticInteger : kQuadratic;
}

bool isDiscrete(const ModelData& data) {
  return !data.sets.empty() || !data.semiContinuous.empty() || !data.allDifferent.empty() ||
         std::any_of(data.columnType.begin(), data.columnType.end(), [](char type) { return type != 'C'; });
}

bool isConvex(const NBmodel& model) {
  if (model.nonlinear) return false;
  if (model.convexity < 0) model.convexity = quadraticIsConvex(model.data) ? 1 : 0;
  return model.convexity == 1;
}

std::vector<int> nonlinearColumns(const NBmodel& model) {
  std::vector<int> columns;
  for (const QuadraticTerm& term : model.data.quadratic) {
    columns.push_back(term.column1);
    columns.push_back(term.column2);
  }
  if (model.nonlinear)
    for (const RowFunction& function : model.nonlinear->functions)
      columns.insert(columns.end(), function.columns.begin(), function.columns.end());
  std::sort(columns.begin(), columns.end());
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return columns;
}

}  // namespace karst::nimba

extern "C" int NBcheckConvexity(NBmodel* model) {
  if (!model) return NB_ERR_ARGUMENT;
  return karst::nimba::isConvex(*model) ? NB_OK : NB_ERR_NOT_CONVEX;
}
