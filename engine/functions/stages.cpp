/*
 * Raises the number of stages and, when the model gets its first ones, sizes and presets the stage
 * arrays of variables and rows.
 */
#include <algorithm>

#include "engine/functions/functions.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

void fill(KSTTYPE& ks, Block<int> array, int count, int value) {
  std::fill_n(view(ks, array).data(), count, value);
}

}  // namespace

int SETNUMSTAGES(KSTTYPE& ks, int n) {
  Stochastic& s = ks.stochastic;
  if (n < 0) return POOL_NO_MEMORY;
  if (n <= s.stageCount) return POOL_DONE;
  if (resize(ks, s.sampleSizes, n + 1) != POOL_DONE) return POOL_PARTIAL;
  // Entries count from 1 and there is one more than stages: growing from 2 to 4 fills entries 4
  // and 5, and starting from -1 fills them from entry 1.
  std::fill(&at(ks, s.sampleSizes, s.stageCount + 2), &at(ks, s.sampleSizes, n + 1) + 1, -1);
  const bool first = s.stageCount < 0;
  s.stageCount = n;
  if (!first) return POOL_DONE;

  // From now on variables and rows have stages.
  const Variables& v = ks.vars;
  const Rows& r = ks.rows;
  if (SIZEVARARRAYS(ks, v.capacity) != POOL_DONE || SIZEROWARRAYS(ks, r.capacity) != POOL_DONE) {
    // Back to the state without stages, so that the next call runs this setup again.
    s.stageCount = -1;
    return POOL_NO_MEMORY;
  }
  fill(ks, v.VARSTAGE, v.capacity, LARGEST_CAPACITY);
  fill(ks, v.VARSTGSRC, v.capacity, 0);
  fill(ks, v.VARSTGGIVEN, v.capacity, 0);
  fill(ks, r.ROWSTAGE, r.capacity, LARGEST_CAPACITY);
  fill(ks, r.ROWSTGGIVEN, r.capacity, 0);
  fill(ks, r.ROWCHANCE, r.capacity, 0);
  return POOL_DONE;
}

}  // namespace karst
