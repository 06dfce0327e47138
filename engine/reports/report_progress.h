#pragma once

#include <functional>

#include "engine/kernel/state.h"

namespace karst {

/// Counts the lines of a report that may be long: the host shows how far it is, and the user can stop it.
class ReportProgress {
 public:
  explicit ReportProgress(KSTTYPE& ks) : ks_(ks) {}
  void step();  ///< after each line

 private:
  KSTTYPE& ks_;
  int done_ = 0;
};

/// Runs the part of a report that calls step(). False when the user has stopped it: the report then ends with
/// a line that says so.
bool writeStoppable(KSTTYPE& ks, const std::function<void(ReportProgress&)>& write);

}  // namespace karst
