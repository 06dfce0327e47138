#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/kernel/kernel.h"

namespace karst {

/// The bound indices of a loop: which members its condition can accept, judged by their indices alone when
/// the loop opens.
struct IndexRestriction {
  std::uint64_t positions = 0;  ///< bit i: position i of the set lets only one member pass
  std::array<int, MAX_DIMENSION> members;
  int first = 1, last = LARGEST_CAPACITY;  ///< members of a primitive set
};

/// What a walk over instructions finds in the variables that it reads.
enum class Data : char {
  Changes,
  Stays,
  Known  ///< an earlier walk has found a value for each
};

/// The header of a loop, whose GETNEXT stands at `position`.
struct LoopHeader {
  std::span<const int> words;
  int position;
  std::span<const int> around;  ///< members of the loops around it
  int set;
  Data data;
  int& known;  ///< the attribute whose elements were last found to have values
};
IndexRestriction restrictionOf(KSTTYPE& ks, const LoopHeader& loop);

}  // namespace karst
