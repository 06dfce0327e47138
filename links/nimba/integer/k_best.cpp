/*
 * Runs best-first branch and bound on LP relaxations, which one simplex object solves in turn, and
 * gives out integer solutions in order of cost. The constructor opens the root. next() takes the
 * node with the lowest bound from the queue and either divides it at its fractional column or
 * gives out its solution, whose node is split further by leaveOut when another solution is asked
 * for. open() solves the relaxations and queues the nodes; it relies on finding the bounds of
 * data_ in the simplex object and restores them. searchSmall tries a knapsack solver first, then
 * takes the first solution of this tree.
 */
#include "links/nimba/integer/k_best.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>
#include <utility>

#include "links/nimba/integer/knapsack.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Bytes, for the nodes in the queue as memoryOf counts them.
constexpr size_t MOST_MEMORY = 500'000'000;
// Of a small problem.
constexpr int MOST_COLUMNS = 200;
constexpr size_t MOST_COEFFICIENTS = 2000;
constexpr double MOST_WORK = 0.03;  // seconds

}  // namespace

KBestSolutions::KBestSolutions(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis,
                               double cutoff)
    : data_(data),
      step_(objectiveStep(data)),
      cutoff_(cutoff),
      ranks_(model.data.priorities),
      simplex_(std::make_unique<ClpSimplex>()) {
  // Columns without a priority, such as those behind the model's own, get rank 0.
  ranks_.resize(data.columns);
  simplex_->setLogLevel(0);
  fillSimplex(model, data_, *simplex_);
  constexpr int mostIterations = 2000;  // of one node
  simplex_->setMaximumIterations(mostIterations);
  // The root has no changes. If it has no optimum below the cutoff, the queue is empty before
  // next() is first called.
  open({}, basis);
}

// Defined here because the unique_ptr needs the complete ClpSimplex to delete it, and the header
// merely declares that class.
KBestSolutions::~KBestSolutions() = default;

// Added when a node is queued and subtracted when it is taken out, so a node's vectors must have
// their final sizes before the first of these calls.
size_t KBestSolutions::memoryOf(const Node& node) {
  return sizeof node + node.path.size() * sizeof(Change) + node.basis.size() +
         node.values.size() * sizeof(double);
}

// Solves the relaxation with these bounds and keeps it as a node, unless it is infeasible. Branching is on
// the most fractional column among those of the highest rank.
void KBestSolutions::open(std::vector<Change> path, const std::vector<unsigned char>& basis) {
  const auto setBounds = [&](int column, double lower, double upper) {
    simplex_->setColumnBounds(column, lower, upper);
  };
  // A column can occur in a path several times. The last change holds, so the order must be kept.
  for (const Change& change : path) setBounds(change.column, change.lower, change.upper);
  useBasis(basis, *simplex_);
  constexpr int optimal = 0, infeasible = 1, keepMemory = 1;
  constexpr double workOfNode = 2e-5;  // seconds, beside the iterations
  countWork(workOfNode);
  ++opened_;
  // Changed bounds leave the parent's optimal basis dual feasible, so the dual simplex method
  // usually needs few iterations from there.
  simplex_->dual(0, keepMemory);
  iterations_ += simplex_->numberIterations();
  // Clp can report an optimum whose secondary status tells of infeasibilities left after
  // unscaling; such a result is solved again, as is one that stopped at the iteration limit. If
  // that fails too, isLost_ is set and next() can no longer claim that the tree was searched
  // completely.
  const bool isOptimal = (simplex_->status() == optimal && simplex_->secondaryStatus() == 0) ||
                         (simplex_->status() != infeasible && resolve(*simplex_));
  // The solver ignores coefficients that are small relative to others; then its "infeasible" comes without a
  // ray as proof.
  if (!isOptimal)
    isLost_ |=
        simplex_->status() != infeasible || !std::unique_ptr<const double[]>(simplex_->infeasibilityRay());
  // At or above the cutoff, nothing in the node can count, so it is dropped without setting
  // isLost_.
  if (isOptimal && simplex_->objectiveValue() < cutoff_) {
    Node node{simplex_->objectiveValue(), true, {}, -1, 0, {}, basisOf(*simplex_)};
    const double* values = simplex_->getColSolution();
    double most = 0;
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.columnType[j] == 'C') continue;
      const double away = std::abs(values[j] - std::round(values[j]));
      if (away <= NEGLIGIBLE * scaleOf(values[j])) continue;
      // Rank goes before distance: a column of rank 1 that is 0.1 away from an integer beats one
      // of rank 0 that is 0.5 away. The first column found wins a tie.
      if (node.column >= 0 && std::pair(ranks_[j], away) <= std::pair(ranks_[node.column], most)) continue;
      most = away;
      node.column = j;
      node.value = values[j];
    }
    node.isSolution = node.column < 0;
    if (node.isSolution) node.values.assign(values, values + data_.columns);
    // With a step of 1, a bound of 7.2 becomes 8, while 7.0000003 stays 7 thanks to the tolerance.
    // Nodes often tie after this, and the queue then prefers solutions, then longer paths.
    if (step_ > 0) node.bound = step_ * std::ceil(node.bound / step_ - 1e-6);
    // Copied rather than moved, as the loop below still needs the path to restore the bounds.
    node.path = path;
    memory_ += memoryOf(node);
    nodes_.push(std::move(node));
  }
  for (const Change& change : path)
    setBounds(change.column, data_.lower[change.column], data_.upper[change.column]);
}

// With bounds 0..5 and a value of 2.4, the halves are 0..2 and 3..5. The bounds are those of the
// column's last change in the path, or of the problem if it has none.
void KBestSolutions::divide(const Node& node) {
  double lower = data_.lower[node.column], upper = data_.upper[node.column];
  for (const Change& change : node.path)
    if (change.column == node.column) std::tie(lower, upper) = std::pair(change.lower, change.upper);
  const double below = std::floor(node.value);
  for (const Change& half : {Change{node.column, lower, below}, Change{node.column, below + 1, upper}}) {
    std::vector<Change> path = node.path;
    path.push_back(half);
    open(std::move(path), node.basis);
  }
}

// Lawler's partition of the other solutions in a node: by the first integer column that differs, and whether
// it is smaller or larger.
void KBestSolutions::leaveOut(const Node& node) {
  std::vector<double> lower = data_.lower, upper = data_.upper;
  for (const Change& change : node.path) {
    lower[change.column] = change.lower;
    upper[change.column] = change.upper;
  }
  std::vector<Change> path = node.path;
  // For a solution x = 1, y = 2 with both in 0..3, the parts are x in 0..0, x in 2..3, then with x
  // fixed at 1, y in 0..1 and y in 3..3. They don't overlap and none contains the solution itself.
  for (int j = 0; j < data_.columns; ++j) {
    if (data_.columnType[j] == 'C' || lower[j] == upper[j]) continue;
    const double value = std::round(node.values[j]);
    for (const Change& side : {Change{j, lower[j], value - 1}, Change{j, value + 1, upper[j]}}) {
      if (side.lower > side.upper) continue;
      path.push_back(side);
      open(path, node.basis);
      path.pop_back();
    }
    // Later parts agree with the solution in this column; without this, they would overlap the two
    // that were just opened.
    path.push_back({j, value, value});
  }
}

bool KBestSolutions::next(const std::vector<std::vector<double>>& known, RunWatch& watch,
                          std::vector<double>& values) {
  const auto isKnown = [&](const std::vector<double>& solution) {
    return std::any_of(known.begin(), known.end(), [&](const std::vector<double>& other) {
      // Solutions that differ in continuous columns alone count as the same one.
      for (int j = 0; j < data_.columns; ++j)
        if (data_.columnType[j] != 'C' && std::abs(solution[j] - other[j]) > 0.5) return false;
      return true;
    });
  };
  values.clear();
  for (;;) {
    // Has to come before the test for an empty queue, since the remaining solutions may all be in
    // this node.
    if (last_) leaveOut(*std::exchange(last_, std::nullopt));
    if (nodes_.empty()) return !isLost_;
    // Tested after the empty queue, so that a tree that is complete counts as such even when time
    // has run out. The queue stays intact.
    if (isLost_ || watch.shallStop() || memory_ > MOST_MEMORY) return false;
    Node node = nodes_.top();
    nodes_.pop();
    memory_ -= memoryOf(node);
    if (!node.isSolution) {
      divide(node);
      continue;
    }
    // No open node has a lower bound than this one, so no solution left in the queue is better. A
    // known one is split in the next round like any other.
    last_ = std::move(node);
    if (isKnown(last_->values)) continue;
    values = last_->values;
    return true;
  }
}

// One row is enough to qualify with many columns, as it may be a knapsack. A log level or an
// iteration limit rules the model out, because searchSmall heeds neither.
bool isSmall(const NBmodel& model) {
  return (model.data.rows == 1 || model.data.columns <= MOST_COLUMNS) &&
         model.data.matrix.value.size() <= MOST_COEFFICIENTS &&
         intParameter(model, Parameter::MipLogLevel) == 0 &&
         realParameter(model, Parameter::MipIterationLimit) < 0;
}

TreeResult searchSmall(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis,
                       double cutoff, RunWatch& watch) {
  if (std::optional<Knapsack> knapsack = Knapsack::of(data)) {
    std::vector<double> cost(data.cost), values;
    // Knapsack::solve minimises, so the costs of a maximisation change sign.
    if (data.sense < 0)
      for (double& one : cost) one = -one;
    const Knapsack::End end = knapsack->solve(cost, data.lower, data.upper, values);
    // If it is infeasible or no better than the cutoff, the result is finished with `best` empty.
    // If too large, the tree below takes over.
    if (end != Knapsack::End::TooLarge) {
      TreeResult result;
      result.finished = true;
      if (end == Knapsack::End::Solved &&
          std::inner_product(cost.begin(), cost.end(), values.begin(), 0.0) < cutoff)
        result.best = std::move(values);
      return result;
    }
  }
  TreeResult result;
  // The relaxation's bound, which the caller has stored there; this search doesn't improve on it.
  result.bound = model.progress.bound;
  KBestSolutions tree(model, data, basis, cutoff);
  RunWatch brief(model, watch, MOST_WORK);
  result.finished = tree.next({}, brief, result.best);
  result.nodes = tree.nodes();
  result.simplexIterations = tree.iterations();
  return result;
}

}  // namespace karst::nimba
