/*
 * Searches a tree of nodes, which are bounds on the original columns, and solves their relaxations
 * by column generation. PriceSearch takes an open node, tightens its bounds and lets the
 * restricted master and BlockPricing alternate: the master's duals price the blocks, whose answers
 * come back as new columns and as a lower bound. The node is then pruned, gives an integral point
 * or splits in two on a fractional column. Generated columns, the best duals and the cutoff carry
 * over from node to node. Costs are minimised throughout, and only results and progress are turned
 * back into the model's own sense.
 */
#include "links/nimba/branch_price/price_search.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>

#include "links/nimba/branch_price/pricing.h"
#include "links/nimba/branch_price/restricted_master.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/node_limit.h"
#include "links/nimba/runs/parallel.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Without this margin, rounding in the duals could pass for a gain and keep the loop of master and
// pricing going. With a largest term of 1000, a column has to gain more than 0.001.
constexpr double LEAST_GAIN = 1e-6;       // of a column's reduced cost, relative to its terms
constexpr double SMOOTHING = 0.6;         // dual smoothing (Wentges): weight of the best duals so far
constexpr double WORTH_THREADS = 0.0005;  // seconds that the blocks must need together

// Solves the pricing problems at given duals of the linking rows, which also gives the Lagrangian bound.
class BlockPricing {
 public:
  // Keeps references to `data`, `split`, `cost` and `watch`, which therefore have to outlive it.
  BlockPricing(NBmodel& model, const ModelData& data, const BlockSplit& split,
               const std::vector<double>& cost, RunWatch& watch)
      : data_(data),
        split_(split),
        cost_(cost),
        watch_(watch),
        threads_(std::max(intParameter(model, Parameter::Threads), 1)) {
    for (const Block& block : split.blocks) problems_.emplace_back(model, data, block);
    // Sized once, so that each thread can write the slot of its own block without a lock.
    answers_.resize(problems_.size());
  }

  // Solves every block's pricing problem. False when the run is stopped or a block gives no answer.
  bool solve(const std::vector<double>& duals, const std::vector<double>& lower,
             const std::vector<double>& upper, bool phaseOne = false) {
    // The block rows keep a dual of 0 in dualOfRow_, since each pricing problem enforces its own
    // rows. In phase 1 the real costs drop out and only the duals price the columns.
    reducedCost_ = cost_;
    if (phaseOne) std::fill(reducedCost_.begin(), reducedCost_.end(), 0.0);
    for (size_t i = 0; i < duals.size(); ++i) dualOfRow_[split_.linkingRows[i]] = duals[i];
    for (int j = 0; j < data_.columns; ++j)
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
        reducedCost_[j] -= dualOfRow_[data_.matrix.row[k]] * data_.matrix.value[k];

    const double before = watch_.workUsed(), most = watch_.workLeft();
    const int threads = std::min<int>(worthThreads_ ? threads_ : 1, static_cast<int>(problems_.size()));
    stop_ = false;
    inParallel(static_cast<int>(problems_.size()), threads, [&](int block, int thread) {
      // The limit counts for each block alone, since which thread has which differs from run to run.
      const double ends = workDone() + most;
      // Only thread 0 asks the watch; the others learn of its answer through stop_. Once that is
      // set, blocks not yet begun are skipped and keep the answer of an earlier call.
      const auto shallStop = [&, thread, ends] {
        if (workDone() >= ends) stop_ = true;
        if (thread == 0 && watch_.isOver()) stop_ = true;
        return stop_.load();
      };
      if (!shallStop()) answers_[block] = problems_[block].solve(reducedCost_, lower, upper, shallStop);
    });
    // The blocks ran out of work time before the watch itself had noted a reason, so the reason is
    // set here for the caller to find.
    if (stop_ && watch_.reason() == NB_OK) watch_.stop(NB_ERR_TIME_LIMIT);
    // Decides for the next call. With 4 threads and 0.0002 s measured the estimate is 0.0008 s,
    // and threads stay in use; the same time on one thread is below the threshold, and the next
    // call runs on one.
    worthThreads_ = (watch_.workUsed() - before) * threads > WORTH_THREADS;

    // The Lagrangian bound: duals times right-hand sides, plus the least that the columns outside
    // the blocks and the blocks themselves can add. With 2 * 10 from a row, a reduced cost of -3
    // on a column with upper bound 4, and a block bound of 5, it is 20 - 12 + 5 = 13.
    bound_ = 0;
    for (size_t i = 0; i < duals.size(); ++i) bound_ += duals[i] * data_.rhs[split_.linkingRows[i]];
    for (const int j : split_.otherColumns) {
      // A reduced cost that is only rounding would otherwise turn an infinite column bound into a
      // bound of minus infinity.
      if (std::abs(reducedCost_[j]) < NEGLIGIBLE) continue;
      const double best = reducedCost_[j] > 0 ? lower[j] : upper[j];
      bound_ = isInfinite(best) ? -NB_INFINITY : bound_ + reducedCost_[j] * best;
    }
    infeasible_ = false;
    // After a stop, some answers may be left from earlier duals, so bound() and answers() may be
    // used only when this returns true. One infeasible block makes the whole node infeasible.
    for (const PricingProblem::Answer& answer : answers_) {
      if (stop_ || answer.end == PricingProblem::End::Stopped) return false;
      infeasible_ |= answer.end == PricingProblem::End::Infeasible;
      bound_ = answer.end == PricingProblem::End::Unbounded || isInfinite(bound_) ? -NB_INFINITY
                                                                                  : bound_ + answer.bound;
    }
    return true;
  }

  double bound() const { return bound_; }
  bool infeasible() const { return infeasible_; }
  const std::vector<PricingProblem::Answer>& answers() const { return answers_; }

 private:
  const ModelData& data_;
  const BlockSplit& split_;
  const std::vector<double>& cost_;
  RunWatch& watch_;
  int threads_;
  bool worthThreads_ = true;
  std::vector<PricingProblem> problems_;
  std::vector<PricingProblem::Answer> answers_;
  std::vector<double> reducedCost_, dualOfRow_ = std::vector<double>(data_.rows);
  // Written and read by all pricing threads at once, hence atomic.
  std::atomic<bool> stop_ = false;
  double bound_ = 0;
  bool infeasible_ = false;
};

std::vector<double> minimisedCost(const ModelData& data) {
  std::vector<double> cost = data.cost;
  for (double& value : cost) value *= data.sense;
  return cost;
}

// The duals of the linking rows in the LP relaxation.
std::vector<double> linkingDualsOf(const Solution& relaxed, const ModelData& data, const BlockSplit& split) {
  // In a minimisation, an 'L' row can't have a positive dual nor a 'G' row a negative one. The
  // Lagrangian bound holds for any duals with these signs, so clamping rounding errors keeps it
  // valid, and zeros will do where the relaxation has no duals.
  std::vector<double> duals;
  for (const int row : split.linkingRows) {
    double dual = relaxed.dual.empty() ? 0 : data.sense * relaxed.dual[row];
    if (data.rowType[row] == 'L') dual = std::min(dual, 0.0);
    if (data.rowType[row] == 'G') dual = std::max(dual, 0.0);
    duals.push_back(dual);
  }
  return duals;
}

// Holds the state of one search. A node leaves open_ when it is taken, so current_ stands in for
// its bound until the next one is taken.
class PriceSearch {
 public:
  PriceSearch(NBmodel& model, const ModelData& data, const BlockSplit& split, const Solution& relaxed,
              double cutoff, RunWatch& watch)
      : model_(model),
        watch_(watch),
        data_(data),
        split_(split),
        cost_(minimisedCost(data)),
        step_(objectiveStep(data)),
        limit_(model, watch, NEGLIGIBLE, step_),
        cutoff_(cutoff),
        bestDuals_(linkingDualsOf(relaxed, data, split)),
        pricing_(model, data, split, cost_, watch),
        master_(model, data, split, cost_, initialPenalty()),
        linear_(data.rows, true) {}

  // A root that can't be tightened leaves open_ empty, and the search ends finished without a
  // solution. A `leastBound` of -NB_INFINITY skips the test of the root; if the test fails, no
  // node is processed and the result is unfinished.
  TreeResult run(double leastBound) {
    Node root{data_.lower, data_.upper, -NB_INFINITY};
    if (tightenNode(root)) {
      isStopped_ = leastBound > -NB_INFINITY && !isBoundAbove(leastBound, root);
      open(std::move(root));
    }
    while (!open_.empty() && !isStopped_) {
      Node node = takeNext();
      // The cutoff may have fallen since the node was opened, so its bound is tested again here.
      if (limit_.prunes(node.bound, cutoff_)) continue;
      current_ = node.bound;
      processNode(std::move(node));
      updateProgress();
      if (watch_.shallStop()) isStopped_ = true;
    }
    TreeResult result;
    result.finished = !isStopped_;
    result.best = std::move(best_);
    // When stopped, the optimum may still lie in the node at hand or in an open one, so the lower
    // of their bounds counts. When finished, nothing better than the cutoff is left. In both cases
    // limit_.leastPruned() may lower the bound further.
    const double bound = isStopped_ ? std::min(current_, lowestOpen()) : cutoff_;
    result.bound = asStated(std::min({bound, cutoff_, limit_.leastPruned()}));
    result.nodes = nodes_;
    result.simplexIterations = static_cast<int>(std::min<long>(master_.iterations(), INT_MAX));
    return result;
  }

 private:
  struct Node {
    std::vector<double> lower, upper;
    double bound;
  };
  enum class Outcome { Pruned, Solved, Stopped };

  // With sense -1 and constant 10, an inner value of -25 is stated as 25 + 10 = 35; offer() goes
  // the other way. Infinite values don't get the constant.
  double asStated(double value) const {
    return isInfinite(value) ? data_.sense * value : data_.sense * value + data_.constant;
  }

  // Twice the largest absolute cost or dual, and at least 2: costs up to 7 and duals up to 12 give
  // 24. It needn't be high enough, since solveNode() falls back on phase 1 when artificial
  // variables remain.
  double initialPenalty() const {
    double penalty = 1;
    for (const double cost : cost_) penalty = std::max(penalty, std::abs(cost));
    for (const double row : bestDuals_) penalty = std::max(penalty, std::abs(row));
    return 2 * penalty;
  }

  // By the Lagrangian bound at the duals of the LP relaxation.
  bool isBoundAbove(double value, const Node& root) {
    return pricing_.solve(bestDuals_, root.lower, root.upper) &&
           (pricing_.infeasible() || pricing_.bound() > value);
  }

  void open(Node node) { open_.emplace(node.bound, std::move(node)); }
  double lowestOpen() const { return open_.empty() ? NB_INFINITY : open_.begin()->first; }

  // Diving as long as it can, then best-bound search.
  Node takeNext() {
    // begin() has the lowest bound, as open_ is sorted by bound. diving_ has to be reset before
    // the erase, which would leave it dangling. It is set again only by branch(), so a dive ends
    // at a node that is pruned or integral.
    auto next = open_.begin();
    if (diving_ != open_.end()) next = diving_;
    diving_ = open_.end();
    Node node = std::move(next->second);
    open_.erase(next);
    return node;
  }

  void updateProgress() {
    limit_.update();
    Progress& now = model_.progress;
    now.steps = nodes_;
    now.active = static_cast<int>(open_.size());
    now.iterations = static_cast<int>(std::min<long>(master_.iterations(), INT_MAX));
    now.bound = asStated(std::min(current_, lowestOpen()));
  }

  bool tightenNode(Node& node) {
    // Swapping lends the node's bounds to tightened_, which has the matrix already, so nothing is
    // copied. They are swapped back even when the node proves impossible.
    tightened_.lower.swap(node.lower);
    tightened_.upper.swap(node.upper);
    const bool possible = tightenBounds(tightened_, linear_);
    tightened_.lower.swap(node.lower);
    tightened_.upper.swap(node.upper);
    return possible;
  }

  void processNode(Node node) {
    ++nodes_;
    if (!tightenNode(node)) return;
    const Outcome outcome = solveNode(node);
    // solveNode() may have raised the bound. If the search stops here, this value goes into the
    // result, since the node is no longer in open_.
    current_ = node.bound;
    isStopped_ = outcome == Outcome::Stopped;
    if (outcome != Outcome::Solved) return;
    const std::vector<double> values = master_.values();
    const int column = branchingColumn(values);
    if (column < 0) {
      offer(values);
      return;
    }
    branch(std::move(node), column, values[column]);
  }

  // Most-fractional branching: the integer column to branch on; -1 when all are integral.
  int branchingColumn(const std::vector<double>& values) const {
    int chosen = -1;
    // Distances up to REACHED count as integral. Among equally fractional columns the first wins:
    // 3.5 and 0.5 are both 0.5 away from an integer, and the lower index is taken.
    double farthest = REACHED;
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.columnType[j] == 'C') continue;
      const double distance = std::abs(values[j] - std::round(values[j]));
      if (distance <= farthest) continue;
      farthest = distance;
      chosen = j;
    }
    return chosen;
  }

  // A value of 2.4 gives one child with lower bound 3 and one with upper bound 2, so no integral
  // point is lost and the fractional one is excluded from both. Both inherit the parent's bound.
  // The upper child is next in the dive; its iterator stays valid when the other is inserted.
  void branch(Node node, int column, double value) {
    Node up = node;
    up.lower[column] = std::ceil(value);
    node.upper[column] = std::floor(value);
    auto first = open_.emplace(up.bound, std::move(up));
    open_.emplace(node.bound, std::move(node));
    diving_ = first;
  }

  // Takes an integral point. Continuous columns are solved for anew, which leaves no rounding.
  void offer(const std::vector<double>& values) {
    Solution found;
    // The integer columns are fixed at their rounded values before the continuous ones are solved
    // for. If that fails, the node can't be closed honestly by this point, so the whole search
    // stops unfinished.
    found.primal = values;
    // The master problem may have a solution where the problem itself has none.
    isStopped_ = !solveForFreeColumns(model_, fixIntegers(data_, values), found.primal);
    if (isStopped_) return;
    completeLinearSolution(data_, found);
    // Back to the inner scale of cutoff_: minimised and without the constant.
    const double value = data_.sense * (found.objective - data_.constant);
    if (value >= cutoff_) return;
    cutoff_ = value;
    best_ = found.primal;
    updateProgress();
    showSolution(model_, watch_, best_);
  }

  // Column generation at a node, within its bounds.
  Outcome solveNode(Node& node) {
    // Columns from other nodes may break this node's bounds, so they have to be shut out before
    // the master is solved.
    master_.setBounds(node.lower, node.upper);
    master_.setArtificials(RestrictedMaster::Artificials::Penalised);
    Outcome outcome = generateColumns(node, false);
    if (outcome != Outcome::Solved || master_.sumOfArtificials() < NEGLIGIBLE) return outcome;
    // Phase 1: is there a combination of columns without artificial variables?
    master_.setArtificials(RestrictedMaster::Artificials::PhaseOne);
    outcome = generateColumns(node, true);
    if (outcome != Outcome::Solved) return outcome;
    // The penalty goes up before the change of mode, because setArtificials() is what writes costs
    // to the LP and it does nothing when the mode stays the same. From here on the artificial
    // variables are held at 0.
    master_.raisePenalty();  // it was too low
    master_.setArtificials(RestrictedMaster::Artificials::Fixed);
    return generateColumns(node, false);
  }

  // Solves master and pricing problems in turn. With `phaseOne` this is phase 1: only the artificial
  // variables have costs.
  Outcome generateColumns(Node& node, bool phaseOne) {
    // bestDuals_ were found under the real costs and say nothing about phase 1, which therefore
    // uses the master's duals as they are.
    double smoothing = phaseOne ? 0 : SMOOTHING;
    double bound = -NB_INFINITY;
    for (;;) {
      if (!master_.solve()) return Outcome::Stopped;
      const double most = realParameter(model_, Parameter::MipIterationLimit);
      if (most >= 0 && master_.iterations() > most) watch_.stop(NB_ERR_ITERATION_LIMIT);
      // The master's value falls as columns come in, while `bound` keeps the highest Lagrangian
      // bound of this call. Once they meet, further columns can't improve the relaxation. In phase
      // 1 a value near 0 is enough, as it means that the artificial variables aren't needed.
      const double value = master_.value(), tolerance = NEGLIGIBLE * scaleOf(value);
      if (phaseOne && value < NEGLIGIBLE) return Outcome::Solved;
      if (value - bound <= tolerance) return Outcome::Solved;
      // No objective can lie between bound and value.
      if (!phaseOne && step_ > 0 && node.bound >= value - tolerance &&
          master_.sumOfArtificials() < NEGLIGIBLE)
        return Outcome::Solved;

      const std::vector<double> exact = master_.linkingDuals();
      std::vector<double> duals = exact;
      // Mixing in the best duals damps their jumps between rounds: 10 there and 5 from the master
      // give 0.6 * 10 + 0.4 * 5 = 8. The signs stay right, so the bound at the mixed duals is
      // valid.
      for (size_t i = 0; i < duals.size(); ++i)
        duals[i] = smoothing * bestDuals_[i] + (1 - smoothing) * duals[i];
      if (!pricing_.solve(duals, node.lower, node.upper, phaseOne)) return Outcome::Stopped;
      if (pricing_.infeasible()) return Outcome::Pruned;
      if (pricing_.bound() > bound) {
        bound = pricing_.bound();
        if (!phaseOne) {
          bestDuals_ = duals;
          // The node's bound never falls, even when a later round or call gives a weaker one.
          node.bound = std::max(node.bound, limit_.nextObjective(bound));
          if (limit_.prunes(node.bound, cutoff_)) return Outcome::Pruned;
        } else if (bound > REACHED) {
          return Outcome::Pruned;
        }
      }
      // The test uses the master's exact duals, not the smoothed ones, because only columns that
      // gain at those can improve the master. Finding none at smoothed duals proves nothing, so
      // the round is repeated without smoothing; finding none then means that the master is
      // optimal.
      if (!addColumns(exact, phaseOne)) {
        if (smoothing == 0) return Outcome::Solved;
        smoothing = 0;
      } else if (!phaseOne) {
        smoothing = SMOOTHING;
      }
      if (watch_.shallStop()) return Outcome::Stopped;
    }
  }

  // Adds the blocks' answers with a negative reduced cost to the master problem. False when there are none.
  bool addColumns(const std::vector<double>& duals, bool phaseOne) {
    // Relies on the last pricing having succeeded with no infeasible block, so that each answer
    // has values for its block's columns.
    std::vector<double> dualOfRow(data_.rows);
    for (size_t i = 0; i < duals.size(); ++i) dualOfRow[split_.linkingRows[i]] = duals[i];
    bool taken = false;
    for (size_t block = 0; block < split_.blocks.size(); ++block) {
      const PricingProblem::Answer& answer = pricing_.answers()[block];
      const bool isRay = answer.end == PricingProblem::End::Unbounded;
      const std::vector<int>& columns = split_.blocks[block].columns;
      // The gain is the block's convexity dual less the answer's cost at these duals: 12 against 9
      // gives 3. A ray has no entry in the convexity row, so it starts from 0.
      double gain = isRay ? 0 : master_.convexityDual(static_cast<int>(block)), size = 1;
      for (size_t k = 0; k < columns.size(); ++k) {
        if (answer.values[k] == 0) continue;
        const int j = columns[k];
        double cost = phaseOne ? 0 : cost_[j];
        size = std::max(size, std::abs(cost * answer.values[k]));
        for (int e = data_.matrix.start[j]; e < data_.matrix.start[j + 1]; ++e)
          cost -= dualOfRow[data_.matrix.row[e]] * data_.matrix.value[e];
        gain -= cost * answer.values[k];
      }
      if (gain <= LEAST_GAIN * size) continue;
      master_.add(static_cast<int>(block), answer.values, isRay);
      taken = true;
    }
    return taken;
  }

  NBmodel& model_;
  RunWatch& watch_;
  const ModelData& data_;
  const BlockSplit& split_;
  // Has to be declared before pricing_ and master_, which are built from it, as initialPenalty()
  // also reads it and bestDuals_ during construction.
  const std::vector<double> cost_;
  const double step_;
  NodeLimit limit_;
  double cutoff_;
  std::vector<double> bestDuals_, best_;
  BlockPricing pricing_;
  RestrictedMaster master_;
  const std::vector<bool> linear_;
  // A copy of the problem whose bounds are only scratch space for tightenNode().
  ModelData tightened_ = data_;
  std::multimap<double, Node> open_;
  std::multimap<double, Node>::iterator diving_ = open_.end();
  double current_ = -NB_INFINITY;  // bound of the node at hand
  int nodes_ = 0;
  bool isStopped_ = false;  // or the blocks don't help
};

}  // namespace

TreeResult branchAndPrice(NBmodel& model, const ModelData& data, const BlockSplit& split,
                          const Solution& relaxed, double leastBound, double cutoff, RunWatch& watch) {
  return PriceSearch(model, data, split, relaxed, cutoff, watch).run(leastBound);
}

}  // namespace karst::nimba
