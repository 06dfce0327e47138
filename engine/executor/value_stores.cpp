/*
 * Stores given values as fixed variables, one at a time in fixVariable() or for an attribute's
 * elements in member order in fixElements().
 */
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

void fixVariable(KSTTYPE& ks, int slot, double value) {
  if (slot < 1) return;
  at(ks, ks.vars.variableValue, slot) = value;
  at(ks, ks.vars.variableStatus, slot) = VARIABLE_GIVEN;
  at(ks, ks.vars.fixingStep, slot) = 0;
  // The stage arrays below are only set up once the model has stages.
  if (ks.stochastic.stageCount < 0) return;
  at(ks, ks.vars.variableStage, slot) = LARGEST_CAPACITY;
  at(ks, ks.vars.variableStageSource, slot) = 0;
}

int fixElements(KSTTYPE& ks, int attribute, std::span<const double> values) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const int place = attribute - at(ks, ks.sets.firstAttribute, set) + 1;
  // Surplus values are ignored: of five values for a set of three members, three are stored and 3
  // is returned.
  const int count = static_cast<int>(std::min<std::size_t>(values.size(), memberCount(ks, set)));
  for (int member = 1; member <= count; ++member)
    fixVariable(ks, elementSlot(ks, set, place, member), values[member - 1]);
  return count;
}

}  // namespace karst
