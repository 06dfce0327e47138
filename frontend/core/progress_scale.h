#pragma once

#include <algorithm>

namespace karst {

/// How far a bar moves for the steps of a long operation: often enough to be seen, seldom enough to cost
/// nothing.
class ProgressScale {
 public:
  explicit ProgressScale(int total = 0)
      : total_(std::max(total, 0)),
        scale_(total_ / LARGEST_RANGE + 1),
        step_(std::max(total_ / VISIBLE_STEPS, 1)),
        next_(step_) {}

  int range() const { return total_ / scale_; }
  int valueOf(int position) const { return position / scale_; }

  /// Whether the bar has to move now that this much is done.
  bool moves(int position) {
    if (position < next_) return false;
    next_ = static_cast<int>(std::min<long>(long{position} + step_, total_));
    return true;
  }

 private:
  static constexpr int LARGEST_RANGE = 65535, VISIBLE_STEPS = 40;

  int total_, scale_, step_, next_;
};

}  // namespace karst
