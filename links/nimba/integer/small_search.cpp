#include "links/nimba/integer/small_search.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>
#include <optional>
#include <utility>

#include "links/nimba/branch_price/knapsack.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/whole_rows.h"

namespace karst::nimba {
namespace {

constexpr int MOST_COLUMNS = 200;
constexpr size_t MOST_COEFFICIENTS = 2000;
// Both take some hundredths of a second.
constexpr int MOST_NODES = 1000;
constexpr double MOST_WORK = 1e6;  // iterations times columns and rows

class SmallSearch {
 public:
  SmallSearch(NBmodel& model, const ModelData& data, double cutoff, RunWatch& watch)
      : data_(data),
        step_(objectiveStep(data)),
        cutoff_(cutoff),
        bound_(model.progress.bound),
        watch_(watch),
        log_(model, 0) {
    simplex_.passInMessageHandler(&log_);
    fillSimplex(model, data, simplex_);
    constexpr int mostIterations = 2000;  // of one node
    simplex_.setMaximumIterations(mostIterations);
    for (int j = 0; j < data.columns; ++j)
      if (data.columnType[j] != 'C') integers_.push_back(j);
    ranks_ = model.data.priorities;
    ranks_.resize(data.columns);
  }

  TreeResult run(const std::vector<unsigned char>& basis) {
    TreeResult result;
    result.bound = bound_;
    std::vector<Node> open(1);
    open[0].basis = basis;
    for (const int column : integers_)
      open[0].bounds.emplace_back(simplex_.columnLower()[column], simplex_.columnUpper()[column]);
    const double mostIterations = MOST_WORK / (data_.columns + data_.rows);
    for (int nodes = 0; !open.empty(); ++nodes) {
      if (nodes > MOST_NODES || result.simplexIterations > mostIterations || watch_.shallStop())
        return result;
      Node node = std::move(open.back());
      open.pop_back();
      if (!isWorthwhile(node.least)) continue;
      result.nodes = nodes;
      if (!solve(node, result)) return result;
      if (!isWorthwhile(node.least)) continue;
      narrow(node);
      const int place = mostBetween();
      if (place < 0) {
        result.best.assign(simplex_.primalColumnSolution(), simplex_.primalColumnSolution() + data_.columns);
        cutoff_ = node.least - 1e-9 * std::max(1.0, std::abs(node.least));
        continue;
      }
      branch(std::move(node), place, open);
    }
    result.finished = true;
    return result;
  }

 private:
  struct Node {
    std::vector<std::pair<double, double>> bounds;  // of the integer columns
    std::vector<unsigned char> basis;
    double least = -NB_INFINITY;  // minimised: bound of the relaxation
  };

  bool isWorthwhile(double least) const {
    if (isInfinite(least)) return least < 0;
    const double rounding = 1e-6 * std::max(1.0, std::abs(least));
    if (step_ > 0) least = std::max(least, step_ * std::ceil((least - rounding) / step_));
    return least < cutoff_;
  }

  // Solves the node's relaxation. False when its status is in doubt.
  bool solve(Node& node, TreeResult& result) {
    for (size_t i = 0; i < integers_.size(); ++i) {
      simplex_.columnLower()[integers_[i]] = node.bounds[i].first;
      simplex_.columnUpper()[integers_[i]] = node.bounds[i].second;
    }
    useBasis(node.basis, simplex_);
    constexpr int optimal = 0, infeasible = 1, keepMemory = 1;
    simplex_.dual(0, keepMemory);
    result.simplexIterations += simplex_.numberIterations();
    const bool isOptimal = (simplex_.status() == optimal && simplex_.secondaryStatus() == 0) ||
                           (simplex_.status() != infeasible && resolve(simplex_));
    // The solver ignores coefficients that are small relative to others; then its "infeasible" comes without
    // a ray as proof.
    const auto isProved = [&] { return std::unique_ptr<double[]>(simplex_.infeasibilityRay()) != nullptr; };
    if (!isOptimal && (simplex_.status() != infeasible || !isProved())) return false;
    node.least = isOptimal ? simplex_.objectiveValue() : NB_INFINITY;
    node.basis = basisOf(simplex_);
    return true;
  }

  // Reduced-cost fixing: a column can't move so far from its bound that the objective passes the cutoff.
  void narrow(Node& node) const {
    if (isInfinite(cutoff_)) return;
    const double *prices = simplex_.dualColumnSolution(), *values = simplex_.primalColumnSolution();
    const double gain = cutoff_ - node.least + 1e-6 * std::max(1.0, std::abs(cutoff_));
    for (size_t i = 0; i < integers_.size(); ++i) {
      const double price = prices[integers_[i]], value = std::round(values[integers_[i]]);
      auto& [lower, upper] = node.bounds[i];
      constexpr double smallest = 1e-6;
      if (price > smallest && value == lower) upper = std::min(upper, lower + std::floor(gain / price));
      if (price < -smallest && value == upper) lower = std::max(lower, upper + std::ceil(gain / price));
    }
  }

  // Most-fractional branching among the columns of the highest rank; -1 when all are integral or fixed.
  int mostBetween() const {
    int place = -1;
    double most = 0;
    for (size_t i = 0; i < integers_.size(); ++i) {
      if (simplex_.columnLower()[integers_[i]] == simplex_.columnUpper()[integers_[i]]) continue;
      const double value = simplex_.primalColumnSolution()[integers_[i]];
      const double away = std::abs(value - std::round(value));
      constexpr double rounding = 1e-9;
      if (away <= rounding * std::max(1.0, std::abs(value))) continue;
      const bool isFirst = place >= 0 && ranks_[integers_[i]] > ranks_[integers_[place]];
      const bool isLater = place >= 0 && ranks_[integers_[i]] < ranks_[integers_[place]];
      if (isLater || (!isFirst && away <= most)) continue;
      place = static_cast<int>(i);
      most = away;
    }
    return place;
  }

  // The branch on the nearer side is searched first.
  void branch(Node node, int place, std::vector<Node>& open) const {
    const double value = simplex_.primalColumnSolution()[integers_[place]];
    Node below = node, above = std::move(node);
    below.bounds[place].second = std::floor(value);
    above.bounds[place].first = std::ceil(value);
    if (value - std::floor(value) < 0.5) std::swap(below, above);
    open.push_back(std::move(below));
    open.push_back(std::move(above));
  }

  const ModelData& data_;
  const double step_;  // objectives are multiples of it; 0 = any
  double cutoff_, bound_;
  RunWatch& watch_;
  CoinLog log_;
  ClpSimplex simplex_;
  std::vector<int> integers_, ranks_;
};

}  // namespace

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
    if (data.sense < 0)
      for (double& one : cost) one = -one;
    const Knapsack::End end = knapsack->solve(cost, data.lower, data.upper, values);
    if (end != Knapsack::End::TooLarge) {
      TreeResult result;
      result.finished = true;
      if (end == Knapsack::End::Solved &&
          std::inner_product(cost.begin(), cost.end(), values.begin(), 0.0) < cutoff)
        result.best = std::move(values);
      return result;
    }
  }
  return SmallSearch(model, data, cutoff, watch).run(basis);
}

}  // namespace karst::nimba
