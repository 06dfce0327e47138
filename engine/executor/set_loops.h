#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

namespace karst {

/// Place of the member with a name, in any spelling, in a primitive set; 0 = none. Without a set: in the
/// first one that has it.
inline int memberNamed(KSTTYPE& ks, std::string name, int set = 0) {
  std::transform(name.begin(), name.end(), name.begin(), upperCase);
  return PRIMMEMIDX(ks, name, set);
}

/// The primitive set behind an index position, from 0.
inline int indexSet(KSTTYPE& ks, int set, int position) {
  return ISPRIMSET(ks, set) ? set : at(ks, ks.sets.NDXSTB, at(ks, ks.sets.LXSTUB, set) + position);
}

/// The loops over sets that a walk over instructions has open, and the members at which their indices stand.
/// Every interpreter of the instruction list has one.
class SetLoops {
 public:
  static constexpr int mostLoops = 31;  ///< as many as the compiler lets stand inside each other
  static constexpr int mostIndices = 60;

  struct Loop {
    int set;
    int dimension;
    int members;
    int member;     ///< the one in work, 0 before the first
    bool numbered;  ///< a primitive set: its index is the member's number
  };

  /// Indices of the loops that stand around the walk; false when they are too many.
  bool start(std::span<const int> indices) {
    if (indices.size() > mostIndices) return false;
    for (const int member : indices) indices_[indexCount_++] = member;
    return true;
  }

  /// False when too many loops or indices are open.
  bool open(KSTTYPE& ks, int set) {
    const int dimension = SETDIM(ks, set);
    if (count_ == mostLoops || indexCount_ + dimension > mostIndices) return false;
    loops_[count_++] = {set, dimension, memberCount(ks, set), 0, ISPRIMSET(ks, set)};
    for (int i = 0; i < dimension; ++i) indices_[indexCount_++] = 0;
    return true;
  }

  /// Goes to the next member of the innermost loop; false when there is none.
  bool next(KSTTYPE& ks) {
    Loop& loop = loops_[count_ - 1];
    if (loop.member >= loop.members) return false;
    ++loop.member;
    int* const own = indices_.data() + indexCount_ - loop.dimension;
    if (loop.numbered)
      *own = loop.member;
    else
      MEMTUPLE(ks, loop.set, loop.member, {own, static_cast<std::size_t>(loop.dimension)});
    return true;
  }

  void close() { indexCount_ -= loops_[--count_].dimension; }
  int depth() const { return count_; }

  /// The member that subscripts name. Most name the member at which a loop over their set stands: no look-up.
  int member(KSTTYPE& ks, int set, std::span<const double> subscripts) const {
    int first = indexCount_;
    for (int i = count_ - 1; i >= 0; --i) {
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

  int index(int place) const { return indices_[place - 1]; }
  std::span<const int> indices() const { return {indices_.data(), static_cast<std::size_t>(indexCount_)}; }
  std::span<const Loop> loops() const { return {loops_.data(), static_cast<std::size_t>(count_)}; }

 private:
  int count_ = 0;
  int indexCount_ = 0;
  std::array<Loop, mostLoops> loops_;
  std::array<int, mostIndices> indices_;
};

}  // namespace karst
