/*
 * Gives the set table room for 32 more sets: the names and each array with an entry per set grow
 * together. The capacity rises only when all have grown, so after a failure a later call starts
 * again from the old one.
 */
#include <algorithm>

#include "engine/kernel/kernel.h"

namespace karst {

int growSetTable(KSTTYPE& ks) {
  SetStore& s = ks.sets;
  GrowingBlock<Name>& names = s.setNames.names;
  const int old = names.capacity, capacity = old + 32;
  int status = resize(ks, names.block, capacity);
  for (Block<int>* array : {&s.firstIndexSet, &s.firstAttribute, &s.firstParentSet, &s.firstConditionWord,
                            &s.memberTotal, &s.firstMemberName, &s.firstElementSlot, &s.denseMark,
                            &s.membersFinal, &s.tupleBlock, &s.tupleCapacity, &s.tupleHash, &s.tupleHashSize,
                            &s.addedCount, &s.addedSlots, &s.addedSlotCapacity}) {
    if (status == POOL_DONE) status = resize(ks, *array, capacity);
    if (status != POOL_DONE) return status;
    // New entries start at 0, which for handles means no block.
    std::fill_n(view(ks, *array).data() + old, capacity - old, 0);
  }
  names.capacity = capacity;
  return POOL_DONE;
}

}  // namespace karst
