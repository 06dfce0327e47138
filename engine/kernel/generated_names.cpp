/*
 * Turns numbers of slots, rows and set members into the names that a user reads. A slot or row is
 * first traced back to its sets and members through the tables in ks, and appendMembers then adds
 * the primitive member names in parentheses. Slots and rows beyond the model's own counts get a
 * prefix and a number instead. Sets, members, rows and slots count from 1.
 */
#include <algorithm>
#include <array>

#include "engine/kernel/number_text.h"
#include "engine/kernel/set_store.h"

// Names of variables and rows, put together from the model's tables each time that they are shown.

namespace karst {
namespace {

/// Appends "( A, B)", the names of members of primitive sets.
template <class SetOf>
void appendMembers(KSTTYPE& ks, std::string& name, std::span<const int> members, SetOf setOf) {
  if (members.empty()) return;
  for (std::size_t i = 0; i < members.size(); ++i) {
    name += i == 0 ? "( " : ", ";
    // Members count from 1 and firstMemberName holds the entry of member 1: with 10 there, member
    // 3 is entry 12.
    name += nameAt(ks, ks.sets.primitiveMembers, at(ks, ks.sets.firstMemberName, setOf(i)) + members[i] - 1);
  }
  name += ')';
}

void appendMember(KSTTYPE& ks, std::string& name, int set, int member) {
  std::array<int, MAX_DIMENSION> members;
  const std::size_t dimension = tupleOfMember(ks, set, member, members);
  // A primitive set has no index sets to look up, so 0 lets the lambda below name the set itself.
  const int firstPosition = isPrimitive(ks, set) ? 0 : at(ks, ks.sets.firstIndexSet, set);
  appendMembers(ks, name, std::span(members).first(dimension), [&](std::size_t i) {
    return firstPosition == 0 ? set : at(ks, ks.sets.positionSets, firstPosition + i);
  });
}

struct AttributeElement {
  int set = 0, place = 0, member = 0;  // place counts the set's attributes from 0
};

/// The attribute's element in a slot; set 0 when the slot is free.
AttributeElement elementIn(KSTTYPE& ks, int slot) {
  const SetStore& s = ks.sets;
  for (int set = 1; set <= s.setNames.names.count; ++set) {
    const int width = attributeCount(ks, set), first = at(ks, s.firstElementSlot, set),
              added = at(ks, s.addedCount, set);
    const int placed = memberCount(ks, set) - added;
    // Placed members lie side by side, one run of width slots each: with first 100 and width 3,
    // slot 107 gives place 1 of member 3.
    if (first > 0 && slot >= first && slot < first + width * placed)
      return {set, (slot - first) % width, (slot - first) / width + 1};
    // Added members have runs of slots of their own, listed from entry 1 on, and are numbered
    // after the placed ones.
    for (int group = 1; group <= added; ++group) {
      const int start = View<int>(ks, at(ks, s.addedSlots, set))[group];
      if (slot >= start && slot < start + width) return {set, slot - start, placed + group};
    }
  }
  return {};
}

}  // namespace

std::string numberedName(std::string_view prefix, int width, int n) {
  const std::string digits = digitsOf(n);
  // The width includes the prefix: _C, 7 and 42 give _C00042. A longer number is not cut.
  const int zeros = width - static_cast<int>(prefix.size() + digits.size());
  return std::string(prefix) + std::string(std::max(0, zeros), '0') + digits;
}

std::string nameOfVariable(KSTTYPE& ks, int slot) {
  const Variables& v = ks.vars;
  if (slot <= v.scalarCount) return std::string(nameAt(ks, v.names, slot));
  const AttributeElement element = elementIn(ks, slot);
  if (element.set == 0) return numberedName("_C", ks.generated.columnNameWidth, slot - v.totalCount);

  std::string name(
      nameAt(ks, ks.sets.attributeNames, at(ks, ks.sets.firstAttribute, element.set) + element.place));
  appendMember(ks, name, element.set, element.member);
  return name;
}

std::string nameOfMember(KSTTYPE& ks, int set, int member) {
  if (isPrimitive(ks, set))
    return std::string(
        nameAt(ks, ks.sets.primitiveMembers, at(ks, ks.sets.firstMemberName, set) + member - 1));
  std::string name;
  appendMember(ks, name, set, member);
  return name;
}

std::string textOfTuple(KSTTYPE& ks, int set, std::span<const int> tuple) {
  const int first = at(ks, ks.sets.firstIndexSet, set);
  std::string text;
  for (int i = 0; i < std::ssize(tuple); ++i) {
    const int names = at(ks, ks.sets.firstMemberName, at(ks, ks.sets.positionSets, first + i));
    text.append(i > 0 ? "," : "").append(nameAt(ks, ks.sets.primitiveMembers, names + tuple[i] - 1));
  }
  // A lone component stays without parentheses, whereas nameOfMember writes ( A) for a derived set
  // of dimension 1.
  return tuple.size() > 1 ? "(" + text + ")" : text;
}

std::string textOfMember(KSTTYPE& ks, int set, int member) {
  // An unknown set number gives an empty text here, before the tables are read with it.
  if (set < 1 || set > ks.sets.setNames.names.count) return {};
  if (isPrimitive(ks, set)) return nameOfMember(ks, set, member);
  std::array<int, MAX_DIMENSION> tuple;
  const int dimension = tupleOfMember(ks, set, member, tuple);
  return textOfTuple(ks, set, std::span(tuple).first(dimension));
}

std::string nameOfRow(KSTTYPE& ks, int row) {
  const Rows& r = ks.rows;
  if (row < 1) return "";
  if (row > r.count) return numberedName("_R", ks.generated.rowNameWidth, row - r.count);
  const int named = at(ks, r.nameEntry, row);
  if (named == 0) return digitsOf(row);

  std::string name(nameAt(ks, r.names, named));
  const View<int> start = view(ks, r.firstIndexValue);
  // Each index takes two entries, since the row's sets stand first and the members after them:
  // four entries make dimension 2.
  const std::size_t dimension = (start[row + 1] - start[row]) / 2;
  if (dimension == 0) return name;
  const int* const sets = &view(ks, r.indexValues)[start[row]];  // then the members
  appendMembers(ks, name, {sets + dimension, dimension}, [=](std::size_t i) { return sets[i]; });
  return name;
}

}  // namespace karst
