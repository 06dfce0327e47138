/*
 * Solves a mixed-integer problem by branch and price, and recognises assignment problems that suit
 * it. The search first solves the linear relaxation, splits the rows into blocks and hands both to
 * the search library, then translates the result into the model's own columns and status codes.
 * The block numbers that the recognition returns have the form that the search expects, with 0 for
 * linking rows.
 */
#include "links/nimba/branch_price/branch_price.h"

#include <algorithm>

#include "links/nimba/branch_price/price_search.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/integer/k_best.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/runs/node_limit.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
int searchByPrices(NBmodel& model, const std::vector<int>& blockOfRow, RunWatch& watch, Solution& solution) {
  ModelData data;
  if (writeOutDecisions(model, data) != NB_OK) return NB_ERR_SOLVER;
  Solution relaxed;
  std::vector<unsigned char> basis;
  if (const int code = solveLinear(model, data, NB_METHOD_FREE, watch, relaxed, basis)) return code;
  // Without a solution of the relaxation there is none with integers either.
  if (relaxed.status == NB_STATUS_INFEASIBLE) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  const BlockSplit split = splitByRows(data, blockOfRow);
  if (relaxed.status != NB_STATUS_OPTIMAL || split.blocks.size() < 2) return NB_ERR_SOLVER;

  constexpr double leastImprovement = 1e-7;
  // Drops the constant and applies the sense: an objective of 12 with constant 2 and sense -1
  // gives -10.
  const double value = data.sense * (relaxed.objective - data.constant);
  const TreeResult result = searchLibrary().branchAndPrice(
      model, data, split, relaxed, value + leastImprovement * scaleOf(value), userCutoff(model), watch);
  if (!result.best.empty()) {
    // The written-out problem may have further columns behind those of the model, which are cut
    // off here.
    solution.primal.assign(result.best.begin(), result.best.begin() + model.data.columns);
    completeLinearSolution(model.data, solution);
    solution.reducedCost.clear();  // NBgetDualMIPsolution computes them on demand
  }
  solution.nodes = result.nodes;
  solution.simplexIterations = relaxed.simplexIterations + result.simplexIterations;
  // A search that ended early without the watch having stopped it counts as failed, even if it
  // found a point.
  if (!result.finished && watch.reason() == NB_OK) return NB_ERR_SOLVER;
  if (!solution.primal.empty()) {
    solution.status = result.finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution.bound = result.bound;
  } else if (result.finished) {
    solution.status = NB_STATUS_INFEASIBLE;
  }
  // After a stop the caller gets the reason, while the solution holds the best point so far, if
  // any, as feasible.
  return result.finished ? int{NB_OK} : watch.reason();
}

// Accepts only two kinds of rows with entries. In an assignment row all coefficients equal the
// right side, as in x + y = 1; it keeps block 0. A capacity row has positive, differing
// coefficients, as in 3x + 5y <= 7, and gets a block of its own. Another row, such as 2x + 2y <=
// 4, makes the result empty.
std::vector<int> assignmentBlocks(const NBmodel& model) {
  const ModelData& data = model.data;
  if (isSmall(model) || intParameter(model, Parameter::MipLogLevel) > 0) return {};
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
    // With exactly one capacity row for each column, the blocks share no columns and only
    // assignment rows link them.
    if (!isBinary(data, j) || capacities != 1 || assignments == 0) return {};
  }
  return blockOfRow;
}

}  // namespace karst::nimba
