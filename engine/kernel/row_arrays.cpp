/*
 * Resizes the arrays that hold an entry for each row, and gives the entries of new rows their
 * starting values. reserveRows asks sizeRowArrays for at least 256 rows and then fills those above
 * the old capacity; sizeRowArrays alone sets no values.
 */
#include <algorithm>

#include "engine/kernel/kernel.h"

namespace karst {
namespace {

void fill(KSTTYPE& ks, Block<int> array, int first, int last, int value) {
  if (array.handle == 0) return;
  const View<int> values = view(ks, array);
  for (int row = first; row <= last; ++row) values[row] = value;
}

}  // namespace

int sizeRowArrays(KSTTYPE& ks, std::int64_t rows) {
  Rows& r = ks.rows;
  int status = POOL_DONE;
  // After the first failure the later calls do nothing, so the status returned is that of the
  // array that failed.
  const auto size = [&](auto& array, std::int64_t n) {
    if (status == POOL_DONE) status = resize(ks, array, n);
  };
  // One entry more than rows, since the stretch of row k ends where entry k + 1 begins.
  size(r.firstIndexValue, rows == 0 ? 0 : rows + 1);
  for (Block<int>* array : {&r.firstCodeWord, &r.rowRelation, &r.rowAtPosition, &r.positionOfRow,
                            &r.nameEntry, &r.firstColumn, &r.rowVariableCount})
    size(*array, rows);
  // With 0 rows these are resized too, whether or not the model has stages now.
  if (ks.stochastic.stageCount >= 0 || rows == 0)
    for (Block<int>* array : {&r.rowStage, &r.rowStageGiven, &r.isChanceRow}) size(*array, rows);
  if (ks.generated.blockRows > 0 || rows == 0) size(r.decompositionBlock, rows);
  size(r.slackValue, rows);
  size(r.dualPrice, rows);
  return status;
}

int reserveRows(KSTTYPE& ks, int rows) {
  Rows& r = ks.rows;
  const int old = r.capacity, capacity = std::max(rows, 256);
  const int status = sizeRowArrays(ks, capacity);
  if (status != POOL_DONE) return status;
  r.capacity = capacity;
  const View<double> slack = view(ks, r.slackValue), dual = view(ks, r.dualPrice);
  for (int row = old + 1; row <= capacity; ++row) slack[row] = dual[row] = 0;
  if (ks.stochastic.stageCount >= 0) {
    fill(ks, r.rowStage, old + 1, capacity, LARGEST_CAPACITY);
    fill(ks, r.rowStageGiven, old + 1, capacity, 0);
    fill(ks, r.isChanceRow, old + 1, capacity, 0);
  }
  if (ks.generated.blockRows > 0) fill(ks, r.decompositionBlock, old + 1, capacity, 0);
  return POOL_DONE;
}

}  // namespace karst
