#include "links/nimba/forms/search_form.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

constexpr double NO_LIMIT = std::numeric_limits<double>::max();

// Whether a row limits a column from above; from below otherwise.
bool limitsAbove(char rowType, double coefficient) {
  return (coefficient > 0) == (rowType == 'L');
}

}  // namespace

SearchForm::SearchForm(const ModelData& problem) : data_(problem), unit_(problem.columns, 1) {
  removeUnlockedColumns();
  scaleToFractionalCosts();
}

void SearchForm::restore(std::vector<double>& values) const {
  for (int j = 0; j < data_.columns; ++j) values[j] *= unit_[j];
  for (auto filler = fillers_.rbegin(); filler != fillers_.rend(); ++filler) {
    double lower = filler->lower, upper = filler->upper;
    for (const Row& row : filler->rows) {
      double rest = row.rhs, own = 0;
      for (const auto& [column, coefficient] : row.terms)
        if (column == filler->column)
          own = coefficient;
        else
          rest -= coefficient * values[column];
      if (limitsAbove(row.type, own))
        upper = std::min(upper, rest / own);
      else
        lower = std::max(lower, rest / own);
    }
    if (filler->type != 'C') {
      constexpr double rounding = 1e-9;
      lower = std::ceil(lower - rounding * std::max(1.0, std::abs(lower)));
      upper = std::floor(upper + rounding * std::max(1.0, std::abs(upper)));
    }
    values[filler->column] = std::min(std::max(0.0, lower), upper);
  }
}

// The MIP solver's preprocessing drops the rows that such a column can always satisfy, and later gives it any
// feasible value, also a fractional one; so column and rows are removed here and `restore` computes the
// value.
void SearchForm::removeUnlockedColumns() {
  const SparseMatrix& matrix = data_.matrix;
  std::vector<int> above(data_.columns), below(data_.columns);  // rows that limit the column
  const auto count = [&](int row, int column, double coefficient, int change) {
    const bool both = data_.rowType[row] == 'E', isAbove = limitsAbove(data_.rowType[row], coefficient);
    if (both || isAbove) above[column] += change;
    if (both || !isAbove) below[column] += change;
  };
  for (int j = 0; j < data_.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      if (matrix.value[k] != 0) count(matrix.row[k], j, matrix.value[k], 1);

  std::vector<bool> inSet(data_.columns);
  for (const SpecialSet& set : data_.sets)
    for (const int column : set.columns) inSet[column] = true;
  const auto isFiller = [&](int column) {
    return data_.cost[column] == 0 && !inSet[column] &&
           ((data_.upper[column] >= NB_INFINITY && above[column] == 0 && below[column] > 0) ||
            (data_.lower[column] <= -NB_INFINITY && below[column] == 0 && above[column] > 0));
  };
  std::vector<int> candidates;
  for (int j = 0; j < data_.columns; ++j)
    if (isFiller(j)) candidates.push_back(j);
  if (candidates.empty()) return;

  std::vector<std::vector<LinearTerm>> terms = termsByRow(data_);
  while (!candidates.empty()) {
    const int column = candidates.back();
    candidates.pop_back();
    if (!isFiller(column)) continue;
    double &lower = data_.lower[column], &upper = data_.upper[column];
    Filler filler{column, data_.columnType[column], lower, upper, {}};
    lower = upper = std::min(std::max(0.0, lower), upper);
    for (int k = matrix.start[column]; k < matrix.start[column + 1]; ++k) {
      const int row = matrix.row[k];
      if (terms[row].empty()) continue;
      for (const auto& [other, coefficient] : terms[row]) {
        count(row, other, coefficient, -1);
        if (isFiller(other)) candidates.push_back(other);
      }
      filler.rows.push_back({data_.rowType[row], data_.rhs[row], std::move(terms[row])});
      terms[row].clear();
      data_.rhs[row] = data_.rowType[row] == 'L' ? NO_LIMIT : -NO_LIMIT;
    }
    fillers_.push_back(std::move(filler));
  }
}

// The MIP solver's preprocessing declares a continuous column integer if its cost and coefficients are
// integer; the column is scaled so that its cost isn't. Alone between integers it has integral values anyway.
void SearchForm::scaleToFractionalCosts() {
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

}  // namespace karst::nimba
