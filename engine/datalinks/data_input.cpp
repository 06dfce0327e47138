/*
 * Puts numbers into variables and names into sets, and narrows the bounds of variables. fillTarget
 * turns a target into slots and hands each value to storeInVariable, where the mode and the
 * variable's status decide whether it is taken. defineSetMembers checks a list of names, has the
 * parent sets built, adds the members and then builds the set. Failures come back as false or as a
 * status code, with details left in ks.message or the object text for the caller to raise.
 */
#include "engine/datalinks/data_input.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/kernel/engine_objects.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/warnings.h"

namespace karst {
namespace {

// Start passes over a fixed variable and still reports success. Data refuses one that is ASKED or
// GIVEN, and Run overwrites whatever is there.
bool store(KSTTYPE& ks, int slot, double value, StoreMode mode) {
  const Variables& v = ks.vars;
  int& status = at(ks, v.variableStatus, slot);
  if (mode == StoreMode::Start && status >= VARIABLE_FIXED) return true;
  if (mode == StoreMode::Data && (status == VARIABLE_ASKED || status == VARIABLE_GIVEN)) {
    ks.message.number2 = slot;
    return false;
  }
  at(ks, v.variableValue, slot) = value;
  // A starting value leaves the status alone; only Data and Run go on to mark the variable as
  // given.
  if (mode == StoreMode::Start) {
    noteStartingValue(ks, slot);
    return true;
  }
  status = VARIABLE_GIVEN;
  at(ks, v.fixingStep, slot) = 0;
  return true;
}

// A variable's number is its slot already, whatever the member. For an attribute the position
// within its set is needed, counted from 1: if the set's first attribute is 7, attribute 9 is the
// third.
int slotOf(KSTTYPE& ks, ValueTarget target, int member) {
  if (!target.attribute) return target.number;
  const int set = at(ks, ks.sets.attributeOwner, target.number);
  return elementSlot(ks, set, target.number - at(ks, ks.sets.firstAttribute, set) + 1, member);
}

// A primitive set takes one member from each name. A derived set takes the names in groups of its
// dimension: with dimension 2, A X A Y gives the tuples (A, X) and (A, Y). Repeated members are
// reported here for derived sets only.
int defineMembers(KSTTYPE& ks, int set, std::span<const Name> names) {
  SetStore& s = ks.sets;
  if (isPrimitive(ks, set)) {
    for (const Name& name : names)
      if (!addMemberName(ks, set, trimmed(name))) return SET_NO_MEMORY;
    return SET_DEFINED;
  }
  const std::size_t dimension = dimensionOf(ks, set);
  // For dimension 2 and names A X A Z with Z unknown, the group starts at 2, so the text is "Z, in
  // member 2: A Z". Without a name it begins at "member 2:".
  const auto unknown = [&](std::size_t first, std::string_view name) {
    std::string text(name);
    text.append(name.empty() ? "" : ", in ").append("member " + std::to_string(first / dimension + 1) + ":");
    for (const Name& part : names.subspan(first, dimension)) text.append(" ").append(trimmed(part));
    setObjectText(ks, text);
    return SET_UNKNOWN_MEMBER;
  };
  std::array<int, MAX_DIMENSION> tuple;
  for (std::size_t first = 0; first < names.size(); first += dimension) {
    for (std::size_t i = 0; i < dimension; ++i) {
      int parent = at(ks, s.positionSets, at(ks, s.firstIndexSet, set) + static_cast<int>(i));
      const std::string_view name = trimmed(names[first + i]);
      tuple[i] = findPrimitiveMember(ks, name, parent);
      if (tuple[i] == 0) return unknown(first, name);
    }
    switch (addTuple(ks, set, std::span(tuple).first(dimension))) {
      case MEMBER_ADDED:
        break;
      case MEMBER_NO_MEMORY:
        return SET_NO_MEMORY;
      case MEMBER_TWICE:
        return SET_MEMBER_TWICE;
      case MEMBER_PARENT_NOT_BUILT:
        // The set that isn't built is in N2 at this point, but SET_NOT_BUILT promises it in N1.
        ks.message.number1 = ks.message.number2;
        return SET_NOT_BUILT;
      default:
        return unknown(first, "");
    }
  }
  return SET_DEFINED;
}

}  // namespace

void warnOfLateData(KSTTYPE& ks, int slot) {
  if (ks.solver.solvedInModel == 0 || ks.vars.positionOfSlot.handle == 0) return;
  const int position = at(ks, ks.vars.positionOfSlot, slot);
  // Only positions from 1 to fixedCount + explicitCount get the warning; with 3 and 4 these are 1
  // to 7.
  if (position == 0 || position > ks.vars.fixedCount + ks.vars.explicitCount) return;
  std::string name = nameOfVariable(ks, slot);
  // Cutting at the parenthesis gives all elements of an attribute one name, so they share one
  // warning. A name without a parenthesis stays whole, since find then returns npos.
  name.resize(std::min(name.size(), name.find('(')));
  if (!ks.objects->warnedOf.insert("DATA " + name).second) return;
  setObjectText(ks, name);
  const Restore line(ks.message.executingLine, ks.reader.modelLine);
  showWarning(ks, Warning::DataTooLate);
}

bool storeInVariable(KSTTYPE& ks, int slot, double value, StoreMode mode) {
  if (mode == StoreMode::Data) warnOfLateData(ks, slot);
  if (!store(ks, slot, value, mode)) return false;
  // Reached only when the value was accepted, so a refused one leaves the stage entries as they
  // were.
  if (mode == StoreMode::Run && ks.stochastic.stageCount >= 0) {
    at(ks, ks.vars.variableStage, slot) = LARGEST_CAPACITY;
    at(ks, ks.vars.variableStageSource, slot) = 0;
  }
  return true;
}

int targetSize(KSTTYPE& ks, ValueTarget target) {
  return target.attribute ? memberCount(ks, at(ks, ks.sets.attributeOwner, target.number)) : 1;
}

// Needs at least targetSize values, as the span is indexed without a check. A refusal doesn't stop
// the loop, so N2 ends up with the last slot that refused.
bool fillTarget(KSTTYPE& ks, ValueTarget target, std::span<const double> values, StoreMode mode) {
  bool all = true;
  const int size = targetSize(ks, target);
  for (int member = 1; member <= size; ++member)
    if (!storeInVariable(ks, slotOf(ks, target, member), values[member - 1], mode)) all = false;
  return all;
}

int defineSetMembers(KSTTYPE& ks, int set, std::span<const Name> names) {
  SetStore& s = ks.sets;
  if (memberCount(ks, set) >= 1) return SET_ALREADY_DEFINED;
  if (names.size() % dimensionOf(ks, set) != 0) return SET_INCOMPLETE_TUPLE;
  const auto notBuilt = [&](int which) {
    ks.message.number1 = which;
    return SET_NOT_BUILT;
  };
  // Parents come first because the names of a derived set are looked up among their members.
  if (buildParentSets(ks, set) != 0) return notBuilt(ks.message.number2);
  // An empty list is a valid definition. MEMBERS_NONE records it, which keeps buildSetFor from
  // numbering the set later.
  if (names.empty()) {
    at(ks, s.denseMark, set) = 0;
    at(ks, s.membersFinal, set) = MEMBERS_NONE;
    return SET_DEFINED;
  }
  if (const int status = defineMembers(ks, set, names); status != SET_DEFINED) return status;
  return buildSet(ks, set) == 0 ? SET_DEFINED : notBuilt(set);
}

// Both failures return before anything is stored, so the old bounds stay. Declared bounds 2 to 10
// narrowed by 3 to 20 become 3 to 10.
int tightenBounds(KSTTYPE& ks, int slot, std::optional<double> lower, std::optional<double> upper) {
  const double infinity = ks.run.infinity;
  if (std::abs(lower.value_or(0)) > infinity || std::abs(upper.value_or(0)) > infinity) return 1;
  double& storedLower = at(ks, ks.vars.lowerBound, slot);
  double& storedUpper = at(ks, ks.vars.upperBound, slot);
  // Lower 0 with upper -infinity stands for a free variable, as a stored pair and as a given one.
  const auto isFree = [=](double low, double high) { return low == 0 && high <= -infinity; };
  // Written out as a true interval, a free pair passes the comparison below; as 0 and -infinity it
  // would look like an empty range.
  if (lower && upper && isFree(*lower, *upper)) lower = -infinity, upper = infinity;
  double low = storedLower, high = storedUpper;
  if (isFree(low, high)) low = -infinity, high = infinity;

  // A declared lower bound replaces the default of 0; of two declared ones the larger counts.
  if (lower) low = isUndeclared(low) ? *lower : std::max(low, *lower);
  if (upper) high = std::min(high, *upper);
  // Equal bounds are allowed. Past this test low <= high holds, which std::clamp requires.
  if (high < low) return 2;

  int& status = at(ks, ks.vars.variableStatus, slot);
  double& value = at(ks, ks.vars.variableValue, slot);
  if (status < VARIABLE_FIXED) value = std::clamp(value, low, high);
  // Back to the stored form of a free variable. A fixed variable gets these bounds too but keeps
  // its status.
  if (low <= -infinity && high >= infinity) {
    low = 0;
    high = -infinity;
    if (status < VARIABLE_FIXED) status = VARIABLE_FREE;
  }
  storedLower = low;
  storedUpper = high;
  return 0;
}

bool meansNone(std::string_view text) {
  // Only the text is converted, so "None" matches; the lengths must agree, so "NONE " with a blank
  // doesn't.
  return std::ranges::equal(text, std::string_view("NONE"), {}, upperCase);
}

}  // namespace karst
