/*
 * Holds the helpers that the chart statements share. They check text arguments, join names into
 * one buffer of NUL-ended texts with a matching count, and fetch values and set relations from the
 * kernel's tables.
 */
#include "engine/charts/host_chart.h"

#include <cmath>

#include "engine/datalinks/data_input.h"
#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"

namespace karst {

std::optional<std::string> textOf(const ChartArgument& argument, RunStatus otherwise) {
  if (argument.kind == ChartArgument::Missing) return std::nullopt;
  if (argument.kind != ChartArgument::Text) throw RunEnd{otherwise};
  return argument.text;
}

void sendTitle(HostChart& chart, const ChartArgument& argument) {
  if (const std::optional<std::string> title = textOf(argument))
    chart.send(&ChartHost::CHART2TITLE, meansNone(*title) ? std::string() : *title);
}

void LabelList::addMembers(KSTTYPE& ks, int set) {
  texts += memberLabels(ks, set);
  // The next list can then follow directly; a NUL left here would read as an empty name that count
  // does not include.
  texts.pop_back();  // the end of the list
  count += memberCount(ks, set);
}

void LabelList::addArcEnds(KSTTYPE& ks, int set) {
  texts += arcLabels(ks, set);
  texts.pop_back();
  // Each arc gives two names, one for either end.
  count += 2 * memberCount(ks, set);
}

std::vector<double> drawnValues(KSTTYPE& ks, int attribute) {
  std::vector<double> values = attributeValues(ks, attribute);
  auto value = values.begin();
  // Values and slots are walked in step, so both must follow the same order of elements.
  for (const int slot : elementsOfAttribute(ks, attribute)) {
    if (isValueMissing(ks, slot)) *value = NAN;
    ++value;
  }
  return values;
}

std::vector<int> parentsOf(KSTTYPE& ks, int set) {
  std::vector<int> parents;
  if (isPrimitive(ks, set)) return parents;
  // The parents of a set lie between its own entry and that of the next set: entries 4 and 6 mean
  // places 4 and 5.
  for (int k = at(ks, ks.sets.firstParentSet, set); k < at(ks, ks.sets.firstParentSet, set + 1); ++k)
    parents.push_back(at(ks, ks.sets.parentSets, k));
  return parents;
}

int setOf(KSTTYPE& ks, int attribute) {
  return at(ks, ks.sets.attributeOwner, attribute);
}

}  // namespace karst
