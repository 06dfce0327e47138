#pragma once

#include <functional>
#include <optional>

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether a solver says that there is a feasible point, and gives it.
bool hasPoint(const Solution& solution);

// Whether the first solution is better by more than `gap`, relative to it, or the only one with a feasible
// point.
bool isBetter(const ModelData& data, const Solution& one, const Solution& other, double gap = 0);

// Whether a solution that is called optimal has the bound that proves it, within the gaps at which searches
// end. A bound that is worse than the solution is as wrong as one that is far away.
bool isProved(const NBmodel& model, const Solution& solution);

// The best solution of a model so far. This class alone decides what a solution is: a point that satisfies
// rows, limits and sets of the original model, with the objective that the model's formula gives there.
class Incumbent {
 public:
  enum class Use {
    Check,
    // Searches that look at all values find points far out, where a large violation is small relative to the
    // terms of a row: for these a solution may only violate rows by rounding errors, relative to such terms.
    GlobalSearch,
  };
  explicit Incumbent(NBmodel& model, Use use = Use::Check);
  // Each better solution is shown at once.
  Incumbent(NBmodel& model, RunWatch& watch);

  // Takes the point, with its integer columns rounded, if it is a solution, and no worse than the one that is
  // known. Values behind the model's own columns don't count.
  bool offer(std::vector<double> point);
  // The same for a solution that another incumbent has checked.
  bool take(Solution found);
  bool isEmpty() const { return best_.primal.empty(); }
  // Infinite while there is no solution.
  double objective() const { return isEmpty() ? model_.data.sense * NB_INFINITY : best_.objective; }

  // Copies the point with its objective, slacks and violation to a solution, whose status, bound and duals
  // stay.
  void copyTo(Solution& solution) const;
  // Without status, bound and duals.
  const Solution& solution() const { return best_; }

 private:
  bool describe(Solution& point);
  bool isFeasible(const Solution& point) const;
  bool evaluate(std::vector<double> values, Solution& point);

  NBmodel& model_;
  const Use use_;
  RunWatch* watch_ = nullptr;  // of a search whose solutions are shown
  const bool isLinear_;
  std::optional<ProblemEvaluation> evaluation_;  // of nonlinear models
  Solution best_;
};

// Puts a better solution into the progress, keeps it in case the search crashes, and shows it to the host,
// who may stop the run. Values behind the model's own columns and rows go.
void showIncumbent(NBmodel& model, RunWatch& watch, Solution found);

// By how much a solution may violate a row, relative to the largest term in it.
double feasibilityTolerance(const NBmodel& model);

// Whether the values keep special ordered sets, semicontinuous limits and sets of different values.
bool keepsSets(const ModelData& data, const std::vector<double>& values);

// Whether an earlier search has given out a solution with the same integers.
bool isExcluded(const NBmodel& model, const std::vector<double>& values);

// Builds for tests end here when a solution was refused.
void noteRefusal();

}  // namespace karst::nimba
