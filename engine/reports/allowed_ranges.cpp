/*
 * Looks up how far a cost or a right-hand side may rise or fall, from tables indexed by column or
 * row of the generated model. Without tables, or for a place outside them, the result is a default
 * range.
 */
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"

namespace karst {
namespace {

AllowedRange read(KSTTYPE& ks, Block<double> increase, Block<double> decrease, int place, int count) {
  if (place < 1 || place > count) return {};
  return {zeroBelowCutoff(ks, at(ks, increase, place)), zeroBelowCutoff(ks, at(ks, decrease, place))};
}

}  // namespace

AllowedRange costRange(KSTTYPE& ks, int slot) {
  const GeneratedModel& g = ks.generated;
  if (g.costIncrease.handle == 0) return {};  // nothing has been generated yet
  // Fixed variables come first in the order and have no column: with 2 of them, position 5 is
  // column 3.
  const int column = at(ks, ks.vars.positionOfSlot, slot) - ks.vars.fixedCount;
  return read(ks, g.costIncrease, g.costDecrease, column, g.columns);
}

AllowedRange rightSideRange(KSTTYPE& ks, int row) {
  const GeneratedModel& g = ks.generated;
  if (g.rhsIncrease.handle == 0) return {};
  const int position = at(ks, ks.rows.positionOfRow, row) - ks.vars.fixedCount;
  const bool objective = ks.rows.objectiveRow != 0;
  if (position < 1 || row == ks.rows.objectiveRow) return {};
  // Without an objective row the rows move up by one, and dummyRow shifts them further.
  return read(ks, g.rhsIncrease, g.rhsDecrease, position + !objective + g.dummyRow, g.rows);
}

}  // namespace karst
