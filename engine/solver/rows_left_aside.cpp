/*
 * Compares the place of the first row's code word with the expression spans of the submodels, and
 * counts the expressions that no span covers.
 */
#include "engine/solver/rows_left_aside.h"

#include "engine/kernel/kernel.h"

namespace karst {

bool leavesRowsAside(KSTTYPE& ks) {
  const int submodels = ks.compiler.submodels.names.count;
  if (submodels == 0 || ks.rows.count == 0) return false;
  const View<int> range = view(ks, ks.compiler.submodelRange), start = view(ks, ks.code.expressionStart);
  const int word = at(ks, ks.rows.firstCodeWord, 1);
  int outside = ks.code.expressionCount;
  bool isOfSubmodel = false;
  for (int s = 1; s <= submodels; ++s) {
    // Both ends of the range are inclusive: expressions 4 to 6 give first 4 and end 7, which takes
    // 3 from the count.
    const int first = range[2 * s - 1], end = range[2 * s] + 1;
    outside -= end - first;
    if (first < end && word >= start[first] && word < start[end]) isOfSubmodel = true;
  }
  return isOfSubmodel && outside > 0;
}

}  // namespace karst
