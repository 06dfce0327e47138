// Orders of rows and columns that show the structure of a model: close to a lower triangle, or in blocks.
#include <algorithm>
#include <climits>
#include <numeric>
#include <set>

#include "links/nimba/branch_price/block_finder.h"
#include "links/nimba/runs/guarded_call.h"

namespace karst::nimba {

namespace {

// Both list old indices in their new order.
struct Order {
  std::vector<int> rows, columns;
};

// Always takes the row with the fewest columns that aren't placed yet, behind these columns. That finds a
// triangular order if there is one.
Order triangularOrder(const Lists& rows, int columns) {
  const Lists rowsOf = transposed(rows, columns);
  std::vector<int> missing(rows.size());
  std::vector<bool> placed(columns);
  std::set<std::pair<int, int>> waiting;
  // Sorted by the number of columns still missing, then by row, so ties go to the lowest row.
  // `missing` always has to agree with the entry in the set, since it is part of the key.
  for (size_t i = 0; i < rows.size(); ++i) waiting.emplace(missing[i] = int(rows[i].size()), int(i));
  Order order;
  auto place = [&](int column) {
    placed[column] = true;
    order.columns.push_back(column);
    // The key is built with the old count before the decrement takes effect, or the entry wouldn't
    // be found. Rows that have been taken have no entry any more and are passed over.
    for (int row : rowsOf[column])
      if (auto entry = waiting.extract({missing[row]--, row})) {
        entry.value().first = missing[row];
        waiting.insert(std::move(entry));
      }
  };
  while (!waiting.empty()) {
    int row = waiting.begin()->second;
    // Erased before its columns are placed, so that `place` doesn't put the row back. The rows {0,
    // 1}, {1}, {0, 1, 2} come out as 1, 0, 2 with the columns 1, 0, 2.
    waiting.erase(waiting.begin());
    for (int column : rows[row])
      if (!placed[column]) place(column);
    order.rows.push_back(row);
  }
  // What is still unplaced occurs in no row.
  for (int column = 0; column < columns; ++column)
    if (!placed[column]) order.columns.push_back(column);
  return order;
}

// Block by block, what links them last.
std::vector<int> orderByBlock(const std::vector<int>& blockOf) {
  std::vector<int> order(blockOf.size());
  std::iota(order.begin(), order.end(), 0);
  // Block 0 marks the linking rows and columns. The sort is stable, so the old order holds within
  // a block: the blocks 2, 0, 1, 2 give the order 2, 0, 3, 1.
  auto rank = [&](int i) { return blockOf[i] == 0 ? INT_MAX : blockOf[i]; };
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return rank(a) < rank(b); });
  return order;
}

// The two outputs are inverse to each other: the order 2, 0, 1 has the positions 1, 2, 0. Either
// may be null.
void give(const std::vector<int>& order, int* orderOut, int* positions) {
  for (size_t k = 0; k < order.size(); ++k) {
    if (orderOut) orderOut[k] = order[k];
    if (positions) positions[order[k]] = int(k);
  }
}

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBfindLtf(NBmodel* model, int* columnOrder, int* rowOrder, int* columnPositions, int* rowPositions) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  // Tested before the model's data are read.
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  return guardedCall([&]() -> int {
    Order order = triangularOrder(columnsOfRows(*model), model->data.columns);
    give(order.columns, columnOrder, columnPositions);
    give(order.rows, rowOrder, rowPositions);
    return NB_OK;
  });
}

int NBdisplayBlockStructure(NBmodel* model, int* blocks, int* columnOrder, int* rowOrder,
                            int* columnPositions, int* rowPositions) {
  using namespace karst::nimba;
  if (!model || !blocks) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  return guardedCall([&]() -> int {
    BlockStructure found = findBlocks(*model, *blocks);
    // Without blocks the outputs and the structure stored in the model stay as they were.
    if (found.blocks == 0) return NB_ERR_NO_DATA;
    give(orderByBlock(found.columns), columnOrder, columnPositions);
    give(orderByBlock(found.rows), rowOrder, rowPositions);
    // Moved last, since both orders are read from `found`.
    model->data.blocks = std::move(found);
    return NB_OK;
  });
}
}
