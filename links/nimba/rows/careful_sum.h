#pragma once

namespace karst::nimba {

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
