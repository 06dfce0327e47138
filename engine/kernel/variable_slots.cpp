#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/set_store.h"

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
  if (v.hasStartValue.handle != 0) visit(v.hasStartValue, 0);
  if (ks.stochastic.stageCount < 0) return;
  visit(v.variableStage, LARGEST_CAPACITY);
  visit(v.variableStageSource, 0);
  visit(v.variableStageGiven, 0);
}

void clearSlots(KSTTYPE& ks, int first, int last) {
  forEachArray(ks, [&](auto& array, auto free) {
    const auto values = view(ks, array);
    for (int slot = first; slot <= last; ++slot) values[slot] = free;
  });
}

/// What was generated goes on to know its variables when their slots move.
template <class NewSlot>
void renumberPositions(KSTTYPE& ks, NewSlot newSlot) {
  if (ks.vars.slotAtPosition.handle == 0) return;
  const View<int> order = view(ks, ks.vars.slotAtPosition);
  std::transform(order.data(), order.data() + order.size(), order.data(), newSlot);
}

/// Moves the elements of all sets from slot `from` up to the top to slot `to` and everything that names them.
void moveElements(KSTTYPE& ks, int from, int to) {
  Variables& v = ks.vars;
  forEachArray(ks, [&](auto& array, auto) {
    auto* const values = view(ks, array).data();
    if (to < from)
      std::copy_n(values + from - 1, v.trailingCount, values + to - 1);
    else
      std::copy_backward(values + from - 1, values + from - 1 + v.trailingCount,
                         values + to - 1 + v.trailingCount);
  });

  const int shift = to - from;
  renumberPositions(
      ks, [&](int slot) { return slot >= from && slot < from + v.trailingCount ? slot + shift : slot; });
  const int sets = ks.sets.setNames.names.count;
  if (sets > 0) {
    const View<int> first = view(ks, ks.sets.firstElementSlot), added = view(ks, ks.sets.addedCount),
                    groups = view(ks, ks.sets.addedSlots);
    for (int set = 1; set <= sets; ++set) {
      if (first[set] > 0) first[set] += shift;
      if (added[set] == 0) continue;
      const View<int> slots(ks, groups[set]);
      for (int group = 1; group <= added[set]; ++group) slots[group] += shift;
    }
  }
  for (GrowingBlock<int>* prompts : {&v.promptValues, &v.promptStarts}) {
    if (prompts->block.handle == 0) continue;
    const View<int> slots = view(ks, *prompts);
    for (int i = 1; i <= prompts->count; ++i)
      if (slots[i] > v.scalarCount) slots[i] += shift;
  }
}

}  // namespace

int sizeVariableArrays(KSTTYPE& ks, std::int64_t slots) {
  if (slots == 0) {
    Variables& v = ks.vars;
    release(ks, v.variableStage);
    release(ks, v.variableStageSource);
    release(ks, v.variableStageGiven);
    release(ks, v.hasStartValue);
  }
  int status = POOL_DONE;
  forEachArray(ks, [&](auto& array, auto) {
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
  const std::int64_t capacity = old + std::max<std::int64_t>(slots, 256);
  if (capacity > LARGEST_CAPACITY || sizeVariableArrays(ks, capacity) != POOL_DONE) {
    sizeVariableArrays(ks, old);
    return POOL_NO_MEMORY;
  }
  v.capacity = static_cast<int>(capacity);
  const int from = old - v.trailingCount + 1, to = v.capacity - v.trailingCount + 1;
  moveElements(ks, from, to);
  clearSlots(ks, from, to - 1);
  return POOL_DONE;
}

bool reserveSlots(KSTTYPE& ks, std::int64_t slots) {
  const Variables& v = ks.vars;
  const std::int64_t missing = std::int64_t{v.scalarCount} + v.trailingCount + slots + 1 - v.capacity;
  if (missing <= 0) return true;
  return addSlots(ks, std::max<std::int64_t>(missing, v.capacity / 2)) == POOL_DONE ||
         addSlots(ks, missing) == POOL_DONE;
}

void removeFreeSlots(KSTTYPE& ks) {
  Variables& v = ks.vars;
  const int from = v.capacity - v.trailingCount + 1, to = v.scalarCount + 1;
  if (to < from) {
    if (ks.io.traceLevel >= 2) {
      writeLine(ks, " SLIDE VECTORS DOWN IN MEM, FROM, TO:" + integerField(from, 12) + integerField(to, 12));
      if (ks.sets.setNames.names.count > 0)
        writeLine(ks, " ADJUSTING ARRAY PTRS, JSLIDE:" + integerField(from - to, 12));
    }
    moveElements(ks, from, to);
  }
  v.totalCount = v.capacity = v.scalarCount + v.trailingCount;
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
  const int generated = std::min(v.fixedCount + v.explicitCount, count);
  std::fill_n(position.data(), count, 0);
  for (int p = 1; p <= generated; ++p) position[order[p]] = p;
  int last = generated;
  for (int slot = 1; slot <= count; ++slot) {
    if (position[slot] != 0) continue;
    position[slot] = ++last;
    order[last] = slot;
  }
  return true;
}

int placeElements(KSTTYPE& ks, int set) {
  Variables& v = ks.vars;
  const std::int64_t slots = std::int64_t{attributeCount(ks, set)} * memberCount(ks, set);
  if (!reserveSlots(ks, slots)) return POOL_NO_MEMORY;
  v.trailingCount += static_cast<int>(slots);
  v.totalCount = v.scalarCount + v.trailingCount;
  at(ks, ks.sets.firstElementSlot, set) = v.capacity - v.trailingCount + 1;
  return POOL_DONE;
}

int makeRoomForAdded(KSTTYPE& ks, int set) {
  SetStore& s = ks.sets;
  GrowingBlock<int> groups{
      {at(ks, s.addedSlots, set)}, at(ks, s.addedCount, set), at(ks, s.addedSlotCapacity, set)};
  const bool done = reserveSlots(ks, attributeCount(ks, set)) && reserve(ks, groups, 1);
  at(ks, s.addedSlots, set) = groups.block.handle;
  at(ks, s.addedSlotCapacity, set) = groups.capacity;
  return done ? POOL_DONE : POOL_NO_MEMORY;
}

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
  Variables& v = ks.vars;
  SetStore& s = ks.sets;
  struct Stretch {
    int first, count;
  };
  std::vector<Stretch> stretches;  // where the elements lie now, in the order in which they belong
  std::vector<int> before(s.setNames.names.count + 1);  // elements of the sets in front of each set
  int total = 0;
  const auto take = [&](int first, int count) {
    if (count > 0) stretches.push_back({first, count});
    total += count;
  };
  for (int set = 1; set <= s.setNames.names.count; ++set) {
    const int width = attributeCount(ks, set), added = at(ks, s.addedCount, set);
    before[set] = total;
    if (at(ks, s.firstElementSlot, set) > 0)
      take(at(ks, s.firstElementSlot, set), width * (memberCount(ks, set) - added));
    if (added == 0) continue;
    const View<int> groups(ks, at(ks, s.addedSlots, set));
    for (int group = 1; group <= added; ++group) take(groups[group], width);
  }

  v.trailingCount = total;
  v.totalCount = v.scalarCount + total;
  v.grouped = 0;
  const int start = v.capacity - total;
  forEachArray(ks, [&](auto& array, auto) {
    const auto values = view(ks, array);
    std::vector packed(total, decltype(+values[1]){});
    auto target = packed.begin();
    for (const Stretch& stretch : stretches)
      target = std::copy_n(values.data() + stretch.first - 1, stretch.count, target);
    std::copy(packed.begin(), packed.end(), values.data() + start);
  });
  clearSlots(ks, v.scalarCount + 1, start);
  std::vector<int> movedTo(v.capacity + 1);
  std::iota(movedTo.begin(), movedTo.end(), 0);
  int last = start;
  for (const Stretch& stretch : stretches)
    for (int i = 0; i < stretch.count; ++i) movedTo[stretch.first + i] = ++last;
  renumberPositions(ks, [&](int slot) { return slot >= 1 && slot <= v.capacity ? movedTo[slot] : slot; });

  for (int set = 1; set <= s.setNames.names.count; ++set) {
    int& first = at(ks, s.firstElementSlot, set);
    int& added = at(ks, s.addedCount, set);
    if (first > 0 || added > 0) first = start + before[set] + 1;
    added = at(ks, s.addedSlotCapacity, set) = 0;
    releaseBlock(ks, at(ks, s.addedSlots, set));  // a release moves no block
  }
}

bool hasValue(KSTTYPE& ks, int slot) {
  double& value = at(ks, ks.vars.variableValue, slot);
  if (std::fabs(value) >= ks.run.infinity && ks.executor.leavesOut()) value = 1;
  return std::fabs(value) < ks.run.infinity;
}

}  // namespace karst
