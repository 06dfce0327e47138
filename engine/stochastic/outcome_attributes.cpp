/*
 * Turns outcome tables kept in model attributes into the flat list of numbers that the loading
 * step reads, and checks that the random variables using such a table share a stage. The tables
 * are filled first, each one checked for constant values and the right size; then the instances
 * are compared. The first problem ends the work with a message that points to the attribute or
 * table.
 */
#include <algorithm>

#include "engine/kernel/kernel.h"
#include "engine/kernel/stochastic_model.h"
#include "engine/stochastic/stochastic.h"

namespace karst {
namespace {

int aboutAttribute(KSTTYPE& ks, int message, int attribute) {
  ks.message.number1 = attribute;
  return message;
}

// An attribute without elements counts as constant.
bool isConstant(KSTTYPE& ks, int attribute) {
  return std::ranges::all_of(elementsOfAttribute(ks, attribute), [&](int slot) {
    return at(ks, ks.vars.variableStatus, slot) >= VARIABLE_FIXED;
  });
}

/// Outcomes without probabilities of their own are equally likely.
int readTable(KSTTYPE& ks, StochasticModel::Distribution& table) {
  // Attribute 0 means that the table has none, as when probabilities are left out.
  for (const int attribute : {table.outcomeAttribute, table.probabilityAttribute})
    if (attribute != 0 && !isConstant(ks, attribute))
      return aboutAttribute(ks, msg::OutcomeNotConstant, attribute);
  const int set = at(ks, ks.sets.attributeOwner, table.outcomeAttribute);
  // Over a primitive set, each member is an outcome of a single random variable. Over a derived
  // set, the first parent lists the outcomes and the second the random variables.
  const int parent = isPrimitive(ks, set) ? 0 : at(ks, ks.sets.firstParentSet, set);
  table.outcomes = memberCount(ks, parent == 0 ? set : at(ks, ks.sets.parentSets, parent));
  table.randoms = parent == 0 ? 1 : memberCount(ks, at(ks, ks.sets.parentSets, parent + 1));
  const std::vector<double> values = attributeValues(ks, table.outcomeAttribute);
  // Four outcomes of two variables need exactly eight values; the copying below relies on it.
  if (values.size() != std::size_t(table.outcomes) * table.randoms) {
    setObjectText(ks, table.name);
    return msg::WrongOutcomeCount;
  }
  std::vector<double> probabilities(table.outcomes, 1.0 / table.outcomes);
  if (table.probabilityAttribute != 0) probabilities = attributeValues(ks, table.probabilityAttribute);
  table.numbers.clear();
  // Each outcome becomes its probability followed by its values: 0.3 0.7 with 5 7 6 8 turns into
  // 0.3 5 7 0.7 6 8.
  for (int outcome = 0; outcome < table.outcomes; ++outcome) {
    table.numbers.push_back(probabilities[outcome]);
    const auto first = values.begin() + std::ptrdiff_t(outcome) * table.randoms;
    table.numbers.insert(table.numbers.end(), first, first + table.randoms);
  }
  return 0;
}

}  // namespace

int readOutcomeAttributes(KSTTYPE& ks) {
  StochasticModel& model = *ks.objects->stochasticModel;
  for (auto& table : model.distributions)
    if (table.outcomeAttribute != 0)
      if (const int message = readTable(ks, table)) return message;
  for (const auto& instance : model.instances) {
    const auto stageOf = [&](int slot) { return at(ks, ks.vars.variableStage, slot); };
    // The stages compared are still in their negative coding, which does no harm to a test for
    // equality. Without variables the lambda isn't called, so variables[0] isn't touched.
    if (instance.attribute != 0 && !std::ranges::all_of(instance.variables, [&](int slot) {
          return stageOf(slot) == stageOf(instance.variables[0]);
        }))
      return aboutAttribute(ks, msg::RandomAcrossStages, instance.attribute);
  }
  return 0;
}

}  // namespace karst
