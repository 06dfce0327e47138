#include "links/nimba/forms/search_form.h"

#include <cmath>

namespace karst::nimba {

// The MIP solver's preprocessing declares a continuous column integer if its cost and coefficients are
// integer; the column is scaled so that its cost isn't. Alone between integers it has integral values anyway.
SearchForm::SearchForm(const ModelData& problem) : data_(problem), unit_(problem.columns, 1) {
  constexpr double finest = 1.0 / (1 << 20);
  const SparseMatrix& matrix = data_.matrix;
  const auto isWhole = [](double value) { return value == std::floor(value); };
  std::vector<int> fractional(data_.rows);  // terms and right-hand sides that may be
  for (int i = 0; i < data_.rows; ++i) fractional[i] = !isWhole(data_.rhs[i]);
  for (int j = 0; j < data_.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      fractional[matrix.row[k]] +=
          matrix.value[k] != 0 && (data_.columnType[j] == 'C' || !isWhole(matrix.value[k]));
  const auto isIntegral = [&](int column) {
    bool integral = isWhole(data_.lower[column]) && isWhole(data_.upper[column]);
    for (int k = matrix.start[column]; k < matrix.start[column + 1]; ++k)
      integral &= matrix.value[k] == 0 || (std::abs(matrix.value[k]) == 1 && fractional[matrix.row[k]] == 1);
    return integral;
  };
  for (int j = 0; j < data_.columns; ++j) {
    double& cost = data_.cost[j];
    if (data_.columnType[j] != 'C' || cost == 0 || isIntegral(j)) continue;
    double unit = 1;
    while (unit > finest && isWhole(cost * unit)) unit /= 2;
    cost *= unit;
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) data_.matrix.value[k] *= unit;
    for (double* bound : {&data_.lower[j], &data_.upper[j]})
      if (!isInfinite(*bound)) *bound /= unit;
    unit_[j] = unit;
  }
}

void SearchForm::restore(std::vector<double>& values) const {
  for (int j = 0; j < data_.columns; ++j) values[j] *= unit_[j];
}

}  // namespace karst::nimba
