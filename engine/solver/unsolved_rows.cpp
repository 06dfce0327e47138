/*
 * Compares expressions and code words with submodelRange, which holds the first and last
 * expression of submodel s at 2s - 1 and 2s.
 */
#include "engine/solver/unsolved_rows.h"

#include "engine/kernel/kernel.h"

namespace karst {

int nextOutsideSubmodels(KSTTYPE& ks, int expression) {
  const View<int> range = view(ks, ks.compiler.submodelRange);
  // With submodels at 2 to 4 and 5 to 6, expression 1 leads to 2, 5 and then 7.
  ++expression;
  for (int s = 1; s <= ks.compiler.submodels.names.count; ++s)  // in the order of the text
    if (range[2 * s - 1] <= expression && expression <= range[2 * s]) expression = range[2 * s] + 1;
  return expression <= ks.code.expressionCount ? expression : 0;
}

bool leavesRowsUnsolved(KSTTYPE& ks) {
  if (ks.rows.count == 0 || nextOutsideSubmodels(ks, 0) == 0) return false;
  const View<int> range = view(ks, ks.compiler.submodelRange), start = view(ks, ks.code.expressionStart);
  // Row 1 stands for the whole generated model.
  const int word = at(ks, ks.rows.firstCodeWord, 1);
  for (int s = 1; s <= ks.compiler.submodels.names.count; ++s) {
    const int first = range[2 * s - 1], end = range[2 * s] + 1;
    if (first < end && word >= start[first] && word < start[end]) return true;
  }
  return false;
}

}  // namespace karst
