#pragma once

#include <cstddef>

namespace karst::nimba {

// For libraries that don't say when memory is short. Both throw std::bad_alloc where it is.

// Checks that so many bytes can be allocated now.
void requireMemory(std::size_t bytes);

// The algebra library below all solvers allocates its working memory when it first needs some, and tries
// again without end if there is none. After this call it has it, here and in child processes.
void claimAlgebraMemory();

}  // namespace karst::nimba
