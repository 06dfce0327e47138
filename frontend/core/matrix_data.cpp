/*
 * Copies the engine's generated matrix out of pool blocks into vectors, and asks the engine for an
 * order that shows its structure. Reading goes in steps that build on each other: names are
 * loaded, then the column starts are copied, and the last start tells how many row numbers and
 * coefficients follow. The engine counts from 1 in these blocks, while the vectors count from 0. A
 * failure becomes a message number that goes to ERRMSH, and the caller gets nothing.
 */
#include "frontend/core/matrix_data.h"

#include <cstdlib>

#include "frontend/core/pool_block.h"

namespace karst {
namespace {

/// The number of a message, 0 = done.
enum Message { Done = 0, NoMemory = 175, NoNames = 191, NoPicture = 333, NoBlocks = 359 };

Message messageOf(int status) {
  return status == 0 ? Done : status == 2 ? NoMemory : NoPicture;
}

/// Kind 1 are columns, 0 rows.
Message readNames(EngineCalls& engine, int kind, std::vector<std::string>& names) {
  // One block holds the names back to back, the other where each one ends. With ends 4 and 9, the
  // first name is letters 0 to 3 and the second 4 to 8.
  PoolBlock text(engine), ends(engine);
  int count = 0, longest = 0, status = 0;
  GETNOPT(engine.pool, engine.state, &kind, text.handle(), ends.handle(), &count, &longest, &status);
  if (status != 0) return messageOf(status);
  const char* letters = text.elements<char>();
  const int* end = ends.elements<int>();
  for (int i = 0, start = 0; i < count; start = end[i++])
    names.emplace_back(letters + start, letters + end[i]);
  return Done;
}

Message read(EngineCalls& engine, MatrixData& matrix) {
  const int ownNames = 0;
  int status = 0;
  LOADNAMES(engine.pool, engine.state, &ownNames, &status);
  if (status != 0) return status == 2 ? NoNames : messageOf(status);
  // Done is 0, so the condition holds just for a failure, which stops the reading.
  for (const int kind : {1, 0})
    if (const Message message = readNames(engine, kind, kind == 1 ? matrix.columnNames : matrix.rowNames))
      return message;

  const int columns = engine.integerItem(StateItem::MatrixColumns);
  const int coefficientBlock = engine.integerItem(StateItem::MatrixCoefficients),
            rowBlock = engine.integerItem(StateItem::MatrixRowNumbers),
            startBlock = engine.integerItem(StateItem::MatrixColumnStarts);
  const int* starts = PoolBlock::elementsOf<int>(engine, startBlock);
  if (!starts) return NoMemory;
  // There is one start more than columns, and a sign is dropped. Starts 1, -4, 6 of two columns
  // become 0, 3, 5, so 5 coefficients follow.
  for (int i = 0; i <= columns; ++i) matrix.starts.push_back(std::abs(starts[i]) - 1);
  const int size = matrix.starts.back();
  const int* rows =
      PoolBlock::elementsOf<int>(engine, rowBlock);  // negative where the row is nonlinear in the column
  const double* coefficients = PoolBlock::elementsOf<double>(engine, coefficientBlock);
  // Rows count from 1 here, so 0 matches none and no sign is turned unless the model maximizes.
  const int turnedRow =
      engine.integerItem(StateItem::Maximizes) == 1 ? engine.integerItem(StateItem::ObjectiveRow) : 0;
  for (int i = 0; i < size; ++i) {
    const int row = std::abs(rows[i]);
    matrix.rows.push_back(row - 1);
    matrix.isNonlinear.push_back(rows[i] < 0);
    matrix.coefficients.push_back(row == turnedRow ? -coefficients[i] : coefficients[i]);
  }
  return Done;
}

}  // namespace

std::optional<MatrixData> readMatrix(EngineCalls& engine) {
  if (engine.integerItem(StateItem::MatrixColumns) == 0 || engine.integerItem(StateItem::MatrixRows) == 0)
    return {};
  MatrixData matrix;
  if (const int message = read(engine, matrix)) {
    ERRMSH(engine.pool, engine.state, &message);
    return {};
  }
  return matrix;
}

std::optional<MatrixArrangement> arrangeMatrix(EngineCalls& engine, MatrixOrder order, int blocks) {
  const int mode = int(order);
  PoolBlock columns(engine), rows(engine), columnPlaces(engine), rowPlaces(engine);
  MatrixArrangement arrangement;
  int status = 0;
  GETPERM(engine.pool, engine.state, &mode, &blocks, &arrangement.blocks, columns.handle(), rows.handle(),
          columnPlaces.handle(), rowPlaces.handle(), &status);
  // From Blocks1 on, an order without a single block is a failure as well; 3 leads to NoBlocks
  // below.
  if (status == 0 && order >= MatrixOrder::Blocks1 && arrangement.blocks == 0) status = 3;
  if (status != 0) {
    // Status 1 is lack of memory in this call, whereas messageOf() expects 2 for it, so that
    // function can't be used here.
    const int message = status == 1 ? NoMemory : status == 2 ? NoNames : NoBlocks;
    ERRMSH(engine.pool, engine.state, &message);
    return {};
  }
  const auto copy = [&](PoolBlock& block, int size, std::vector<int>& list) {
    // A block without elements leaves the list empty.
    const int* first = block.elements<int>();
    if (first) list.assign(first, first + size);
  };
  const int constraints = engine.integerItem(StateItem::MatrixRows) - 1;  // the objective is a row as well
  copy(columns, engine.integerItem(StateItem::MatrixColumns), arrangement.columns);
  copy(rows, constraints, arrangement.rows);
  copy(rowPlaces, constraints, arrangement.rowPlace);
  return arrangement;
}

}  // namespace karst
