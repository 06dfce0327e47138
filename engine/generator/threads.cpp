/*
 * Turns the option NTHRDS into a number of threads: 0 takes what OpenMP offers, unclamped, -1
 * reads OMP_NUM_THREADS, and other settings are clamped to 1 to 32.
 */
#include <omp.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>

#include "engine/generator/generator.h"
#include "engine/kernel/option.h"

namespace karst {

int NUMTHREADS(KSTTYPE& ks) {
  constexpr int most = 32;
  const int setting = integerOption(ks, opt::NTHRDS);
  if (setting == 0) return omp_get_max_threads();
  if (setting != -1) return std::clamp(setting, 1, most);
  const char* text = std::getenv("OMP_NUM_THREADS");
  int threads = 1;
  // Reads the leading number only, so "4,2" gives 4; text without one leaves the 1.
  if (text != nullptr) std::from_chars(text, text + std::strlen(text), threads);
  return std::clamp(threads, 1, most);
}

}  // namespace karst
