#include "links/nimba/branch_price/branch_price.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/integer/search_race.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

// What the blocks must add to the bound of the continuous problem, beside its size.
constexpr double LEAST_HELP = 1e-7;

// The division that helps most, or one into more and smaller blocks that helps at least half as much; nothing
// where the continuous problem knows as much.
std::optional<BlockSplit> bestSplit(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                    const std::vector<std::vector<int>>& ways, RunWatch& watch) {
  const double known = data.sense * (relaxed.objective - data.constant);
  std::vector<std::pair<double, BlockSplit>> found;
  double most = LEAST_HELP * std::max(1.0, std::abs(known));
  for (const std::vector<int>& way : ways) {
    BlockSplit split = splitByRows(data, way);
    if (split.blocks.size() < 2) continue;
    const double help = searchLibrary().boundOfBlocks(model, data, split, relaxed, watch) - known;
    if (watch.reason() != NB_OK) return {};
    if (help < most / 2) continue;
    most = std::max(most, help);
    found.emplace_back(help, std::move(split));
  }
  std::optional<BlockSplit> chosen;
  for (auto& [help, split] : found)
    if (help >= most / 2 && (!chosen || split.blocks.size() > chosen->blocks.size()))
      chosen = std::move(split);
  return chosen;
}

// NB_ERR_SOLVER where another solver has to go on.
int search(NBmodel& model, const std::vector<std::vector<int>>& ways, RunWatch& watch, Solution& solution) {
  ModelData data;
  if (writeOutDecisions(model, data) != NB_OK) return NB_ERR_SOLVER;
  Solution relaxed;
  std::vector<unsigned char> basis;
  if (const int code = solveLinear(model, data, NB_METHOD_FREE, watch, relaxed, basis)) return code;
  if (relaxed.status == NB_STATUS_INFEASIBLE) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  if (relaxed.status != NB_STATUS_OPTIMAL) return NB_ERR_SOLVER;
  const std::optional<BlockSplit> split = bestSplit(model, data, relaxed, ways, watch);
  if (!split) return watch.reason() != NB_OK ? watch.reason() : int{NB_ERR_SOLVER};

  const PriceSearchResult result =
      searchLibrary().searchByPrices(model, data, *split, relaxed, hurdleOf(model), watch);
  using End = PriceSearchResult::End;
  if (!result.best.empty()) {
    solution.primal.assign(result.best.begin(), result.best.begin() + model.data.columns);
    completeLinearSolution(model.data, solution);
    solution.reducedCost.clear();  // NBgetDualMIPsolution prices when it is asked
  }
  solution.nodes = result.nodes;
  solution.simplexIterations = relaxed.simplexIterations + result.simplexIterations;
  if (result.end == End::Helpless) return NB_ERR_SOLVER;
  const bool finished = result.end == End::Finished;
  if (solution.primal.empty()) {
    if (finished) solution.status = NB_STATUS_INFEASIBLE;
  } else {
    solution.status = finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution.bound = result.bound;
  }
  return finished ? int{NB_OK} : watch.reason();
}

}  // namespace

// Nobody knows beforehand whether the blocks help. So the problem is solved in one piece at the same time,
// and what ends first counts.
int solveByBlocks(NBmodel& model, const std::vector<std::vector<int>>& ways, RunWatch& watch,
                  Solution& solution) {
  enum Search { BY_BLOCKS, IN_ONE_PIECE, SEARCHES };
  const int code = raceSearches(model, watch, solution, SEARCHES, [&](int which, Solution& found) {
    return which == IN_ONE_PIECE ? solveInteger(model, watch, found) : search(model, ways, watch, found);
  });
  return code == NB_ERR_SOLVER && watch.reason() == NB_OK ? solveInteger(model, watch, solution) : code;
}

}  // namespace karst::nimba
