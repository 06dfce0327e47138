/*
 * Turns member numbers into tuples and back, finds members by name, and adds tuples to derived
 * sets. A member of a primitive set is its own tuple. A derived set with a negative denseMark
 * holds every combination, so numbers are computed; other derived sets keep their tuples in a
 * block with a hash beside it. addTuple checks the parents, makes room, and then uses one probe to
 * find either a twin or the free slot. Members count from 1, and 0 means none.
 */
#include <algorithm>
#include <cmath>

#include "engine/kernel/kernel.h"
#include "engine/kernel/member_index.h"
#include "engine/kernel/set_store.h"
#include "fast_paths/fast_paths.h"

// Members of sets by number, by their places in the primitive sets, and by name. Lookups only read: any
// thread.

namespace karst {
namespace {

/// The primitive sets behind the index positions of a derived set.
std::span<const int> indexSets(KSTTYPE& ks, int set) {
  const View<int> first = view(ks, ks.sets.firstIndexSet);
  const std::size_t count = first[set + 1] - first[set];
  // Without positions there may be no entry whose address could be taken, so this case is answered
  // apart.
  return count == 0 ? std::span<const int>() : std::span(&view(ks, ks.sets.positionSets)[first[set]], count);
}

/// The hash over a set's stored tuples: a slot holds a member number or 0.
struct MemberHash {
  // These point into pool blocks, which may move when others are resized. Make a new MemberHash
  // after such a call rather than keep one.
  const int* tuples;
  int* slots;
  int size;

  MemberHash(KSTTYPE& ks, int set)
      : tuples(View<int>(ks, at(ks, ks.sets.tupleBlock, set)).data()),
        slots(View<int>(ks, at(ks, ks.sets.tupleHash, set)).data()),
        size(at(ks, ks.sets.tupleHashSize, set)) {}

  /// The slot of a tuple, or the empty one in which it would go.
  int& find(std::span<const int> tuple, int& passed) const {
    // hashIntegers counts from 1, the slots from 0. The probe goes on to the next slot, wraps at
    // the end and stops at an empty one; hashMembers leaves enough of them by making about two
    // slots for each tuple.
    for (int slot = hashIntegers(tuple, size) - 1;; slot = slot + 1 < size ? slot + 1 : 0) {
      const int member = slots[slot];
      if (member == 0 ||
          std::equal(tuple.begin(), tuple.end(), tuples + std::int64_t{member - 1} * std::ssize(tuple)))
        return slots[slot];
      ++passed;
    }
  }
};

// The plain search for when the hash is switched off; it must give the same answers.
int findOneByOne(KSTTYPE& ks, int set, std::span<const int> tuple) {
  std::array<int, MAX_DIMENSION> other;
  for (int member = 1; member <= memberCount(ks, set); ++member) {
    tupleOfMember(ks, set, member, other);
    if (std::equal(tuple.begin(), tuple.end(), other.begin())) return member;
  }
  return 0;
}

/// Twice the room for a set's tuples, and a hash to match.
bool growMembers(KSTTYPE& ks, int set) {
  SetStore& s = ks.sets;
  const int dimension = dimensionOf(ks, set), old = at(ks, s.tupleCapacity, set),
            capacity = std::max(100, doubledCapacity(old));
  Block<int> tuples{at(ks, s.tupleBlock, set)};
  const int status = resize(ks, tuples, std::int64_t{capacity} * dimension);
  // After a partial growth the block returns to the size that tupleCapacity still records.
  if (status == POOL_PARTIAL) resize(ks, tuples, std::int64_t{old} * dimension);
  // resize worked on a local copy of the handle, so it is stored before a failure can return.
  at(ks, s.tupleBlock, set) = tuples.handle;
  if (status != POOL_DONE) return false;
  at(ks, s.tupleCapacity, set) = capacity;
  ++s.rehashes;
  return hashMembers(ks, set);
}

/// The tuple's parts are members of the direct parents.
bool parentsHold(KSTTYPE& ks, int set, std::span<const int> tuple) {
  // Each parent takes as many leading parts as it has dimensions: with parents of 2 and 1
  // dimensions, (3, 5, 2) is looked up as (3, 5) and then as (2).
  const View<int> first = view(ks, ks.sets.firstParentSet), parents = view(ks, ks.sets.parentSets);
  for (int i = first[set]; i < first[set + 1]; ++i) {
    const std::size_t width = dimensionOf(ks, parents[i]);
    if (findTuple(ks, parents[i], tuple.first(width)) == 0) return false;
    tuple = tuple.subspan(width);
  }
  return true;
}

}  // namespace

int dimensionOf(KSTTYPE& ks, int set) {
  const View<int> first = view(ks, ks.sets.firstIndexSet);
  // A primitive set has no index positions, but its tuples still have one part.
  return std::max(1, first[set + 1] - first[set]);
}

bool isPrimitive(KSTTYPE& ks, int set) {
  const View<int> first = view(ks, ks.sets.firstIndexSet);
  return first[set + 1] == first[set];
}

int memberCount(KSTTYPE& ks, int set) {
  return at(ks, ks.sets.memberTotal, set);
}

// Looks for each name among the later ones only, so the answer is the earlier of the two: the
// names A, B, A give 1.
int repeatedMember(KSTTYPE& ks, int set) {
  const NameTable& names = ks.sets.primitiveMembers;
  const int first = at(ks, ks.sets.firstMemberName, set), last = first + memberCount(ks, set) - 1;
  for (int entry = first; entry < last; ++entry)
    if (findNameBetween(ks, names, nameAt(ks, names, entry), entry + 1, last) != 0) return entry - first + 1;
  return 0;
}

// With `set` above 0 only that set is searched. With 0 the primitive sets are tried in order, and
// `set` receives the first that has the name; it stays as it was when none has.
int findPrimitiveMember(KSTTYPE& ks, std::string_view name, int& set) {
  const auto place = [&](int primitive) {
    const int count = memberCount(ks, primitive), first = at(ks, ks.sets.firstMemberName, primitive);
    if (!isPrimitive(ks, primitive) || count == 0) return 0;
    const int entry = findNameBetween(ks, ks.sets.primitiveMembers, name, first, first + count - 1);
    return entry == 0 ? 0 : entry - first + 1;
  };
  const int sets = ks.sets.setNames.names.count;
  if (set > sets) return 0;
  if (set > 0) return place(set);
  for (int candidate = 1; candidate <= sets; ++candidate) {
    const int found = place(candidate);
    if (found == 0) continue;
    set = candidate;
    return found;
  }
  return 0;
}

int tupleOfMember(KSTTYPE& ks, int set, int member, std::span<int> tuple) {
  const std::span<const int> positions = indexSets(ks, set);
  if (positions.empty()) {
    tuple[0] = member;
    return 1;
  }
  const int dimension = static_cast<int>(positions.size());
  if (at(ks, ks.sets.denseMark, set) >= 0) {
    const View<int> tuples(ks, at(ks, ks.sets.tupleBlock, set));
    // The view counts from 1, so the tuple of member 3 in a set of 2 dimensions starts at entry 5.
    std::copy_n(&tuples[std::int64_t{member - 1} * dimension + 1], dimension, tuple.begin());
    return dimension;
  }
  const View<int> counts = view(ks, ks.sets.memberTotal);
  // The number is taken apart with the last position running fastest. For counts of 3 and 4,
  // member 7 leaves rest 6, which gives 6 % 4 + 1 = 3 and then 1 % 3 + 1 = 2, so the tuple is (2,
  // 3).
  int rest = member - 1;
  for (int i = dimension - 1; i >= 0; --i) {
    const int count = counts[positions[i]];
    tuple[i] = rest % count + 1;
    rest /= count;
  }
  return dimension;
}

int findTuple(KSTTYPE& ks, int set, std::span<const int> tuple) {
  const View<int> counts = view(ks, ks.sets.memberTotal);
  const std::span<const int> positions = indexSets(ks, set);
  if (positions.empty()) return tuple[0] >= 1 && tuple[0] <= counts[set] ? tuple[0] : 0;
  if (counts[set] == 0) return 0;
  if (at(ks, ks.sets.denseMark, set) >= 0) {
    if (!enabled(FastPath::MemberHash)) return findOneByOne(ks, set, tuple);
    int passed = 0;
    return MemberHash(ks, set).find(tuple, passed);
  }
  // The reverse of tupleOfMember: for counts of 3 and 4, (2, 3) makes `before` 1 and then 1 * 4 +
  // 2 = 6, which is member 7.
  int before = 0;
  for (std::size_t i = 0; i < positions.size(); ++i) {
    const int count = counts[positions[i]];
    // Without this test a part that is too large would pass for another tuple: with a second count
    // of 4, (1, 5) would give the same number as (2, 1).
    if (tuple[i] < 1 || tuple[i] > count) return 0;
    before = before * count + tuple[i] - 1;
  }
  return before + 1;
}

int memberAt(KSTTYPE& ks, int set, std::span<const double> subscripts) {
  std::array<int, MAX_DIMENSION> tuple;
  for (std::size_t i = 0; i < subscripts.size(); ++i) {
    const double rounded = std::floor(subscripts[i] + 0.5);
    // Written as a negation so that NaN fails as well. The upper bound keeps the conversion to int
    // in range.
    if (!(rounded >= 1 && rounded <= LARGEST_CAPACITY)) return 0;
    tuple[i] = static_cast<int>(rounded);
  }
  return findTuple(ks, set, std::span(tuple).first(subscripts.size()));
}

// Members that joined after the elements were placed have slots elsewhere, listed one by one. With
// 5 members of which 2 were added, members 1 to 3 lie in the main stretch and member 4 uses the
// first added entry. `place` is the attribute's place in the set, from 1.
int elementSlot(KSTTYPE& ks, int set, int place, int member) {
  const SetStore& s = ks.sets;
  const int added = at(ks, s.addedCount, set);
  const int placed = added == 0 ? member : memberCount(ks, set) - added;
  if (member > placed) return View<int>(ks, at(ks, s.addedSlots, set))[member - placed] + place - 1;
  // A member's attributes lie side by side: with 2 attributes and a first slot of 101, place 2 of
  // member 3 is 101 + 4 + 1 = 106.
  return at(ks, s.firstElementSlot, set) + (member - 1) * attributeCount(ks, set) + place - 1;
}

std::vector<int> elementsOfAttribute(KSTTYPE& ks, int attribute) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  const int place = attribute - at(ks, ks.sets.firstAttribute, set) + 1;
  std::vector<int> slots(memberCount(ks, set));
  for (int member = 1; member <= std::ssize(slots); ++member)
    slots[member - 1] = elementSlot(ks, set, place, member);
  return slots;
}

bool hashMembers(KSTTYPE& ks, int set) {
  SetStore& s = ks.sets;
  const int size = nextPrime(static_cast<int>(
      std::min<std::int64_t>(2 * std::int64_t{at(ks, s.tupleCapacity, set)}, LARGEST_CAPACITY)));
  // The old hash can go first, since the new one is built from the tuples alone.
  releaseBlock(ks, at(ks, s.tupleHash, set));
  at(ks, s.tupleHashSize, set) = 0;
  Block<int> slots{};
  if (resize(ks, slots, size) != POOL_DONE) {
    release(ks, slots);
    return false;
  }
  at(ks, s.tupleHash, set) = slots.handle;
  at(ks, s.tupleHashSize, set) = size;

  // The pointers are taken only now, because the resize above may have moved the tuples.
  const MemberHash hash(ks, set);
  std::fill_n(hash.slots, size, 0);
  const int dimension = dimensionOf(ks, set), count = memberCount(ks, set);
  for (int member = 1; member <= count; ++member) {
    const std::span tuple(hash.tuples + std::int64_t{member - 1} * dimension, dimension);
    // No tuples are compared here, as addTuple has let no twin in; the first empty slot will do.
    int slot = hashIntegers(tuple, size) - 1;
    while (hash.slots[slot] != 0) slot = slot + 1 < size ? slot + 1 : 0;
    hash.slots[slot] = member;
  }
  return true;
}

// The capacities must go to 0 together with the blocks, or addTuple would take room for granted
// that is gone.
void clearTuples(KSTTYPE& ks, int set) {
  dropMemberIndex(ks, set);
  SetStore& s = ks.sets;
  for (Block<int> handles : {s.tupleBlock, s.tupleHash, s.addedSlots}) releaseBlock(ks, at(ks, handles, set));
  for (Block<int> words :
       {s.tupleCapacity, s.tupleHashSize, s.addedSlotCapacity, s.addedCount, s.memberTotal})
    at(ks, words, set) = 0;
}

int addTuple(KSTTYPE& ks, int set, std::span<const int> tuple) {
  SetStore& s = ks.sets;
  if (isPrimitive(ks, set)) return MEMBER_OF_PRIMITIVE;
  // The parents come first, since parentsHold looks the tuple up in them.
  if (buildParentSets(ks, set) != 0) return MEMBER_PARENT_NOT_BUILT;
  if (!parentsHold(ks, set, tuple)) return MEMBER_NOT_IN_PARENTS;

  const int count = memberCount(ks, set);
  if (count == 0) {
    openEmptySet(ks, set);
    // Marks the set as one that stores its tuples, so that lookups go to the hash and not to the
    // computed numbers.
    at(ks, s.denseMark, set) = 0;
  }
  int twin = 0;
  if (at(ks, s.denseMark, set) < 0) {
    twin = findTuple(ks, set, tuple);  // a dense set holds every tuple already
  } else {
    // Room is made before the probe, because growing replaces the hash and would leave `slot`
    // pointing into the old one.
    if (count >= at(ks, s.tupleCapacity, set) && !growMembers(ks, set)) return MEMBER_NO_MEMORY;
    int passed = 0;
    int& slot = MemberHash(ks, set).find(tuple, passed);
    ++s.lookups;
    s.collisions += passed;
    twin = slot;
    // The slot gets the number that the tuple is about to have; nothing below can fail and leave
    // it without one.
    if (twin == 0) slot = count + 1;
  }
  if (twin != 0) {
    setObjectText(ks, textOfMember(ks, set, twin));
    ks.message.number2 = set;
    return MEMBER_TWICE;
  }
  const View<int> tuples(ks, at(ks, s.tupleBlock, set));
  std::copy(tuple.begin(), tuple.end(), tuples.data() + std::int64_t{count} * std::ssize(tuple));
  at(ks, s.memberTotal, set) = count + 1;
  return MEMBER_ADDED;
}

int insertNewMember(KSTTYPE& ks, int set, std::span<const int> tuple) {
  // addTuple makes these two checks again; here they keep a refused request from taking room for
  // slots.
  if (isPrimitive(ks, set)) return MEMBER_OF_PRIMITIVE;
  if (buildParentSets(ks, set) != 0) return MEMBER_PARENT_NOT_BUILT;
  if (makeRoomForAdded(ks, set) != POOL_DONE) return MEMBER_NO_MEMORY;
  const int status = addTuple(ks, set, tuple);
  // Set even when the tuple is refused, while only a member that was added gets slots.
  at(ks, ks.sets.membersFinal, set) = MEMBERS_BUILT;
  if (status == MEMBER_ADDED) placeAdded(ks, set);
  return status;
}

}  // namespace karst
