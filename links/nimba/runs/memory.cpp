/*
 * Maps the bytes and unmaps them at once: this tests for room but reserves nothing.
 */
#include "links/nimba/runs/memory.h"

#include <sys/mman.h>

#include <new>

namespace karst::nimba {

void requireMemory(std::size_t bytes) {
  void* const place = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (place == MAP_FAILED) throw std::bad_alloc();
  munmap(place, bytes);
}

}  // namespace karst::nimba
