/*
 * Solves a problem with a single inequality and integer columns by dynamic programming over the
 * capacity. Knapsack::of brings the row into the form weights * x <= capacity, or gives nothing
 * where that doesn't fit. solve() minimises: it puts the columns at their lightest values, offers
 * the moves away from there that lower the cost as 0-1 items, and chooses among these within the
 * capacity that is left.
 */
#include "links/nimba/integer/knapsack.h"

#include <algorithm>
#include <cmath>

#include "fast_paths/fast_paths.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {
namespace {

constexpr double MOST_WORK = 2e6;      // items times capacity
constexpr double OF_FILLING = 1.5e-9;  // seconds that an item needs for each unit of capacity

}  // namespace

std::optional<Knapsack> Knapsack::of(const ModelData& block) {
  if (!enabled(FastPath::Knapsacks) || block.rows != 1 || block.rowType[0] == 'E') return {};
  // A 'G' row is negated: 2x + 3y >= 4 becomes -2x - 3y <= -4.
  const double sign = block.rowType[0] == 'L' ? 1 : -1;
  Knapsack knapsack;
  knapsack.weights_.resize(block.columns);
  knapsack.capacity_ = sign * block.rhs[0];
  for (int j = 0; j < block.columns; ++j) {
    if (block.columnType[j] == 'C') return {};
    for (int k = block.matrix.start[j]; k < block.matrix.start[j + 1]; ++k)
      knapsack.weights_[j] += sign * block.matrix.value[k];
    const double weight = knapsack.weights_[j];
    // Weights must be whole, since they serve as offsets into the table of fillings.
    if (weight != std::round(weight) || std::abs(weight) > MOST_WORK) return {};
  }
  return knapsack;
}

Knapsack::End Knapsack::solve(const std::vector<double>& cost, const std::vector<double>& lower,
                              const std::vector<double>& upper, std::vector<double>& values) {
  // Starts with every column at its lightest value.
  const int columns = static_cast<int>(weights_.size());
  double capacity = capacity_;
  values.resize(columns);
  for (int j = 0; j < columns; ++j) {
    if (lower[j] > upper[j]) return End::Infeasible;
    // A column without weight goes where its cost is lowest. The test for infinity precedes the
    // subtraction, as 0 times infinity isn't a number.
    const double push = weights_[j] != 0 ? weights_[j] : cost[j];
    values[j] = push > 0 ? lower[j] : push < 0 ? upper[j] : std::clamp(0.0, lower[j], upper[j]);
    if (isInfinite(values[j])) return End::TooLarge;
    capacity -= weights_[j] * values[j];
  }
  // A remainder of 7.9999999 counts as 8. Below 0, even the lightest point violates the row.
  capacity = std::floor(capacity + 1e-6);
  if (capacity < 0) return End::Infeasible;

  // Each column's units beyond that become 0-1 items, in packs of 1, 2, 4 and so on.
  items_.clear();
  double totalWeight = 0;
  for (int j = 0; j < columns; ++j) {
    const double weight = std::abs(weights_[j]), direction = weights_[j] > 0 ? 1 : -1;
    const double gain = -direction * cost[j];
    if (weight == 0 || gain <= 0) continue;
    // Ten units become packs of 1, 2, 4 and 3, from which any number from 0 to 10 can be put
    // together.
    double left = std::min(upper[j] - lower[j], std::floor(capacity / weight));
    for (double units = 1; left > 0; units *= 2) {
      const double pack = std::min(units, left);
      items_.push_back({j, pack * weight, pack * gain, direction * pack});
      left -= pack;
    }
  }
  for (const Item& item : items_) totalWeight += item.weight;
  if (totalWeight <= capacity) {
    for (const Item& item : items_) values[item.column] += item.units;
    return End::Solved;
  }
  // Has to precede the cast and the tables: it keeps the capacity within an int and limits the
  // memory.
  if (items_.size() * (capacity + 1) > MOST_WORK) return End::TooLarge;

  const int fillings = static_cast<int>(capacity) + 1;
  countWork(OF_FILLING * static_cast<double>(items_.size()) * fillings);
  bestGain_.assign(fillings, 0.0);
  taken_.assign(items_.size() * fillings, 0);
  for (size_t i = 0; i < items_.size(); ++i) {
    const Item& item = items_[i];
    const int weight = static_cast<int>(item.weight);
    char* taken = taken_.data() + i * fillings;
    // Runs downwards so that bestGain_[filling - weight] is still without this item; upwards, the
    // item could be taken twice.
    for (int filling = fillings - 1; filling >= weight; --filling) {
      const double with = bestGain_[filling - weight] + item.gain;
      if (with <= bestGain_[filling]) continue;
      bestGain_[filling] = with;
      taken[filling] = 1;
    }
  }
  // Traces the choice back from the last item. With capacity 5, weights 2, 3, 4 and gains 3, 4, 5,
  // the third isn't taken at 5, the second is and leaves 2, and the first fills that: a gain of 7.
  int filling = fillings - 1;
  for (size_t i = items_.size(); i-- > 0;) {
    if (!taken_[i * fillings + filling]) continue;
    values[items_[i].column] += items_[i].units;
    filling -= static_cast<int>(items_[i].weight);
  }
  return End::Solved;
}

}  // namespace karst::nimba
