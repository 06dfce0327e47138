/*
 * Claims the library's memory, then sets OpenMP to one thread until the destructor puts the former
 * count back.
 */
#include "links/nimba/runs/algebra_scope.h"

#include <omp.h>

#include "links/nimba/lapack.h"
#include "links/nimba/runs/memory.h"

namespace karst::nimba {
namespace {

void claimWorkingMemory() {
  // A static local is initialised once per process while other threads wait; if requireMemory()
  // throws, the next scope tries again.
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

}  // namespace

AlgebraScope::AlgebraScope() {
  claimWorkingMemory();
  threads_ = omp_get_max_threads();
  omp_set_num_threads(1);
}

AlgebraScope::~AlgebraScope() {
  omp_set_num_threads(threads_);
}

}  // namespace karst::nimba
