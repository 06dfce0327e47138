/*
 * Reads rows as lower bounds on the distance between two columns that aren't binary. A row gives
 * no relation unless it has exactly one such column on each side, with coefficients of equal size.
 */
#include "links/nimba/orders/order_relation.h"

#include <cmath>

#include "links/nimba/rows/integer_rows.h"

namespace karst::nimba {

std::vector<OrderRelation> orderRelations(const ModelData& data,
                                          const std::vector<std::vector<LinearTerm>>& rows) {
  std::vector<OrderRelation> relations;
  // Takes a row as `sign` times its terms <= `sign` times the right-hand side.
  const auto read = [&](int row, double sign) {
    const LinearTerm *before = nullptr, *after = nullptr;
    for (const LinearTerm& term : rows[row]) {
      if (isBinary(data, term.column)) continue;
      const LinearTerm*& place = sign * term.coefficient > 0 ? before : after;
      if (place) return;
      place = &term;
    }
    if (!before || !after || before->coefficient != -after->coefficient) return;
    // Dividing by the common coefficient turns 2x - 2y + 10b <= 4 into y >= x - 2 + 5b.
    const double unit = sign / std::abs(before->coefficient);
    OrderRelation& relation =
        relations.emplace_back(OrderRelation{before->column, after->column, -unit * data.rhs[row], {}});
    for (const LinearTerm& term : rows[row])
      if (isBinary(data, term.column)) relation.binaries.push_back({term.column, unit * term.coefficient});
  };
  for (int i = 0; i < data.rows; ++i) {
    // A row that is neither 'L' nor 'G' is read both ways and can give two relations.
    if (data.rowType[i] != 'G') read(i, 1);
    if (data.rowType[i] != 'L') read(i, -1);
  }
  return relations;
}

}  // namespace karst::nimba
