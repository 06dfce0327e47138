/*
 * Fixes columns that affect neither the objective nor other columns for the lifetime of an object.
 * The constructor saves the bounds, finds such columns and gives them one value; the destructor
 * puts the saved bounds back, so changes made to bounds in between are lost and the model's data
 * must outlive the object.
 */
#include "links/nimba/forms/idle_columns.h"

#include <algorithm>

#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

IdleColumns::IdleColumns(NBmodel& model) : data_(model.data), lower_(data_.lower), upper_(data_.upper) {
  if (!model.nonlinear && data_.quadratic.empty() && !isDiscrete(data_)) return;
  if (!model.excluded.empty()) return;  // other solutions may differ in any column

  const SparseMatrix& matrix = data_.matrix;
  std::vector<int> terms(data_.rows);
  for (const int row : matrix.row) ++terms[row];
  std::vector<bool> isLimit = linearRows(model, data_), isIdle(data_.columns);
  // A linear row with a single entry merely limits its column, so it doesn't tie the column to
  // others.
  for (int i = 0; i < data_.rows; ++i) isLimit[i] = isLimit[i] && terms[i] == 1;

  for (int j = 0; j < data_.columns; ++j)
    isIdle[j] = data_.cost[j] == 0 &&
                std::all_of(matrix.row.begin() + matrix.start[j], matrix.row.begin() + matrix.start[j + 1],
                            [&](int row) { return isLimit[row]; });
  const auto use = [&](const std::vector<int>& columns) {
    for (const int column : columns) isIdle[column] = false;
  };
  use(nonlinearColumns(model));
  for (const SpecialSet& set : data_.sets) use(set.columns);
  for (const AllDifferent& set : data_.allDifferent) use(set.columns);
  for (const Cone& cone : data_.cones) use(cone.columns);
  for (const SemiContinuous& semi : data_.semiContinuous) isIdle[semi.column] = false;
  for (const SemidefiniteMatrix& semidefinite : data_.matrices)
    for (const auto& element : semidefinite.elements) isIdle[element.column] = false;
  if (std::find(isIdle.begin(), isIdle.end(), true) == isIdle.end()) return;

  // The rows with one entry still have to hold, so they are turned into bounds on a copy first.
  // The value is the one nearest to 0: 2 within 2 to 7, -1 within -5 to -1.
  ModelData limits = data_;
  if (!tightenBounds(limits, isLimit)) return;  // there is no solution
  for (int j = 0; j < data_.columns; ++j)
    if (isIdle[j])
      data_.lower[j] = data_.upper[j] = std::min(std::max(0.0, limits.lower[j]), limits.upper[j]);
}

IdleColumns::~IdleColumns() {
  data_.lower = std::move(lower_);
  data_.upper = std::move(upper_);
}

}  // namespace karst::nimba
