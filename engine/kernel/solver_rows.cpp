#include "engine/kernel/kernel.h"

namespace karst {

int APIROWTOROW(KSTTYPE& ks, int solverRow) {
  // Fixed rows aren't loaded; the objective comes next in the order, and the solver library counts it as -1.
  const int objective = ks.rows.objectiveRow != 0;
  const int place = ks.vars.fixedCount + objective + 1 + solverRow - ks.generated.dummyRow;
  if (solverRow < 0) return ks.rows.objectiveRow;
  return place >= 1 && place <= ks.rows.count ? at(ks, ks.rows.ROWPERM, place) : 0;
}

}  // namespace karst
