#include <algorithm>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"

namespace karst {
namespace {

/// Equations that were solved ahead of the solve have no dual of their own: what the variable that such a row
/// fixed is worth in the rows that use it makes up the row's dual.
class FixedRowDuals {
 public:
  explicit FixedRowDuals(KSTTYPE& ks) : ks_(ks), duals_(view(ks, ks.rows.dualPrice)) {}

  bool run() {
    const int fixed = ks_.vars.fixedCount, rows = ks_.rows.count;
    for (int p = 1; p <= fixed; ++p) duals_[rowAt(p)] = 0;
    startProgressBox(ks_, rows - fixed, "Computing duals, step 1...");
    for (int p = fixed + 1; p <= rows; ++p) {
      const int row = rowAt(p);
      if (duals_[row] == 0) continue;
      if (!charge(row, 0)) return false;
      moveProgressBox(p - fixed);
    }
    endProgressBox();
    startProgressBox(ks_, fixed, "Computing duals, step 2...");
    for (int p = fixed; p >= 1; --p) {
      if (!charge(rowAt(p), at(ks_, ks_.vars.slotAtPosition, p))) return false;
      moveProgressBox(fixed - p);
    }
    endProgressBox();
    return true;
  }

 private:
  int rowAt(int position) { return at(ks_, ks_.rows.rowAtPosition, position); }

  /// Charges a row's dual to the rows that fixed its variables; `own` is the variable that this row fixed
  /// itself.
  bool charge(int row, int own) {
    if (duals_[row] == 0) return true;
    const View<int> position = view(ks_, ks_.vars.positionOfSlot);
    if (interruptCode(ks_) != 0) return false;
    const RowGradient gradient = rowGradient(ks_, row);
    if (!gradient.defined) return false;
    if (own != 0) {
      double derivative = 0;
      for (const auto& [slot, d] : gradient.entries)
        if (slot == own) derivative = d;
      duals_[row] = derivative == 0 ? ks_.run.infinity : duals_[row] / derivative;
    }
    for (const auto& [slot, derivative] : gradient.entries)
      if (slot != own && position[slot] <= ks_.vars.fixedCount)
        duals_[rowAt(position[slot])] -= derivative * duals_[row];
    return true;
  }

  KSTTYPE& ks_;
  const View<double> duals_;
};

}  // namespace

bool computeFixedRowDuals(KSTTYPE& ks) {
  return FixedRowDuals(ks).run();
}

}  // namespace karst
