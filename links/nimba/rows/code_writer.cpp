/*
 * Turns a model's linear, quadratic and semidefinite data into postfix code. In the objective and
 * ordinary rows a number opens a running total on the stack, to which the terms are added one by
 * one. cut() ends a piece where the last one began to grow, so the objective is written first and
 * then the rows in order.
 */
#include "links/nimba/rows/code_writer.h"

#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

Instructions makeCode(const ModelData& data) {
  Instructions code;
  CodeWriter writer(code);
  auto next = data.quadratic.begin();  // they are sorted by row, the objective first
  // `next` moves through the sorted terms once for all calls, so rows must be asked for in
  // ascending order.
  const auto addProducts = [&](int row) {
    for (; next != data.quadratic.end() && next->row == row; ++next)
      writer.addTerm(next->column1 == next->column2 ? next->coefficient / 2 : next->coefficient,
                     next->column1, next->column2);
  };
  writer.pushNumber(data.constant);
  for (int j = 0; j < data.columns; ++j)
    if (data.cost[j] != 0) writer.addTerm(data.cost[j], j);
  addProducts(-1);
  code.objective = writer.cut();

  const SparseMatrix byRow = transposed(data.matrix, data.rows);
  for (int i = 0; i < data.rows; ++i) {
    const auto matrix = std::ranges::find(data.matrices, i, &SemidefiniteMatrix::row);
    if (matrix != data.matrices.end()) {
      writer.push({ScalarCode::EP_POSD, matrix->order, static_cast<int>(matrix->elements.size())});
      for (const auto& element : matrix->elements) writer.push({element.column, element.i, element.j});
    } else {
      // A row's code is its left side less its right side.
      writer.pushNumber(0 - data.rhs[i]);
      // In the transposed matrix `row` holds column numbers. 2x + 3y with right side 12 becomes
      // -12 + 2x + 3y.
      for (int k = byRow.start[i]; k < byRow.start[i + 1]; ++k) writer.addTerm(byRow.value[k], byRow.row[k]);
      addProducts(i);
    }
    code.rows.push_back(writer.cut());
  }
  return code;
}

}  // namespace karst::nimba
