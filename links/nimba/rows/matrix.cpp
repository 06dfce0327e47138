/*
 * Rearranges and cuts down a model's matrix, which is stored by column: the entries of column j
 * lie from start[j] up to start[j + 1]. Two functions give views by row, linearRows tells which
 * rows have no quadratic or nonlinear part, and partOf and keepRows make smaller models by mapping
 * old row numbers to new ones, with -1 for rows that go.
 */
#include "links/nimba/rows/matrix.h"

#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

SparseMatrix transposed(const SparseMatrix& matrix, int rows) {
  return columnWise(rows, [&](auto take) {
    for (int j = 0; j + 1 < static_cast<int>(matrix.start.size()); ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) take(j, matrix.row[k], matrix.value[k]);
  });
}

// Within a row the terms come in ascending order of columns. Entries set to 0 are left out.
std::vector<std::vector<LinearTerm>> termsByRow(const ModelData& data) {
  std::vector<std::vector<LinearTerm>> terms(data.rows);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      if (data.matrix.value[k] != 0) terms[data.matrix.row[k]].push_back({j, data.matrix.value[k]});
  return terms;
}

std::vector<bool> linearRows(const NBmodel& model, const ModelData& data) {
  std::vector<bool> linear(data.rows, true);
  // A negative row stands for the objective, which has no entry here.
  for (const QuadraticTerm& term : data.quadratic)
    if (term.row >= 0) linear[term.row] = false;
  for (const RowFunction& function : rowFunctions(model))
    if (function.row >= 0) linear[function.row] = false;
  return linear;
}

// `rowPlace` must hold -1 for every row on entry and keeps the new numbers afterwards. Quadratic
// terms, sets and semicontinuous columns are not carried over.
ModelData partOf(const ModelData& data, const std::vector<int>& rows, const std::vector<int>& columns,
                 std::vector<int>& rowPlace) {
  ModelData part;
  part.sense = data.sense;
  part.columns = static_cast<int>(columns.size());
  for (const int i : rows) {
    rowPlace[i] = part.rows++;
    part.rowType.push_back(data.rowType[i]);
    part.rhs.push_back(data.rhs[i]);
  }
  for (const int j : columns) {
    part.cost.push_back(data.cost[j]);
    part.lower.push_back(data.lower[j]);
    part.upper.push_back(data.upper[j]);
    part.columnType.push_back(data.columnType[j]);
    // Start values and priorities are optional, and an empty list stays empty.
    if (!data.start.empty()) part.start.push_back(data.start[j]);
    if (!data.priorities.empty()) part.priorities.push_back(data.priorities[j]);
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      if (rowPlace[data.matrix.row[k]] < 0) continue;
      part.matrix.row.push_back(rowPlace[data.matrix.row[k]]);
      part.matrix.value.push_back(data.matrix.value[k]);
    }
    part.matrix.start.push_back(static_cast<int>(part.matrix.row.size()));
  }
  return part;
}

// Works in place, which is possible because the place written never overtakes the one read.
void keepRows(ModelData& data, const std::vector<bool>& isKept) {
  SparseMatrix& matrix = data.matrix;
  std::vector<int> place(data.rows, -1);
  int rows = 0;
  for (int i = 0; i < data.rows; ++i) {
    if (!isKept[i]) continue;
    data.rowType[rows] = data.rowType[i];
    data.rhs[rows] = data.rhs[i];
    place[i] = rows++;
  }
  data.rows = rows;
  data.rowType.resize(rows);
  data.rhs.resize(rows);
  int kept = 0;
  for (int j = 0, k = 0; j < data.columns; ++j) {
    // The old end is read before start[j + 1] is overwritten, and k runs on across columns because
    // start[j] already holds its new value.
    for (const int end = matrix.start[j + 1]; k < end; ++k) {
      // Entries of 0 go too, even in rows that stay.
      if (place[matrix.row[k]] < 0 || matrix.value[k] == 0) continue;
      matrix.row[kept] = place[matrix.row[k]];
      matrix.value[kept++] = matrix.value[k];
    }
    matrix.start[j + 1] = kept;
  }
  matrix.row.resize(kept);
  matrix.value.resize(kept);
}

}  // namespace karst::nimba
