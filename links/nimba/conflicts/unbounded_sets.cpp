// Irreducible unbounded sets: columns that together have a ray along which the objective improves without
// limit, none of them superfluous.
#include <cmath>
#include <utility>

#include "links/nimba/conflicts/conflict_search.h"
#include "links/nimba/conflicts/solved_copy.h"
#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/data_output.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/model.h"
#include "links/nimba/runs/guarded_call.h"

namespace karst::nimba {

namespace {

// The rays of the feasible region. One that improves the objective by 1 exists exactly if a feasible model is
// unbounded. The members are the columns.
class Rays {
 public:
  Rays(const ModelData& data, ConflictSearch& search) : data_(data), search_(search) {
    const SparseMatrix& matrix = data.matrix;
    std::vector<CoinBigIndex> start{0};
    std::vector<int> row;
    std::vector<double> value, lower, upper, cost;
    for (int j = 0; j < data.columns; ++j) {
      // Times the sense, so that an improvement is negative whether the model minimises or
      // maximises.
      const double objective = data.sense * data.cost[j];
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
        row.push_back(matrix.row[k]);
        value.push_back(matrix.value[k]);
      }
      // An extra row below the model's own holds the objective. Its lower limit of -1 stops the
      // ray there; without it, the simplex would find this problem unbounded and give no optimal
      // direction.
      if (objective != 0) {
        row.push_back(data.rows);
        value.push_back(objective);
      }
      start.push_back(CoinBigIndex(row.size()));
      cost.push_back(objective);
      // A ray may not move towards a finite bound, however far away that is: a column from 2 to
      // infinity gets 0 to infinity here, and one with two finite bounds is fixed at 0.
      lower.push_back(isInfinite(data.lower[j]) ? -COIN_DBL_MAX : 0);
      upper.push_back(isInfinite(data.upper[j]) ? COIN_DBL_MAX : 0);
    }
    std::vector<double> rowLower, rowUpper;
    // The right-hand sides become 0 for the same reason: along a ray, an 'L' row may not grow, a
    // 'G' row may not fall, and other rows stay as they are.
    for (char type : data.rowType) {
      rowLower.push_back(type == 'L' ? -COIN_DBL_MAX : 0);
      rowUpper.push_back(type == 'G' ? COIN_DBL_MAX : 0);
    }
    rowLower.push_back(-1);
    rowUpper.push_back(COIN_DBL_MAX);
    simplex_.loadProblem(data.columns, data.rows + 1, start.data(), row.data(), value.data(), lower.data(),
                         upper.data(), cost.data(), rowLower.data(), rowUpper.data());
  }

  Flaw test() {
    if (search_.solve(simplex_, ConflictSearch::Method::Primal) != ConflictSearch::Outcome::Optimal)
      return Flaw::Unknown;
    // Any improving ray can be scaled until it reaches -1, so the optimum is either -1 or 0, and
    // -0.5 tells them apart in spite of rounding.
    return simplex_.objectiveValue() < -0.5 ? Flaw::Present : Flaw::Gone;
  }

  std::vector<int> culprits() {
    std::vector<int> moving;
    // Reads the solution of the last solve, so test() must have found the flaw just before.
    const double* direction = simplex_.primalColumnSolution();
    for (int j = 0; j < data_.columns; ++j)
      if (std::fabs(direction[j]) > 1e-9) moving.push_back(j);
    return moving;
  }

  // Fixed at 0, the column has no part in any ray, but its coefficients stay in place for
  // restore().
  void drop(int column) { simplex_.setColumnBounds(column, 0, 0); }
  void restore(int column) {
    simplex_.setColumnBounds(column, isInfinite(data_.lower[column]) ? -COIN_DBL_MAX : 0,
                             isInfinite(data_.upper[column]) ? COIN_DBL_MAX : 0);
  }

 private:
  // Kept by reference: the data must outlive this object, as restore() reads the original bounds
  // from it.
  const ModelData& data_;
  ConflictSearch& search_;
  ClpSimplex simplex_;
};

// A model with nonlinear terms, cones or sets, solved anew for each test. A column that is dropped gets
// finite bounds within which the model is feasible.
class SolvedColumns {
 public:
  SolvedColumns(NBmodel& model, ConflictSearch& search)
      : copy_(model, search), data_(model.data), dropped_(data_.columns, true) {
    // With every column marked as dropped, the whole model is boxed. Its objective is left out,
    // since just the existence of a feasible point matters here. The smallest box that has one is
    // kept; if none has, the size stays at 1e7.
    const ModelData anywhere = withoutObjective(data_);
    for (const double size : {1.0, 1e2, 1e4, 1e7}) {
      boxSize_ = size;
      if (copy_.solve(boxed(anywhere)) == SolvedCopy::Outcome::Feasible) break;
    }
    dropped_.assign(data_.columns, false);
  }

  Flaw test() {
    // An infeasible outcome gives no verdict either: the flaw is a matter of feasible models
    // alone.
    const SolvedCopy::Outcome outcome = copy_.solve(boxed(data_));
    return outcome == SolvedCopy::Outcome::Unbounded  ? Flaw::Present
           : outcome == SolvedCopy::Outcome::Feasible ? Flaw::Gone
                                                      : Flaw::Unknown;
  }

  // The solver names no ray here, so the search starts from all columns that are not dropped.
  std::vector<int> culprits() {
    std::vector<int> left;
    for (int j = 0; j < data_.columns; ++j)
      if (!dropped_[j]) left.push_back(j);
    return left;
  }

  void drop(int column) { dropped_[column] = true; }
  void restore(int column) { dropped_[column] = false; }

 private:
  ModelData boxed(ModelData data) const {
    for (int j = 0; j < data.columns; ++j) {
      if (!dropped_[j]) continue;
      // The box also works where the other bound is far from 0: with size 100 and an upper bound
      // of -50, the lower one becomes min(-100, -150) = -150. A free column gets -100 to 100.
      if (isInfinite(data.lower[j])) data.lower[j] = std::min(-boxSize_, data.upper[j] - boxSize_);
      if (isInfinite(data.upper[j])) data.upper[j] = std::max(boxSize_, data.lower[j] + boxSize_);
    }
    return data;
  }

  SolvedCopy copy_;
  // Declared before dropped_, which takes its length from it in the constructor.
  const ModelData data_;
  std::vector<bool> dropped_;
  double boxSize_ = 1;
};

int findBySolving(NBmodel& model, int level) {
  ConflictSearch search(model);
  SolvedColumns columns(model, search);
  if (columns.test() != Flaw::Present) return search.reason();
  std::vector<int> core = columns.culprits();
  core = DeletionFilter(columns, core, search).find(core.size());
  // Starts with no column dropped, unlike the object that the filter has worked on.
  SolvedColumns whole(model, search);
  model.unboundedSet.sufficientColumns =
      level >= SUFFICIENT_LEVEL ? putSufficientFirst(whole, core, search) : 0;
  model.unboundedSet.columns = std::move(core);
  return search.reason();
}

int findUnboundedSet(NBmodel& model, int level) {
  ModelData data;
  if (isNonlinear(model) || isConic(model)) return findBySolving(model, level);
  const int code = writeOutDecisions(model, data);
  // This one error leads to solving the model itself; others go back to the caller.
  if (code == NB_ERR_SET_BOUND) return findBySolving(model, level);
  if (code != NB_OK) return code;
  ConflictSearch search(model);
  Rays rays(data, search);
  if (rays.test() != Flaw::Present) return search.reason();
  std::vector<int> core = rays.culprits();
  std::vector<bool> inCore(data.columns);
  for (int column : core) inCore[column] = true;
  // The ray just found moves the core's columns alone, so it remains when all others are fixed at
  // 0, and the filter has fewer columns to try. `rays` keeps all columns for the ordering below.
  Rays part(data, search);
  for (int j = 0; j < data.columns; ++j)
    if (!inCore[j]) part.drop(j);
  core = DeletionFilter(part, core, search).find(1);
  int sufficient = level >= SUFFICIENT_LEVEL ? putSufficientFirst(rays, core, search) : 0;
  model.unboundedSet.sufficientColumns = sufficient;
  model.unboundedSet.columns = std::move(core);
  return search.reason();
}

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBfindIUS(NBmodel* model, int level) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  // Cleared before the search, so that one without a result doesn't leave an outdated set for
  // NBgetIUS.
  model->unboundedSet = {};
  return guardedCall([&]() -> int { return findUnboundedSet(*model, level); });
}

int NBgetIUS(NBmodel* model, int* sufficientColumns, int* columns, int* columnList) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  const IrreducibleSet& set = model->unboundedSet;
  give(sufficientColumns, set.sufficientColumns);
  give(columns, int(set.columns.size()));
  give(columnList, set.columns);
  return 0;
}
}
