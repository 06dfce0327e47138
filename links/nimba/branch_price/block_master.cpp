/*
 * Keeps a linear program in Clp whose columns are, in this order, the columns outside the blocks,
 * the artificial variables and the proposals. Its rows are the linking rows, followed by one row
 * for each block that makes the weights of its points add up to 1. Proposals are appended as they
 * are found, and bounds and costs are changed in place, so a solve can start from the last basis.
 * Duals and solutions are translated back by these positions. The problem data, the split and the
 * costs are held by reference and must outlive the object.
 */
#include "links/nimba/branch_price/block_master.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/linear/clp_model.h"

namespace karst::nimba {
namespace {

constexpr double TOLERANCE = 1e-6;

// Clp takes COIN_DBL_MAX for infinity, so larger or equal bounds of the model are mapped to it.
double solverBound(double bound) {
  return bound >= NB_INFINITY ? COIN_DBL_MAX : bound <= -NB_INFINITY ? -COIN_DBL_MAX : bound;
}

}  // namespace

BlockMaster::BlockMaster(NBmodel& model, const ModelData& data, const BlockSplit& split,
                         const std::vector<double>& cost, double price)
    : data_(data),
      split_(split),
      cost_(cost),
      placeOfRow_(data.rows, -1),
      firstHelp_(static_cast<int>(split.otherColumns.size())),
      price_(price),
      blockOf_(data.columns, -1) {
  for (size_t block = 0; block < split.blocks.size(); ++block)
    for (const int column : split.blocks[block].columns) blockOf_[column] = static_cast<int>(block);

  ModelData master;
  for (const int row : split.linkingRows) {
    placeOfRow_[row] = master.rows++;
    master.rowType.push_back(data.rowType[row]);
    master.rhs.push_back(data.rhs[row]);
  }
  const int linking = master.rows;
  master.rows += static_cast<int>(split.blocks.size());
  master.rowType.resize(master.rows, 'E');
  master.rhs.resize(master.rows, 1);

  // Closes a column: its entries must have been appended before, since the start of the next one
  // is taken from their number.
  const auto endColumn = [&](double columnCost, double lower, double upper) {
    master.matrix.start.push_back(static_cast<int>(master.matrix.row.size()));
    master.cost.push_back(columnCost);
    master.lower.push_back(lower);
    master.upper.push_back(upper);
    ++master.columns;
  };
  for (const int column : split.otherColumns) {
    for (int k = data.matrix.start[column]; k < data.matrix.start[column + 1]; ++k) {
      master.matrix.row.push_back(placeOfRow_[data.matrix.row[k]]);
      master.matrix.value.push_back(data.matrix.value[k]);
    }
    endColumn(cost[column], data.lower[column], data.upper[column]);
  }
  for (int i = 0; i < master.rows; ++i)
    for (const double sign : {1.0, -1.0}) {
      // A 'G' row gets help that adds to it, an 'L' row help that takes away, and an 'E' row both.
      // The rows of the blocks only ever lack weight, so they get the positive one alone; it lets
      // the program have a solution before there are proposals.
      if (master.rowType[i] == (sign > 0 ? 'L' : 'G') || (i >= linking && sign < 0)) continue;
      master.matrix.row.push_back(i);
      master.matrix.value.push_back(sign);
      endColumn(price, 0, NB_INFINITY);
    }
  firstProposal_ = master.columns;
  fillSimplex(model, master, simplex_);
  simplex_.setLogLevel(0);
}

// Column firstProposal_ + p of the program belongs to proposals_[p], so both must grow together.
// The new column is open, whatever bounds were set before, until the next setBounds.
void BlockMaster::add(int block, const std::vector<double>& values, bool isWay) {
  Proposal proposal{block, isWay, 0, {}};
  std::vector<std::pair<int, double>> entries;
  const std::vector<int>& columns = split_.blocks[block].columns;
  for (size_t k = 0; k < columns.size(); ++k) {
    const int column = columns[k];
    double value = values[k];
    // A solver's 2.9999999 for an integer column becomes 3. A ray is only a direction, in which
    // rounding would destroy a 0.4.
    if (data_.columnType[column] != 'C' && !isWay) value = std::round(value);
    if (value == 0) continue;
    proposal.cost += cost_[column] * value;
    proposal.values.emplace_back(column, value);
    for (int e = data_.matrix.start[column]; e < data_.matrix.start[column + 1]; ++e)
      if (const int row = placeOfRow_[data_.matrix.row[e]]; row >= 0)
        entries.emplace_back(row, value * data_.matrix.value[e]);
  }
  // Several columns of the block may meet in one linking row. Sorting brings their entries
  // together, so that 1.5 and -0.5 in row 2 become a single 1.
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
  // A ray gets no entry here, so its weight is not limited by the block's sum of 1.
  if (!isWay) {
    rows.push_back(static_cast<int>(split_.linkingRows.size()) + block);
    coefficients.push_back(1);
  }
  simplex_.addColumn(static_cast<int>(rows.size()), rows.data(), coefficients.data(), 0, COIN_DBL_MAX,
                     help_ == Help::Only ? 0 : proposal.cost);
  // Outside the basis and at 0, the new column leaves the last solution as it was.
  simplex_.setColumnStatus(simplex_.numberColumns() - 1, ClpSimplex::atLowerBound);
  proposals_.push_back(std::move(proposal));
}

// A point must lie within the bounds, with a tolerance that grows with the value: 0.001 at 1000. A
// ray can be followed without end, so each column it moves must have no bound in that direction.
// Columns at 0 are not in the list; setBounds checks them.
bool BlockMaster::keeps(const Proposal& proposal, const std::vector<double>& lower,
                        const std::vector<double>& upper) const {
  for (const auto& [column, value] : proposal.values) {
    const double room = TOLERANCE * std::max(1.0, std::abs(value));
    if (proposal.isWay) {
      if (!isInfinite(value > 0 ? upper[column] : lower[column])) return false;
    } else if (value < lower[column] - room || value > upper[column] + room) {
      return false;
    }
  }
  return true;
}

void BlockMaster::setBounds(const std::vector<double>& lower, const std::vector<double>& upper) {
  for (size_t k = 0; k < split_.otherColumns.size(); ++k)
    simplex_.setColumnBounds(static_cast<int>(k), solverBound(lower[split_.otherColumns[k]]),
                             solverBound(upper[split_.otherColumns[k]]));
  // Where a point has 0, the bounds must allow that.
  std::vector<std::vector<int>> awayFrom0(split_.blocks.size());
  for (int j = 0; j < data_.columns; ++j)
    if (blockOf_[j] >= 0 && (lower[j] > TOLERANCE || upper[j] < -TOLERANCE))
      awayFrom0[blockOf_[j]].push_back(j);
  for (size_t p = 0; p < proposals_.size(); ++p) {
    const Proposal& proposal = proposals_[p];
    bool kept = keeps(proposal, lower, upper);
    if (kept && !proposal.isWay) {
      size_t found = 0;
      const std::vector<int>& needed = awayFrom0[proposal.block];
      // Both lists must be ascending, as the columns of a block from splitByRows are. If columns 3
      // and 7 must not be 0 and the point has values for 3 and 5, only one is found and the point
      // is dropped.
      for (const auto& [column, value] : proposal.values)
        if (found < needed.size() && column == needed[found]) ++found;
      kept = found == needed.size();
    }
    // Dropped proposals are fixed at 0 rather than deleted, so that positions stay valid and wider
    // bounds can admit them again.
    simplex_.setColumnBounds(firstProposal_ + static_cast<int>(p), 0, kept ? COIN_DBL_MAX : 0);
  }
}

void BlockMaster::setHelp(Help help) {
  if (help == help_) return;
  help_ = help;
  double* const costs = simplex_.objective();
  for (int j = 0; j < firstHelp_; ++j) costs[j] = help == Help::Only ? 0 : cost_[split_.otherColumns[j]];
  for (int j = firstHelp_; j < firstProposal_; ++j) {
    // In phase 1 everything else costs nothing, so the objective is the sum of the artificial
    // variables, and a minimum above 0 shows that the present columns can't satisfy the rows.
    costs[j] = help == Help::Only ? 1 : price_;
    simplex_.setColumnBounds(j, 0, help == Help::None ? 0 : COIN_DBL_MAX);
  }
  for (size_t p = 0; p < proposals_.size(); ++p)
    costs[firstProposal_ + p] = help == Help::Only ? 0 : proposals_[p].cost;
}

bool BlockMaster::solve() {
  constexpr int optimal = 0, onlyWhenScaled = 2;
  simplex_.primal();
  iterations_ += simplex_.numberIterations();
  if (simplex_.status() != optimal || simplex_.secondaryStatus() >= onlyWhenScaled) {
    // Second attempt, unscaled and from a fresh basis, for any outcome but a clean optimum.
    // Scaling stays off for later solves.
    simplex_.scaling(0);
    simplex_.allSlackBasis(true);
    simplex_.primal();
    iterations_ += simplex_.numberIterations();
  }
  return simplex_.status() == optimal;
}

double BlockMaster::helpInUse() const {
  const double* values = simplex_.primalColumnSolution();
  double sum = 0;
  for (int j = firstHelp_; j < firstProposal_; ++j) sum += values[j];
  return sum;
}

std::vector<double> BlockMaster::rowPrices() const {
  const double* duals = simplex_.dualRowSolution();
  std::vector<double> prices(duals, duals + split_.linkingRows.size());
  for (size_t i = 0; i < prices.size(); ++i) {
    const char type = data_.rowType[split_.linkingRows[i]];
    // Small errors of the solver can give a dual the wrong sign; 1e-9 on an 'L' row becomes 0.
    if (type == 'L') prices[i] = std::min(prices[i], 0.0);
    if (type == 'G') prices[i] = std::max(prices[i], 0.0);
  }
  return prices;
}

double BlockMaster::blockPrice(int block) const {
  return simplex_.dualRowSolution()[split_.linkingRows.size() + block];
}

std::vector<double> BlockMaster::values() const {
  const double* mix = simplex_.primalColumnSolution();
  std::vector<double> values(data_.columns);
  for (size_t k = 0; k < split_.otherColumns.size(); ++k) values[split_.otherColumns[k]] = mix[k];
  // A block's point is the mix of its proposals: values 0 and 4 with weights 0.25 and 0.75 give 3.
  for (size_t p = 0; p < proposals_.size(); ++p)
    if (const double share = mix[firstProposal_ + p]; share != 0)
      for (const auto& [column, value] : proposals_[p].values) values[column] += share * value;
  return values;
}

}  // namespace karst::nimba
