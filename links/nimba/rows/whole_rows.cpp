#include "links/nimba/rows/whole_rows.h"

#include <cmath>
#include <numeric>

namespace karst::nimba {
namespace {

// Coefficients are whole numbers when they are counted in one of these fractions. Each divides the next, so
// that what is whole in one is so in all that follow.
constexpr int FRACTIONS[] = {1, 2, 4, 8, 40, 200, 1000, 10000};
constexpr size_t NONE = std::size(FRACTIONS);
constexpr double LARGEST = 1e9;

bool isAlmostWhole(double value) {
  return std::abs(value - std::round(value)) <= 1e-12 * std::max(1.0, std::abs(value));
}

// A limit this close to a multiple may be meant to be one.
bool isNear(double limit, double multiple) {
  return std::abs(limit - multiple) <= std::max(1e-6, 1e-9 * std::abs(limit));
}

}  // namespace

bool tightenWholeRows(ModelData& data) {
  const SparseMatrix& matrix = data.matrix;
  std::vector<size_t> fraction(data.rows);
  const auto forEachTerm = [&](auto visit) {
    for (int j = 0; j < data.columns; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        if (matrix.value[k] != 0 && fraction[matrix.row[k]] != NONE)
          visit(matrix.row[k], j, std::abs(matrix.value[k]));
  };
  forEachTerm([&](int row, int column, double size) {
    size_t& i = fraction[row];
    if (data.columnType[column] == 'C' || size > LARGEST) i = NONE;
    while (i != NONE && !isAlmostWhole(size * FRACTIONS[i])) ++i;
  });
  std::vector<long long> step(data.rows);
  forEachTerm([&](int row, int, double size) {
    step[row] = std::gcd(step[row], std::llround(size * FRACTIONS[fraction[row]]));
  });
  for (int i = 0; i < data.rows; ++i) {
    if (step[i] == 0) continue;
    const double unit = static_cast<double>(step[i]) / FRACTIONS[fraction[i]], steps = data.rhs[i] / unit;
    if (std::abs(steps) > LARGEST || isNear(data.rhs[i], unit * std::round(steps))) continue;
    if (data.rowType[i] == 'E') return false;
    data.rhs[i] = unit * (data.rowType[i] == 'L' ? std::floor(steps) : std::ceil(steps));
  }
  return true;
}

double objectiveStep(const ModelData& data) {
  for (const double scale : {1.0, 10.0, 100.0, 1000.0}) {
    long long step = 0;
    bool whole = true;
    for (int j = 0; whole && j < data.columns; ++j) {
      if (data.cost[j] == 0) continue;
      const double scaled = data.cost[j] * scale;
      whole = data.columnType[j] != 'C' && std::abs(scaled) <= LARGEST && isAlmostWhole(scaled) &&
              std::round(scaled) != 0;
      step = std::gcd(step, std::llround(scaled));
    }
    if (whole) return static_cast<double>(step) / scale;
  }
  return 0;
}

}  // namespace karst::nimba
