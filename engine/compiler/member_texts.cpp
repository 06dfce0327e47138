/*
 * Turns members into text for messages and finds repeated ones. A member of a primitive set is its
 * name; a member of another set is put together from the names at its tuple's places in the
 * position sets. The duplicate check stops at the first hit, shows one message and returns true.
 */
#include <array>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/member_range.h"
#include "engine/kernel/set_store.h"

namespace karst {

std::string textOfMember(KSTTYPE& ks, int set, int member) {
  if (set < 1 || set > ks.sets.setNames.names.count) return {};
  const auto nameOf = [&](int primitive, int place) {
    // Places count from 1, hence the - 1: place 1 is the set's first name.
    return nameAt(ks, ks.sets.primitiveMembers, at(ks, ks.sets.firstMemberName, primitive) + place - 1);
  };
  if (isPrimitive(ks, set)) return std::string(nameOf(set, member));

  std::array<int, MAX_DIMENSION> tuple;
  const int dimension = tupleOfMember(ks, set, member, tuple);
  const int first = at(ks, ks.sets.firstIndexSet, set);
  std::string text;
  for (int i = 0; i < dimension; ++i)
    text.append(i > 0 ? "," : "").append(nameOf(at(ks, ks.sets.positionSets, first + i), tuple[i]));
  // Two names give "(A,B)"; a single one stays without parentheses.
  return dimension > 1 ? "(" + text + ")" : text;
}

bool reportDuplicateMember(KSTTYPE& ks) {
  const SetStore& sets = ks.sets;
  for (int set = 1; set <= sets.setNames.names.count; ++set) {
    if (!isPrimitive(ks, set) || at(ks, sets.denseMark, set) == MADE_FROM_RANGE) continue;
    const int member = repeatedMember(ks, set);
    if (member == 0) continue;
    setObjectText(ks, nameOfMember(ks, set, member));
    ks.message.number2 = set;
    ERRMSH(ks, msg::DuplicateMember);
    return true;
  }
  return false;
}

}  // namespace karst
