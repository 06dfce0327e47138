/*
 * Improves a solution of a problem in binaries, with linear rows and a linear or quadratic
 * objective, by tabu search. Each step rates flips of one binary, exchanges of one that is on with
 * one that is off, and swaps of two assignments. It makes the best move even if that is a loss,
 * and then bars its columns for some steps. Violation counts before cost, so the search may pass
 * through infeasible points, but only feasible ones become the incumbent. Flips alone change the
 * point, and keep cost, row activities and slopes in step with it.
 */
#include "links/nimba/integer/tabu_search.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <random>
#include <span>
#include <utility>

#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr int MOST_COLUMNS = 1500;      // their products are kept in a full matrix
constexpr int MOST_WITHOUT_GAIN = 500;  // steps, before some binaries are flipped at random

class TabuSearch {
 public:
  TabuSearch(const ModelData& data, RunWatch& watch)
      : data_(data),
        watch_(watch),
        columns_(data.columns),
        product_(static_cast<size_t>(columns_) * columns_),
        rowsOf_(columns_),
        slope_(data.cost),
        isOn_(columns_),
        canFlip_(columns_),
        used_(data.rows),
        change_(data.rows),
        tabuUntil_(columns_) {
    // From here on costs are minimized, whatever the sense of the model.
    for (double& slope : slope_) slope *= data.sense;
    for (const QuadraticTerm& term : data.quadratic)
      if (const double cost = data.sense * term.coefficient; term.column1 == term.column2)
        slope_[term.column1] += cost / 2;
      else
        product(term.column1, term.column2) = product(term.column2, term.column1) = cost;
    for (int j = 0; j < columns_; ++j) {
      for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
        if (data.matrix.value[k] != 0) rowsOf_[j].push_back({data.matrix.row[k], data.matrix.value[k]});
      // The field `column` holds a row here. Sorting puts the smaller row first, so that the pair
      // of rows is a unique key for swapJobs.
      std::ranges::sort(rowsOf_[j], {}, &LinearTerm::column);
      if (rowsOf_[j].size() > 1) columnInRows_[{rowsOf_[j][0].column, rowsOf_[j][1].column}] = j;
    }
    for (int i = 0; i < data.rows; ++i) violation_ += violationIn(i, 0);
    for (int j = 0; j < columns_; ++j) canFlip_[j] = isBinary(data, j) && data.lower[j] < data.upper[j];
  }

  std::vector<double> run(const std::vector<double>& start) {
    // Everything is off at first. Binaries that are free follow `start`, or stay off where it is
    // too short; the others follow their lower bound.
    for (int j = 0; j < columns_; ++j)
      if (canFlip_[j] ? static_cast<size_t>(j) < start.size() && start[j] > 0.5 : data_.lower[j] > 0.5)
        flip(j);
    updateIncumbent();
    for (int lastGain = 0; !watch_.shallStop(); ++step_) {
      bestMove_ = {};
      evaluateMoves();
      if (bestMove_.count == 0 || step_ - lastGain > MOST_WITHOUT_GAIN) {
        // This empties the best move, so the loop below flips nothing in this step.
        perturb();
        lastGain = step_;
      }
      for (const int column : bestMove_.columns()) {
        flip(column);
        // With 160 columns the remainder is 0 to 13, so the column is barred until 3 to 16 steps
        // from now. The random part helps against cycles.
        tabuUntil_[column] = step_ + 3 + static_cast<int>(random_() % (4 + columns_ / 16));
      }
      if (updateIncumbent()) lastGain = step_;
    }
    return incumbent_;
  }

 private:
  // Binaries that are flipped together.
  struct Move {
    int count = 0;
    std::array<int, 4> places{};
    double violation = NB_INFINITY, cost = NB_INFINITY;  // change of violation and cost
    std::span<const int> columns() const { return {places.data(), static_cast<size_t>(count)}; }
  };

  double& product(int a, int b) { return product_[static_cast<size_t>(a) * columns_ + b]; }
  double sign(int column) const { return isOn_[column] ? -1 : 1; }

  double violationIn(int row, double used) const {
    const double violation = violationOf(data_.rowType[row], used - data_.rhs[row]);
    return violation > NEGLIGIBLE * scaleOf(data_.rhs[row]) ? violation : 0;
  }

  // Flipping twice restores the point. The direction and the cost must be taken before isOn_
  // changes, and the column's own slope stays as it is.
  void flip(int column) {
    const double direction = sign(column);
    cost_ += direction * slope_[column];
    for (const auto& [row, coefficient] : rowsOf_[column]) {
      violation_ -= violationIn(row, used_[row]);
      used_[row] += direction * coefficient;
      violation_ += violationIn(row, used_[row]);
    }
    isOn_[column] = !isOn_[column];
    for (int j = 0; j < columns_; ++j) slope_[j] += direction * product(column, j);
  }

  // Rates flipping the columns together, without changing the point, and keeps the move if it is
  // the best of this step.
  void consider(std::initializer_list<int> columns) {
    countWork(5e-8);
    Move move{.violation = 0, .cost = 0};
    bool isAllowed = true;
    for (const int column : columns) {
      // Leaving here is harmless for change_, which must be all 0 between calls and is filled only
      // below.
      if (!canFlip_[column]) return;
      isAllowed &= tabuUntil_[column] <= step_;
      move.cost += sign(column) * slope_[column];
      // The slopes count each flip alone, so pairs need a correction. Turning on two binaries with
      // slopes 5 and 4 and product -2 costs 5 + 4 - 2 = 7.
      for (const int other : move.columns()) move.cost += sign(column) * sign(other) * product(column, other);
      move.places[move.count++] = column;
    }
    for (const int column : columns)
      for (const auto& [row, coefficient] : rowsOf_[column]) change_[row] += sign(column) * coefficient;
    for (const int column : columns)
      for (const LinearTerm& term : rowsOf_[column])
        if (const double change = std::exchange(change_[term.column], 0); change != 0)
          move.violation += violationIn(term.column, used_[term.column] + change) -
                            violationIn(term.column, used_[term.column]);
    if (std::abs(move.violation) < NEGLIGIBLE) move.violation = 0;
    // A barred move is still allowed if it leads to a feasible point better than the incumbent.
    const bool isImprovement =
        violation_ + move.violation < NEGLIGIBLE && cost_ + move.cost < leastCost_ - NEGLIGIBLE;
    if (!isAllowed && !isImprovement) return;
    if (move.violation != bestMove_.violation ? move.violation < bestMove_.violation
                                              : move.cost < bestMove_.cost)
      bestMove_ = move;
  }

  void evaluateMoves() {
    on_.clear();
    for (int j = 0; j < columns_; ++j) {
      consider({j});
      if (isOn_[j]) on_.push_back(j);
    }
    for (const int a : on_)
      for (int b = 0; b < columns_; ++b)
        if (!isOn_[b]) consider({a, b});
    for (const int a : on_)
      for (const int b : on_)
        if (a < b) swapJobs(a, b);
  }

  // Swaps the places of two jobs in an assignment.
  void swapJobs(int a, int b) {
    // If a stands in rows 0 and 5 and b in rows 1 and 6, then c must be the column in rows 0 and
    // 6, and d the one in 1 and 5. Both must be off.
    if (rowsOf_[a].size() < 2 || rowsOf_[b].size() < 2) return;
    const auto c = columnInRows_.find({rowsOf_[a][0].column, rowsOf_[b][1].column}),
               d = columnInRows_.find({rowsOf_[b][0].column, rowsOf_[a][1].column});
    if (c != columnInRows_.end() && d != columnInRows_.end() && !isOn_[c->second] && !isOn_[d->second])
      consider({a, b, c->second, d->second});
  }

  void perturb() {
    // With 100 columns this makes 8 draws. A column drawn twice is back where it was.
    for (int i = 0; i < 3 + columns_ / 20; ++i) {
      const int column = static_cast<int>(random_() % columns_);
      if (canFlip_[column]) flip(column);
    }
    bestMove_ = {};
  }

  bool updateIncumbent() {
    if (violation_ > NEGLIGIBLE || cost_ >= leastCost_ - NEGLIGIBLE) return false;
    leastCost_ = cost_;
    incumbent_.assign(isOn_.begin(), isOn_.end());  // idle columns find their own values
    return true;
  }

  const ModelData& data_;
  RunWatch& watch_;
  const int columns_;
  std::vector<double> product_;
  std::vector<std::vector<LinearTerm>> rowsOf_;      // by column: rows and coefficients
  std::map<std::pair<int, int>, int> columnInRows_;  // the column in two rows
  std::vector<double> slope_;                        // what a binary costs, given the others
  std::vector<char> isOn_, canFlip_;
  std::vector<double> used_, change_;  // by row
  // The first step at which a column may be flipped again.
  std::vector<int> tabuUntil_, on_;
  std::vector<double> incumbent_;
  double cost_ = 0, violation_ = 0, leastCost_ = NB_INFINITY;
  int step_ = 0;
  Move bestMove_;
  // The fixed seed gives each run the same random numbers.
  std::mt19937 random_{1};
};

}  // namespace

// Tells whether the search can represent the problem: binaries, rows without quadratic terms, and
// no special kinds of constraints. Columns of other types pass only if they occur in no row and no
// cost.
bool canExchange(const ModelData& data) {
  if (data.columns > MOST_COLUMNS || !data.sets.empty() || !data.semiContinuous.empty() ||
      !data.allDifferent.empty())
    return false;
  std::vector<bool> isQuadratic(data.columns);
  for (const QuadraticTerm& term : data.quadratic) {
    if (term.row >= 0) return false;
    isQuadratic[term.column1] = isQuadratic[term.column2] = true;
  }
  for (int j = 0; j < data.columns; ++j) {
    const bool isIdle =
        !isQuadratic[j] && data.cost[j] == 0 && data.matrix.start[j] == data.matrix.start[j + 1];
    if (!isIdle && !isBinary(data, j)) return false;
  }
  return true;
}

// The result is empty if no feasible point was found before the watch stopped the search.
std::vector<double> searchByTabu(const ModelData& data, const std::vector<double>& start, RunWatch& watch) {
  return TabuSearch(data, watch).run(start);
}

}  // namespace karst::nimba
