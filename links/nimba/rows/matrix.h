#pragma once

#include <numeric>

#include "links/nimba/model.h"

namespace karst::nimba {

// The matrix of entries that `forEach` gives to its argument, a function of row, column and value. It is
// called twice. Within a column the entries keep their order.
template <class ForEach>
SparseMatrix columnWise(int columns, ForEach forEach) {
  SparseMatrix matrix;
  matrix.start.resize(columns + 1);
  forEach([&](int, int column, double) { ++matrix.start[column + 1]; });
  std::partial_sum(matrix.start.begin(), matrix.start.end(), matrix.start.begin());
  matrix.row.resize(matrix.start.back());
  matrix.value.resize(matrix.start.back());
  std::vector<int> next(matrix.start.begin(), matrix.start.end() - 1);
  forEach([&](int row, int column, double value) {
    const int place = next[column]++;
    matrix.row[place] = row;
    matrix.value[place] = value;
  });
  return matrix;
}

// The matrix by rows: what is called its rows here are the columns there.
SparseMatrix transposed(const SparseMatrix& matrix, int rows);

// The matrix by rows, without coefficients of 0; columns rise.
std::vector<std::vector<LinearTerm>> termsByRow(const ModelData& data);

// By row: whether it has neither quadratic terms nor a function.
std::vector<bool> linearRows(const NBmodel& model, const ModelData& data);

// The linear problem that these rows and columns make up, in this order. `rowPlace` is -1 for the rows that
// are left out, and gets the place of the others.
ModelData partOf(const ModelData& data, const std::vector<int>& rows, const std::vector<int>& columns,
                 std::vector<int>& rowPlace);

// Drops all other rows of a linear problem.
void keepRows(ModelData& data, const std::vector<bool>& isKept);

}  // namespace karst::nimba
