#include "links/nimba/runs/parallel.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <exception>
#include <system_error>
#include <thread>
#include <vector>

#include "links/nimba/runs/algebra_scope.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

void inParallel(int count, int threads, const std::function<void(int, int)>& work) {
  std::atomic<int> next = 0;
  std::atomic_flag failed;
  std::exception_ptr thrown;
  std::atomic<long long> nanoseconds = 0;  // of work, by all
  const double before = workDone();
  const auto run = [&](int thread) {
    const double start = workDone();
    try {
      const AlgebraScope algebra;
      for (int number = next++; number < count; number = next++) work(number, thread);
    } catch (...) {
      next = count;
      if (!failed.test_and_set()) thrown = std::current_exception();
    }
    nanoseconds += std::llround((workDone() - start) * 1e9);
  };
  std::vector<std::thread> others;
  const int wanted = std::min(threads, count) - 1;
  others.reserve(std::max(wanted, 0));
  try {
    while (static_cast<int>(others.size()) < wanted)
      others.emplace_back(run, static_cast<int>(others.size()) + 1);
  } catch (const std::system_error&) {  // the threads that have started do the work
  }
  run(0);
  for (std::thread& other : others) other.join();
  // Each thread's share of the work differs from run to run, so the average is counted.
  countWork(static_cast<double>(nanoseconds / std::max(wanted + 1, 1)) / 1e9 - (workDone() - before));
  if (thrown) std::rethrow_exception(thrown);
}

}  // namespace karst::nimba
