/*
 * Solves a stochastic model, either by Benders decomposition or through its deterministic
 * equivalent. A run lays out the scenarios, decomposes if that is possible and worthwhile, and
 * checks the result in the scenarios. If there is no decision or the check fails, it solves the
 * equivalent. Afterwards it computes the expected values for comparison with the objective. The
 * steps share one solution object, which the model holds too from before the solve, and one watch
 * for the time limit.
 */
#include <algorithm>
#include <cmath>

#include "fast_paths/fast_paths.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/stochastic/benders.h"
#include "links/nimba/stochastic/deterministic_solver.h"
#include "links/nimba/stochastic/expected_values.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// From so many columns on, the deterministic equivalent takes longer than Benders decomposition.
constexpr int LARGE_EQUIVALENT = 20000;

class StochasticRun {
 public:
  explicit StochasticRun(NBmodel& model)
      : model_(model),
        watch_(model, realParameter(model, Parameter::StochasticTimeLimit)),
        solution_(std::make_shared<StochasticSolution>()) {}

  int run() {
    // The bound starts at its worst: minus infinity when minimising (sense 1), plus infinity when
    // maximising (sense -1).
    model_.progress = {.bound = -model_.data.sense * NB_INFINITY};
    solution_->layout = layOutScenarios(model_);
    constexpr double unacceptable = 1e20;  // like a coefficient
    if (layout().tree.largestOutcome() >= unacceptable) return NB_ERR_COEFFICIENT;
    // Shared before solving, so that the status and whatever was found stay readable when a later
    // step returns an error. The refusal above comes earlier and leaves the model without
    // scenarios.
    model_.scenarios = solution_;
    bool decided = false;
    int code = NB_OK;
    // A null pointer, also when the subproblems can't be created, leads to the equivalent below.
    if (const auto subproblems = shallDecompose() ? Subproblems::create(model_, layout()) : nullptr) {
      code = solveByBenders(model_, *subproblems, meanSolution().value_or(std::vector<double>()), watch_,
                            *solution_, decided);
      if (!solution_->primal.empty() && !holdsInScenarios(model_, *solution_)) {
        noteRefusal();
        // Sends the model on to the equivalent, provided that Benders itself returned no error.
        decided = false;
        dropSolution();
      }
    }
    if (code == NB_OK && !decided) code = solveEquivalent();
    if (code == NB_OK) {
      code = findExpectedValues();
      dropContradictions();
      if (!isStop(code)) code = NB_OK;  // the solution is valid without them
    }
    watch_.finish();
    return code;
  }

 private:
  static bool isStop(int code) {
    return code == NB_ERR_INTERRUPTED || code == NB_ERR_TIME_LIMIT || code == NB_ERR_ITERATION_LIMIT;
  }
  const ScenarioLayout& layout() const { return solution_->layout; }

  bool shallDecompose() const {
    // These conditions rule decomposition out whatever the parameters ask for.
    if (!enabled(FastPath::BendersDecomposition) || !canDecompose(model_)) return false;
    constexpr int equivalent = 0, cuts = 1;
    const int method = intParameter(model_, Parameter::StochasticMethod);
    if (method == cuts || intParameter(model_, Parameter::BendersKind) == 1) return true;
    // Size decides unless the equivalent was requested: 20000 columns still go to the equivalent,
    // 20001 are decomposed. The test above comes first, so a BendersKind of 1 wins even over that
    // request.
    return method != equivalent && layout().columns.total() > LARGE_EQUIVALENT;
  }

  // The stated objective and infeasibility are left alone; solveEquivalent overwrites them.
  void dropSolution() {
    solution_->status = NB_STATUS_UNKNOWN;
    for (auto* values : {&solution_->primal, &solution_->dual, &solution_->reducedCost}) values->clear();
  }

  // Solved at most once per run, for the start of Benders and for the value of the mean's first
  // stage. The separate flag is needed because an empty result can also mean that the attempt
  // found nothing.
  const std::optional<std::vector<double>>& meanSolution() {
    if (!triedMeanSolution_)
      meanSolution_ = solveExpectedValueProblem(model_, layout(), solution_->status, watch_);
    triedMeanSolution_ = true;
    return meanSolution_;
  }

  int solveEquivalent() {
    int code = NB_OK;
    if (callbackStops(model_, NB_AT_EQUIVALENT_START)) return NB_ERR_INTERRUPTED;
    solution_->equivalent = writeEquivalent(model_, layout(), code);
    callbackStops(model_, NB_AT_EQUIVALENT_END);
    if (code != NB_OK) return code;
    code = DeterministicSolver(model_, watch_).solve(*solution_->equivalent);
    // Results are taken before the code is returned, so a solve that a limit stopped still hands
    // over what it has.
    const Solution& found = solution_->equivalent->solution;
    solution_->status = found.status;
    solution_->objective = found.objective;
    solution_->infeasibility = found.infeasibility;
    takeCopies(found.primal, layout().columns, solution_->primal);
    takeCopies(found.reducedCost, layout().columns, solution_->reducedCost);
    takeCopies(found.dual, layout().rows, solution_->dual);
    return code;
  }

  static void takeCopies(const std::vector<double>& from, const Copies& copies, std::vector<double>& to) {
    to.clear();
    // The copies come first among the equivalent's values. With 100 copies, 120 values give the
    // first 100, while 80 values leave the target empty, which means none.
    if (from.size() >= static_cast<size_t>(copies.total()))
      to.assign(from.begin(), from.begin() + copies.total());
  }

  // The expected values behind EVPI (of perfect information) and VSS (of the stochastic solution).
  int findExpectedValues() {
    const bool infeasible = solution_->status == NB_STATUS_INFEASIBLE;
    const bool optimal =
        solution_->status == NB_STATUS_OPTIMAL || solution_->status == NB_STATUS_LOCAL_OPTIMAL;
    // An infeasible model is examined regardless of the parameter, to find a scenario that is
    // infeasible even alone. An optimal one needs the parameter, and any other status ends here.
    if (!infeasible && !(optimal && intParameter(model_, Parameter::WaitAndSee))) return NB_OK;

    ScenariosAlone alone;
    if (optimal && callbackStops(model_, NB_AT_WAIT_AND_SEE_START)) return NB_ERR_INTERRUPTED;
    // The null pointer leaves the first stage free in each scenario; the call further down passes
    // the first stage of the mean problem instead.
    int code = solveScenariosAlone(model_, layout(), nullptr, solution_->status, watch_, alone);
    if (optimal) callbackStops(model_, NB_AT_WAIT_AND_SEE_END);
    solution_->waitAndSee = alone.expected;
    solution_->infeasibleScenario = alone.infeasible;
    if (code != NB_OK || !optimal || layout().tree.levels() > 2) return code;

    if (callbackStops(model_, NB_AT_MEAN_PLAN_START)) return NB_ERR_INTERRUPTED;
    ScenariosAlone planned;
    if (const auto& firstStage = meanSolution())
      code = solveScenariosAlone(model_, layout(), &*firstStage, solution_->status, watch_, planned);
    callbackStops(model_, NB_AT_MEAN_PLAN_END);
    solution_->meanSolution = planned.expected;
    return code;
  }

  // Local optima may be so far from the global ones that EVPI or VSS would be negative. Then they mean
  // nothing.
  void dropContradictions() {
    if (solution_->status != NB_STATUS_LOCAL_OPTIMAL) return;
    const double objective = model_.data.sense * solution_->objective,
                 rounding = REACHED * scaleOf(objective);
    std::optional<double>&better = solution_->waitAndSee, &worse = solution_->meanSolution;
    // Multiplying by the sense turns both cases into minimisation, where waitAndSee <= objective
    // <= meanSolution should hold. With an objective of 100, a waitAndSee of 103 is dropped, as
    // EVPI would be -3, and so is a meanSolution of 98.
    if (better && model_.data.sense * *better > objective + rounding) better.reset();
    if (worse && model_.data.sense * *worse < objective - rounding) worse.reset();
  }

  NBmodel& model_;
  RunWatch watch_;
  std::shared_ptr<StochasticSolution> solution_;
  bool triedMeanSolution_ = false;
  std::optional<std::vector<double>> meanSolution_;
};

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBsolveSP(NBmodel* model, int* status) {
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  if (model->data.stochastic.stages < 1) return NB_ERR_NO_DATA;
  // An earlier solution must not survive a run that fails before it has one of its own.
  model->scenarios.reset();
  const int code = guardedCall([&] { return StochasticRun(*model).run(); });
  if (status) *status = model->scenarios ? model->scenarios->status : int{NB_STATUS_UNKNOWN};
  return code;
}

}  // extern "C"
