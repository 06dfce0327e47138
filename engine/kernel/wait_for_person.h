#pragma once

#include "engine/kernel/kernel.h"

namespace karst {

/// As long as it lives the run waits for a person's answer, which takes none of the run's time. One may stand
/// inside another.
class WaitForPerson {
 public:
  explicit WaitForPerson(KSTTYPE& ks) : ks_(ks), taken_(steadySeconds() - ks.clock.start) {}
  ~WaitForPerson() { ks_.clock.start = steadySeconds() - taken_; }
  WaitForPerson(const WaitForPerson&) = delete;
  WaitForPerson& operator=(const WaitForPerson&) = delete;

 private:
  KSTTYPE& ks_;
  const double taken_;  ///< by the run until now
};

}  // namespace karst
