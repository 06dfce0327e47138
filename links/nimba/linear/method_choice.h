#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Tells when the simplex method has taken as long as the barrier method would: to change then costs at most
// twice the time of the better one, whichever that is.
class MethodChoice {
 public:
  // The simplex method begins.
  explicit MethodChoice(const ModelData& data);

  bool shallChange();
  bool hasChanged() const { return hasChanged_; }
  double barrierStep() const;                                    // its work
  double workForBarrier() const { return 3 * barrierSeconds_; }  // then it has failed

 private:
  const ModelData& data_;
  const double start_;
  double leastSeconds_ = -1, barrierSeconds_ = -1;  // not yet computed
  double askAgain_ = 0;                             // before, the barrier method would take too long
  bool hasChanged_ = false;
};

}  // namespace karst::nimba
