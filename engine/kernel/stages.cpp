/*
 * Raises the model's highest stage number, never lowers it, and the first time also sizes the
 * variables' and rows' stage arrays and gives them their defaults.
 */
#include <algorithm>

#include "engine/kernel/kernel.h"

namespace karst {
namespace {

void fill(KSTTYPE& ks, Block<int> array, int count, int value) {
  std::fill_n(view(ks, array).data(), count, value);
}

}  // namespace

int reserveStages(KSTTYPE& ks, int n) {
  Stochastic& s = ks.stochastic;
  if (n < 0) return POOL_NO_MEMORY;
  if (n <= s.stageCount) return POOL_DONE;
  if (resize(ks, s.sampleSizes, n + 1) != POOL_DONE) return POOL_PARTIAL;
  // Only new stages get -1, so sizes already given survive: going from 1 to 3 fills entries 3 and
  // 4, from -1 to 2 entries 1 to 3.
  std::fill(&at(ks, s.sampleSizes, s.stageCount + 2), &at(ks, s.sampleSizes, n + 1) + 1, -1);
  const bool first = s.stageCount < 0;
  s.stageCount = n;
  if (!first) return POOL_DONE;

  // From now on variables and rows have stages.
  const Variables& v = ks.vars;
  const Rows& r = ks.rows;
  if (sizeVariableArrays(ks, v.capacity) != POOL_DONE || sizeRowArrays(ks, r.capacity) != POOL_DONE) {
    // Makes the next call count as the first again, so that it retries the arrays.
    s.stageCount = -1;
    return POOL_NO_MEMORY;
  }
  fill(ks, v.variableStage, v.capacity, LARGEST_CAPACITY);
  fill(ks, v.variableStageSource, v.capacity, 0);
  fill(ks, v.variableStageGiven, v.capacity, 0);
  fill(ks, r.rowStage, r.capacity, LARGEST_CAPACITY);
  fill(ks, r.rowStageGiven, r.capacity, 0);
  fill(ks, r.isChanceRow, r.capacity, 0);
  return POOL_DONE;
}

}  // namespace karst
