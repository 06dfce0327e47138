/*
 * Keeps the linear program that combines the points and rays found for the blocks by weights. Its
 * rows are the linking rows, followed by one convexity row for each block that makes the weights
 * of its points add up to 1. Its columns are those outside the blocks, then the artificial
 * variables, then the generated ones in the order of columns_; the index arithmetic throughout
 * relies on this layout. At each node setBounds() shuts out unfit columns, setArtificials() picks
 * the costs, and solve() has to succeed before duals or values are read.
 */
#include "links/nimba/branch_price/restricted_master.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {

RestrictedMaster::RestrictedMaster(NBmodel& model, const ModelData& data, const BlockSplit& split,
                                   const std::vector<double>& cost, double penalty)
    : data_(data),
      split_(split),
      cost_(cost),
      placeOfRow_(data.rows, -1),
      firstArtificial_(static_cast<int>(split.otherColumns.size())),
      penalty_(penalty),
      blockOf_(data.columns, -1) {
  for (size_t block = 0; block < split.blocks.size(); ++block)
    for (const int column : split.blocks[block].columns) blockOf_[column] = static_cast<int>(block);

  ModelData master;
  // Block rows keep the place -1, by which add() leaves them out: the points satisfy them already.
  for (const int row : split.linkingRows) {
    placeOfRow_[row] = master.rows++;
    master.rowType.push_back(data.rowType[row]);
    master.rhs.push_back(data.rhs[row]);
  }
  const int linking = master.rows;
  master.rows += static_cast<int>(split.blocks.size());
  // resize() fills only the new rows, so the convexity rows become equations with 1 on the right.
  master.rowType.resize(master.rows, 'E');
  master.rhs.resize(master.rows, 1);

  // Closes a column, so its entries have to be pushed first.
  const auto endColumn = [&](double columnCost, double lower, double upper) {
    master.matrix.start.push_back(static_cast<int>(master.matrix.row.size()));
    master.cost.push_back(columnCost);
    master.lower.push_back(lower);
    master.upper.push_back(upper);
    ++master.columns;
  };
  for (const int column : split.otherColumns) {
    for (int k = data.matrix.start[column]; k < data.matrix.start[column + 1]; ++k) {
      // Expects the columns outside the blocks to have entries in linking rows only; a block row
      // would give -1 here.
      master.matrix.row.push_back(placeOfRow_[data.matrix.row[k]]);
      master.matrix.value.push_back(data.matrix.value[k]);
    }
    endColumn(cost[column], data.lower[column], data.upper[column]);
  }
  for (int i = 0; i < master.rows; ++i)
    for (const double sign : {1.0, -1.0}) {
      // An 'L' row can only be exceeded and gets -1, a 'G' row can only fall short and gets +1,
      // and a linking equation gets both. A convexity row needs only +1: before its block has any
      // column, an artificial value of 1 fills it.
      if (master.rowType[i] == (sign > 0 ? 'L' : 'G') || (i >= linking && sign < 0)) continue;
      master.matrix.row.push_back(i);
      master.matrix.value.push_back(sign);
      endColumn(penalty, 0, NB_INFINITY);
    }
  firstGenerated_ = master.columns;
  fillSimplex(model, master, simplex_);
  simplex_.setLogLevel(0);
}

void RestrictedMaster::add(int block, const std::vector<double>& values, bool isRay) {
  MasterColumn extreme{block, isRay, 0, {}};
  std::vector<std::pair<int, double>> entries;
  const std::vector<int>& columns = split_.blocks[block].columns;
  for (size_t k = 0; k < columns.size(); ++k) {
    const int column = columns[k];
    double value = values[k];
    // A solver may return 0.9999999 for an integer column, and that error would enter every
    // coefficient. A ray is only a direction, whose entries needn't be integers.
    if (data_.columnType[column] != 'C' && !isRay) value = std::round(value);
    if (value == 0) continue;
    extreme.cost += cost_[column] * value;
    extreme.values.emplace_back(column, value);
    for (int e = data_.matrix.start[column]; e < data_.matrix.start[column + 1]; ++e)
      if (const int row = placeOfRow_[data_.matrix.row[e]]; row >= 0)
        entries.emplace_back(row, value * data_.matrix.value[e]);
  }
  // Sorting brings entries of the same row together, so that they can be summed: 3 and 4 from two
  // columns become a single 7.
  std::sort(entries.begin(), entries.end());
  std::vector<int> rows;
  std::vector<double> coefficients;
  for (const auto& [row, coefficient] : entries) {
    if (!rows.empty() && rows.back() == row) {
      coefficients.back() += coefficient;
    } else {
      rows.push_back(row);
      coefficients.push_back(coefficient);
    }
  }
  // Rays stay out of the convexity row, since any multiple of one may be added to a point.
  if (!isRay) {
    rows.push_back(static_cast<int>(split_.linkingRows.size()) + block);
    coefficients.push_back(1);
  }
  // No upper bound is needed, as the convexity row limits a point's weight. The real cost is kept
  // in `extreme` even during phase 1, and setArtificials() puts it back afterwards.
  simplex_.addColumn(static_cast<int>(rows.size()), rows.data(), coefficients.data(), 0, COIN_DBL_MAX,
                     artificials_ == Artificials::PhaseOne ? 0 : extreme.cost);
  // The new column starts nonbasic at 0, which keeps the last basis usable for the next solve.
  simplex_.setColumnStatus(simplex_.numberColumns() - 1, ClpSimplex::atLowerBound);
  columns_.push_back(std::move(extreme));
}

bool RestrictedMaster::keeps(const MasterColumn& extreme, const std::vector<double>& lower,
                             const std::vector<double>& upper) const {
  for (const auto& [column, value] : extreme.values) {
    const double tolerance = REACHED * scaleOf(value);
    if (extreme.isRay) {
      // A ray can be followed without end only if each column it moves is unbounded in that
      // direction.
      if (!isInfinite(value > 0 ? upper[column] : lower[column])) return false;
    } else if (value < lower[column] - tolerance || value > upper[column] + tolerance) {
      return false;
    }
  }
  return true;
}

void RestrictedMaster::setBounds(const std::vector<double>& lower, const std::vector<double>& upper) {
  for (size_t k = 0; k < split_.otherColumns.size(); ++k)
    simplex_.setColumnBounds(static_cast<int>(k), solverBound(lower[split_.otherColumns[k]]),
                             solverBound(upper[split_.otherColumns[k]]));
  // Where a point has 0, the bounds must allow that.
  std::vector<std::vector<int>> awayFrom0(split_.blocks.size());
  // A point lists only its nonzero values, so keeps() can't see a 0 that the bounds forbid. After
  // branching a binary column up to 1, the points without that column have to go.
  for (int j = 0; j < data_.columns; ++j)
    if (blockOf_[j] >= 0 && (lower[j] > REACHED || upper[j] < -REACHED)) awayFrom0[blockOf_[j]].push_back(j);
  for (size_t p = 0; p < columns_.size(); ++p) {
    const MasterColumn& extreme = columns_[p];
    bool kept = keeps(extreme, lower, upper);
    if (kept && !extreme.isRay) {
      size_t found = 0;
      // Counts the needed columns in one pass over both lists. It relies on the block's columns
      // being in ascending order, as `needed` is.
      const std::vector<int>& needed = awayFrom0[extreme.block];
      for (const auto& [column, value] : extreme.values)
        if (found < needed.size() && column == needed[found]) ++found;
      kept = found == needed.size();
    }
    // Unfit columns are held at 0 rather than deleted, because another node may allow them again
    // and the positions have to match columns_.
    simplex_.setColumnBounds(firstGenerated_ + static_cast<int>(p), 0, kept ? COIN_DBL_MAX : 0);
  }
}

// Phase 1 costs 1 for each artificial variable and 0 for the rest, so the objective is their sum.
// The early return means that a changed penalty reaches the LP only with the next change of mode.
void RestrictedMaster::setArtificials(Artificials artificials) {
  if (artificials == artificials_) return;
  artificials_ = artificials;
  double* const costs = simplex_.objective();
  for (int j = 0; j < firstArtificial_; ++j)
    costs[j] = artificials == Artificials::PhaseOne ? 0 : cost_[split_.otherColumns[j]];
  for (int j = firstArtificial_; j < firstGenerated_; ++j) {
    costs[j] = artificials == Artificials::PhaseOne ? 1 : penalty_;
    simplex_.setColumnBounds(j, 0, artificials == Artificials::Fixed ? 0 : COIN_DBL_MAX);
  }
  for (size_t p = 0; p < columns_.size(); ++p)
    costs[firstGenerated_ + p] = artificials == Artificials::PhaseOne ? 0 : columns_[p].cost;
}

bool RestrictedMaster::solve() {
  constexpr int optimal = 0, onlyWhenScaled = 2;
  simplex_.primal();
  iterations_ += simplex_.numberIterations();
  // Clp reports a secondary status of 2 or more when the optimum holds for the scaled problem but
  // not for the original. The second attempt starts afresh from the slack basis without scaling,
  // which stays off for later solves.
  if (simplex_.status() != optimal || simplex_.secondaryStatus() >= onlyWhenScaled) {
    simplex_.scaling(0);
    simplex_.allSlackBasis(true);
    simplex_.primal();
    iterations_ += simplex_.numberIterations();
  }
  return simplex_.status() == optimal;
}

double RestrictedMaster::sumOfArtificials() const {
  const double* values = simplex_.primalColumnSolution();
  double sum = 0;
  for (int j = firstArtificial_; j < firstGenerated_; ++j) sum += values[j];
  return sum;
}

// The linking rows come first, so their duals do too. Wrong signs from rounding are cut to 0, as
// the Lagrangian bound would not hold with them.
std::vector<double> RestrictedMaster::linkingDuals() const {
  const double* values = simplex_.dualRowSolution();
  std::vector<double> duals(values, values + split_.linkingRows.size());
  for (size_t i = 0; i < duals.size(); ++i) {
    const char type = data_.rowType[split_.linkingRows[i]];
    if (type == 'L') duals[i] = std::min(duals[i], 0.0);
    if (type == 'G') duals[i] = std::max(duals[i], 0.0);
  }
  return duals;
}

double RestrictedMaster::convexityDual(int block) const {
  return simplex_.dualRowSolution()[split_.linkingRows.size() + block];
}

// Turns weights back into the original columns. Two points with 1 and 0 in a column, each with
// weight 0.5, give 0.5, so integral points can still leave something to branch on.
std::vector<double> RestrictedMaster::values() const {
  const double* weights = simplex_.primalColumnSolution();
  std::vector<double> values(data_.columns);
  for (size_t k = 0; k < split_.otherColumns.size(); ++k) values[split_.otherColumns[k]] = weights[k];
  for (size_t p = 0; p < columns_.size(); ++p)
    if (const double weight = weights[firstGenerated_ + p]; weight != 0)
      for (const auto& [column, value] : columns_[p].values) values[column] += weight * value;
  return values;
}

}  // namespace karst::nimba
