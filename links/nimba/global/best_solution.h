#pragma once

#include <atomic>
#include <mutex>

#include "links/nimba/global/factorable_form.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// The best solution that any thread has found, and the way to find more: local searches from promising
// points.
class BestSolution {
 public:
  // `data` is the problem to solve, `form` what it was taken apart to; solutions are kept with its columns.
  BestSolution(const NBmodel& model, const ModelData& data, const FactorableForm& form,
               const RunWatch& watch);

  // In terms of minimising, without the model's constant; infinite while there is no solution.
  double objective() const { return objective_; }

  // Takes the point as it is, if it keeps all rows.
  bool offer(NBmodel& model, std::vector<double> values);
  // Looks for a solution near the point; whole numbers are rounded first. Gives the local solver's status.
  // One thread at a time may do that.
  int searchFrom(NBmodel& model, const std::vector<double>& point, double mostSeconds = NB_INFINITY);

  // The newest solution if there is one that nobody has asked for yet.
  bool takeNews(Solution& solution);
  Solution solution() const;

 private:
  bool keep(NBmodel& model, Solution found);
  bool isFeasible(const Solution& found) const;
  bool isBeforeJump(std::vector<double> values) const;
  bool settleColumns(std::vector<double>& values) const;

  const ModelData& data_;
  const FactorableForm& form_;
  const RunWatch& watch_;
  const double tolerance_;
  bool continuous_ = false;  // some columns are no decisions
  std::atomic<double> objective_;
  mutable std::mutex guard_;
  Solution best_;
  bool isNews_ = false;
};

}  // namespace karst::nimba
