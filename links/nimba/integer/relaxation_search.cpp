#include "links/nimba/integer/relaxation_search.h"

#include <algorithm>
#include <cmath>
#include <queue>

#include "links/nimba/parameters.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double BETTER = 1e-7;  // by which a new incumbent has to be better, relative to the old one

// Dives to where the relaxed values are rounded to, and then goes on from the node with the best bound.
class RelaxationSearch {
 public:
  RelaxationSearch(NBmodel& model, ModelData data, double cutoff, const NodeSolver& solver, RunWatch& watch)
      : model_(model),
        data_(std::move(data)),
        solver_(solver),
        watch_(watch),
        tolerance_(realParameter(model, Parameter::IntegerTolerance)),
        mostIterations_(realParameter(model, Parameter::MipIterationLimit)),
        limit_(model, watch, BETTER),
        cutoff_(cutoff),
        pseudocosts_(2 * data_.columns + 2) {}

  TreeEnd run() {
    open_.push({-NB_INFINITY, data_.lower, data_.upper});
    while (!open_.empty() && end_.error == NB_OK && !end_.unbounded) {
      Node node = open_.top();
      open_.pop();
      if (limit_.prunes(node.bound, cutoff_)) {  // and all others, whose bounds are no better
        open_ = {};
        break;
      }
      showProgress(node.bound);
      if (mostIterations_ >= 0 && end_.iterations > mostIterations_) watch_.stop(NB_ERR_ITERATION_LIMIT);
      if (watch_.shallStop()) {
        open_.push(std::move(node));
        break;
      }
      descend(std::move(node));
    }
    const double open = std::min(skipped_, open_.empty() ? NB_INFINITY : open_.top().bound);
    end_.finished =
        !end_.unbounded && end_.error == NB_OK && (isInfinite(open) || open >= limit_.of(cutoff_));
    end_.bound = asStated(std::min(end_.finished ? cutoff_ : open, limit_.leastPruned()));
    return end_;
  }

 private:
  struct Node {
    double bound;  // of the minimised objective, without its constant
    std::vector<double> lower, upper;
    int branch = -1;      // twice the column of the branch that made the node, and 1 more if it leads up
    double distance = 0;  // by which that branch moves the column
    bool operator<(const Node& other) const { return bound > other.bound; }
  };

  double minimised(double objective) const { return data_.sense * (objective - data_.constant); }
  double asStated(double value) const { return data_.sense * value + data_.constant; }

  int solve(const Node& node, Solution& relaxed) {
    data_.lower = node.lower;
    data_.upper = node.upper;
    const int code = solver_.relax(data_, relaxed);
    end_.iterations += relaxed.barrierIterations + relaxed.nonlinearIterations;
    if (!relaxed.primal.empty()) data_.start = relaxed.primal;
    return code;
  }

  // Dives from a node until its relaxation is integer or the node is pruned.
  void descend(Node node) {
    for (;;) {
      ++end_.nodes;
      Solution relaxed;
      const int code = solve(node, relaxed);
      if (watch_.reason() != NB_OK) return open_.push(std::move(node));
      if (code != NB_OK && code != NB_ERR_SOLVER) end_.error = code;
      end_.unbounded = relaxed.status == NB_STATUS_UNBOUNDED;
      if (end_.error != NB_OK || end_.unbounded || relaxed.status == NB_STATUS_INFEASIBLE) return;
      if (relaxed.status == NB_STATUS_OPTIMAL) {
        const double bound = std::max(node.bound, minimised(relaxed.bound));
        if (node.distance > tolerance_ && !isInfinite(node.bound)) learnFrom(node, bound);
        node.bound = bound;
      }
      if (limit_.prunes(node.bound, cutoff_)) return;

      const int column = columnToBranch(node, relaxed.primal);
      if (column < 0) {
        if (relaxed.primal.empty() || !tryRounded(node, relaxed.primal))
          skipped_ = std::min(skipped_, node.bound);
        return;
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
      if (isNearInteger(values[j], tolerance_)) continue;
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
    Solution found;
    if (solve(fixed, found) != NB_OK ||
        (found.status != NB_STATUS_OPTIMAL && found.status != NB_STATUS_FEASIBLE))
      return false;
    const double value = minimised(found.objective);
    if (value >= cutoff_) return true;
    found.nodes = end_.nodes;
    if (!solver_.keep(found)) return false;
    cutoff_ = value;
    return true;
  }

  void showProgress(double bound) {
    limit_.update();
    Progress& now = model_.progress;
    now.steps = end_.nodes;
    now.active = static_cast<int>(open_.size());
    now.bound = asStated(bound);
  }

  NBmodel& model_;
  ModelData data_;
  const NodeSolver& solver_;
  RunWatch& watch_;
  const double tolerance_, mostIterations_;
  NodeLimit limit_;
  double cutoff_;
  double skipped_ = NB_INFINITY;  // the best bound of nodes that couldn't be solved
  std::priority_queue<Node> open_;
  struct Pseudocost {
    double rise = 0;  // of the bound, per unit of the column, summed up
    int count = 0;
  };
  std::vector<Pseudocost> pseudocosts_;  // by branch
  TreeEnd end_;
};

}  // namespace

TreeEnd searchByRelaxations(NBmodel& model, ModelData data, double cutoff, const NodeSolver& solver,
                            RunWatch& watch) {
  return RelaxationSearch(model, std::move(data), cutoff, solver, watch).run();
}

}  // namespace karst::nimba
