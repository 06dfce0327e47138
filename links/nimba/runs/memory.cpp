#include "links/nimba/runs/memory.h"

#include <sys/mman.h>

#include <new>

#include "links/nimba/lapack.h"

namespace karst::nimba {

void requireMemory(std::size_t bytes) {
  void* const place = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (place == MAP_FAILED) throw std::bad_alloc();
  munmap(place, bytes);
}

void claimAlgebraMemory() {
  [[maybe_unused]] static const bool isClaimed = [] {
    constexpr std::size_t asked = 128 << 20, besides = 1 << 20;
    requireMemory(asked + besides);
    const int one = 1;
    double matrix = 1;
    int pivot = 0, info = 0;
    dgetrf_(&one, &one, &matrix, &one, &pivot, &info);
    return true;
  }();
}

}  // namespace karst::nimba
