/*
 * Tightens a linear relaxation with cuts from the structures found in the data. addCuts looks for
 * violated cuts at the current point, adds them as rows and solves again from the last basis,
 * round after round. In the end it drops added rows that don't bind, so that the search below
 * carries fewer of them.
 */
#include "links/nimba/integer/cuts.h"

#include <ClpSimplex.hpp>

#include "links/nimba/forms/extension.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/orders/machine_cuts.h"
#include "links/nimba/orders/subtour_cuts.h"

namespace karst::nimba {
namespace {

// Drops the rows from `first` on that don't bind.
void dropSlack(ModelData& data, int first, const std::vector<unsigned char>& basis) {
  // New number of each row, -1 for a dropped one. Rows move forward in place, which is sound
  // because the target never lies ahead of the row being read.
  std::vector<int> place(data.rows, -1);
  int rows = 0;
  for (int i = 0; i < data.rows; ++i) {
    // The basis lists the columns first, then the rows. A row whose own variable is basic doesn't
    // hold the solution in place.
    if (i >= first && basis[data.columns + i] == ClpSimplex::basic) continue;
    place[i] = rows;
    data.rowType[rows] = data.rowType[i];
    data.rhs[rows++] = data.rhs[i];
  }
  data.rows = rows;
  data.rowType.resize(rows);
  data.rhs.resize(rows);
  SparseMatrix left;
  for (int j = 0; j < data.columns; ++j) {
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      if (place[data.matrix.row[k]] < 0) continue;
      left.row.push_back(place[data.matrix.row[k]]);
      left.value.push_back(data.matrix.value[k]);
    }
    left.start.push_back(static_cast<int>(left.row.size()));
  }
  data.matrix = std::move(left);
}

}  // namespace

std::vector<std::shared_ptr<const Cuts>> findCuts(const ModelData& data) {
  std::vector<std::shared_ptr<const Cuts>> found{std::make_shared<SubtourCuts>(data),
                                                 std::make_shared<MachineCuts>(data)};
  std::erase_if(found, [](const auto& cuts) { return cuts->empty(); });
  return found;
}

void addCuts(NBmodel& model, ModelData& data, Solution& relaxed, std::vector<unsigned char> basis,
             RunWatch& watch) {
  const int given = data.rows;
  const std::vector<std::shared_ptr<const Cuts>> structures = findCuts(data);
  if (structures.empty()) return;
  constexpr int mostRounds = 100;
  for (int round = 0; round < mostRounds; ++round) {
    // Works on a copy: if the tighter problem can't be solved to an optimum, data and relaxed stay
    // as the last good round left them.
    ModelData tighter = data;
    Extension extension(tighter);
    for (const auto& cuts : structures)
      for (Cuts::Cut& cut : cuts->violatedBy(relaxed.primal))
        extension.addRow('L', cut.most, std::move(cut.terms));
    // No cut is violated any more, so another round would change nothing.
    if (tighter.rows == data.rows) break;
    extension.finish();
    Solution next;
    std::vector<unsigned char> start = basis;
    // The new rows enter as basic, which completes the old basis for the larger problem.
    start.resize(tighter.columns + tighter.rows, ClpSimplex::basic);
    if (solveLinear(model, tighter, NB_METHOD_FREE, watch, next, start) != NB_OK ||
        next.status != NB_STATUS_OPTIMAL)
      break;
    next.simplexIterations += relaxed.simplexIterations;
    relaxed = std::move(next);
    basis = std::move(start);
    data = std::move(tighter);
  }
  // Rows the caller gave are kept even when slack; only those from `given` on may go.
  if (data.rows > given) dropSlack(data, given, basis);
}

}  // namespace karst::nimba
