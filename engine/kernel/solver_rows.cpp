#include "engine/kernel/kernel.h"

namespace karst {

int generatedRowOf(KSTTYPE& ks, int solverRow) {
  // Fixed rows aren't loaded; the objective comes next in the order, and the solver library counts it as -1.
  if (solverRow < 0) return ks.rows.objectiveRow;
  const int first = ks.vars.fixedCount + (ks.rows.objectiveRow != 0) + 1;
  const int place = first + solverRow - ks.generated.dummyRow;
  return place >= 1 && place <= ks.rows.count ? at(ks, ks.rows.rowAtPosition, place) : 0;
}

}  // namespace karst
