#pragma once

#include <malloc.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <thread>

/// Solvers take and give back large arrays all the time. When the memory stays with the program, in large
/// pages, the system need not provide it anew, which takes up to half of the time of a solve. To be called
/// first of all.
inline void keepLargeHeap() {
  constexpr int room = 1 << 30;  // addresses; the system gives memory when it is used
  constexpr std::uintptr_t page = 2 << 20;
  mallopt(M_MMAP_THRESHOLD, room / 16);  // the system has blocks of zeros ready
  mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
  rlimit addresses{};  // where they are limited, others need some as well
  getrlimit(RLIMIT_AS, &addresses);
  mallopt(M_TOP_PAD, static_cast<int>(std::min<rlim_t>(room, addresses.rlim_cur / 8)));
  // Threads that solve small problems do little else than take memory and give it back: in one arena they
  // queue.
  mallopt(M_ARENA_MAX, static_cast<int>(std::thread::hardware_concurrency()) + 1);
  const auto first = (reinterpret_cast<std::uintptr_t>(sbrk(0)) + page - 1) / page * page;
  void* volatile grown = std::malloc(page);  // volatile: or the compiler drops it
  std::free(grown);
  const auto last = reinterpret_cast<std::uintptr_t>(sbrk(0)) / page * page;
  if (last > first) madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
  mallopt(M_TOP_PAD, room / 16);  // where addresses are limited, later requests aren't to fail for it
}
