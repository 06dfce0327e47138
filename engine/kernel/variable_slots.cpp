/*
 * Keeps the variables' slots in parallel arrays that change length together: scalar variables lie
 * at the front, elements of sets at the end and free slots between them. Room is reserved first
 * and taken afterwards, from the free slots directly in front of the elements. When room runs out,
 * or members added one at a time must be gathered, layOut packs the elements anew and renumbers
 * the slots held in blocks, in the stochastic model and by registered SlotHolders. A slot number
 * in a plain local variable is stale after such a call.
 */
#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <numeric>
#include <vector>

#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/set_store.h"
#include "engine/kernel/slot_holder.h"
#include "engine/kernel/stochastic_model.h"
#include "fast_paths/fast_paths.h"

namespace karst {
namespace {

/// Calls visit(array, what a free slot holds) for every per-variable array of the model.
template <class Visit>
void forEachArray(KSTTYPE& ks, Visit visit) {
  Variables& v = ks.vars;
  const bool nonnegative = integerOption(ks, opt::NONNEG) == 1;
  visit(v.fixingStep, LARGEST_CAPACITY);
  visit(v.variableStatus, 0);
  visit(v.isInteger, 0);
  visit(v.variableValue, realOption(ks, opt::STARTP));
  visit(v.reducedCostValue, 0.0);
  visit(v.lowerBound, UNDECLARED_LOWER);
  visit(v.upperBound, nonnegative ? ks.run.infinity : ks.run.minusInfinity);
  // Optional arrays are visited only if they exist already; otherwise a resize through this
  // function would create them.
  if (v.hasStartValue.handle != 0) visit(v.hasStartValue, 0);
  if (v.positionOfSlot.handle != 0) visit(v.positionOfSlot, 0);
  if (ks.stochastic.stageCount < 0) return;
  visit(v.variableStage, LARGEST_CAPACITY);
  visit(v.variableStageSource, 0);
  visit(v.variableStageGiven, 0);
}

/// Calls use(slot) for every reference to a variable's slot outside the sets' own tables, so that all can be
/// updated when elements move. Blocks get here by their type: see SlotBlock.
void forEachHeldSlot(KSTTYPE& ks, const std::function<void(int&)>& use) {
  const auto inBlock = [&](auto& block) {
    using B = std::remove_reference_t<decltype(block)>;
    constexpr bool isList = std::is_same_v<B, SlotList>;
    if constexpr (isList || std::is_same_v<B, SlotBlock>) {
      const View<int> slots = view(ks, block);
      // A SlotList is followed up to its count, as what lies behind holds no slots in use; a
      // SlotBlock has no count and is followed to its end.
      std::int64_t count = slots.size();
      if constexpr (isList) count = block.count;
      for (std::int64_t i = 1; i <= count; ++i) use(slots[i]);
    }
  };
  ks.areas([&](auto& area) { area.blocks([&](auto&... blocks) { (inBlock(blocks), ...); }); });
  if (StochasticModel* const model = ks.objects->stochasticModel.get(); model != nullptr) model->slots(use);
  for (SlotHolder* const holder : ks.objects->slotHolders) holder->slots(use);
}

#ifndef NDEBUG
/// The slots of all elements, attribute by attribute.
std::vector<int> elementsInOrder(KSTTYPE& ks) {
  std::vector<int> all;
  for (int attribute = 1; attribute <= ks.sets.attributeOwner.count; ++attribute) {
    const int set = at(ks, ks.sets.attributeOwner, attribute);
    if (at(ks, ks.sets.firstElementSlot, set) + at(ks, ks.sets.addedCount, set) == 0)
      continue;  // not yet placed
    for (const int slot : elementsOfAttribute(ks, attribute)) all.push_back(slot);
  }
  return all;
}
#endif

/// Lays the elements of all sets out anew, set after set, so that they end at slot `capacity`. The arrays
/// have that length already.
void layOut(KSTTYPE& ks, int capacity) {
  Variables& v = ks.vars;
  SetStore& s = ks.sets;
  const int sets = s.setNames.names.count;
#ifndef NDEBUG
  const std::vector<int> then = elementsInOrder(ks);
#endif
  struct Stretch {
    int first, count;
  };
  std::vector<Stretch> stretches;     // where the elements lie now, in the order in which they belong
  std::vector<int> before(sets + 2);  // elements of the sets in front of each set
  int total = 0;
  const auto take = [&](int first, int count) {
    if (count > 0) stretches.push_back({first, count});
    total += count;
  };
  for (int set = 1; set <= sets; ++set) {
    // Members present when the set was placed lie in one stretch with a slot for each attribute of
    // each member. Members added later have a group of `width` slots each, which may lie anywhere
    // among the elements.
    const int width = attributeCount(ks, set), added = at(ks, s.addedCount, set);
    if (at(ks, s.firstElementSlot, set) > 0)
      take(at(ks, s.firstElementSlot, set), width * (memberCount(ks, set) - added));
    if (added > 0) {
      const View<int> groups(ks, at(ks, s.addedSlots, set));
      for (int group = 1; group <= added; ++group) take(groups[group], width);
    }
    // A running sum: with 6 slots in set 1 and 4 in set 2, before[2] is 6 and before[3] is 10.
    before[set + 1] = total;
  }

  // With capacity 20 and a total of 10, start is 10: the first set begins at slot 11 and the last
  // element ends at slot 20.
  const int start = capacity - total;
  forEachArray(ks, [&](auto& array, auto free) {
    const auto values = view(ks, array);
    // Goes through a buffer because old and new places can overlap, and a direct copy could
    // overwrite elements that are still to be moved.
    std::vector packed(total, decltype(+values[1]){});
    auto target = packed.begin();
    for (const Stretch& stretch : stretches)
      target = std::copy_n(values.data() + stretch.first - 1, stretch.count, target);
    std::fill(values.data() + v.scalarCount, values.data() + start, free);
    std::copy(packed.begin(), packed.end(), values.data() + start);
  });
  // v.capacity still holds the old length here. The table must cover old slots also when the
  // arrays are about to shrink, so the larger of the two lengths counts. Scalars map to
  // themselves.
  std::vector<int> newSlots(std::max(v.capacity, capacity) + 1);  // 0 = the member is gone
  std::iota(newSlots.begin(), newSlots.begin() + v.scalarCount + 1, 0);
  int last = start;
  for (const Stretch& stretch : stretches)
    for (int i = 0; i < stretch.count; ++i) newSlots[stretch.first + i] = ++last;
  for (int set = 1; set <= sets; ++set) {
    // A set without elements gets 0, which the loop above and elementsInOrder read as not placed.
    at(ks, s.firstElementSlot, set) = before[set] < before[set + 1] ? start + before[set] + 1 : 0;
    at(ks, s.addedCount, set) = at(ks, s.addedSlotCapacity, set) = 0;
    releaseBlock(ks, at(ks, s.addedSlots, set));  // a release moves no block
  }
  forEachHeldSlot(ks, [&](int& slot) {
    if (slot > 0 && slot < std::ssize(newSlots))
      slot = newSlots[slot];  // the last words of a block may be free
  });

  v.trailingCount = total;
  v.totalCount = v.scalarCount + total;
  v.capacity = capacity;
  v.grouped = 0;
#ifndef NDEBUG
  const std::vector<int> now = elementsInOrder(ks);
  assert(now.size() == then.size());
  // Checks that each element is still found under its set and attribute, at the place the table
  // gives for its old slot.
  for (std::size_t i = 0; i < now.size(); ++i) assert(now[i] == newSlots[then[i]]);
#endif
}

}  // namespace

int sizeVariableArrays(KSTTYPE& ks, std::int64_t slots) {
  // Sizing to nothing also gives up the optional arrays. They go first, so that the visit below no
  // longer finds hasStartValue.
  if (slots == 0) {
    Variables& v = ks.vars;
    release(ks, v.variableStage);
    release(ks, v.variableStageSource);
    release(ks, v.variableStageGiven);
    release(ks, v.hasStartValue);
  }
  int status = POOL_DONE;
  forEachArray(ks, [&](auto& array, auto) {
    // After the first failure the remaining arrays keep their old length, so the lengths differ
    // until the caller sizes them again.
    if (status == POOL_DONE) status = resize(ks, array, slots);
  });
  return status;
}

void setDefaultBounds(KSTTYPE& ks, int slot) {
  at(ks, ks.vars.lowerBound, slot) = UNDECLARED_LOWER;
  at(ks, ks.vars.upperBound, slot) =
      integerOption(ks, opt::NONNEG) == 1 ? ks.run.infinity : ks.run.minusInfinity;
}

void noteStartingValue(KSTTYPE& ks, int slot) {
  Block<int>& marks = ks.vars.hasStartValue;
  // The marks are made only when the first starting value comes, and from then on forEachArray
  // keeps them as long as the other arrays.
  if (marks.handle == 0) {
    // Without memory for it there is none for the generation either, which says so.
    if (resize(ks, marks, ks.vars.capacity) != POOL_DONE) return release(ks, marks);
    std::fill_n(view(ks, marks).data(), ks.vars.capacity, 0);
  }
  at(ks, marks, slot) = 1;
}

int addSlots(KSTTYPE& ks, std::int64_t slots) {
  Variables& v = ks.vars;
  const int old = v.capacity;
  // Grows by at least 256 slots, so that a series of small requests doesn't lay out all elements
  // each time.
  const std::int64_t capacity = old + std::max<std::int64_t>(slots, 256);
  if (capacity > LARGEST_CAPACITY || sizeVariableArrays(ks, capacity) != POOL_DONE) {
    // Brings arrays that had already grown back to the old length, which v.capacity still states.
    sizeVariableArrays(ks, old);
    return POOL_NO_MEMORY;
  }
  layOut(ks, static_cast<int>(capacity));
  return POOL_DONE;
}

bool reserveSlots(KSTTYPE& ks, std::int64_t slots) {
  const Variables& v = ks.vars;
  // The extra 1 keeps a slot free beyond the request. With capacity 1000, 10 scalars, 900 element
  // slots and 200 wanted, 111 are missing: the first try adds 500, and if memory doesn't allow
  // that, the second asks for 111 and addSlots makes it 256.
  const std::int64_t missing = std::int64_t{v.scalarCount} + v.trailingCount + slots + 1 - v.capacity;
  if (!enabled(FastPath::RoomForElements)) return addSlots(ks, slots) == POOL_DONE;
  if (missing <= 0) return true;
  return addSlots(ks, std::max<std::int64_t>(missing, v.capacity / 2)) == POOL_DONE ||
         addSlots(ks, missing) == POOL_DONE;
}

void removeFreeSlots(KSTTYPE& ks) {
  Variables& v = ks.vars;
  // The first slot of the elements now, and the one they get when the gap closes: with capacity
  // 20, 5 scalars and 10 element slots, 11 and 6.
  const int from = v.capacity - v.trailingCount + 1, to = v.scalarCount + 1;
  if (to < from && ks.io.traceLevel >= 2) {
    writeLine(ks, " SLIDE VECTORS DOWN IN MEM, FROM, TO:" + integerField(from, 12) + integerField(to, 12));
    if (ks.sets.setNames.names.count > 0)
      writeLine(ks, " ADJUSTING ARRAY PTRS, JSLIDE:" + integerField(from - to, 12));
  }
  // Elements must move down before the arrays are cut, or those at the end would be lost. Added
  // members are gathered even if there is no gap.
  if (to < from || v.grouped > 0) layOut(ks, v.totalCount);
  sizeVariableArrays(ks, v.capacity);
  resize(ks, v.names.names.block, v.scalarCount);
  v.names.names.capacity = v.scalarCount;
}

bool placeNewVariables(KSTTYPE& ks) {
  Variables& v = ks.vars;
  removeFreeSlots(ks);
  const int count = v.totalCount;
  if (resize(ks, v.slotAtPosition, count + 1) != POOL_DONE ||
      resize(ks, v.positionOfSlot, count + 1) != POOL_DONE)
    return false;
  const View<int> order = view(ks, v.slotAtPosition), position = view(ks, v.positionOfSlot);
  // Variables that were generated keep their positions; the rest follow in slot order. With 5
  // slots, 2 of them generated in the order 4, 2, slots 1, 3 and 5 get positions 3, 4 and 5.
  const int generated = std::min(v.fixedCount + v.explicitCount, count);
  std::fill_n(position.data(), count, 0);
  for (int p = 1; p <= generated; ++p) position[order[p]] = p;
  int last = generated;
  for (int slot = 1; slot <= count; ++slot) {
    // A nonzero entry was set by the loop above; the fill with 0 makes this test possible.
    if (position[slot] != 0) continue;
    position[slot] = ++last;
    order[last] = slot;
  }
  return true;
}

int placeElements(KSTTYPE& ks, int set) {
  Variables& v = ks.vars;
  const std::int64_t slots = std::int64_t{attributeCount(ks, set)} * memberCount(ks, set);
  if (slots == 0) return POOL_DONE;
  if (!reserveSlots(ks, slots)) return POOL_NO_MEMORY;
  v.trailingCount += static_cast<int>(slots);
  v.totalCount = v.scalarCount + v.trailingCount;
  // New elements go in front of those already placed. With capacity 20 and nothing placed, 2
  // attributes of 3 members take slots 15 to 20. The capacity is read after the reservation, which
  // may have raised it.
  at(ks, ks.sets.firstElementSlot, set) = v.capacity - v.trailingCount + 1;
  return POOL_DONE;
}

int makeRoomForAdded(KSTTYPE& ks, int set) {
  // Must come before the set's tables are read: a new layout gathers the added members, sets their
  // count to 0 and releases the block of their groups.
  if (!reserveSlots(ks, attributeCount(ks, set))) return POOL_NO_MEMORY;
  SetStore& s = ks.sets;
  GrowingBlock<int> groups{
      {at(ks, s.addedSlots, set)}, at(ks, s.addedCount, set), at(ks, s.addedSlotCapacity, set)};
  const bool done = reserve(ks, groups, 1);
  // The growing block works on a copy of the handle and on its capacity, so both are written back,
  // whether or not it could grow.
  at(ks, s.addedSlots, set) = groups.block.handle;
  at(ks, s.addedSlotCapacity, set) = groups.capacity;
  return done ? POOL_DONE : POOL_NO_MEMORY;
}

// Needs a successful makeRoomForAdded for the same set just before: this neither checks for room
// nor can fail. The group entry holds the slot of the member's first attribute.
void placeAdded(KSTTYPE& ks, int set) {
  Variables& v = ks.vars;
  v.trailingCount += attributeCount(ks, set);
  v.totalCount = v.scalarCount + v.trailingCount;
  ++v.grouped;
  const int group = ++at(ks, ks.sets.addedCount, set);
  View<int>(ks, at(ks, ks.sets.addedSlots, set))[group] = v.capacity - v.trailingCount + 1;
}

void gatherAddedElements(KSTTYPE& ks) {
  if (ks.vars.grouped > 0) layOutElements(ks);
}

void layOutElements(KSTTYPE& ks) {
  // Keeps the capacity and so allocates no variable arrays; it only gathers the elements and
  // renumbers their slots.
  layOut(ks, ks.vars.capacity);
}

// Only a holder that may see slots move is registered; for the others objects_ stays null and the
// destructor has nothing to undo.
SlotHolder::SlotHolder(KSTTYPE& ks, bool mayMove) : objects_(mayMove ? ks.objects : nullptr) {
  if (mayMove) objects_->slotHolders.push_back(this);
}

SlotHolder::~SlotHolder() {
  if (objects_ == nullptr) return;
  std::vector<SlotHolder*>& holders = objects_->slotHolders;
  // Searches from the back, where the most recent holder stands. base() points one behind the
  // element found, hence the - 1.
  holders.erase(std::find(holders.rbegin(), holders.rend(), this).base() - 1);
}

bool hasValue(KSTTYPE& ks, int slot) {
  double& value = at(ks, ks.vars.variableValue, slot);
  // Not a pure query: where the executor skips in a dry run, an undefined slot is given the value
  // 1, so that it counts as defined from then on.
  if (std::fabs(value) >= ks.run.infinity && ks.executor.skipsInDryRun()) value = 1;
  return std::fabs(value) < ks.run.infinity;
}

std::vector<double> attributeValues(KSTTYPE& ks, int attribute) {
  std::vector<double> values;
  const View<double> stored = view(ks, ks.vars.variableValue);
  for (const int slot : elementsOfAttribute(ks, attribute)) values.push_back(stored[slot]);
  return values;
}

// STARTP is also what forEachArray puts into free slots, so an element that nobody has set still
// equals it.
bool isValueMissing(KSTTYPE& ks, int slot) {
  return at(ks, ks.vars.variableStatus, slot) < VARIABLE_FIXED &&
         at(ks, ks.vars.variableValue, slot) == realOption(ks, opt::STARTP);
}

}  // namespace karst
