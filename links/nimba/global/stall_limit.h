#pragma once

#include <algorithm>
#include <cmath>

#include "links/nimba/model.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {

// Stall limit of a global search that begins at a local optimum. Once it finds a better solution there is no
// limit; else each time that the gap falls to an eighth, it may take as long again as it has run. Objective
// and bound are in terms of minimising.
class StallLimit {
 public:
  // NB_INFINITY: no limit.
  explicit StallLimit(double seconds) : ends_(seconds) {}

  double left(double seconds) const { return ends_ - seconds; }

  bool isOver(double seconds, double objective, double bound) {
    constexpr double leastGain = 1e-7, notableStep = 8;
    const double size = scaleOf(objective), gap = (objective - bound) / size;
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
