#include "links/nimba/quadratic/quadratic_search.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <iterator>
#include <map>
#include <numeric>

#include "fast_paths/fast_paths.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/lapack.h"
#include "links/nimba/parameters.h"
#include "links/nimba/quadratic/active_set.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/parallel.h"

namespace karst::nimba {
namespace {

constexpr int MOST_COLUMNS = 300, MOST_THREADS = 64;
constexpr double WHOLE = 1e-9;  // with more, rows X <= 1E6*Z would let X be above 0 where Z is off
constexpr double ROUNDING = 1e-9;
constexpr double MOST_ERROR = 1e-6;        // relative to the objective's terms
constexpr double LEAST_CURVATURE = 1e-12;  // relative to that of the column alone
constexpr double MOST_MEMORY = 2e7;        // bytes of open nodes
constexpr int VISITS_BETWEEN_LOOKS_UPWARDS = 200;
constexpr int NODES_BETWEEN_LOOKS = 64;  // at the clock
constexpr int VISITS_OF_THREAD = 8;      // in parallel with those of others

// H, by rows and columns.
std::vector<double> curvatureOf(const ModelData& data) {
  const size_t n = data.columns;
  std::vector<double> matrix(n * n);
  for (const QuadraticTerm& term : data.quadratic) {
    matrix[term.column1 * n + term.column2] += data.sense * term.coefficient;
    if (term.column1 != term.column2)
      matrix[term.column2 * n + term.column1] += data.sense * term.coefficient;
  }
  return matrix;
}

// Cholesky factorisation in place. Pivots below `least` are raised by that; `added` says where.
void factorise(std::vector<double>& matrix, const std::vector<double>& least, std::vector<double>& added) {
  const size_t n = least.size();
  added.assign(n, 0.0);
  for (size_t j = 0; j < n; ++j) {
    for (size_t k = 0; k < j; ++k)
      for (size_t i = j; i < n; ++i) matrix[i * n + j] -= matrix[i * n + k] * matrix[j * n + k];
    const double pivot = matrix[j * n + j];
    if (pivot < least[j]) added[j] = least[j];
    const double root = std::sqrt(std::max(pivot, 0.0) + added[j]);
    for (size_t i = j; i < n; ++i) matrix[i * n + j] = i == j ? root : matrix[i * n + j] / root;
  }
}

// The problem with a proximal term around `centre` where its objective is linear or nearly so. The term is as
// large as the error allows: with hardly any curvature the unconstrained minimum would have such huge values
// that rounding leaves no digit of the columns.
struct RegularizedProblem : QuadraticProblem {
  double error;  // by how much the proximal term may raise the objective
};

std::optional<RegularizedProblem> regularizedProblem(const ModelData& data, const Solution& centre) {
  const size_t n = data.columns;
  ModelData region = data;
  tightenBounds(region, std::vector<bool>(data.rows, true));
  std::vector<double> factor = curvatureOf(data), added, reach(n), least(n);
  const double error = MOST_ERROR * std::max(sizeOf(data, centre), 1e-3);
  for (size_t j = 0; j < n; ++j) {
    reach[j] = std::max({region.upper[j] - centre.primal[j], centre.primal[j] - region.lower[j], 1e-3});
    least[j] = std::max(2 * error / (static_cast<double>(n) * reach[j] * reach[j]),
                        LEAST_CURVATURE * factor[j * n + j]);
  }
  factorise(factor, least, added);
  RegularizedProblem problem{};
  problem.columns = data.columns;
  problem.cost = data.cost;
  for (double& cost : problem.cost) cost *= data.sense;
  double constant = 0;
  for (size_t j = 0; j < n; ++j) {
    if (factor[j * n + j] == 0) return {};  // neither bounds nor curvature hold the column
    if (added[j] == 0) continue;
    problem.cost[j] -= added[j] * centre.primal[j];
    constant += added[j] * centre.primal[j] * centre.primal[j] / 2;
    problem.error += added[j] * reach[j] * reach[j] / 2;
  }
  if (!(problem.error <= 10 * error)) return {};
  // By columns, the lower triangular factor is an upper triangular one.
  int info = 0;
  dtrtri_("U", "N", &data.columns, factor.data(), &data.columns, &info);
  problem.root = std::move(factor);
  problem.minimum.resize(n);
  for (size_t k = 0; k < n; ++k) {
    double* column = problem.root.data() + k * n;
    std::fill(column + k + 1, column + n, 0.0);
    const double slope = std::inner_product(column, column + n, problem.cost.begin(), 0.0);
    for (size_t j = 0; j < n; ++j) problem.minimum[j] -= slope * column[j];
  }
  problem.least =
      constant +
      std::inner_product(problem.cost.begin(), problem.cost.end(), problem.minimum.begin(), 0.0) / 2;

  std::vector<QuadraticProblem::Row> rows(data.rows);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      rows[data.matrix.row[k]].terms.emplace_back(j, data.matrix.value[k]);
  for (int i = 0; i < data.rows; ++i) {
    rows[i].limit = data.rhs[i];
    if (data.rowType[i] != 'L') problem.rows.push_back(rows[i]);
    if (data.rowType[i] == 'G') continue;
    rows[i].limit = -data.rhs[i];
    for (auto& [column, coefficient] : rows[i].terms) coefficient = -coefficient;
    problem.rows.push_back(std::move(rows[i]));
  }
  return problem;
}

// Threads evaluate nodes in parallel. What they find there counts when all of them are done, so that the
// search is deterministic.
class QuadraticSearch {
 public:
  QuadraticSearch(NBmodel& model, const ModelData& data, const RegularizedProblem& problem, RunWatch& watch,
                  Incumbent& incumbent)
      : model_(model),
        data_(data),
        watch_(watch),
        incumbent_(incumbent),
        problem_(problem),
        limit_(model, watch, ROUNDING, objectiveStep(data)),
        error_(problem.error),
        best_(minimised(incumbent.objective())) {
    const double bytes = 16.0 * data.columns * data.columns + 1000;
    mostOpen_ = static_cast<size_t>(MOST_MEMORY / bytes);
    ActiveSet root(problem, data.lower, data.upper);
    if (Visit first{.best = best_}; holdsBetter(root, first)) open_.emplace(root.value(), std::move(root));
  }

  TreeEnd run() {
    const int threads = std::clamp(intParameter(model_, Parameter::Threads), 1, MOST_THREADS);
    double unfinished = NB_INFINITY;  // bound of the nodes that a stop interrupted
    while (!open_.empty() && !shallStop()) {
      std::vector<Visit> visits;
      std::vector<ActiveSet> nodes;
      const size_t most = threads > 1 ? VISITS_OF_THREAD * threads : 1;
      while (!open_.empty() && visits.size() < most) {
        // Best-bound search, as long as there is memory for the nodes that it opens.
        const auto next = open_.size() < mostOpen_ ? open_.begin() : std::prev(open_.end());
        if (limit_.prunes(next->first - error_, best_)) {
          open_.erase(next, open_.end());
          continue;
        }
        visits.push_back({.best = best_, .looksUpwards = ++visits_ % VISITS_BETWEEN_LOOKS_UPWARDS == 1});
        nodes.push_back(std::move(next->second));
        open_.erase(next);
      }
      for (const ActiveSet& node : nodes) unfinished = std::min(unfinished, node.value() - error_);
      inParallel(static_cast<int>(visits.size()), threads, [&](int i, int thread) {
        visits[i].mayAskHost = thread == 0;
        visit(std::move(nodes[i]), visits[i]);
      });
      for (Visit& visit : visits) join(visit);
      if (!stopped_) unfinished = NB_INFINITY;
    }
    const double bound = stopped_ ? std::min(lowestBound(), unfinished) : best_;
    return {.finished = !stopped_, .bound = asStated(std::min(bound, limit_.leastPruned())), .nodes = nodes_};
  }

 private:
  struct Visit {
    double best;  // objective of the incumbent that it knows of
    bool looksUpwards = false;
    bool mayAskHost = false;
    std::vector<std::pair<double, std::vector<double>>> found{};  // with their values
    std::vector<ActiveSet> open{};
    double pruned = NB_INFINITY;  // the lowest bound of pruned nodes
    int nodes = 0;
  };

  double minimised(double objective) const {
    return isInfinite(objective) ? NB_INFINITY : data_.sense * (objective - data_.constant);
  }
  double asStated(double value) const { return data_.sense * value + data_.constant; }

  double lowestBound() const {
    double bound = best_;
    if (!open_.empty()) bound = std::min(bound, open_.begin()->first - error_);
    return bound;
  }

  // Nodes with this value or a higher one are pruned.
  double limit(const Visit& visit) const { return limit_.of(visit.best) + error_; }

  bool shallStop() {
    Progress& now = model_.progress;
    now.steps = nodes_;
    now.active = static_cast<int>(open_.size());
    now.bound = asStated(lowestBound());
    limit_.update();
    if (watch_.shallStop()) stopped_ = true;
    return stopped_;
  }

  void visit(ActiveSet node, Visit& visit) {
    if (visit.looksUpwards) lookUpwards(node, visit);
    descend(std::move(node), visit);
  }

  void join(Visit& visit) {
    for (const auto& [value, point] : visit.found) {
      // The incumbent refuses a better point only where its rounded integers violate rows. Then the node
      // isn't done, and the search doesn't know how to go on with it.
      if (!incumbent_.offer(point) && value < limit_.of(best_)) stopped_ = true;
      best_ = std::min(best_, minimised(incumbent_.objective()));
    }
    for (ActiveSet& node : visit.open) open_.emplace(node.value(), std::move(node));
    limit_.notePruned(visit.pruned);
    nodes_ += visit.nodes;
  }

  bool goesOn(Visit& visit) {
    if (++visit.nodes % NODES_BETWEEN_LOOKS == 0 && visit.mayAskHost && watch_.isOver()) stopped_ = true;
    return !stopped_;
  }

  // Without what rounding adds beyond a bound.
  static double valueOf(const ActiveSet& node, int column) {
    return std::clamp(node.values()[column], node.lower(column), node.upper(column));
  }

  // Branches on the column: the node keeps the lower side, and the upper one is returned.
  static ActiveSet splitAt(int column, ActiveSet& node) {
    const double below = std::floor(valueOf(node, column));
    ActiveSet above = node;
    node.setUpper(column, below);
    above.setLower(column, below + 1);
    return above;
  }

  // Diving: goes on with the better half of each node, and leaves the other for later.
  void descend(ActiveSet node, Visit& visit) {
    while (goesOn(visit)) {
      const int column = branchingColumn(node);
      if (column < 0) return take(node, visit);
      ActiveSet other = splitAt(column, node);
      const bool isOpen = holdsBetter(node, visit), isOtherOpen = holdsBetter(other, visit);
      if (!isOpen && !isOtherOpen) return;
      if (!isOpen || (isOtherOpen && other.value() < node.value())) std::swap(node, other);
      if (!isOpen || !isOtherOpen) continue;
      visit.open.push_back(std::move(other));
    }
  }

  // Diving heuristic: under a cardinality limit the cheaper branch leaves all binaries near 0, so now and
  // then the largest fraction is rounded up first.
  void lookUpwards(ActiveSet node, Visit& visit) {
    while (goesOn(visit)) {
      int nearest = -1;
      double most = 0;
      for (int j = 0; j < data_.columns; ++j) {
        const double value = valueOf(node, j), above = value - std::floor(value);
        if (data_.columnType[j] == 'C' || above <= std::max(most, WHOLE) || above >= 1 - WHOLE) continue;
        most = above;
        nearest = j;
      }
      if (nearest < 0) return take(node, visit);
      const double below = std::floor(valueOf(node, nearest));
      ActiveSet other = node;
      node.setLower(nearest, below + 1);
      if (holdsBetter(node, visit)) continue;
      other.setUpper(nearest, below);
      if (!holdsBetter(other, visit)) return;
      node = std::move(other);
    }
  }

  static void take(const ActiveSet& node, Visit& visit) {
    visit.found.emplace_back(node.value(), node.values());
    visit.best = std::min(visit.best, node.value());
  }

  bool holdsBetter(ActiveSet& node, Visit& visit) {
    const ActiveSet::End end = node.solve(limit(visit));
    if (end == ActiveSet::End::Lost) stopped_ = true;
    if (end == ActiveSet::End::TooHigh) visit.pruned = std::min(visit.pruned, node.value() - error_);
    return end == ActiveSet::End::Optimal;
  }

  // The integer column to branch on, by the largest estimated degradation of the objective, in place of
  // pseudocosts; -1 when all are integral.
  int branchingColumn(const ActiveSet& optimum) const {
    int chosen = -1;
    double most = -1;
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.columnType[j] == 'C') continue;
      const double value = valueOf(optimum, j), down = value - std::floor(value), up = 1 - down;
      if (std::min(down, up) <= WHOLE) continue;
      const double rise = optimum.stiffness(j) * down * up;
      if (rise <= most) continue;
      most = rise;
      chosen = j;
    }
    return chosen;
  }

  NBmodel& model_;
  const ModelData& data_;
  RunWatch& watch_;
  Incumbent& incumbent_;
  const RegularizedProblem& problem_;
  NodeLimit limit_;
  const double error_;
  std::atomic<bool> stopped_ = false;
  double best_;
  std::multimap<double, ActiveSet> open_;  // by bound
  size_t mostOpen_;
  int nodes_ = 0, visits_ = 0;
};

}  // namespace

double sizeOf(const ModelData& data, const Solution& point) {
  double linear = data.constant, size = 0;
  for (int j = 0; j < data.columns; ++j) {
    linear += data.cost[j] * point.primal[j];
    size += std::abs(data.cost[j] * point.primal[j]);
  }
  return size + std::abs(point.objective - linear);
}

std::optional<TreeEnd> searchQuadratic(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                       RunWatch& watch, Incumbent& incumbent) {
  if (!enabled(FastPath::QuadraticTree) || model.nonlinear || data.quadratic.empty() ||
      data.quadratic.back().row >= 0 || data.columns > MOST_COLUMNS || !data.sets.empty() ||
      relaxed.primal.size() != static_cast<size_t>(data.columns))
    return {};
  const std::optional<RegularizedProblem> problem = regularizedProblem(data, relaxed);
  if (!problem) return {};
  TreeEnd result = QuadraticSearch(model, data, *problem, watch, incumbent).run();
  if (!result.finished && watch.reason() == NB_OK) return {};
  return result;
}

}  // namespace karst::nimba
