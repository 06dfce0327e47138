#include "links/nimba/stochastic/benders.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "fast_paths/fast_paths.h"
#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/linear/clp_model.h"

namespace karst::nimba {
namespace {

constexpr double GAP = 1e-9;             // relative to the objective
constexpr int MOST_WITHOUT_POINT = 500;  // steps without a feasible first-stage solution
constexpr int MOST_STEPS = 5000;
// Theta columns of the master problem: the more separable components there are, the more subproblems are
// aggregated into each cut.
constexpr int FEWEST_THETAS = 128;

enum ClpStatus { OPTIMAL = 0, INFEASIBLE = 1, UNDECIDED = 4 };

// An optimality cut, which is a lower bound on the expected recourse value, or a feasibility cut, which must
// be at most 0: a linear function of the first-stage columns.
struct Cut {
  double constant = 0;
  std::vector<int> columns;
  std::vector<double> slope;

  double at(const std::vector<double>& firstStage) const {
    double value = constant;
    for (size_t k = 0; k < columns.size(); ++k) value += slope[k] * firstStage[columns[k]];
    return value;
  }
  // Shifts the cut so that it has this value there.
  void passThrough(const std::vector<double>& firstStage, double value) {
    constant += value - at(firstStage);
  }
};

// The subproblems' answers to one first-stage solution.
struct Evaluation {
  std::vector<double> firstStage;
  bool feasible = true;                 // in all subproblems
  bool bounded = true;                  // and no subproblem failed
  double value = 0;                     // expected objective, to be minimised
  std::vector<Cut> optimalityCuts;      // by cluster of groups and separable component
  std::vector<char> hasOptimalityCuts;  // by cluster: whether all its subproblems are feasible
  std::vector<Cut> feasibilityCuts;     // each from the group's most infeasible subproblem
  std::vector<int> worst;               // that subproblem, -1 = none, and its answer
  std::vector<Subproblems::Answer> worstAnswer;
};

// The master problem: the first stage's columns, and theta columns for the recourse values, bounded by the
// cuts.
class Master {
 public:
  Master(NBmodel& model, const Subproblems& subproblems, int thetas)
      : log_(model, 0), columns_(subproblems.firstStageColumns()) {
    const ModelData& first = subproblems.first();
    ModelData data;
    data.rows = subproblems.firstStageRows();
    data.columns = columns_ + thetas;
    data.cost.assign(columns_, 0.0);
    data.cost.resize(data.columns, 1.0);
    data.lower.assign(first.lower.begin(), first.lower.begin() + columns_);
    data.upper.assign(first.upper.begin(), first.upper.begin() + columns_);
    data.lower.resize(data.columns, -NB_INFINITY);
    data.upper.resize(data.columns, NB_INFINITY);
    data.rowType.assign(first.rowType.begin(), first.rowType.begin() + data.rows);
    data.rhs.assign(first.rhs.begin(), first.rhs.begin() + data.rows);
    for (int j = 0; j < columns_; ++j) {
      for (int k = first.matrix.start[j]; k < first.matrix.start[j + 1]; ++k) {
        if (first.matrix.row[k] >= data.rows) continue;
        data.matrix.row.push_back(first.matrix.row[k]);
        data.matrix.value.push_back(first.matrix.value[k]);
      }
      data.matrix.start.push_back(static_cast<int>(data.matrix.row.size()));
    }
    data.matrix.start.resize(data.columns + 1, data.matrix.start.back());
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model, data, simplex_);
    simplex_.setPrimalTolerance(1e-9);  // the errors of all cuts add up
    lower_.assign(simplex_.columnLower(), simplex_.columnLower() + columns_);
    upper_.assign(simplex_.columnUpper(), simplex_.columnUpper() + columns_);
  }

  void add(const Cut& cut, int theta) {
    std::vector<int> places;
    std::vector<double> values;
    for (size_t k = 0; k < cut.columns.size(); ++k)
      if (cut.slope[k] != 0) {
        places.push_back(cut.columns[k]);
        values.push_back(-cut.slope[k]);
      }
    if (theta >= 0) {
      places.push_back(columns_ + theta);
      values.push_back(1);
    }
    simplex_.addRow(static_cast<int>(places.size()), places.data(), values.data(), cut.constant,
                    COIN_DBL_MAX);
  }

  // Theta columns without cuts are unbounded, so they cost nothing until all have one.
  void setThetaCosts(bool on) {
    std::fill_n(simplex_.objective() + columns_, simplex_.numberColumns() - columns_, on ? 1.0 : 0.0);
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
  std::vector<double> lower_, upper_;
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
        clusters_(
            std::clamp(FEWEST_THETAS / (subproblems.components().count() - 1), 1, subproblems.groups())),
        thetas_(clusters_ * subproblems.components().count()),
        master_(model, subproblems, thetas_),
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
  // Never null, which would leave the first stage free.
  static const double* valuesOf(const std::vector<double>& firstStage) {
    static constexpr double none = 0;
    return firstStage.empty() ? &none : firstStage.data();
  }
  double tolerance() const { return GAP * (1 + std::abs(incumbent_.value)); }

  int search(const std::vector<double>& start, bool& decided) {
    // Trust region: the radius grows while the cuts predict the objective well; only the master problem
    // without it proves optimality.
    double radius = 1;
    bool unrestricted = false;
    std::vector<double> firstStage = start;
    if (firstStage.empty()) {
      master_.setThetaCosts(false);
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
        master_.setThetaCosts(known);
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
    const auto isSame = [](double a, double b) {
      return std::abs(a - b) <= 1e-10 * std::max(1.0, std::abs(b));
    };
    return std::ranges::any_of(steps_, [&](const Step& step) {
      return step.feasible && std::ranges::equal(firstStage, step.firstStage, isSame);
    });
  }

  int clusterOf(int group) const {
    return static_cast<int>(static_cast<long long>(group) * clusters_ / subproblems_.groups());
  }

  int evaluate(std::vector<double> firstStage, Evaluation& found) {
    found.firstStage = std::move(firstStage);
    const Subproblems::Components& components = subproblems_.components();
    const int groups = subproblems_.groups();
    found.feasibilityCuts.assign(groups, {});
    found.worst.assign(groups, -1);
    found.worstAnswer.resize(groups);
    std::vector<std::vector<double>> sums(groups, std::vector<double>(components.column.size()));
    std::vector<double> violations(groups);
    std::vector<char> bounded(groups, 1);
    const int code = subproblems_.solve(
        valuesOf(found.firstStage), true, stride_, &watch_, [&](int group, int node, auto& answer) {
          if (answer.outcome == Subproblems::Outcome::Solved) {
            const double chance = sampleScale_ * subproblems_.probability(node);
            for (size_t k = 0; k < answer.components.size(); ++k)
              sums[group][k] += chance * answer.components[k];
          } else if (answer.outcome == Subproblems::Outcome::Infeasible) {
            if (answer.value <= violations[group]) return;
            violations[group] = answer.value;
            found.worst[group] = node;
            found.worstAnswer[group] = answer;
            found.feasibilityCuts[group].slope = answer.slope;
          } else {
            bounded[group] = 0;
          }
        });
    if (code != NB_OK) return code;

    std::vector<std::vector<double>> clusterSums(clusters_, std::vector<double>(components.column.size()));
    found.hasOptimalityCuts.assign(clusters_, 1);
    for (int group = 0; group < groups; ++group) {
      found.bounded &= bounded[group] != 0;
      std::vector<double>& all = clusterSums[clusterOf(group)];
      std::transform(all.begin(), all.end(), sums[group].begin(), all.begin(), std::plus<>());
      if (violations[group] <= 0) continue;
      found.feasible = false;
      found.hasOptimalityCuts[clusterOf(group)] = 0;
      Cut& cut = found.feasibilityCuts[group];
      cut.columns.resize(cut.slope.size());
      std::iota(cut.columns.begin(), cut.columns.end(), 0);
      cut.passThrough(found.firstStage, violations[group]);
    }
    found.optimalityCuts.assign(thetas_, {});
    for (int cluster = 0; cluster < clusters_; ++cluster)
      for (int component = 0; component < components.count(); ++component) {
        const int value = components.start[component], end = components.start[component + 1];
        Cut& cut = found.optimalityCuts[cluster * components.count() + component];
        cut.columns.assign(components.column.begin() + value + 1, components.column.begin() + end);
        cut.slope.assign(clusterSums[cluster].begin() + value + 1, clusterSums[cluster].begin() + end);
        cut.passThrough(found.firstStage, clusterSums[cluster][value]);
        found.value += clusterSums[cluster][value];
      }
    return NB_OK;
  }

  void addCuts(Evaluation& found, bool all) {
    steps_.push_back(
        {found.firstStage, found.feasible, subproblems_.bases(), static_cast<int>(steps_.size())});
    const int step = static_cast<int>(steps_.size()) - 1;
    for (int group = 0; group < subproblems_.groups(); ++group) {
      if (found.worst[group] < 0) continue;
      master_.add(found.feasibilityCuts[group], -1);
      cuts_.push_back({-1, step, found.worst[group], std::move(found.worstAnswer[group])});
    }
    for (int which = 0; which < thetas_; ++which) {
      const Cut& cut = found.optimalityCuts[which];
      if (!found.hasOptimalityCuts[which / subproblems_.components().count()]) continue;
      if (!all && cut.at(found.firstStage) <= master_.theta(which) + 1e-3 * tolerance() / thetas_) continue;
      master_.add(cut, which);
      cuts_.push_back({which, step, -1, {}});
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
  double cutWeight(size_t cut) const { return master_.duals()[subproblems_.firstStageRows() + cut]; }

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
    if (hasIncumbent()) now.objective = now.best = sense_ * incumbent_.value;
    now.status = !hasIncumbent() ? NB_STATUS_UNKNOWN : NB_STATUS_FEASIBLE;
  }

  void reportIncumbent(bool decided) {
    solution_.status = decided ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution_.objective = sense_ * incumbent_.value;
    if (stride_ > 1) return;  // of a sample, only the first-stage solution counts
    solution_.primal.resize(solution_.layout.columns.total());
    repeatStep(incumbentStep_,
               [&](int, int node, auto& answer) { subproblems_.addPrimal(answer, node, solution_.primal); });
    std::copy(incumbent_.firstStage.begin(), incumbent_.firstStage.end(), solution_.primal.begin());
    if (decided) findDuals();
  }

  void repeatStep(int step, const std::function<void(int, int, Subproblems::Answer&)>& take) {
    if (!steps_[step].bases.empty()) subproblems_.bases() = steps_[step].bases;
    subproblems_.solve(valuesOf(steps_[step].firstStage), true, stride_, nullptr, take);
  }

  // The incumbent is often where cuts of several steps meet. Its duals are those of these steps, weighted by
  // the duals of their cuts in the master problem.
  void findDuals() {
    solution_.dual.assign(solution_.layout.rows.total(), 0.0);
    solution_.reducedCost.assign(solution_.layout.columns.total(), 0.0);
    const auto signedDual = [&](double dual) { return dual == 0 ? 0 : sense_ * dual; };
    std::transform(master_.duals(), master_.duals() + subproblems_.firstStageRows(), solution_.dual.begin(),
                   signedDual);
    std::transform(master_.reducedCosts(), master_.reducedCosts() + subproblems_.firstStageColumns(),
                   solution_.reducedCost.begin(), signedDual);
    // A feasibility cut isn't weighted by its subproblem's probability, by which `addDuals` multiplies.
    for (size_t i = 0; i < cuts_.size(); ++i)
      if (const int node = cuts_[i].node; node >= 0 && cutWeight(i) > 0 && subproblems_.probability(node) > 0)
        subproblems_.addDuals(cuts_[i].answer, node, cutWeight(i) / subproblems_.probability(node),
                              solution_.dual, solution_.reducedCost);
    for (size_t step = 0; step < steps_.size(); ++step) {
      std::vector<double> weights(thetas_);
      for (size_t i = 0; i < cuts_.size(); ++i)
        if (cuts_[i].node < 0 && cuts_[i].step == static_cast<int>(step))
          weights[cuts_[i].theta] = cutWeight(i);
      if (*std::max_element(weights.begin(), weights.end()) <= 0) continue;
      repeatStep(static_cast<int>(step), [&](int group, int node, auto& answer) {
        subproblems_.weighComponents(weights.data() + clusterOf(group) * subproblems_.components().count(),
                                     answer);
        subproblems_.addDuals(answer, node, 1, solution_.dual, solution_.reducedCost);
      });
    }
  }

  NBmodel& model_;
  Subproblems& subproblems_;
  int stride_;
  double sampleScale_;  // 1 / the total probability of the sampled subproblems
  RunWatch& watch_;
  StochasticSolution& solution_;
  int clusters_, thetas_;  // clusters of groups with aggregated cuts; theta columns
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
    int theta, step;
    int node;                    // whose feasibility cut it is, -1 = an optimality cut
    Subproblems::Answer answer;  // of that subproblem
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
    subproblems.chooseMethod();
  }
  return Decomposition(model, subproblems, 1, watch, solution).run(better, decided);
}

}  // namespace karst::nimba
