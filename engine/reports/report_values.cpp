/*
 * Supplies what reports show of a solution: the order of variables, the values with their duals,
 * and whether a usable solution is there at all.
 */
#include <cmath>
#include <numeric>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "links/nimba/nimba.h"

namespace karst {

std::vector<int> variablesInOrder(KSTTYPE& ks) {
  std::vector<int> slots(ks.vars.scalarCount);
  // Scalars hold the slots from 1 to scalarCount, so they can be numbered without a lookup.
  std::iota(slots.begin(), slots.end(), 1);
  for (int attribute = 1; attribute <= ks.sets.attributeNames.names.count; ++attribute) {
    if (at(ks, ks.sets.firstElementSlot, at(ks, ks.sets.attributeOwner, attribute)) == 0) continue;
    const std::vector<int> elements = elementsOfAttribute(ks, attribute);
    slots.insert(slots.end(), elements.begin(), elements.end());
  }
  return slots;
}

ReportValue reportedVariable(KSTTYPE& ks, int slot, bool tolerance) {
  const double value = at(ks, ks.vars.variableValue, slot),
               reducedCost = at(ks, ks.vars.reducedCostValue, slot);
  return tolerance ? ReportValue{zeroBelowCutoff(ks, value), zeroBelowCutoff(ks, reducedCost)}
                   : ReportValue{value, reducedCost};
}

ReportValue reportedRow(KSTTYPE& ks, int row, bool tolerance) {
  // A block that was never allocated reads as 0, so rows can be reported without slacks or dual
  // prices.
  const auto read = [&](Block<double> values) {
    if (values.handle == 0) return 0.0;
    const double value = at(ks, values, row);
    return tolerance ? zeroBelowCutoff(ks, value) : value;
  };
  double slack = read(ks.rows.slackValue);
  if (ks.solver.valuesKnown != 0 && ks.rows.rowRelation.handle != 0) {
    const Relation relation{at(ks, ks.rows.rowRelation, row)};
    // The sign tells the direction: an equation that is off by 0.5 either way shows -0.5, and a
    // stored -3 of a >= row shows 3. The tests against 0 keep a zero from becoming -0.0.
    if (relation == Relation::Equal && slack != 0)
      slack = -std::abs(slack);  // an equation never has a surplus
    if (relation == Relation::GreaterEqual && slack != 0) slack = -slack;
  }
  return {slack, integerOption(ks, opt::DUALCO) >= 1 ? read(ks.rows.dualPrice) : 0};
}

bool isSolutionPresent(KSTTYPE& ks) {
  if (ks.solver.valuesKnown == 0) return false;
  const int status = ks.model.solutionStatus;
  // A merely feasible point is good enough only for a model without an objective.
  const bool good = status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL ||
                    status == NB_STATUS_CUTOFF || (status == NB_STATUS_FEASIBLE && ks.rows.objectiveRow == 0);
  return good && isPresentText(ks, ks.model.solved);
}

}  // namespace karst
