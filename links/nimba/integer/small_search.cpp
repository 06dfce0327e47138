/*
 * Solves small problems within the process, by two methods in turn. A problem that has the form of
 * a knapsack goes to the knapsack solver first; if that finds it too large, or the form doesn't
 * fit, a branch and bound gets a short share of the time.
 */
#include "links/nimba/integer/small_search.h"

#include <numeric>
#include <optional>

#include "links/nimba/branch_price/knapsack.h"
#include "links/nimba/integer/k_best.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {
namespace {

constexpr int MOST_COLUMNS = 200;
constexpr size_t MOST_COEFFICIENTS = 2000;
constexpr double MOST_WORK = 0.03;  // seconds

}  // namespace

// A model with one row may have more columns, since it may be a knapsack.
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
    // The knapsack solver gets costs to minimize, and the cutoff is compared in the same terms.
    if (data.sense < 0)
      for (double& one : cost) one = -one;
    const Knapsack::End end = knapsack->solve(cost, data.lower, data.upper, values);
    if (end != Knapsack::End::TooLarge) {
      TreeResult result;
      // Finished with an empty `best` means that nothing lies below the cutoff.
      result.finished = true;
      if (end == Knapsack::End::Solved &&
          std::inner_product(cost.begin(), cost.end(), values.begin(), 0.0) < cutoff)
        result.best = std::move(values);
      return result;
    }
  }
  TreeResult result;
  result.bound = model.progress.bound;
  KBestSolutions tree(model, data, basis, cutoff);
  RunWatch brief(model, watch, MOST_WORK);
  result.finished = tree.next({}, brief, result.best);
  result.nodes = tree.nodes();
  result.simplexIterations = tree.iterations();
  return result;
}

}  // namespace karst::nimba
