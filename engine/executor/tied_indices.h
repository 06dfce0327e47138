#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "engine/kernel/kernel.h"

namespace karst {

/// Index positions of a loop's set in which its condition lets only one member pass: those whose names repeat
/// an index of the loops around, or that the condition equates with what is known when the loop opens.
struct TiedIndices {
  std::uint64_t positions = 0;  ///< bit i: position i
  std::array<int, MAX_DIMENSION> members;
};

/// Reads the header of a loop, whose GETNEXT stands at `position`. `around`: members of the loops around it.
TiedIndices tiedIndices(KSTTYPE& ks, std::span<const int> words, int position, std::span<const int> around,
                        int dimension);

}  // namespace karst
