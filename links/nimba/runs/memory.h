#pragma once

#include <cstddef>

namespace karst::nimba {

// For libraries that don't say when memory is short. Both throw std::bad_alloc where it is.

// Whether so many bytes can be had now.
void requireMemory(std::size_t bytes);

// The algebra library below all solvers asks for its working memory when it first needs some, again and again
// until it gets it: for ever, where there is none. After this call it has it, here and in copies of this
// process.
void claimAlgebraMemory();

}  // namespace karst::nimba
