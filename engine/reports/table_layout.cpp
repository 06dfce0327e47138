/*
 * Turns the arguments for a table of a set or attribute into a layout: the object, the order of
 * its index positions and how many of them go across. tableLayout starts from usualLayout and
 * replaces what the arguments give; an empty result means that they don't fit the object.
 */
#include <algorithm>
#include <numeric>

#include "engine/kernel/kernel.h"
#include "engine/reports/value_table.h"

namespace karst {
namespace {

// Clamps before the cast, because casting a double outside the range of int is undefined.
int wholeNumber(double value) {
  return static_cast<int>(std::clamp<double>(value, -LARGEST_CAPACITY, LARGEST_CAPACITY));
}

/// The index position that a set was declared over first; 0 = none.
int positionOf(KSTTYPE& ks, int set, int parent) {
  // Counts index positions, not parents: behind a parent of dimension 2, the next one is at
  // position 3. The wide parent itself gives 0, as it has no single position.
  int position = 1;
  for (int k = at(ks, ks.sets.firstParentSet, set); k < at(ks, ks.sets.firstParentSet, set + 1); ++k) {
    const int each = at(ks, ks.sets.parentSets, k);
    if (each == parent) return dimensionOf(ks, each) == 1 ? position : 0;
    position += dimensionOf(ks, each);
  }
  return 0;
}

}  // namespace

TableLayout usualLayout(KSTTYPE& ks, int set, int place) {
  const int dimension = dimensionOf(ks, set);
  TableLayout layout{set, place, std::vector<int>(dimension), dimension > 1 ? 1 : 0};
  std::iota(layout.order.begin(), layout.order.end(), 1);
  return layout;
}

/// (object), (object, across), (object, position, ..., position) or the same with the count across at the
/// end.
std::optional<TableLayout> tableLayout(KSTTYPE& ks, std::span<const TableArgument> arguments) {
  if (arguments.empty()) return std::nullopt;
  const auto& [kind, value] = arguments[0];
  const int object = wholeNumber(value);
  if (kind != TableArgument::Attribute && kind != TableArgument::Set) return std::nullopt;
  const int set = kind == TableArgument::Set ? object : at(ks, ks.sets.attributeOwner, object);
  // Attributes count from 1 within their set, and 0 means the set itself: attribute 7 of a set
  // whose first is 5 has place 3.
  const int place = kind == TableArgument::Set ? 0 : object - at(ks, ks.sets.firstAttribute, set) + 1;
  TableLayout layout = usualLayout(ks, set, place);
  const int dimension = static_cast<int>(layout.order.size()), count = static_cast<int>(arguments.size());
  if (count == 1) return layout;
  if (count == 2 && arguments[1].kind == TableArgument::Number) {
    // A count out of range is clamped here, whereas the longer form below refuses it.
    layout.across = std::clamp(wholeNumber(arguments[1].value), 0, dimension);
    return layout;
  }

  if (count != dimension + 1 && count != dimension + 2) return std::nullopt;
  for (int k = 0; k < dimension; ++k) {
    const TableArgument& given = arguments[k + 1];
    const int position = given.kind == TableArgument::Set      ? positionOf(ks, set, wholeNumber(given.value))
                         : given.kind == TableArgument::Number ? wholeNumber(given.value)
                                                               : 0;
    // Looks only at entries already given, since those from here on still hold the usual order. In
    // three dimensions 2, 3, 2 fails at the third.
    const auto next = layout.order.begin() + k;
    if (position < 1 || position > dimension || std::find(layout.order.begin(), next, position) != next)
      return std::nullopt;
    *next = position;
  }
  layout.across = 1;
  if (count == dimension + 1) return layout;
  const TableArgument& last = arguments.back();
  layout.across = last.kind == TableArgument::Number ? wholeNumber(last.value) : 0;
  return layout.across >= 1 && layout.across <= dimension ? std::optional(layout) : std::nullopt;
}

}  // namespace karst
