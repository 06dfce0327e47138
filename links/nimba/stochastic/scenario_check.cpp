/*
 * Recomputes the expected objective of a solution from the model's own rows, scenario by scenario
 * in parallel, and compares it with the objective that the solution states. A scenario that isn't
 * feasible within the tolerance turns the sum into NaN instead of ending the loop.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "links/nimba/incumbent.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/rows/row_reader.h"
#include "links/nimba/runs/parallel.h"
#include "links/nimba/stochastic/stochastic_solution.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {

bool holdsInScenarios(NBmodel& model, const StochasticSolution& solution) {
  const ModelData& data = model.data;
  const ScenarioTree& tree = solution.layout.tree;
  // The number of shares doesn't follow the number of threads, so the sums are grouped and rounded
  // alike for any thread count.
  constexpr int shares = 64;
  std::vector<double> expected(shares);
  inParallel(shares, std::max(intParameter(model, Parameter::Threads), 1), [&](int share, int) {
    // The long long keeps the product from overflowing. Of 100 scenarios, share 1 gets 1 and 2,
    // since 100 / 64 is 1 and 200 / 64 is 3. With fewer than 64, some shares are empty.
    const auto firstOf = [&](long long which) { return static_cast<int>(which * tree.scenarios() / shares); };
    Solution point;
    point.primal.resize(data.columns);
    std::vector<double> outcomes(data.stochastic.parameterStage.size()), rows(data.rows);
    RowReader reader(model, point.primal, outcomes);
    const auto valueOf = [&](const CodeSpan& place) { return reader.value(data.code.at(place)); };
    for (int scenario = firstOf(share); scenario < firstOf(share + 1); ++scenario) {
      tree.takeOutcomes(scenario, outcomes.data());
      for (int j = 0; j < data.columns; ++j)
        point.primal[j] = solution.primal[solution.layout.columnAt(j, scenario)];
      for (int i = 0; i < data.rows; ++i) rows[i] = data.rhs[i] + valueOf(data.code.rows[i]);
      measureViolations(data, rows, point);
      // One NaN or infinite row makes the whole sum non-finite, so a single test covers them all.
      const bool holds = std::isfinite(std::accumulate(rows.begin(), rows.end(), 0.0)) &&
                         point.relativeInfeasibility <= feasibilityTolerance(model);
      expected[share] += holds ? tree.probability(scenario) * valueOf(data.code.objective) : std::nan("");
    }
  });
  const double found = std::accumulate(expected.begin(), expected.end(), 0.0);
  return isNear(solution.objective, found, REACHED);
}

}  // namespace karst::nimba
