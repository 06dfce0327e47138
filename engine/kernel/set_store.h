#pragma once

#include "engine/kernel/kernel.h"

// What the kernel's own files share about sets and the slots of their elements.

namespace karst {

/// Attributes declared on a set.
inline int attributeCount(KSTTYPE& ks, int set) {
  const View<int> first = view(ks, ks.sets.firstAttribute);
  return first[set + 1] - first[set];
}

/// A member of a primitive set whose name occurs twice; 0 = none.
int repeatedMember(KSTTYPE& ks, int set);

/// Builds the hash over a set's stored tuples, for as many as their block can hold; false without memory.
bool hashMembers(KSTTYPE& ks, int set);

/// Gives the elements of a finished set their slots, right below those placed before; a pool status.
int placeElements(KSTTYPE& ks, int set);

/// Slots for a member that joins a set whose elements are placed: room first, then, once the member is in,
/// the slots. They form a group of their own until gatherAddedElements.
int makeRoomForAdded(KSTTYPE& ks, int set);
void placeAdded(KSTTYPE& ks, int set);

/// Lays the slots of all elements out anew, set after set; slots of members that are gone become free.
void layOutElements(KSTTYPE& ks);

}  // namespace karst
