#pragma once

#include <cstddef>

namespace karst::nimba {

// For libraries that don't say when memory is short: throws std::bad_alloc unless so many bytes can be
// allocated now.
void requireMemory(std::size_t bytes);

}  // namespace karst::nimba
