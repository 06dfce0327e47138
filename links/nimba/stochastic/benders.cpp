#include "links/nimba/stochastic/benders.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "fast_paths/fast_paths.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double GAP = 1e-9;             // relative to the objective
constexpr int MOST_WITHOUT_POINT = 500;  // steps without a feasible first-stage solution
constexpr int MOST_STEPS = 5000;

enum ClpStatus { OPTIMAL = 0, INFEASIBLE = 1, UNDECIDED = 4 };

// An optimality cut, which is a lower bound on the expected recourse value of a task, or a feasibility cut,
// which must be at most 0: a linear function of the first-stage columns.
struct Cut {
  double constant = 0;
  std::vector<double> slope;

  void add(double factor, const Subproblems::Answer& answer) {
    constant += factor * answer.value;
    for (const LinearTerm& term : answer.slope) slope[term.column] += factor * term.coefficient;
  }
  double at(const std::vector<double>& firstStage) const {
    return std::inner_product(slope.begin(), slope.end(), firstStage.begin(), constant);
  }
};

// The subproblems' answers to one first-stage solution.
struct Evaluation {
  std::vector<double> firstStage;
  bool feasible = true;   // in all subproblems
  bool bounded = true;    // and no subproblem failed
  double value = 0;       // expected objective, to be minimised
  std::vector<Cut> cuts;  // by task: an optimality cut where all of its components are feasible
  std::vector<Subproblems::Answer> worst;  // by task: the most infeasible component, of which its cut is then
};

// The master problem: the first stage's columns, and theta columns for the recourse values, bounded by the
// cuts.
class Master {
 public:
  Master(NBmodel& model, ModelData firstStage, int thetas)
      : log_(model, 0), columns_(firstStage.columns), cost_(firstStage.cost) {
    firstStage.columns += thetas;
    firstStage.cost.resize(firstStage.columns, 1.0);
    firstStage.lower.resize(firstStage.columns, -NB_INFINITY);
    firstStage.upper.resize(firstStage.columns, NB_INFINITY);
    firstStage.matrix.start.resize(firstStage.columns + 1, firstStage.matrix.start.back());
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model, firstStage, simplex_);
    simplex_.setPrimalTolerance(1e-9);  // the errors of all cuts add up
    lower_.assign(simplex_.columnLower(), simplex_.columnLower() + columns_);
    upper_.assign(simplex_.columnUpper(), simplex_.columnUpper() + columns_);
  }

  void add(const Cut& cut, int theta) {
    std::vector<int> places;
    std::vector<double> values;
    for (int j = 0; j < columns_; ++j)
      if (cut.slope[j] != 0) {
        places.push_back(j);
        values.push_back(-cut.slope[j]);
      }
    if (theta >= 0) {
      places.push_back(columns_ + theta);
      values.push_back(1);
    }
    simplex_.addRow(static_cast<int>(places.size()), places.data(), values.data(), cut.constant,
                    COIN_DBL_MAX);
  }

  // Theta columns without cuts are unbounded, so nothing has a cost until all have one.
  void setCosts(bool on) {
    std::fill_n(simplex_.objective(), simplex_.numberColumns(), on ? 1.0 : 0.0);
    if (on) std::ranges::copy(cost_, simplex_.objective());
  }

  // Solves within the trust region: `radius` is relative to the centre's values. No centre: no
  // trust region.
  int solve(const std::vector<double>& centre, double radius) {
    for (int j = 0; j < columns_; ++j) {
      const double width = radius * std::max(1.0, centre.empty() ? 0 : std::abs(centre[j]));
      simplex_.columnLower()[j] = centre.empty() ? lower_[j] : std::max(lower_[j], centre[j] - width);
      simplex_.columnUpper()[j] = centre.empty() ? upper_[j] : std::min(upper_[j], centre[j] + width);
    }
    return resolve(simplex_)                 ? int{OPTIMAL}
           : simplex_.status() == INFEASIBLE ? int{INFEASIBLE}
                                             : int{UNDECIDED};
  }

  double value() const { return simplex_.objectiveValue(); }
  std::vector<double> firstStage() const {
    const double* values = simplex_.primalColumnSolution();
    return {values, values + columns_};
  }
  double theta(int which) const { return simplex_.primalColumnSolution()[columns_ + which]; }
  const double* duals() const { return simplex_.dualRowSolution(); }
  const double* reducedCosts() const { return simplex_.dualColumnSolution(); }

 private:
  CoinLog log_;
  ClpSimplex simplex_;
  int columns_;
  std::vector<double> cost_, lower_, upper_;
};

class Decomposition {
 public:
  // Takes every `stride`th subproblem as a sample of all.
  Decomposition(NBmodel& model, Subproblems& subproblems, int stride, RunWatch& watch,
                StochasticSolution& solution)
      : model_(model),
        subproblems_(subproblems),
        stride_(stride),
        watch_(watch),
        solution_(solution),
        master_(model, subproblems.firstStage(), subproblems.tasks()),
        sense_(model.data.sense) {
    double sampled = 0;
    for (int node = 0; node < subproblems.count(); node += stride) sampled += subproblems.probability(node);
    sampleScale_ = sampled > 0 ? 1 / sampled : 1;
  }

  const std::vector<double>& firstStage() const { return incumbent_.firstStage; }

  int run(const std::vector<double>& start, bool& decided) {
    decided = false;
    const int code = search(start, decided);
    if (hasIncumbent()) reportIncumbent(decided);
    return code;
  }

 private:
  // Whether a first-stage solution that is feasible in all scenarios is known. Tested by its step, since a
  // stage without columns has an empty vector.
  bool hasIncumbent() const { return incumbentStep_ >= 0; }
  double objective() const { return sense_ * (incumbent_.value + subproblems_.firstStage().constant); }
  double tolerance() const { return GAP * (1 + std::abs(incumbent_.value)); }

  int search(const std::vector<double>& start, bool& decided) {
    // Trust region: the radius grows while the cuts predict the objective well; only the master problem
    // without it proves optimality.
    double radius = 1;
    bool unrestricted = false;
    std::vector<double> firstStage = start;
    if (firstStage.empty()) {
      master_.setCosts(false);
      if (master_.solve({}, radius) != OPTIMAL) return NB_OK;
      firstStage = master_.firstStage();
    }
    for (int step = 0; step < MOST_STEPS; ++step) {
      Evaluation found;
      if (const int code = evaluate(std::move(firstStage), found)) return code;
      if (!found.bounded) return NB_OK;
      addCuts(found, step == 0 || !hasIncumbent());
      if (!hasIncumbent() && step > MOST_WITHOUT_POINT) return NB_OK;
      if (found.feasible) updateTrustRegion(found, radius);
      reportProgress(step);

      for (;;) {
        const bool known = hasIncumbent();
        master_.setCosts(known);
        const int status =
            master_.solve(known && !unrestricted ? incumbent_.firstStage : std::vector<double>(), radius);
        if (status == INFEASIBLE && !known) {
          solution_.status = NB_STATUS_INFEASIBLE;
          decided = true;
          return NB_OK;
        }
        if (status != OPTIMAL) {
          if (!unrestricted) return NB_OK;
          unrestricted = false;  // without the trust region, the cuts don't bound the master problem yet
          radius *= 10;
          if (radius > 1e12) return NB_OK;
          continue;
        }
        predicted_ = master_.value();
        dropOldBases();
        if (!known || (incumbent_.value - predicted_ > tolerance() && !wasEvaluated(master_.firstStage())))
          break;
        if (unrestricted) {
          decided = true;
          return NB_OK;
        }
        unrestricted = true;
      }
      if (unrestricted) {
        unrestricted = false;
        radius *= 10;
      }
      firstStage = master_.firstStage();
    }
    return NB_OK;
  }

  // Cuts are exact at the first-stage solution that they were made for: what is left of the gap is rounding.
  bool wasEvaluated(const std::vector<double>& firstStage) const {
    const auto isSame = [](double a, double b) { return isNear(a, b, 1e-10); };
    return std::ranges::any_of(steps_, [&](const Step& step) {
      return step.feasible && std::ranges::equal(firstStage, step.firstStage, isSame);
    });
  }

  int evaluate(std::vector<double> firstStage, Evaluation& found) {
    found.firstStage = std::move(firstStage);
    const size_t tasks = subproblems_.tasks();
    found.cuts.assign(tasks, {0, std::vector<double>(found.firstStage.size())});
    found.worst.resize(tasks);
    std::vector<char> bounded(tasks, 1);
    const int code = subproblems_.solve(
        found.firstStage, stride_, &watch_, [&](int task, const Subproblems::Answer& answer) {
          if (answer.outcome == ComponentSolver::Outcome::Solved)
            found.cuts[task].add(sampleScale_ * subproblems_.probability(answer.node), answer);
          else if (answer.outcome == ComponentSolver::Outcome::Unbounded)
            bounded[task] = 0;
          else if (answer.value > found.worst[task].value)
            found.worst[task] = answer;
        });
    if (code != NB_OK) return code;

    const std::vector<double>& costs = subproblems_.firstStage().cost;
    found.value = std::inner_product(costs.begin(), costs.end(), found.firstStage.begin(), 0.0);
    for (size_t task = 0; task < tasks; ++task) {
      Cut& cut = found.cuts[task];
      if (found.worst[task].value > 0) {
        found.feasible = false;
        cut = {0, std::vector<double>(found.firstStage.size())};
        cut.add(1, found.worst[task]);
      }
      found.bounded &= bounded[task] != 0;
      found.value += cut.constant;
      // From the value at this first-stage solution to that at 0.
      cut.constant += cut.constant - cut.at(found.firstStage);
    }
    return NB_OK;
  }

  void addCuts(Evaluation& found, bool all) {
    const int step = static_cast<int>(steps_.size()), tasks = subproblems_.tasks();
    steps_.push_back({found.firstStage, found.feasible, subproblems_.bases(), step});
    for (int task = 0; task < tasks; ++task) {
      const Cut& cut = found.cuts[task];
      const bool isInfeasible = found.worst[task].value > 0;
      if (!isInfeasible && !all &&
          cut.at(found.firstStage) <= master_.theta(task) + 1e-3 * tolerance() / tasks)
        continue;
      master_.add(cut, isInfeasible ? -1 : task);
      cuts_.push_back({task, step, isInfeasible ? std::move(found.worst[task]) : Subproblems::Answer()});
    }
  }

  // Drops the bases of steps whose cuts haven't been binding for long.
  void dropOldBases() {
    constexpr int patience = 30;
    const int now = static_cast<int>(steps_.size());
    for (size_t i = 0; i < cuts_.size(); ++i)
      if (cutWeight(i) > 0) steps_[cuts_[i].step].lastUse = now;
    if (hasIncumbent()) steps_[incumbentStep_].lastUse = now;
    for (Step& step : steps_)
      if (step.lastUse + patience < now) step.bases = {};
  }
  double cutWeight(size_t cut) const { return master_.duals()[subproblems_.firstStage().rows + cut]; }

  void updateTrustRegion(Evaluation& found, double& radius) {
    const auto take = [&] {
      incumbent_ = std::move(found);
      incumbentStep_ = static_cast<int>(steps_.size()) - 1;
    };
    if (!hasIncumbent()) return take();
    const double predictedGain = incumbent_.value - predicted_, gain = incumbent_.value - found.value;
    if (gain >= 0.5 * predictedGain) radius *= 2;
    if (gain < -predictedGain) radius /= std::min(4.0, -gain / predictedGain);
    if (gain > 1e-4 * predictedGain) take();
  }

  void reportProgress(int step) {
    Progress& now = model_.progress;
    now.steps = step + 1;
    if (hasIncumbent()) now.objective = now.best = objective();
    now.status = !hasIncumbent() ? NB_STATUS_UNKNOWN : NB_STATUS_FEASIBLE;
  }

  void reportIncumbent(bool decided) {
    solution_.status = decided ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution_.objective = objective();
    if (stride_ > 1) return;  // of a sample, only the first-stage solution counts
    solution_.primal.resize(solution_.layout.columns.total());
    repeatStep(incumbentStep_,
               [&](int, const auto& answer) { subproblems_.takePrimal(answer, solution_.primal); });
    std::copy(incumbent_.firstStage.begin(), incumbent_.firstStage.end(), solution_.primal.begin());
    if (decided) findDuals();
  }

  void repeatStep(int step, const std::function<void(int, const Subproblems::Answer&)>& take) {
    if (!steps_[step].bases.empty()) subproblems_.bases() = steps_[step].bases;
    subproblems_.solve(steps_[step].firstStage, stride_, nullptr, take);
  }

  // The incumbent is often where cuts of several steps meet. Its duals are those of these steps, weighted by
  // the duals of their cuts in the master problem.
  void findDuals() {
    solution_.dual.assign(solution_.layout.rows.total(), 0.0);
    solution_.reducedCost.assign(solution_.layout.columns.total(), 0.0);
    const auto signedDual = [&](double dual) { return dual == 0 ? 0 : sense_ * dual; };
    const ModelData& first = subproblems_.firstStage();
    std::transform(master_.duals(), master_.duals() + first.rows, solution_.dual.begin(), signedDual);
    std::transform(master_.reducedCosts(), master_.reducedCosts() + first.columns,
                   solution_.reducedCost.begin(), signedDual);
    std::vector<std::vector<double>> weights(steps_.size());  // by task
    for (size_t i = 0; i < cuts_.size(); ++i) {
      const CutOrigin& cut = cuts_[i];
      if (cutWeight(i) <= 0) continue;
      if (cut.infeasible.value > 0) {
        subproblems_.addDuals(cut.infeasible, sense_ * cutWeight(i), solution_.dual, solution_.reducedCost);
      } else {
        weights[cut.step].resize(subproblems_.tasks());
        weights[cut.step][cut.task] = cutWeight(i);
      }
    }
    for (size_t step = 0; step < steps_.size(); ++step)
      if (!weights[step].empty())
        repeatStep(static_cast<int>(step), [&](int task, const auto& answer) {
          subproblems_.addDuals(answer, sense_ * weights[step][task] * subproblems_.probability(answer.node),
                                solution_.dual, solution_.reducedCost);
        });
  }

  NBmodel& model_;
  Subproblems& subproblems_;
  int stride_;
  double sampleScale_;  // 1 / the total probability of the sampled subproblems
  RunWatch& watch_;
  StochasticSolution& solution_;
  Master master_;
  double sense_;
  // A first-stage solution that was evaluated, and the subproblems' bases, from which `repeatStep` finds
  // their duals.
  struct Step {
    std::vector<double> firstStage;
    bool feasible;
    std::vector<std::vector<unsigned char>> bases;
    int lastUse;
  };
  struct CutOrigin {
    int task, step;
    Subproblems::Answer infeasible;  // the component whose feasibility cut it is, if it is one
  };
  std::vector<Step> steps_;
  std::vector<CutOrigin> cuts_;  // in the order of the master problem's rows
  Evaluation incumbent_;
  int incumbentStep_ = -1;  // the one that evaluated the incumbent
  double predicted_ = 0;    // the master problem's prediction for its last solution
};

}  // namespace

bool canDecompose(const NBmodel& model) {
  return model.data.columns > 0 && !isNonlinear(model) && !isConic(model) && !isDiscrete(model.data) &&
         model.data.stochastic.chanceSets.empty() && model.data.stochastic.stages > 1;
}

int solveByBenders(NBmodel& model, Subproblems& subproblems, const std::vector<double>& start,
                   RunWatch& watch, StochasticSolution& solution, bool& decided) {
  // A first-stage solution for a sample of some hundred subproblems is close to the one for all.
  constexpr int fewSubproblems = 400;
  std::vector<double> better = start;
  if (const int stride = subproblems.count() / fewSubproblems;
      stride > 1 && enabled(FastPath::ScenarioSample)) {
    StochasticSolution rough;
    rough.layout = solution.layout;
    Decomposition some(model, subproblems, stride, watch, rough);
    if (const int code = some.run(start, decided)) return code;
    if (!some.firstStage().empty()) better = some.firstStage();
  }
  return Decomposition(model, subproblems, 1, watch, solution).run(better, decided);
}

}  // namespace karst::nimba
