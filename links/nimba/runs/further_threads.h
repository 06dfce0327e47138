#pragma once

#include <system_error>
#include <thread>
#include <vector>

namespace karst::nimba {

// Threads that help the calling one: up to `count`, as many as the system gives. Each runs work(number), with
// numbers from 0. They are waited for at the end.
class FurtherThreads {
 public:
  template <class Work>
  FurtherThreads(int count, const Work& work) {
    try {
      for (int i = 0; i < count; ++i) threads_.emplace_back(work, i);
    } catch (const std::system_error&) {  // there are no more
    }
  }
  ~FurtherThreads() {
    for (std::thread& thread : threads_) thread.join();
  }
  FurtherThreads(const FurtherThreads&) = delete;
  FurtherThreads& operator=(const FurtherThreads&) = delete;

  bool none() const { return threads_.empty(); }

 private:
  std::vector<std::thread> threads_;
};

}  // namespace karst::nimba
