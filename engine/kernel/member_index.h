#pragma once

#include <cstdint>
#include <span>

#include "engine/kernel/state.h"

// An index over the members of a set, as in a database: where a loop's condition binds some of its indices to
// those of the loops around it, the loop visits the matching members only.

namespace karst {

/// Members in their order. It may hold some with other components, so the caller has to check each.
struct MatchingMembers {
  std::span<const int> members;
  int grouped = 0;  ///< members behind this one joined the set later and are in no group
};

/// The members that have the given components in the marked positions (bit i: position i) of their tuples.
/// Good until members leave the set. Any thread.
MatchingMembers membersWith(KSTTYPE& ks, int set, std::uint64_t positions, std::span<const int> tuple);

void dropMemberIndex(KSTTYPE& ks, int set);  ///< members have left a set
void dropMemberIndex(KSTTYPE& ks);           ///< a new model begins

}  // namespace karst
