#include "engine/kernel/threads.h"

#include <omp.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <latch>
#include <system_error>
#include <thread>
#include <vector>

#include "engine/kernel/option.h"

namespace karst {

namespace {

std::atomic<bool> isCopy = false;  // this process is a fork of a host's process

}  // namespace

int availableThreads(int wanted) {
  static std::atomic<int> available = 1;
  if (isCopy) return 1;
  if (wanted <= available) return wanted;
  // A forked process has none of OpenMP's threads, but OpenMP would wait for them forever.
  [[maybe_unused]] static const int watched = pthread_atfork(nullptr, nullptr, [] { isCopy = true; });
  std::latch together(1);
  std::vector<std::thread> threads;
  try {
    while (static_cast<int>(threads.size()) + 1 < wanted) threads.emplace_back([&] { together.wait(); });
  } catch (const std::system_error&) {  // there are no more
  }
  together.count_down();
  for (std::thread& thread : threads) thread.join();
  available = static_cast<int>(threads.size()) + 1;
  return available;
}

int threadCount(KSTTYPE& ks) {
  constexpr int most = 32;
  const int setting = integerOption(ks, opt::NTHRDS);
  if (setting == 0) return availableThreads(omp_get_max_threads());
  if (setting != -1) return availableThreads(std::clamp(setting, 1, most));
  const char* text = std::getenv("OMP_NUM_THREADS");
  int threads = 1;
  if (text != nullptr) std::from_chars(text, text + std::strlen(text), threads);
  return availableThreads(std::clamp(threads, 1, most));
}

}  // namespace karst
