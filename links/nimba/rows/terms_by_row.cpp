/*
 * Regroups the matrix, stored by columns, by rows, and marks the rows that are purely linear.
 */
#include "links/nimba/rows/terms_by_row.h"

#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

std::vector<std::vector<LinearTerm>> termsByRow(const ModelData& data) {
  std::vector<std::vector<LinearTerm>> terms(data.rows);
  // Going through the columns in order is what makes the terms of each row rise by column without
  // sorting.
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      if (data.matrix.value[k] != 0) terms[data.matrix.row[k]].push_back({j, data.matrix.value[k]});
  return terms;
}

std::vector<bool> linearRows(const NBmodel& model, const ModelData& data) {
  std::vector<bool> linear(data.rows, true);
  // Terms and functions with a negative row belong to no row of the matrix and mark nothing.
  for (const QuadraticTerm& term : data.quadratic)
    if (term.row >= 0) linear[term.row] = false;
  if (model.nonlinear)
    for (const RowFunction& function : model.nonlinear->functions)
      if (function.row >= 0) linear[function.row] = false;
  return linear;
}

}  // namespace karst::nimba
