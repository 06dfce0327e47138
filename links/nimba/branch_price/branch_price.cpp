#include "links/nimba/branch_price/branch_price.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/integer/k_best.h"
#include "links/nimba/integer/search_race.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/terms_by_row.h"
#include "links/nimba/runs/node_limit.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

// How much the blocks must improve the bound of the LP relaxation, relative to it.
constexpr double LEAST_IMPROVEMENT = 1e-7;

// The partition with the best bound, or one into more and smaller blocks that improves it at least half as
// much; nothing where the LP relaxation is as tight.
std::optional<BlockSplit> bestSplit(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                    const std::vector<std::vector<int>>& partitions, RunWatch& watch) {
  const double known = data.sense * (relaxed.objective - data.constant);
  std::vector<std::pair<double, BlockSplit>> found;
  double most = LEAST_IMPROVEMENT * std::max(1.0, std::abs(known));
  for (const std::vector<int>& partition : partitions) {
    BlockSplit split = splitByRows(data, partition);
    if (split.blocks.size() < 2) continue;
    const double improvement = searchLibrary().lagrangianBound(model, data, split, relaxed, watch) - known;
    if (watch.reason() != NB_OK) return {};
    if (improvement < most / 2) continue;
    most = std::max(most, improvement);
    found.emplace_back(improvement, std::move(split));
  }
  std::optional<BlockSplit> chosen;
  for (auto& [improvement, split] : found)
    if (improvement >= most / 2 && (!chosen || split.blocks.size() > chosen->blocks.size()))
      chosen = std::move(split);
  return chosen;
}

// NB_ERR_SOLVER where another solver has to go on.
int search(NBmodel& model, const std::vector<std::vector<int>>& partitions, RunWatch& watch,
           Solution& solution) {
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
  const std::optional<BlockSplit> split = bestSplit(model, data, relaxed, partitions, watch);
  if (!split) return watch.reason() != NB_OK ? watch.reason() : int{NB_ERR_SOLVER};

  const PriceSearchResult result =
      searchLibrary().branchAndPrice(model, data, *split, relaxed, userCutoff(model), watch);
  using End = PriceSearchResult::End;
  if (!result.best.empty()) {
    solution.primal.assign(result.best.begin(), result.best.begin() + model.data.columns);
    completeLinearSolution(model.data, solution);
    solution.reducedCost.clear();  // NBgetDualMIPsolution computes them on demand
  }
  solution.nodes = result.nodes;
  solution.simplexIterations = relaxed.simplexIterations + result.simplexIterations;
  if (result.end == End::Failed) return NB_ERR_SOLVER;
  const bool finished = result.end == End::Finished;
  if (solution.primal.empty()) {
    if (finished) solution.status = NB_STATUS_INFEASIBLE;
  } else {
    solution.status = finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution.bound = result.bound;
  }
  return finished ? int{NB_OK} : watch.reason();
}

// Recognises the generalised assignment problem (each binary column in one capacity row and in assignment
// rows) and makes each capacity row a block; empty for other models.
std::vector<int> assignmentBlocks(const NBmodel& model) {
  const ModelData& data = model.data;
  if (!enabled(FastPath::GeneralisedAssignment) || isSmall(model) ||
      intParameter(model, Parameter::MipLogLevel) > 0 || !model.excluded.empty() || !data.sets.empty() ||
      !data.semiContinuous.empty() || !data.allDifferent.empty())
    return {};
  std::vector<int> blockOfRow(data.rows);
  int capacityRows = 0;
  const std::vector<std::vector<LinearTerm>> rows = termsByRow(data);
  for (int i = 0; i < data.rows; ++i) {
    if (rows[i].empty()) continue;
    const double first = rows[i][0].coefficient;
    const bool isUniform = std::all_of(rows[i].begin(), rows[i].end(),
                                       [&](const LinearTerm& term) { return term.coefficient == first; });
    if (data.rowType[i] != 'G' && isUniform && first > 0 && first == data.rhs[i]) continue;
    const bool isCapacityRow = data.rowType[i] == 'L' && !isUniform &&
                               std::all_of(rows[i].begin(), rows[i].end(),
                                           [](const LinearTerm& term) { return term.coefficient > 0; });
    if (!isCapacityRow) return {};
    blockOfRow[i] = ++capacityRows;
  }
  if (capacityRows < 2) return {};
  for (int j = 0; j < data.columns; ++j) {
    int capacities = 0, assignments = 0;
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      if (data.matrix.value[k] != 0) ++(blockOfRow[data.matrix.row[k]] > 0 ? capacities : assignments);
    if (!isBinary(data, j) || capacities != 1 || assignments == 0) return {};
  }
  return blockOfRow;
}

}  // namespace

int solveMip(NBmodel& model, RunWatch& watch, Solution& solution) {
  const std::vector<int> capacityRows = assignmentBlocks(model);
  if (capacityRows.empty()) return solveInteger(model, watch, solution);
  if (intParameter(model, Parameter::Threads) > 1)
    return solveByBlocks(model, {capacityRows}, watch, solution);

  constexpr double briefly = 3;  // seconds
  RunWatch brief(model, watch, briefly);
  solution = {{.solved = true, .integer = true}};
  const int code = runSearchProcess(model, brief, SharedState::SearchOptions, solution,
                                    [&] { return search(model, {capacityRows}, brief, solution); });
  const bool isOver = code == NB_ERR_TIME_LIMIT && watch.isOver();
  if (isOver || (code != NB_ERR_TIME_LIMIT && code != NB_ERR_SOLVER)) {
    watch.stop(code);
    return code;
  }
  if (solution.primal.empty()) return solveInteger(model, watch, solution);
  // Warm start from the incumbent.
  std::vector<double> start = std::exchange(model.data.start, solution.primal);
  const int result = solveInteger(model, watch, solution);
  model.data.start = std::move(start);
  return result;
}

// Whether the blocks help isn't known beforehand. So the problem is solved in one piece at the same time, and
// what ends first counts.
int solveByBlocks(NBmodel& model, const std::vector<std::vector<int>>& partitions, RunWatch& watch,
                  Solution& solution) {
  if (!enabled(FastPath::BranchAndPrice)) return solveInteger(model, watch, solution);
  enum Search { BY_BLOCKS, IN_ONE_PIECE, SEARCHES };
  const int code = runConcurrentSearches(model, watch, solution, SEARCHES, [&](int which, Solution& found) {
    return which == IN_ONE_PIECE ? solveInteger(model, watch, found)
                                 : search(model, partitions, watch, found);
  });
  return code == NB_ERR_SOLVER && watch.reason() == NB_OK ? solveInteger(model, watch, solution) : code;
}

}  // namespace karst::nimba
