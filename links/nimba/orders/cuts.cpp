/*
 * Strengthens a linear relaxation with cutting planes. The structures are read from the problem
 * once; each round then asks them for cuts that the current point violates, appends these to a
 * copy of the problem and solves the copy. Problem, solution and basis are replaced together, and
 * only after an optimal solve, so the three still match when a round fails.
 */
#include "links/nimba/orders/cuts.h"

#include <ClpSimplex.hpp>

#include "links/nimba/forms/extension.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/orders/machine_cuts.h"
#include "links/nimba/orders/subtour_cuts.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

// Drops the rows from `first` on that don't bind.
void dropSlack(ModelData& data, int first, const std::vector<unsigned char>& basis) {
  std::vector<bool> isKept(data.rows);
  // The basis lists the columns first, then the rows. A row whose slack is basic can go without
  // moving the solution.
  for (int i = 0; i < data.rows; ++i) isKept[i] = i < first || basis[data.columns + i] != ClpSimplex::basic;
  keepRows(data, isKept);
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
    ModelData tighter = data;
    Extension extension(tighter);
    for (const auto& cuts : structures)
      for (Cuts::Cut& cut : cuts->violatedBy(relaxed.primal))
        extension.addRow('L', cut.most, std::move(cut.terms));
    if (tighter.rows == data.rows) break;
    extension.finish();
    Solution next;
    std::vector<unsigned char> start = basis;
    // The new rows enter with basic slacks, which extends the old basis to the larger problem for
    // a warm start.
    start.resize(tighter.columns + tighter.rows, ClpSimplex::basic);
    if (solveLinear(model, tighter, NB_METHOD_FREE, watch, next, start) != NB_OK ||
        next.status != NB_STATUS_OPTIMAL)
      break;
    next.simplexIterations += relaxed.simplexIterations;
    relaxed = std::move(next);
    basis = std::move(start);
    data = std::move(tighter);
  }
  if (data.rows > given) dropSlack(data, given, basis);
}

}  // namespace karst::nimba
