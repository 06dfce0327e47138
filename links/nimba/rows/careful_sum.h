#pragma once

#include <cmath>

namespace karst::nimba {

// The sum of numbers whose magnitudes add up to `size`. One as small as their rounding errors is 0: 0.1 + 0.2
// - 0.3 is no coefficient.
inline double settledSum(double sum, double size) {
  constexpr double rounding = 1e-15;
  return std::abs(sum) < rounding * size ? 0 : sum;
}

// Compensated summation: keeps what rounding drops. A solver that compares sums of thousands of terms takes
// that noise for loss or gain, and makes ever smaller steps near the optimum.
class CarefulSum {
 public:
  void operator+=(double term) {
    const double total = total_ + term, added = total - total_;
    dropped_ += (total_ - (total - added)) + (term - added);
    total_ = total;
  }
  // NaN when a term was infinite.
  double value() const { return total_ + dropped_; }

 private:
  double total_ = 0, dropped_ = 0;
};

}  // namespace karst::nimba
