#pragma once

#include <algorithm>
#include <cmath>

#include "links/nimba/runs/run_watch.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {

// The user's cutoff, in terms of minimising and without the constant; infinite when there is none.
double userCutoff(const NBmodel& model);

// Decides which nodes a branch and bound prunes: those whose bound leaves no room for a solution that is
// better than the incumbent by more than the gap. All values are minimised and lack the objective's constant.
class NodeLimit {
 public:
  // The objective is a multiple of `step`, if that isn't 0. `rounding` is the least gap, relative to it.
  NodeLimit(const NBmodel& model, const RunWatch& watch, double rounding, double step = 0);

  // After some time the incumbent only has to be within the relative gap. Call this now and then.
  void update() { isLate_ = watch_.workUsed() > late_; }
  bool isLate() const { return isLate_; }

  // Nodes from this bound on are pruned. `best` is the incumbent's objective, infinite without any.
  double of(double best) const {
    if (isInfinite(best)) return best;
    double gap = std::max(absolute_, rounding_ * scaleOf(best));
    if (isLate_) gap = std::max(gap, relative_ * std::abs(best + constant_));
    return best - std::max(gap, step_ * (1 - 1e-4));
  }

  bool prunes(double bound, double best) {
    if (bound < of(best)) return false;
    notePruned(bound);
    return true;
  }
  void notePruned(double bound) {
    if (isLate_) pruned_ = std::min(pruned_, nextObjective(bound));
  }
  // The best objective that nodes pruned by the relative gap may hold.
  double leastPruned() const { return pruned_; }

  // The least possible objective that isn't below the bound.
  double nextObjective(double bound) const {
    return step_ > 0 ? step_ * std::ceil(bound / step_ - 1e-6) : bound;
  }

 private:
  const RunWatch& watch_;
  const double constant_, absolute_, relative_, late_, rounding_, step_;
  bool isLate_ = false;
  double pruned_ = NB_INFINITY;
};

// How branch and bound ended, beside what it offered to the incumbent.
struct TreeEnd {
  bool finished = false;   // no open node is left
  bool unbounded = false;  // the relaxation is
  int error = NB_OK;       // that ended it
  double bound = 0;        // no solution is better
  int nodes = 0, iterations = 0;
};

}  // namespace karst::nimba
