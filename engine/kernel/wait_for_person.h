#pragma once

#include "engine/kernel/kernel.h"

namespace karst {

/// As long as it lives the run waits for a person's answer, which takes none of the run's time.
class WaitForPerson {
 public:
  explicit WaitForPerson(KSTTYPE& ks) : ks_(ks), since_(steadySeconds()) {}
  ~WaitForPerson() { ks_.clock.start += steadySeconds() - since_; }
  WaitForPerson(const WaitForPerson&) = delete;
  WaitForPerson& operator=(const WaitForPerson&) = delete;

 private:
  KSTTYPE& ks_;
  double since_;
};

}  // namespace karst
