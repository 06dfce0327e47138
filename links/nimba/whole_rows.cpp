/*
 * Tightens right-hand sides of rows whose columns are all integer, by rounding them to a multiple
 * of the step in which the left side moves. For example, 0.5x + 1.5y <= 1.2 is counted in halves:
 * the step is 0.5, 1.2 is 2.4 steps, and the limit becomes 1.
 */
#include "links/nimba/whole_rows.h"

#include <cmath>
#include <numeric>

namespace karst::nimba {
namespace {

constexpr double kRounding = 1e-9;

// Coefficients are whole numbers when they are counted in one of these fractions.
constexpr int kFractions[] = {1, 2, 4, 8, 10, 100, 1000, 10000};

bool isWhole(double value) {
  return std::abs(value - std::round(value)) <= kRounding * std::max(1.0, std::abs(value));
}

}  // namespace

bool tightenWholeRows(ModelData& data) {
  constexpr double kLargest = 1e9;
  constexpr size_t kFractionCount = std::size(kFractions);
  const SparseMatrix& matrix = data.matrix;
  std::vector<size_t> fraction(data.rows);  // kFractionCount: none fits
  const auto forEachTerm = [&](auto visit) {
    for (int j = 0; j < data.columns; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        if (matrix.value[k] != 0 && fraction[matrix.row[k]] < kFractionCount)
          visit(matrix.row[k], j, std::abs(matrix.value[k]));
  };
  forEachTerm([&](int row, int column, double size) {
    size_t& i = fraction[row];
    // A continuous column or a huge coefficient rules out the whole row; its step then stays 0.
    if (data.columnType[column] == 'C' || size > kLargest) i = kFractionCount;
    while (i < kFractionCount && !isWhole(size * kFractions[i])) ++i;
  });
  std::vector<long long> step(data.rows);
  forEachTerm([&](int row, int, double size) {
    // gcd(0, n) is n, so the first term sets the step.
    step[row] = std::gcd(step[row], std::llround(size * kFractions[fraction[row]]));
  });
  for (int i = 0; i < data.rows; ++i) {
    if (step[i] == 0) continue;
    const double unit = static_cast<double>(step[i]) / kFractions[fraction[i]], steps = data.rhs[i] / unit;
    // Numbers that are whole but for rounding stay as they are: floor would make 2 of
    // 2.9999999999.
    if (isWhole(steps) || std::abs(steps) > kLargest) continue;
    // An equation between two steps has no solution. Rows before it may already have been changed.
    if (data.rowType[i] == 'E') return false;
    data.rhs[i] = unit * (data.rowType[i] == 'L' ? std::floor(steps) : std::ceil(steps));
  }
  return true;
}

}  // namespace karst::nimba
