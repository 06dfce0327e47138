#include "links/nimba/conic/conic_solver.h"

#include <algorithm>
#include <cmath>
#include <queue>

#include "links/nimba/conic/conic_form.h"
#include "links/nimba/conic/mirrored_columns.h"
#include "links/nimba/displayed_values.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/nonlinear/recession.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/node_limit.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/runs/solver_lock.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

constexpr double AT_BOUND = 1e-8;      // a value this close to a bound, relative to it, is set to it
constexpr double ALLOWED_MISS = 1e-6;  // violation that a feasible point may have
constexpr double FAR_LIMIT = 1e10;     // relative to it, other rows' numbers are lost in rounding
constexpr double BETTER = 1e-7;        // by which a new incumbent has to be better, relative to the old one
// The most rows and columns, without matrices and with them, that are solved without a child process. One
// step on a larger problem may take longer than a user wants to wait, and only a process can be stopped then.
constexpr int LARGEST_CALM_PROBLEM = 2000, LARGEST_CALM_MATRICES = 1000;

// Solves the relaxation of `given`. Limits beyond `farthest` are left out at first, and only come back if the
// solution without them may violate them.
int solveRelaxed(NBmodel& model, const ModelData& given, RunWatch& watch, Solution& solution,
                 double farthest = FAR_LIMIT) {
  const std::optional<MirroredColumns> mirrored = MirroredColumns::find(given);
  const ModelData& data = mirrored ? mirrored->data : given;
  solution = {{.solved = true}};
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j] || data.lower[j] >= NB_INFINITY || data.upper[j] <= -NB_INFINITY) {
      solution.status = NB_STATUS_INFEASIBLE;
      return NB_OK;
    }
  std::optional<ConicForm> form = ConicForm::write(data, farthest);
  if (!form || model.nonlinear) return NB_ERR_CONE_ROWS;
  if (form->isContradictory()) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  const SolverLock lock(SharedState::NonlinearAlgebra, watch);
  if (!lock) return watch.reason();
  const auto solve = [&](const ConeProgram& program) {
    ConePoint point = searchLibrary().solveConeProgram(program, watch, model.progress);
    solution.barrierIterations += point.iterations;
    return point;
  };
  ConePoint point = solve(form->program());
  if (!form->keepsFarLimits(point)) return solveRelaxed(model, given, watch, solution, NB_INFINITY);
  // A run that was stopped early may have a feasible point all the same.
  const bool lacksPoint =
      point.outcome == ConeOutcome::Failed && (point.values.empty() || form->missingBy(point) > ALLOWED_MISS);
  if (lacksPoint && watch.reason() != NB_OK) return watch.reason();
  if (point.outcome == ConeOutcome::Unbounded || lacksPoint) {
    // An unbounded ray doesn't prove that there is a feasible point, so one is searched for without
    // objective. And where rows contradict each other, a quadratic objective can keep the method from
    // detecting it.
    ConeProgram anyPoint = form->program();
    std::fill(anyPoint.cost.begin(), anyPoint.cost.end(), 0.0);
    anyPoint.quadratic.clear();
    ConePoint found = solve(anyPoint);
    const bool isKnown = found.outcome != ConeOutcome::Failed;
    if (found.outcome == ConeOutcome::Infeasible) {
      point.outcome = ConeOutcome::Infeasible;
    } else if (lacksPoint) {
      if (!isKnown) return watch.reason() != NB_OK ? watch.reason() : int{NB_ERR_SOLVER};
      point = std::move(found);
      point.outcome = ConeOutcome::Feasible;
      point.bound = -NB_INFINITY;
    } else {
      point = std::move(found);
      solution.status = isKnown ? NB_STATUS_UNBOUNDED : NB_STATUS_INFEASIBLE_OR_UNBOUNDED;
      if (!isKnown) return watch.reason();
    }
  }
  if (point.outcome == ConeOutcome::Infeasible) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }

  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (std::abs(point.values[j] - bound) <= AT_BOUND * std::max(1.0, std::abs(bound)))
        point.values[j] = bound;
  solution.primal = point.values;
  if (mirrored) mirrored->completeValues(solution.primal);
  describePoint(model, given, solution);
  form->readDuals(point, solution);
  if (mirrored) mirrored->completeDuals(given, solution);
  solution.infeasibility = std::max(solution.infeasibility, form->missingBy(point));
  solution.bound = data.sense * point.bound + data.constant;
  if (solution.status != NB_STATUS_UNBOUNDED)
    solution.status = point.outcome == ConeOutcome::Optimal ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
  // Rounding makes a flat objective look unbounded, and keeps an unbounded one from being found so.
  const bool isInDoubt = solution.status == NB_STATUS_FEASIBLE ||
                         (solution.status == NB_STATUS_UNBOUNDED && !form->hasConeRows());
  if (isInDoubt && data.cones.empty() && data.matrices.empty())
    solution.status =
        hasRecessionDirection(model, data, watch) ? NB_STATUS_UNBOUNDED : NB_STATUS_FEASIBLE;
  return watch.reason();
}

// Branch and bound on conic relaxations: dives to where the relaxed values are rounded to, and then goes on
// from the node with the best bound.
class ConicSearch {
 public:
  ConicSearch(NBmodel& model, ModelData data, RunWatch& watch, Solution& best)
      : model_(model),
        data_(std::move(data)),
        watch_(watch),
        best_(best),
        tolerance_(realParameter(model, Parameter::IntegerTolerance)),
        limit_(model, watch, BETTER),
        cutoff_(userCutoff(model)),
        pseudocosts_(2 * data_.columns + 2) {}

  int run() {
    open_.push({-NB_INFINITY, data_.lower, data_.upper});
    while (!open_.empty()) {
      Node node = open_.top();
      open_.pop();
      if (limit_.prunes(node.bound, cutoff_)) {  // so are all others
        open_ = {};
        break;
      }
      showProgress(node.bound);
      if (watch_.shallStop()) {
        open_.push(std::move(node));
        break;
      }
      if (const int code = descend(std::move(node)); code != NB_OK) return code;
      if (best_.status == NB_STATUS_UNBOUNDED) return NB_OK;
    }
    finish();
    return watch_.reason();
  }

 private:
  struct Node {
    double bound;  // of the minimised objective, without its constant
    std::vector<double> lower, upper;
    int branch = -1;      // twice the column of the branch that made the node, and 1 more if it leads up
    double distance = 0;  // by which that branch moves the column
    bool operator<(const Node& other) const { return bound > other.bound; }
  };

  double valueOf(double objective) const { return data_.sense * (objective - data_.constant); }

  int solveNode(const Node& node, Solution& relaxed) {
    data_.lower = node.lower;
    data_.upper = node.upper;
    const int code = solveRelaxed(model_, data_, watch_, relaxed);
    best_.barrierIterations += relaxed.barrierIterations;
    return code;
  }

  // Dives from a node until its relaxation is integer or the node is pruned.
  int descend(Node node) {
    for (;;) {
      ++best_.nodes;
      Solution relaxed;
      const int code = solveNode(node, relaxed);
      if (watch_.reason() != NB_OK) {
        open_.push(std::move(node));
        return NB_OK;
      }
      if (code != NB_OK && code != NB_ERR_SOLVER) return code;
      if (relaxed.status == NB_STATUS_INFEASIBLE) return NB_OK;
      if (relaxed.status == NB_STATUS_UNBOUNDED) return judgeUnbounded();
      if (relaxed.status == NB_STATUS_OPTIMAL) {
        const double bound = std::max(node.bound, valueOf(relaxed.bound));
        if (node.distance > tolerance_ && !isInfinite(node.bound)) learnFrom(node, bound);
        node.bound = bound;
      }
      if (limit_.prunes(node.bound, cutoff_)) return NB_OK;

      const int column = columnToBranch(node, relaxed.primal);
      if (column < 0) {
        if (relaxed.primal.empty() || !tryRounded(node, relaxed.primal))
          skipped_ = std::min(skipped_, node.bound);
        return NB_OK;
      }
      const double value =
          relaxed.primal.empty() ? (node.lower[column] + node.upper[column]) / 2 : relaxed.primal[column];
      const double below = std::clamp(std::floor(value), node.lower[column], node.upper[column] - 1);
      Node other = node;
      const bool up = value - below > 0.5;
      (up ? other.upper : node.upper)[column] = below;
      (up ? node.lower : other.lower)[column] = below + 1;
      node.branch = 2 * column + up;
      other.branch = 2 * column + !up;
      node.distance = std::abs(value - below - up);
      other.distance = 1 - node.distance;
      open_.push(std::move(other));
    }
  }

  // The last two pseudocosts are those of all columns together.
  void learnFrom(const Node& node, double bound) {
    for (const size_t branch : {size_t(node.branch), pseudocosts_.size() - 2 + node.branch % 2}) {
      pseudocosts_[branch].rise += (bound - node.bound) / node.distance;
      ++pseudocosts_[branch].count;
    }
  }

  // By how much the branch is expected to raise the bound.
  double riseOf(int branch, double distance) const {
    const Pseudocost& own = pseudocosts_[branch];
    const Pseudocost& known = own.count > 0 ? own : pseudocosts_[pseudocosts_.size() - 2 + branch % 2];
    return std::max(distance * (known.count > 0 ? known.rise / known.count : 1), 1e-6);
  }

  // Pseudocost branching among the columns of the highest priority; -1 when all are integer. Without relaxed
  // values, the first column that isn't fixed.
  int columnToBranch(const Node& node, const std::vector<double>& values) const {
    int chosen = -1;
    double most = 0, priority = 0;
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.columnType[j] == 'C' || node.upper[j] - node.lower[j] < 0.5) continue;
      if (values.empty()) {
        if (isInfinite(node.lower[j]) || isInfinite(node.upper[j])) continue;
        return j;
      }
      if (std::abs(values[j] - std::round(values[j])) <= tolerance_) continue;
      const double above = values[j] - std::floor(values[j]);
      const double rise = riseOf(2 * j, above) * riseOf(2 * j + 1, 1 - above);
      const double own = j < static_cast<int>(data_.priorities.size()) ? data_.priorities[j] : 0;
      if (chosen >= 0 && (own < priority || (own == priority && rise <= most))) continue;
      chosen = j;
      most = rise;
      priority = own;
    }
    return chosen;
  }

  // Solves for the continuous columns with the integer ones fixed at rounded values. False when there is no
  // solution.
  bool tryRounded(const Node& node, const std::vector<double>& values) {
    Node fixed = node;
    for (int j = 0; j < data_.columns; ++j)
      if (data_.columnType[j] != 'C')
        fixed.lower[j] = fixed.upper[j] = std::clamp(std::round(values[j]), node.lower[j], node.upper[j]);
    Solution solution;
    if (solveNode(fixed, solution) != NB_OK || solution.infeasibility > ALLOWED_MISS ||
        (solution.status != NB_STATUS_OPTIMAL && solution.status != NB_STATUS_FEASIBLE))
      return false;
    if (valueOf(solution.objective) < cutoff_) keep(std::move(solution));
    return true;
  }

  void keep(Solution solution) {
    cutoff_ = valueOf(solution.objective);
    solution.integer = true;
    solution.status = NB_STATUS_FEASIBLE;
    solution.nodes = best_.nodes;
    solution.barrierIterations = best_.barrierIterations;
    solution.primal.resize(model_.data.columns);
    solution.reducedCost.resize(model_.data.columns);
    solution.slack.resize(model_.data.rows);
    solution.dual.resize(model_.data.rows);
    best_ = std::move(solution);
    showIncumbent(model_, watch_, best_);
  }

  // The relaxation is unbounded; so is the problem if an integer feasible point exists, which a search
  // without objective looks for.
  int judgeUnbounded() {
    ModelData anyPoint = data_;
    std::fill(anyPoint.cost.begin(), anyPoint.cost.end(), 0.0);
    std::erase_if(anyPoint.quadratic, [](const QuadraticTerm& term) { return term.row < 0; });
    Solution found;
    found.status = NB_STATUS_UNKNOWN;
    const int code = ConicSearch(model_, std::move(anyPoint), watch_, found).run();
    if (found.primal.empty()) return code;
    best_ = std::move(found);
    describePoint(model_, model_.data, best_);
    best_.status = NB_STATUS_UNBOUNDED;
    return code;
  }

  void showProgress(double bound) {
    limit_.update();
    Progress& now = model_.progress;
    now.steps = best_.nodes;
    now.active = static_cast<int>(open_.size());
    now.bound = data_.sense * bound + data_.constant;
  }

  void finish() {
    const double open = std::min(skipped_, open_.empty() ? NB_INFINITY : open_.top().bound);
    const bool finished = isInfinite(open) || open >= limit_.of(cutoff_);
    if (best_.primal.empty()) {
      if (open_.empty() && isInfinite(skipped_)) best_.status = NB_STATUS_INFEASIBLE;
      return;
    }
    best_.status = finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    best_.bound = data_.sense * std::min(finished ? cutoff_ : open, limit_.leastPruned()) + data_.constant;
  }

  NBmodel& model_;
  ModelData data_;
  RunWatch& watch_;
  Solution& best_;
  const double tolerance_;
  NodeLimit limit_;
  double cutoff_;
  double skipped_ = NB_INFINITY;  // the best bound of nodes that couldn't be solved
  std::priority_queue<Node> open_;
  struct Pseudocost {
    double rise = 0;  // of the bound, per unit of the column, summed up
    int count = 0;
  };
  std::vector<Pseudocost> pseudocosts_;  // by branch
};

}  // namespace

int solveConic(NBmodel& model, RunWatch& watch, Solution& solution) {
  const auto solve = [&] { return solveRelaxed(model, model.data, watch, solution); };
  const int mostCalm = model.data.matrices.empty() ? LARGEST_CALM_PROBLEM : LARGEST_CALM_MATRICES;
  if (model.data.rows + model.data.columns <= mostCalm) return solve();
  solution = {{.solved = true}};
  return runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution, solve);
}

int solveConvexQuadratic(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution) {
  return solveRelaxed(model, data, watch, solution);
}

int searchConic(NBmodel& model, RunWatch& watch, Solution& solution) {
  solution = {{.solved = true, .integer = true}};
  ModelData data;
  if (const int code = writeOutDecisions(model, data)) return code;
  const int code = runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution, [&] {
    return ConicSearch(model, std::move(data), watch, solution).run();
  });
  // A search that crashed has left its incumbent.
  return code == NB_ERR_SOLVER && !solution.primal.empty() ? int{NB_OK} : code;
}

}  // namespace karst::nimba
