#pragma once

#include <algorithm>
#include <cmath>

#include "links/nimba/model.h"

namespace karst::nimba {

// How long a search may go on that begins with a local optimum. One that finds a better solution may take all
// its time; else each notable step towards the end gives it as much time again as it has had. Objective and
// bound are in terms of minimising.
class Patience {
 public:
  // NB_INFINITY: as long as it likes.
  explicit Patience(double seconds) : ends_(seconds) {}

  double left(double seconds) const { return ends_ - seconds; }

  bool isOver(double seconds, double objective, double bound) {
    constexpr double leastGain = 1e-7, notableStep = 8;
    const double size = std::max(1.0, std::abs(objective)), gap = (objective - bound) / size;
    first_ = std::max(first_, objective);
    if (objective < first_ - leastGain * size) ends_ = NB_INFINITY;
    if (gap < gap_ / notableStep) {
      gap_ = gap;
      ends_ = std::max(ends_, 2 * seconds);
    }
    return seconds > ends_;
  }

 private:
  double ends_, first_ = -NB_INFINITY;
  double gap_ = 8;  // times the objective; a larger one says nothing
};

}  // namespace karst::nimba
