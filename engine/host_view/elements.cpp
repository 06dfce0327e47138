/*
 * Pairs rows or variables with their values for a host to show. Both public functions pass a list
 * of places and a way to read a value to the template shown, which keeps the order and does the
 * filtering.
 */
#include <cmath>

#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"

namespace karst {

namespace {

template <class ValueAt>
std::vector<ShownElement> shown(KSTTYPE& ks, const std::vector<int>& places, bool relevant, ValueAt valueAt) {
  // Without `relevant` the threshold is 0, so zeros are listed too. A value whose size equals
  // CUTOFF stays in.
  const double least = relevant ? realOption(ks, opt::CUTOFF) : 0;
  std::vector<ShownElement> elements;
  for (const int place : places)
    if (const double value = valueAt(place); std::abs(value) >= least) elements.push_back({place, value});
  return elements;
}

}  // namespace

std::vector<ShownElement> shownRows(KSTTYPE& ks, int rowName, bool relevant) {
  return shown(ks, rowsOfName(ks, rowName), relevant,
               [&](int row) { return reportedRow(ks, row, false).value; });
}

std::vector<ShownElement> shownVariables(KSTTYPE& ks, int attribute, bool relevant) {
  // An unknown attribute gives an empty list before any table is read with its number.
  if (attribute < 1 || attribute > ks.sets.attributeNames.names.count) return {};
  return shown(ks, elementsOfAttribute(ks, attribute), relevant,
               [&](int slot) { return at(ks, ks.vars.variableValue, slot); });
}

}  // namespace karst
