#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string>

#include "engine/executor/index_restriction.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/member_index.h"
#include "fast_paths/fast_paths.h"

namespace karst {

/// Place of the member with a name, in any spelling, in a primitive set; 0 = none. Without a set: in the
/// first one that has it.
inline int memberNamed(KSTTYPE& ks, std::string name, int set = 0) {
  std::transform(name.begin(), name.end(), name.begin(), upperCase);
  return findPrimitiveMember(ks, name, set);
}

/// The primitive set behind an index position, from 0.
inline int indexSet(KSTTYPE& ks, int set, int position) {
  return isPrimitive(ks, set) ? set
                              : at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + position);
}

/// The loops over sets that a walk over instructions has open, and the members at which their indices stand.
/// Every interpreter of the instruction list has one.
class SetLoops {
 public:
  static constexpr int MOST_LOOPS = 31;  ///< as many as the compiler lets stand inside each other
  static constexpr int MOST_INDICES = 60;

  struct Loop {
    int set;
    int dimension;
    int members;                  ///< none behind this one passes
    int member;                   ///< the one in work, 0 before the first
    int passed;                   ///< this one and those before it are done, but for the group
    bool numbered;                ///< a primitive set: its index is the member's number
    const int *group, *groupEnd;  ///< members that a loop with bound indices still has to visit
  };

  explicit SetLoops(Data data) : data_(data) {}

  /// Indices of the loops that stand around the walk; false when they are too many.
  bool start(std::span<const int> indices) {
    if (indices.size() > MOST_INDICES) return false;
    for (const int member : indices) indices_[indexCount_++] = member;
    return true;
  }

  /// Opens the loop whose GETNEXT stands at `position`. False when too many loops or indices are open.
  /// `before`: indices that its instructions can't name.
  bool open(KSTTYPE& ks, int set, std::span<const int> words, int position, int before = 0) {
    constexpr int fewMembers = 16;  // it takes no longer to look at each
    const int dimension = dimensionOf(ks, set), members = memberCount(ks, set);
    if (count_ == MOST_LOOPS || indexCount_ + dimension > MOST_INDICES) return false;
    Loop& loop = loops_[count_++];
    loop = {set, dimension, members, 0, 0, isPrimitive(ks, set), nullptr, nullptr};
    if (members > fewMembers)
      restrictLoop(ks, loop,
                   restrictionOf(ks, {words, position, indices().subspan(before), set, data_, known_}));
    for (int i = 0; i < dimension; ++i) indices_[indexCount_++] = 0;
    return true;
  }

  /// Goes to the next member of the innermost loop; false when there is none.
  bool next(KSTTYPE& ks) {
    Loop& loop = loops_[count_ - 1];
    if (loop.group != loop.groupEnd) {
      loop.member = *loop.group++;
    } else {
      if (loop.passed >= loop.members) return false;
      loop.member = ++loop.passed;
    }
    int* const own = indices_.data() + indexCount_ - loop.dimension;
    if (loop.numbered)
      *own = loop.member;
    else
      tupleOfMember(ks, loop.set, loop.member, {own, static_cast<std::size_t>(loop.dimension)});
    return true;
  }

  void close() { indexCount_ -= loops_[--count_].dimension; }
  int depth() const { return count_; }

  /// The member that subscripts name. Most name the member at which a loop over their set stands: no look-up.
  int member(KSTTYPE& ks, int set, std::span<const double> subscripts) const {
    int first = indexCount_;
    for (int i = count_ - 1; i >= 0 && enabled(FastPath::KnownMembers); --i) {
      first -= loops_[i].dimension;
      if (loops_[i].set == set && std::equal(subscripts.begin(), subscripts.end(), indices_.data() + first))
        return loops_[i].member;
    }
    return memberAt(ks, set, subscripts);
  }

  /// Lets the loops over a set visit a member that joined it.
  void addMember(int set) {
    for (int i = 0; i < count_; ++i)
      if (loops_[i].set == set) ++loops_[i].members;
  }

  /// After sets were emptied: the loops over them are left with the members that may still join.
  void dropMembers(KSTTYPE& ks) {
    for (Loop& loop : std::span(loops_).first(count_)) {
      if (loop.group != nullptr) loop.passed = loop.member;
      loop.group = loop.groupEnd = nullptr;
      const int left = memberCount(ks, loop.set);
      for (int* place : {&loop.members, &loop.member, &loop.passed}) *place = std::min(*place, left);
    }
  }

  int index(int place) const { return indices_[place - 1]; }
  std::span<const int> indices() const { return {indices_.data(), static_cast<std::size_t>(indexCount_)}; }
  std::span<const Loop> loops() const { return {loops_.data(), static_cast<std::size_t>(count_)}; }

 private:
  /// Restricts a loop to the members that its bound indices allow, without testing the others.
  static void restrictLoop(KSTTYPE& ks, Loop& loop, const IndexRestriction& allowed) {
    if (enabled(FastPath::LoopLimits)) {
      loop.passed = std::clamp(allowed.first - 1, 0, loop.members);
      loop.members = std::min(loop.members, allowed.last);
    }
    if (allowed.positions == 0 || !enabled(FastPath::MemberGroups)) return;
    const MatchingMembers found = membersWith(ks, loop.set, allowed.positions, allowed.members);
    loop.group = found.members.data();
    loop.groupEnd = loop.group + found.members.size();
    loop.passed = found.grouped;
  }

  const Data data_;
  int known_ = 0;  ///< see LoopHeader
  int count_ = 0;
  int indexCount_ = 0;
  std::array<Loop, MOST_LOOPS> loops_;
  std::array<int, MOST_INDICES> indices_;
};

}  // namespace karst
