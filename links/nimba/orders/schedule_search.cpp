/*
 * Looks for a good schedule by fixing the binary column of each job pair and solving the rest as a
 * linear problem. `findSchedule` makes sure that no other integer column is free, then hands the
 * pairs to a search that keeps one simplex model and changes only its column bounds. The reduced
 * costs of the last solve pick the pairs to try next, so each accepted change needs a solve before
 * they are read.
 */
#include "links/nimba/orders/schedule_search.h"

#include <ClpSimplex.hpp>
#include <algorithm>

#include "fast_paths/fast_paths.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/orders/machine_cuts.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-6;

class ScheduleSearch {
 public:
  ScheduleSearch(NBmodel& model, const ModelData& data, std::vector<MachineCuts::Pair> pairs,
                 const Solution& relaxed, RunWatch& watch)
      : data_(data), pairs_(std::move(pairs)), watch_(watch), log_(model, 0) {
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model, data, simplex_);
    for (const MachineCuts::Pair& pair : pairs_) {
      const bool isFirst = relaxed.primal[pair.before] <= relaxed.primal[pair.after];
      // Gives 1 if `before` starts first, or 0 for `isNot`; equal starts count as `before` first.
      fix(pair.column, isFirst != pair.isNot);
    }
  }

  // Tabu search: takes the best neighbour, even a worse one, and doesn't reverse that pair again for some
  // steps.
  std::vector<double> run(double bound) {
    constexpr int mostStalled = 200;
    constexpr double mostWork = 3e6;
    const int mostSolves = static_cast<int>(mostWork / (data_.rows + data_.columns));
    std::vector<double> found;
    double best = solve();
    if (isInfinite(best)) return found;
    keep(found);
    std::vector<int> tabuUntil(data_.columns);
    for (int step = 1, stalled = 0; stalled < mostStalled && solves_ < mostSolves; ++step, ++stalled) {
      // No schedule can beat the relaxation's bound, so reaching it ends the search.
      if (best <= bound + ROUNDING * std::max(1.0, std::abs(bound)) || watch_.shallStop()) break;
      int chosen = -1;
      double least = NB_INFINITY;
      for (const int column : promisingPairs()) {
        reverse(column);
        const double value = solve();
        reverse(column);
        // A tabu pair is still allowed if it beats the best value so far. An infeasible neighbour
        // is infinite and never chosen.
        if (value >= least || (tabuUntil[column] > step && value >= best)) continue;
        least = value;
        chosen = column;
      }
      if (chosen < 0) break;
      reverse(chosen);
      // The simplex still holds the last neighbour tried, so the chosen one is solved again before
      // its solution and reduced costs are read.
      const double now = solve();
      constexpr int tenure = 8;
      // At step 7 this is 7 + 8 + 2 = 17, which blocks the pair through step 16.
      tabuUntil[chosen] = step + tenure + step % 5;
      if (now >= best - ROUNDING * std::max(1.0, std::abs(best))) continue;
      best = now;
      keep(found);
      stalled = 0;
    }
    return found;
  }

 private:
  void fix(int column, double value) { simplex_.setColumnBounds(column, value, value); }
  // Relies on the column being fixed already, so that its lower bound is its value.
  void reverse(int column) { fix(column, 1 - simplex_.columnLower()[column]); }
  void keep(std::vector<double>& found) const {
    found.assign(simplex_.primalColumnSolution(), simplex_.primalColumnSolution() + data_.columns);
  }

  double solve() {
    ++solves_;
    constexpr int keepMemory = 1;
    simplex_.dual(0, keepMemory);
    return simplex_.status() == 0 ? simplex_.objectiveValue() : NB_INFINITY;
  }

  // The pairs whose reversal promises most, by their reduced costs.
  std::vector<int> promisingPairs() const {
    std::vector<std::pair<double, int>> gains;
    for (const MachineCuts::Pair& pair : pairs_) {
      const double reducedCost = simplex_.dualColumnSolution()[pair.column];
      // At 1, a reduced cost of 4 promises a gain of 4 for going to 0; at 0, only a negative one
      // promises a gain.
      const double gain = simplex_.columnLower()[pair.column] > 0 ? reducedCost : -reducedCost;
      if (gain > ROUNDING) gains.emplace_back(-gain, pair.column);
    }
    std::sort(gains.begin(), gains.end());
    constexpr size_t most = 12;
    std::vector<int> columns;
    for (size_t i = 0; i < std::min(most, gains.size()); ++i) columns.push_back(gains[i].second);
    return columns;
  }

  const ModelData& data_;
  const std::vector<MachineCuts::Pair> pairs_;
  RunWatch& watch_;
  // Declared before `simplex_`, which holds a pointer to it and so has to be destroyed first.
  CoinLog log_;
  ClpSimplex simplex_;
  int solves_ = 0;
};

}  // namespace

std::vector<double> findSchedule(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                 RunWatch& watch) {
  if (!enabled(FastPath::ScheduleSearch)) return {};
  std::vector<MachineCuts::Pair> pairs = MachineCuts(data).pairs();
  std::vector<bool> isInPair(data.columns);
  for (const MachineCuts::Pair& pair : pairs) isInPair[pair.column] = true;
  // Another free integer column could come out fractional, as the search solves only linear
  // problems.
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C' && data.lower[j] < data.upper[j] && !isInPair[j]) return {};
  // A column fixed by its bounds has to keep its order, so its pair must not be reversed.
  std::erase_if(pairs, [&](const auto& pair) { return data.lower[pair.column] == data.upper[pair.column]; });
  if (pairs.empty()) return {};
  const double bound = data.sense * (relaxed.objective - data.constant);
  return ScheduleSearch(model, data, std::move(pairs), relaxed, watch).run(bound);
}

}  // namespace karst::nimba
