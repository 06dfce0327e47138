/*
 * Runs HiGHS on one integer problem and turns its answer into a TreeResult. During the run a
 * TreeWatcher receives the callbacks: it counts iterations as work, publishes progress, passes
 * incumbents on and asks for the stop. A short run that claims a proof is checked by a second
 * search with other settings. HiGHS works in minimising terms without the constant, as do the
 * cutoff and the incumbents' values, while the progress and the returned bound are in the model's
 * own terms.
 */
#include "links/nimba/integer/tree_search.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/integer/integer.h"
#include "links/nimba/integer/mip_solver.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/parameters.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Follows a search, and ends it.
class TreeWatcher {
 public:
  TreeWatcher(NBmodel& model, const ModelData& data, double cutoff, RunWatch& watch,
              const SolutionTaker& take)
      : model_(model),
        data_(data),
        cutoff_(cutoff),
        watch_(watch),
        take_(take),
        iterationsBefore_(model.progress.iterations),
        mostIterations_(realParameter(model, Parameter::MipIterationLimit)),
        gap_(realParameter(model, Parameter::MipRelativeGap)),
        gapCountsAfter_(realParameter(model, Parameter::MipRelativeAfter)) {}

  void operator()(int what, const std::string& text, const HighsCallbackDataOut* now,
                  HighsCallbackDataIn* answer, void*) {
    if (what == kCallbackLogging) return writeLog(model_, text);
    // An improving solution is only handed on; the counters, the bound and the stop are dealt with
    // at the other callbacks.
    if (what == kCallbackMipImprovingSolution) return takeSolution({now->mip_solution, columns()});
    countIterations(now->mip_total_lp_iterations);
    model_.progress.steps = static_cast<int>(std::min<int64_t>(now->mip_node_count, INT_MAX));
    // With a taker this search is part of another one, so its bound doesn't hold for the whole
    // model and isn't shown.
    if (!take_ && std::isfinite(now->mip_dual_bound)) model_.progress.bound = asStated(now->mip_dual_bound);
    isCloseEnough_ =
        watch_.workUsed() > gapCountsAfter_ && isWithinGap(now->mip_primal_bound, now->mip_dual_bound);
    answer->user_interrupt = isCloseEnough_ || watch_.shallStop();
  }

  bool isCloseEnough() const { return isCloseEnough_; }
  int iterations() const { return model_.progress.iterations; }
  // From minimising terms to the model's: with sense -1 and constant 10, a value of -5 is stated
  // as 15.
  double asStated(double value) const { return data_.sense * value + data_.constant; }
  double valueOf(const std::vector<double>& values) const {
    return data_.sense * std::inner_product(data_.cost.begin(), data_.cost.end(), values.begin(), 0.0);
  }

 private:
  size_t columns() const { return static_cast<size_t>(data_.columns); }

  bool isWithinGap(double best, double bound) const {
    // Before the first incumbent `best` is infinite, and infinity <= infinity would pass for a
    // closed gap. With a gap of 0.01, no constant and best 100, a bound of 99 is enough.
    return std::isfinite(best) && best - bound <= gap_ * std::abs(asStated(best));
  }

  // Iterations also stand for the work around them: cuts, tests, heuristics.
  void countIterations(int64_t count) {
    // HiGHS reports a running total, so only what came since the last callback is charged as work.
    countWork(static_cast<double>(count - counted_) * secondsOfStep(data_.rows, data_.columns));
    counted_ = count;
    model_.progress.iterations = static_cast<int>(std::min<int64_t>(iterationsBefore_ + count, INT_MAX));
    // The limit covers iterations of earlier searches on this model too, since the count goes on
    // from iterationsBefore_. A negative limit means none.
    if (mostIterations_ >= 0 && model_.progress.iterations > mostIterations_)
      watch_.stop(NB_ERR_ITERATION_LIMIT);
  }

  void takeSolution(std::span<const double> found) {
    const std::vector<double> values(found.begin(), found.end());
    const double value = valueOf(values);
    // The value and the cutoff are both in minimising terms without the constant; one that merely
    // equals the cutoff is dropped.
    if (value >= cutoff_) return;
    if (take_) return take_(values);
    if (!data_.sets.empty()) return;  // it may violate them
    Progress& now = model_.progress;
    now.best = now.objective = asStated(value);
    now.infeasibility = 0;
    now.status = NB_STATUS_FEASIBLE;
    showSolution(model_, watch_, values);
  }

  NBmodel& model_;
  const ModelData& data_;
  const double cutoff_;
  RunWatch& watch_;
  const SolutionTaker& take_;
  const int iterationsBefore_;
  const double mostIterations_, gap_, gapCountsAfter_;
  int64_t counted_ = 0;
  bool isCloseEnough_ = false;
};

// Whether a cutoff is near what the relaxation allows. One that is far away prunes nothing, but it keeps the
// MIP solver busy with the limits that would follow from it.
bool isHelpful(double cutoff, const NBmodel& model, const ModelData& data) {
  // Undoes asStated: the bound in the progress is in the model's terms. With cutoff 100, a
  // relaxation of 60 makes the cutoff helpful (40 <= 50), one of 40 doesn't (60 > 50).
  const double relaxed = data.sense * (model.progress.bound - data.constant);
  return cutoff < NB_INFINITY && (isInfinite(relaxed) || cutoff - relaxed <= 0.5 * std::abs(cutoff));
}

// HiGHS 1.10 now and then cuts off the best solution, or all of them. So a short search is followed by one in
// another way, whose faults are others. Gives nothing unless that finds a better solution.
MipAnswer searchOtherwise(const ModelData& data, double best, int64_t nodes, RunWatch& watch) {
  constexpr int64_t leastNodes = 100;
  Highs solver;
  fillMipSolver(data, solver);
  solver.setOptionValue("presolve", "off");
  // Twice the nodes of the first search, but at least 100: 30 nodes give 100, 80 give 160.
  solver.setOptionValue("mip_max_nodes", static_cast<int>(std::max(2 * nodes, leastNodes)));
  MipAnswer answer = runMipSolver(
      data, solver,
      [&](int what, const std::string&, const HighsCallbackDataOut*, HighsCallbackDataIn* reply, void*) {
        if (what == kCallbackMipInterrupt) reply->user_interrupt = watch.shallStop();
      });
  // A gain within the tolerance is no gain; the emptied answer has no values, by which the caller
  // tells that nothing better was found.
  if (answer.objective >= best - REACHED * scaleOf(best)) answer = {};
  return answer;
}

}  // namespace

TreeResult searchTree(NBmodel& model, const ModelData& data, double cutoff, RunWatch& watch,
                      const SolutionTaker& take) {
  constexpr int notTold = -1;
  model.progress.active = notTold;
  TreeWatcher watcher(model, data, cutoff, watch, take);
  Highs solver;
  fillMipSolver(data, solver);
  solver.setOptionValue("mip_abs_gap", realParameter(model, Parameter::MipAbsoluteGap));
  if (intParameter(model, Parameter::Heuristics) == 0) solver.setOptionValue("mip_heuristic_effort", 0.0);
  // isHelpful reads the bound in model.progress, which the watcher overwrites during the run, so
  // this must come before it.
  if (isHelpful(cutoff, model, data)) solver.setOptionValue("objective_bound", cutoff);
  if (watch.secondsLeft() < NB_INFINITY)
    solver.setOptionValue("time_limit", std::max(watch.secondsLeft(), 0.01));
  if (intParameter(model, Parameter::MipLogLevel) > 0 && (model.log || model.env->log)) {
    // Messages are to reach the watcher, which writes them to the model's log, instead of the
    // console; output_flag has to be on for HiGHS to produce them.
    solver.setOptionValue("log_to_console", false);
    solver.setOptionValue("output_flag", true);
  }
  // Passed by reference, since the watcher's state is read after the run; a copy would keep
  // isCloseEnough to itself.
  MipAnswer answer = runMipSolver(data, solver, std::ref(watcher));

  constexpr int shortSearch = 2000;  // iterations
  constexpr int fewColumns = 500;
  const HighsInfo& info = solver.getInfo();
  const bool isProved = answer.status == HighsModelStatus::kOptimal ||
                        answer.status == HighsModelStatus::kInfeasible ||
                        answer.status == HighsModelStatus::kObjectiveBound;
  // Claims of infeasibility are checked as well. Searches with a taker skip this.
  if (!take && isProved && watcher.iterations() < shortSearch && data.columns <= fewColumns) {
    MipAnswer other = searchOtherwise(data, answer.objective, info.mip_node_count, watch);
    if (!other.values.empty()) {
      answer.objective = other.objective;
      answer.values = std::move(other.values);
    }
  }

  TreeResult result;
  const bool isSolved = isProved || answer.status == HighsModelStatus::kUnboundedOrInfeasible;
  result.finished = isSolved || watcher.isCloseEnough();
  const double best = answer.objective;
  if (best < cutoff) result.best = std::move(answer.values);
  // The second search may beat the bound that the first one claimed: with a bound of 12 and a
  // solution of 10, the bound becomes 10.
  const double bound = std::clamp(std::min(info.mip_dual_bound, best), -NB_INFINITY, NB_INFINITY);
  result.bound = watcher.asStated(bound);
  // Also set when HiGHS calls the problem solved though its bound stays noticeably below the
  // incumbent, as its own gap tolerances allow.
  result.closeEnough = watcher.isCloseEnough() ||
                       (isSolved && !result.best.empty() && bound < best - NEGLIGIBLE * scaleOf(best));
  result.nodes = static_cast<int>(std::min<int64_t>(info.mip_node_count, INT_MAX));
  result.simplexIterations = watcher.iterations();
  return result;
}

}  // namespace karst::nimba
