/*
 * Looks up, counts, sorts, adds and removes set members while instructions run. A derived set is
 * built before its members are looked up, counted or sorted, while adding a member needs only its
 * parents to be built. The two operations that change a set also tell the open loops, so that
 * these neither miss a new member nor run past the end of an emptied set.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/executor/interpreter.h"

// Members of sets: looking for them, counting, sorting and adding them.

namespace karst {

namespace {

constexpr int ATTRIBUTE_KEY = 4;  // of SORT and RANK, negative for the opposite order

}  // namespace

/// @IN and @INDEX. Set 0: a name alone, which the first primitive set that has it places.
void Interpreter::findMember(Op op, int set) {
  int found = 0;
  if (set < 1) {
    if (top().kind != Kind::Text) end(BadMembershipCall);
    found = memberNamed(ks_, takeText(top()));
  } else {
    build(set);
    const int dimension = dimensionOf(ks_, set);
    std::array<double, SetLoops::MOST_INDICES> values;
    // When the subscripts give no usable values, the entry that they leave on top of the stack
    // serves as the result.
    if (!subscripts(set, dimension, values.data())) return;
    found = memberAt(ks_, set, {values.data(), static_cast<std::size_t>(dimension)});
  }
  top() = {double(op == Op::IN ? found > 0 : found), -1, Kind::Number, true};
}

void Interpreter::countMembers(int set) {
  build(set);
  push(memberCount(ks_, set));
}

/// The members of a set in the order of the keys behind a SORT or RANK operation; members that are equal keep
/// theirs.
std::vector<int> Interpreter::sortMembers(int set, std::span<const int> keys) {
  std::vector<int> order(memberCount(ks_, set));
  std::iota(order.begin(), order.end(), 1);
  // Keys come in pairs, object then kind, so their number must be even. With {A, 4, B, -4} the
  // members are sorted by B downwards first and then by A upwards; the stable sort keeps B's order
  // where A is equal.
  for (std::size_t k = keys.size(); k > 0; k -= 2) {  // the first key decides last
    const int object = keys[k - 2], kind = keys[k - 1];
    if (std::abs(kind) != ATTRIBUTE_KEY) {
      std::vector<std::string> names(order.size() + 1);
      std::array<int, SetLoops::MOST_INDICES> tuple;
      for (std::size_t member = 1; member < names.size(); ++member) {
        const std::size_t dimension = tupleOfMember(ks_, object, static_cast<int>(member), tuple);
        names[member] = memberText(object, {tuple.data(), dimension});
      }
      // The opposite order swaps the operands instead of negating the result, so equal names still
      // compare as equal and keep their order.
      std::stable_sort(order.begin(), order.end(),
                       [&](int a, int b) { return kind < 0 ? names[b] < names[a] : names[a] < names[b]; });
      continue;
    }
    // The attributes of a set have consecutive numbers: object 14 with 12 as the first attribute
    // is place 3.
    const int place = object - at(ks_, ks_.sets.firstAttribute, set) + 1;
    const auto value = [&](int member) { return values_[elementSlot(ks_, set, place, member)]; };
    std::stable_sort(order.begin(), order.end(),
                     [&](int a, int b) { return kind < 0 ? value(b) < value(a) : value(a) < value(b); });
  }
  return order;
}

/// T = @SORT(...): the places of the members in their sorted order. T = @RANK(...): the rank of each member.
void Interpreter::sort(Op op, std::span<const int> keys) {
  const int target = stack_[--top_].reference;
  const int set = at(ks_, ks_.sets.attributeOwner, target);
  build(set);
  for (std::size_t k = 1; k < keys.size(); k += 2)
    if (std::abs(keys[k]) == ATTRIBUTE_KEY) needElements(keys[k - 1]);
  const std::vector<int> order = sortMembers(set, keys);
  std::vector<double> values(order.size());
  // With order {3, 1, 2}, SORT stores 3, 1, 2 and RANK stores 2, 3, 1. Members with equal keys get
  // different ranks, by their place in the set.
  for (std::size_t rank = 0; rank < order.size(); ++rank) {
    if (op == Op::SORT)
      values[rank] = order[rank];
    else
      values[order[rank] - 1] = static_cast<double>(rank + 1);
  }
  fixElements(ks_, target, values);
}

void Interpreter::insertMember(int set) {
  const RunErrorArguments about{{0, set}, {}, {}, {}};
  if (isPrimitive(ks_, set)) end(InsertIntoPrimitiveSet, about);
  if (buildParentSets(ks_, set) != 0) end(SetNotBuilt);
  refresh();
  const int dimension = dimensionOf(ks_, set);
  std::array<double, SetLoops::MOST_INDICES> values;
  std::array<int, SetLoops::MOST_INDICES> tuple;
  if (!subscripts(set, dimension, values.data())) raise(top());
  --top_;
  for (int i = 0; i < dimension; ++i) {
    constexpr double tolerance = 1e-6;
    const int primitive = at(ks_, ks_.sets.positionSets, at(ks_, ks_.sets.firstIndexSet, set) + i);
    const double whole = std::trunc(values[i]);
    // 2.0000005 is taken as 2, but 2.5 is refused, and so are numbers below 1 or above the member
    // count of the primitive set.
    if (values[i] - whole > tolerance || whole < 1 || whole > memberCount(ks_, primitive))
      end(BadNewMember, about);
    tuple[i] = static_cast<int>(whole);
  }
  const int status = insertNewMember(ks_, set, {tuple.data(), static_cast<std::size_t>(dimension)});
  refresh();
  // The cases that fail have no break and rely on end not returning.
  switch (status) {
    case MEMBER_ADDED:
      return loops.addMember(set);
    case MEMBER_NO_MEMORY:
      end(GeneratorOutOfMemory);
    case MEMBER_TWICE:
      end(DuplicateMember);
    case MEMBER_PARENT_NOT_BUILT:
      end(SetNotBuilt);
    case MEMBER_NOT_IN_PARENTS:
      end(MemberNotInParent,
          {{}, {}, textOfTuple(ks_, set, {tuple.data(), static_cast<std::size_t>(dimension)}), {}});
    default:
      end(BadNewMember, about);
  }
}

void Interpreter::emptySet(int set) {
  constexpr int tooManyDescendants = 4;
  const int status = emptyDependentSets(ks_, set);
  // Has to follow the emptying, because it cuts the open loops down to the member counts that are
  // left.
  loops.dropMembers(ks_);
  refresh();
  if (status == 1) end(GeneratorOutOfMemory);
  if (status == tooManyDescendants) overflow();
}

}  // namespace karst
