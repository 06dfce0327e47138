#pragma once

#include <atomic>

namespace karst {

/// Of numbered tasks on several threads, the failed one with the lowest number, whichever thread was faster:
/// all before it are still done, those behind it aren't.
class FirstFailure {
 public:
  explicit FirstFailure(int end) : first_(end) {}

  void report(int piece) {
    for (int known = first_; piece < known && !first_.compare_exchange_weak(known, piece);) {
    }
  }
  bool isBefore(int piece) const { return first_.load(std::memory_order_relaxed) < piece; }
  int first() const { return first_; }

 private:
  std::atomic<int> first_;
};

}  // namespace karst
