/*
 * Solves many similar subproblems quickly by splitting them into small independent blocks and
 * reusing optimal bases. findSubproblemBlocks groups the rows that share columns outside the first
 * stage. BlockSolver then fixes the first stage, adjusts right-hand sides and costs, and tries
 * stored bases on each block; the simplex method runs only when none of them is optimal. New bases
 * stay private to a solver until handOver merges them into the common ones and renumbers the
 * references, which must happen between solves.
 */
#include "links/nimba/stochastic/subproblem_blocks.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/calculations/lapack.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/rows/groups.h"

namespace karst::nimba {
namespace {

// The inverses are dense.
constexpr size_t MOST_ROWS = 30, MOST_COLUMNS = 100;
// Numbers 0 to 254 name bases; 255 itself marks an optimal basis that wasn't kept.
constexpr size_t MOST_BASES = 255;  // of a block: their numbers are bytes

}  // namespace

std::unique_ptr<SubproblemBlocks> findSubproblemBlocks(const ModelData& first, int firstStageColumns,
                                                       int firstStageRows,
                                                       const std::vector<LinearDifference>& differences) {
  if (!enabled(FastPath::ScenarioBlocks) || first.rows == firstStageRows) return nullptr;
  // A changed coefficient of a first-stage column only shifts right-hand sides once that stage is
  // fixed. In any other column it would change a block's matrix and invalidate the stored
  // inverses.
  for (const LinearDifference& difference : differences)
    for (const LinearDifference::Coefficient& one : difference.coefficients)
      if (one.column >= firstStageColumns) return nullptr;

  const SparseMatrix& matrix = first.matrix;
  // A column without rows can be in any block.
  const auto rowOf = [&](int column) {
    // The substitute row exists, because a subproblem without rows of its own was turned away
    // above.
    const int begin = matrix.start[column];
    return begin < matrix.start[column + 1] ? matrix.row[begin] : firstStageRows;
  };
  Groups groups(first.rows);
  for (int j = firstStageColumns; j < first.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) groups.join(matrix.row[k], rowOf(j));

  auto shape = std::make_unique<SubproblemBlocks>();
  shape->firstStageColumns = firstStageColumns;
  // `blockOf` is indexed by the row that represents a group, with -1 for no block yet; `place` is
  // a row's position within its block.
  std::vector<int> blockOf(first.rows, -1), place(first.rows);
  for (int i = firstStageRows; i < first.rows; ++i) {
    // If rows 1 to 4 follow the first stage and columns link 1 with 3 and 2 with 4, block 0 gets
    // rows 1 and 3, block 1 gets 2 and 4, and place[3] is 1.
    int& block = blockOf[groups.find(i)];
    if (block < 0) {
      block = static_cast<int>(shape->blocks.size());
      shape->blocks.emplace_back();
    }
    std::vector<int>& rows = shape->blocks[block].rows;
    place[i] = static_cast<int>(rows.size());
    rows.push_back(i);
    if (rows.size() > MOST_ROWS) return nullptr;
  }
  for (int j = firstStageColumns; j < first.columns; ++j) {
    // Columns must come after the rows, since the height of a dense column is the block's final
    // number of rows.
    SubproblemBlocks::Block& block = shape->blocks[blockOf[groups.find(rowOf(j))]];
    block.columns.push_back(j);
    if (block.columns.size() > MOST_COLUMNS) return nullptr;
    const size_t begin = block.matrix.size();
    block.matrix.resize(begin + block.rows.size());
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      block.matrix[begin + place[matrix.row[k]]] += matrix.value[k];
  }
  return shape;
}

// Gives the `known` that handOver needs. Take it before the first handOver after a solve, because
// each one may enlarge the common lists.
std::vector<int> BlockBases::counts() const {
  std::vector<int> counts;
  for (const std::vector<Basis>& bases : ofBlock) counts.push_back(static_cast<int>(bases.size()));
  return counts;
}

BlockSolver::BlockSolver(NBmodel& model, const ModelData& first, const SubproblemBlocks& shape,
                         const BlockBases& common)
    : model_(model),
      first_(first),
      shape_(shape),
      common_(common),
      log_(model, 0),
      found_(shape.blocks.size()),
      latest_(shape.blocks.size()),
      cost_(first.cost),
      primal_(first.columns),
      dual_(first.rows),
      reducedCost_(first.columns) {
  // Costs are kept as those of a minimisation: with sense -1, a cost of 5 becomes -5.
  if (first.sense < 0)
    for (double& cost : cost_) cost = -cost;
}

BlockSolver::~BlockSolver() = default;

bool BlockSolver::solve(const double* firstStage, const LinearDifference& difference,
                        std::span<unsigned char> bases) {
  const SparseMatrix& matrix = first_.matrix;
  const int own = shape_.firstStageColumns;
  // Blocks never write the first-stage part of `primal_`, so it still tells which first stage
  // `remainingRhs_` belongs to. The empty vector marks the first call, when the zeros in `primal_`
  // might match by chance.
  if (remainingRhs_.empty() || !std::equal(primal_.begin(), primal_.begin() + own, firstStage)) {
    std::copy_n(firstStage, own, primal_.begin());
    remainingRhs_ = first_.rhs;
    for (int j = 0; j < own; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        remainingRhs_[matrix.row[k]] -= matrix.value[k] * primal_[j];
  }
  rhs_ = remainingRhs_;
  // Differences hold new values, so just the change is added. With a right-hand side of 10, a
  // coefficient of 2 and a first-stage value of 3, 4 remains; a new right-hand side of 12 makes it
  // 6.
  for (const auto& [row, value] : difference.rhs) rhs_[row] += value - first_.rhs[row];
  // If that coefficient is 2.5 instead of 2, another 0.5 * 3 = 1.5 goes off, which leaves 4.5.
  for (const LinearDifference::Coefficient& one : difference.coefficients)
    rhs_[one.row] -= (one.value - one.firstValue) * primal_[one.column];
  for (const auto& [column, value] : difference.cost) cost_[column] = first_.sense * value;

  bool isOptimal = true;
  // `bases` must have one number per block, as its size sets how many blocks are solved.
  for (size_t which = 0; which < bases.size() && isOptimal; ++which)
    isOptimal = solveBlock(which, bases[which]);
  if (isOptimal) {
    value_ = std::inner_product(cost_.begin(), cost_.end(), primal_.begin(), 0.0);
    // No block covers the first-stage columns, so their reduced costs follow here from the blocks'
    // duals. They tell how the value changes with the fixed first stage.
    for (int j = 0; j < own; ++j) {
      reducedCost_[j] = cost_[j];
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        reducedCost_[j] -= matrix.value[k] * dual_[matrix.row[k]];
    }
    for (const LinearDifference::Coefficient& one : difference.coefficients)
      reducedCost_[one.column] -= (one.value - one.firstValue) * dual_[one.row];
  }
  // Restores the costs for the next subproblem, also after a failure; hence there is no early
  // return above.
  for (const auto& [column, value] : difference.cost) cost_[column] = first_.sense * first_.cost[column];
  return isOptimal;
}

bool BlockSolver::solveBlock(size_t which, unsigned char& number) {
  const SubproblemBlocks::Block& block = shape_.blocks[which];
  const std::vector<Basis>& common = common_.ofBlock[which];
  std::vector<Basis>& found = found_[which];
  const size_t known = common.size() + found.size();
  const auto isOptimal = [&](size_t basis) {
    constexpr double margin = 1e-8;
    // Common bases are numbered first and this solver's own behind them. A number beyond both,
    // such as MOST_BASES, matches nothing.
    if (basis >= known) return false;
    const Basis& tried = basis < common.size() ? common[basis] : found[basis - common.size()];
    if (!apply(block, tried, margin)) return false;
    number = latest_[which] = static_cast<unsigned char>(basis);
    return true;
  };
  // The likeliest bases come first: the one the caller suggests, then the one that was optimal
  // last for this block.
  if (isOptimal(number) || isOptimal(latest_[which])) return true;
  for (size_t basis = 0; basis < known; ++basis)
    if (isOptimal(basis)) return true;

  Basis another;
  if (!findBasis(block, another)) return false;
  // The simplex method has already judged this basis optimal, perhaps with a looser tolerance. The
  // huge margin makes apply just compute the solution.
  apply(block, another, NB_INFINITY);
  number = MOST_BASES;
  // With 3 common and 2 own bases the new one gets number 5. Once 255 are known, the solution is
  // still used but its basis is dropped.
  if (known < MOST_BASES) {
    number = latest_[which] = static_cast<unsigned char>(known);
    found.push_back(std::move(another));
  }
  return true;
}

void BlockSolver::freeSimplex() {
  simplex_.reset();
  // Must go together with the simplex, or fill would take the shortcut for a loaded block and use
  // a null pointer.
  filledWith_ = nullptr;
}

void BlockSolver::handOver(const std::vector<int>& known, BlockBases& common,
                           std::vector<unsigned char>& bases) {
  for (size_t which = 0; which < found_.size(); ++which) {
    if (found_[which].empty()) continue;
    std::vector<Basis>& all = common.ofBlock[which];
    std::vector<unsigned char> numbers;
    for (Basis& basis : found_[which]) {
      // Bases before known[which] were already tried during the solve, so a duplicate can only be
      // among those that were handed over since. The inverse follows from the basic places and
      // needs no comparison.
      const auto same = std::find_if(all.begin() + known[which], all.end(), [&](const Basis& other) {
        return other.basic == basis.basic && other.nonbasicValue == basis.nonbasicValue;
      });
      // A new basis gets the number of the slot it is about to fill. If the list is full, that is
      // 255, which is MOST_BASES and thus means not kept.
      numbers.push_back(static_cast<unsigned char>(same - all.begin()));
      if (same == all.end() && all.size() < MOST_BASES) all.push_back(std::move(basis));
    }
    found_[which].clear();
    const auto renumber = [&](unsigned char& number) {
      // Suppose 3 were known, this solver found numbers 3 and 4, and another has meanwhile added
      // the second of them as 3. Then 3 becomes 4 and 4 becomes 3.
      if (number >= known[which] && number < MOST_BASES) number = numbers[number - known[which]];
    };
    renumber(latest_[which]);
    // The numbers lie subproblem by subproblem: with 3 blocks, block 1 has places 1, 4, 7 and so
    // on. They must stem from this solver, since numbers from `known` on differ between solvers.
    for (size_t k = which; k < bases.size(); k += found_.size()) renumber(bases[k]);
  }
}

// Computes the block's solution at this basis. False if the basis isn't optimal: a limit, or the sign of a
// dual value or reduced cost, is violated by more than the margin.
bool BlockSolver::apply(const SubproblemBlocks::Block& block, const Basis& basis, double margin) {
  // The margin is relative for limits above 1: with 1e-8, a limit of 1000 may be exceeded by 1e-5.
  const auto isAbove = [margin](double value, double limit) {
    return value > limit + margin * std::max(1.0, std::abs(limit));
  };
  const size_t size = block.rows.size(), columns = block.columns.size();
  // Basic columns get a placeholder here, which the next loop overwrites.
  for (size_t j = 0; j < columns; ++j) primal_[block.columns[j]] = basis.nonbasicValue[j];
  for (size_t k = 0; k < size; ++k) {
    // Multiplies the inverse by what the nonbasic columns leave of the right-hand sides, which
    // gives the value of the k-th basic variable.
    double value = 0;
    for (size_t i = 0; i < size; ++i)
      value += basis.inverse[i * size + k] * (rhs_[block.rows[i]] - basis.nonbasicActivity[i]);
    const size_t place = basis.basic[k];
    if (place < columns) {
      const int column = block.columns[place];
      if (isAbove(value, first_.upper[column]) || isAbove(first_.lower[column], value)) return false;
      primal_[column] = value;
    } else {
      // A slack is the right-hand side less the activity. It must not be negative in an 'L' row
      // nor positive in a 'G' row, and must be zero in other rows. With 8 against a limit of 10
      // the slack is 2, which suits 'L' but not 'G'.
      const char type = first_.rowType[block.rows[place - columns]];
      if ((type != 'G' && isAbove(0, value)) || (type != 'L' && isAbove(value, 0))) return false;
    }
  }
  for (size_t i = 0; i < size; ++i) {
    double dual = 0;
    // Basic slacks are skipped because they cost nothing.
    for (size_t k = 0; k < size; ++k)
      if (static_cast<size_t>(basis.basic[k]) < columns)
        dual += basis.inverse[i * size + k] * cost_[block.columns[basis.basic[k]]];
    const char type = first_.rowType[block.rows[i]];
    if ((type == 'L' && isAbove(dual, 0)) || (type == 'G' && isAbove(0, dual))) return false;
    dual_[block.rows[i]] = dual;
  }
  for (size_t j = 0; j < columns; ++j) {
    const int column = block.columns[j];
    double reducedCost = cost_[column];
    for (size_t i = 0; i < size; ++i) reducedCost -= block.matrix[j * size + i] * dual_[block.rows[i]];
    reducedCost_[column] = reducedCost;
    const double value = primal_[column];
    // A column above its lower limit must not gain by falling, nor one below its upper limit by
    // rising. Exact comparisons work for nonbasic columns, as their values are copies of the
    // limits. A fixed column passes with any sign.
    if ((value > first_.lower[column] && isAbove(reducedCost, 0)) ||
        (value < first_.upper[column] && isAbove(0, reducedCost)))
      return false;
  }
  return true;
}

// Loads the block into the solver. If it is the same block as last time, the last basis is a warm start.
void BlockSolver::fill(const SubproblemBlocks::Block& block) {
  const size_t size = block.rows.size(), columns = block.columns.size();
  // Matrix and limits of the columns are the same in all subproblems, so new costs and right-hand
  // sides suffice. An 'L' row has just an upper limit, a 'G' row just a lower one, and other rows
  // have both.
  if (filledWith_ == &block) {
    for (size_t j = 0; j < columns; ++j) simplex_->objective()[j] = cost_[block.columns[j]];
    for (size_t i = 0; i < size; ++i) {
      const char type = first_.rowType[block.rows[i]];
      if (type != 'L') simplex_->rowLower()[i] = rhs_[block.rows[i]];
      if (type != 'G') simplex_->rowUpper()[i] = rhs_[block.rows[i]];
    }
    return;
  }
  ModelData data;
  data.rows = static_cast<int>(size);
  data.columns = static_cast<int>(columns);
  for (const int row : block.rows) {
    data.rowType.push_back(first_.rowType[row]);
    data.rhs.push_back(rhs_[row]);
  }
  for (size_t j = 0; j < columns; ++j) {
    const int column = block.columns[j];
    data.cost.push_back(cost_[column]);
    data.lower.push_back(first_.lower[column]);
    data.upper.push_back(first_.upper[column]);
    for (size_t i = 0; i < size; ++i)
      if (const double value = block.matrix[j * size + i]; value != 0) {
        data.matrix.row.push_back(static_cast<int>(i));
        data.matrix.value.push_back(value);
      }
    data.matrix.start.push_back(static_cast<int>(data.matrix.row.size()));
  }
  simplex_ = std::make_unique<ClpSimplex>();
  // Clp doesn't own the handler, so `log_` has to outlive the simplex. Being declared before
  // `simplex_`, it is destroyed after it.
  simplex_->passInMessageHandler(&log_);
  fillSimplex(model_, data, *simplex_);
  filledWith_ = &block;
}

// False when the block has no optimum.
bool BlockSolver::findBasis(const SubproblemBlocks::Block& block, Basis& basis) {
  const size_t size = block.rows.size(), columns = block.columns.size();
  fill(block);
  if (!resolve(*simplex_)) return false;
  basis.nonbasicValue.resize(columns);
  basis.nonbasicActivity.resize(size);
  // Places are collected in ascending order, columns before slacks, so equal bases have equal
  // lists. The comparison in handOver relies on that.
  const auto addBasic = [&](ClpSimplex::Status status, size_t place) {
    if (status != ClpSimplex::basic) return false;
    basis.basic.push_back(static_cast<int>(place));
    return true;
  };
  for (size_t j = 0; j < columns; ++j) {
    const ClpSimplex::Status status = simplex_->getColumnStatus(static_cast<int>(j));
    if (addBasic(status, j)) continue;
    // A superbasic column lies off its limits at a value that the basis doesn't determine, so the
    // basis couldn't be reused.
    if (status == ClpSimplex::superBasic) return false;
    basis.nonbasicValue[j] = status == ClpSimplex::isFree         ? 0
                             : status == ClpSimplex::atUpperBound ? first_.upper[block.columns[j]]
                                                                  : first_.lower[block.columns[j]];
    if (isInfinite(basis.nonbasicValue[j])) return false;
    for (size_t i = 0; i < size; ++i)
      basis.nonbasicActivity[i] += block.matrix[j * size + i] * basis.nonbasicValue[j];
  }
  // A nonbasic row has slack 0, meaning that its activity equals its right-hand side; it needs no
  // stored value.
  for (size_t i = 0; i < size; ++i) addBasic(simplex_->getRowStatus(static_cast<int>(i)), columns + i);
  // The basis matrix must be square to be inverted.
  if (basis.basic.size() != size) return false;

  basis.inverse.resize(size * size);
  // Column k is the matrix column of the k-th basic variable, or a unit column for a slack: with 4
  // columns, place 5 is the slack of row 1.
  for (size_t k = 0; k < size; ++k)
    for (size_t i = 0, place = basis.basic[k]; i < size; ++i)
      basis.inverse[k * size + i] =
          place < columns ? block.matrix[place * size + i] : static_cast<double>(place - columns == i);
  const int order = static_cast<int>(size);
  std::vector<int> pivots(size);
  int info = 0;
  // LAPACK factorises in place, and the inverse then replaces the factors. A nonzero `info`, as
  // for a singular matrix, skips the inversion and gives false.
  dgetrf_(&order, &order, basis.inverse.data(), &order, pivots.data(), &info);
  return info == 0 && withWork([&](double* work, const int* length, int* result) {
                        dgetri_(&order, basis.inverse.data(), &order, pivots.data(), work, length, result);
                      }) == 0;
}

}  // namespace karst::nimba
