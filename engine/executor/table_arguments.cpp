#include <algorithm>
#include <numeric>

#include "engine/executor/interpreter.h"

namespace karst {
namespace {

int wholeNumber(double value) {
  return static_cast<int>(std::clamp<double>(value, -LARGEST_CAPACITY, LARGEST_CAPACITY));
}

/// The index position that a set was declared over first; 0 = none.
int positionOf(KSTTYPE& ks, int set, int parent) {
  int position = 1;
  for (int k = at(ks, ks.sets.firstParentSet, set); k < at(ks, ks.sets.firstParentSet, set + 1); ++k) {
    const int each = at(ks, ks.sets.parentSets, k);
    if (each == parent) return dimensionOf(ks, each) == 1 ? position : 0;
    position += dimensionOf(ks, each);
  }
  return 0;
}

}  // namespace

/// (object), (object, across), (object, position, ..., position) or the same with the count across at the
/// end.
std::optional<TableLayout> tableLayout(KSTTYPE& ks, std::span<const Entry> arguments) {
  if (arguments.empty()) return std::nullopt;
  const Entry& object = arguments[0];
  if (object.kind != Kind::Attribute && object.kind != Kind::Set) return std::nullopt;
  const bool isSet = object.kind == Kind::Set;
  const int set = isSet ? object.reference : at(ks, ks.sets.attributeOwner, object.reference);
  const int dimension = dimensionOf(ks, set), count = static_cast<int>(arguments.size());
  TableLayout layout{
      set, isSet ? 0 : object.reference - at(ks, ks.sets.firstAttribute, set) + 1, {}, dimension > 1 ? 1 : 0};
  layout.order.resize(dimension);
  std::iota(layout.order.begin(), layout.order.end(), 1);
  if (count == 1) return layout;
  if (count == 2 && arguments[1].kind == Kind::Number) {
    layout.across = std::clamp(wholeNumber(arguments[1].value), 0, dimension);
    return layout;
  }

  if (count != dimension + 1 && count != dimension + 2) return std::nullopt;
  for (int k = 0; k < dimension; ++k) {
    const Entry& e = arguments[k + 1];
    const int position = e.kind == Kind::Set      ? positionOf(ks, set, e.reference)
                         : e.kind == Kind::Number ? wholeNumber(e.value)
                                                  : 0;
    const auto given = layout.order.begin() + k;
    if (position < 1 || position > dimension || std::find(layout.order.begin(), given, position) != given)
      return std::nullopt;
    *given = position;
  }
  layout.across = 1;
  if (count == dimension + 1) return layout;
  layout.across = arguments.back().kind == Kind::Number ? wholeNumber(arguments.back().value) : 0;
  return layout.across >= 1 && layout.across <= dimension ? std::optional(layout) : std::nullopt;
}

void Interpreter::showTable(int count) {
  const std::span<Entry> e = arguments(count);
  for (const Entry& argument : e)
    if (argument.kind == Kind::Undetermined) raise(argument);
  if (!tableLayout(ks_, e)) end(BadTableCall);
  unsupported(Op::TABLE);
}

}  // namespace karst
