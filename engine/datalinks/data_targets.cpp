/*
 * Takes what a source has read, names for sets and numbers for the rest, into the model. storeData
 * leads the way: it checks the counts it can know beforehand, defines the sets, builds the sets of
 * the attributes and checks their counts, and only then fills variables. Status codes of the lower
 * functions become RunEnd here, while a variable that refuses its value is reported by false.
 */
#include <algorithm>
#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/set_store.h"

// What all sources of data do with the sets of a model.

namespace karst {

namespace {

/// Statements behind this one may write results, so they must not run with a member that stands twice.
void refuseRepeatedMember(KSTTYPE& ks, int set) {
  // Derived sets are left out, because defineSetMembers already reports a tuple that stands twice.
  if (!isPrimitive(ks, set)) return;
  if (const int member = repeatedMember(ks, set); member != 0)
    throw RunEnd{RunStatus::DuplicateMember, {{0, set}, {}, nameOfMember(ks, set, member), {}}};
}

}  // namespace

void defineSet(KSTTYPE& ks, int set, std::span<const Name> names) {
  const int status = defineSetMembers(ks, set, names);
  switch (status) {
    case SET_DEFINED:
      return refuseRepeatedMember(ks, set);
    case SET_NO_MEMORY:
      throw RunEnd{RunStatus::GeneratorOutOfMemory};
    case SET_ALREADY_DEFINED:
      throw RunEnd{RunStatus::SetRedefined};
    case SET_INCOMPLETE_TUPLE:
      throw RunEnd{RunStatus::IncompleteTuple};
    // No arguments are needed: defineSetMembers has left the member in the object text.
    case SET_UNKNOWN_MEMBER:
      throw RunEnd{RunStatus::MemberNotInParent};
    case SET_MEMBER_TWICE:
      throw RunEnd{RunStatus::DuplicateMember};
    default:
      throw RunEnd{RunStatus::SetNotBuilt, {{0, ks.message.number1}, {}, {}, {}}};
  }
}

void needSet(KSTTYPE& ks, int set) {
  // The nonzero result of buildSet is itself used as the RunStatus.
  if (const int failed = buildSet(ks, set); failed != 0)
    throw RunEnd{RunStatus{failed}, {{0, set}, {}, {}, {}}};
}

int buildSetFor(KSTTYPE& ks, int attribute, int count) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  // A set that was defined as empty has no members either, but its MEMBERS_NONE mark keeps it from
  // being numbered. Four values for an undefined primitive set give it the members 1 to 4; for an
  // empty one the result is 0.
  const bool numbered =
      isPrimitive(ks, set) && memberCount(ks, set) == 0 && at(ks, ks.sets.membersFinal, set) != MEMBERS_NONE;
  if (!numbered || count == 0)
    needSet(ks, set);
  else if (defineNumberedSet(ks, set, count) != 0)
    throw RunEnd{RunStatus::SetNotBuilt, {{0, set}, {}, {}, {}}};
  return memberCount(ks, set);
}

void refuseCount(KSTTYPE& ks, const std::string& object, std::size_t found, std::size_t expected) {
  ks.message.number2 = static_cast<int>(found);  // which may be 0
  ks.message.number3 = static_cast<int>(expected);
  throw RunEnd{RunStatus::WrongObjectValueCount, {{}, {}, object, {}}};
}

// Rows 1 2 3 4 5 6 for two objects become 1 3 5 and 2 4 6. If the last row is incomplete, the
// first objects get one number more, which the count check in storeData then finds. With sets
// alone there are no columns, and the loop with its division never runs.
void dealNumbers(std::span<const double> rows, std::span<TargetData> data) {
  std::vector<std::vector<double>*> columns;
  for (TargetData& d : data)
    if (d.target.kind != DataTarget::Set) columns.push_back(&d.numbers);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    columns[i]->reserve(rows.size() / columns.size());
    for (std::size_t k = i; k < rows.size(); k += columns.size()) columns[i]->push_back(rows[k]);
  }
}

// A target that is neither Set nor Variable is treated as an attribute here. Sets defined on the
// way stay defined when a later step fails.
bool storeData(KSTTYPE& ks, std::span<const TargetData> data, StoreMode mode) {
  const SetStore& sets = ks.sets;
  const auto isSet = [](const TargetData& d) { return d.target.kind == DataTarget::Set; };
  const auto setOf = [&](const TargetData& d) {
    return isSet(d) ? d.target.number : at(ks, sets.attributeOwner, d.target.number);
  };
  const auto check = [&](const TargetData& d, std::size_t expected) {
    const auto isFinite = [](double number) { return std::isfinite(number); };
    const auto none = std::ranges::find_if_not(d.numbers, isFinite);
    if (d.numbers.size() == expected && none == d.numbers.end()) return;
    std::string name = d.target.kind == DataTarget::Attribute
                           ? std::string(nameAt(ks, sets.attributeNames, d.target.number))
                           : nameOfVariable(ks, d.target.number);
    if (none != d.numbers.end())
      name += ", no number in element " + std::to_string(none - d.numbers.begin() + 1);
    // Only finite numbers count as found: five values with the third not finite are reported as 4
    // of 5, with element 3 named.
    refuseCount(ks, name, std::ranges::count_if(d.numbers, isFinite), expected);
  };

  // This pass runs before any set is defined, so a wrong count found here leaves the sets
  // untouched.
  for (const TargetData& d : data) {
    if (!isSet(d)) continue;
    const std::size_t dimension = dimensionOf(ks, d.target.number), members = d.names.size() / dimension;
    // The expected count is the next full multiple: 5 names at dimension 2 make 2 members and a
    // rest, so 6 are expected.
    if (d.names.size() % dimension != 0)
      refuseCount(ks, std::string(nameAt(ks, sets.setNames, d.target.number)), d.names.size(),
                  (members + 1) * dimension);
    for (const TargetData& other : data)
      if (other.target.kind == DataTarget::Attribute && setOf(other) == d.target.number)
        check(other, members);
  }
  // Sets get their members before the attributes are looked at; otherwise buildSetFor could number
  // a set that this statement names.
  for (const TargetData& d : data)
    if (isSet(d)) defineSet(ks, d.target.number, d.names);
  for (const TargetData& d : data) {
    if (isSet(d)) continue;
    if (d.target.kind == DataTarget::Variable) {
      check(d, 1);
      continue;
    }
    const int members = buildSetFor(ks, d.target.number, static_cast<int>(d.numbers.size()));
    // Comes before the count check, which would report the empty set as a mere wrong count.
    if (members == 0 && !d.numbers.empty()) throw RunEnd{RunStatus::AttributeOfEmptySet};
    check(d, members);
  }
  // All counts are right by now. The first target that refuses a value ends the loop, and those
  // after it aren't filled.
  for (const TargetData& d : data)
    if (!isSet(d) &&
        !fillTarget(ks, {d.target.number, d.target.kind == DataTarget::Attribute}, d.numbers, mode))
      return false;
  return true;
}

}  // namespace karst
