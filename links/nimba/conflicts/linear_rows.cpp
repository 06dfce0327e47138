/*
 * Tests chosen linear rows and the bounds of their columns for contradictions by solving them as a
 * linear program without costs. The program is loaded once; members are then dropped and restored
 * by changing limits in place. When a test finds infeasibility, the solver's ray is checked and
 * turned into a list of the members at fault, which is renewed only then and so belongs to the
 * last infeasible test. A separate function solves a second program, over the multipliers of given
 * members, to pick an irreducible set among them.
 */
#include "links/nimba/conflicts/linear_rows.h"

#include <cmath>
#include <memory>
#include <utility>

#include "links/nimba/linear/clp_model.h"

namespace karst::nimba {

LinearRows::LinearRows(const ModelData& data, const std::vector<int>& rows, ConflictSearch& search)
    : data_(data),
      number_{data.rows},
      rows_(rows),
      localRow_(data.rows, -1),
      localColumn_(data.columns, -1),
      search_(search) {
  // Must be filled before build(), which uses it to tell the chosen rows from the others.
  for (size_t i = 0; i < rows.size(); ++i) localRow_[rows[i]] = int(i);
  build();
}

Flaw LinearRows::test() {
  using Method = ConflictSearch::Method;
  using Outcome = ConflictSearch::Outcome;
  const int few = static_cast<int>(rows_.size());
  // Only the first test tries the dual method, with as many iterations as there are rows. If its
  // ray gives no valid proof, the primal method decides.
  if (std::exchange(isFirst_, false) && search_.solve(simplex_, Method::Dual, few) == Outcome::Infeasible) {
    findProof();
    if (!proof_.empty()) return Flaw::Present;
  }
  const Outcome outcome = search_.solve(simplex_, Method::Primal);
  if (outcome == Outcome::Infeasible) {
    findProof();
    // Infeasible without a usable ray: all members that still hold are blamed, which is true but
    // less precise.
    if (proof_.empty()) proof_ = everyMember();
  }
  return outcome == Outcome::Optimal      ? Flaw::Gone
         : outcome == Outcome::Infeasible ? Flaw::Present
                                          : Flaw::Unknown;
}

// Relaxes everything first, then puts back the given members; those that aren't in this program
// are ignored.
void LinearRows::keepOnly(const std::vector<int>& members) {
  for (int row : rows_) setLimit(row, false);
  for (int column : columns_) drop(number_.lower(column)), drop(number_.upper(column));
  for (int member : members) restore(member);
}

void LinearRows::build() {
  std::vector<CoinBigIndex> start{0};
  std::vector<int> row;
  std::vector<double> value, lower, upper, rowLower, rowUpper;
  for (int j = 0; j < data_.columns; ++j) {
    for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k) {
      if (localRow_[data_.matrix.row[k]] < 0) continue;
      row.push_back(localRow_[data_.matrix.row[k]]);
      value.push_back(data_.matrix.value[k]);
    }
    // No entry was added since the last start, so the column is in none of the rows and is left
    // out. Its local number stays -1.
    if (CoinBigIndex(row.size()) == start.back()) continue;
    start.push_back(CoinBigIndex(row.size()));
    localColumn_[j] = int(columns_.size());
    columns_.push_back(j);
    lower.push_back(solverBound(data_.lower[j]));
    upper.push_back(solverBound(data_.upper[j]));
  }
  for (int i : rows_) {
    // 'L' leaves the lower side open and 'G' the upper; other types fix both sides at the
    // right-hand side.
    rowLower.push_back(data_.rowType[i] == 'L' ? -COIN_DBL_MAX : data_.rhs[i]);
    rowUpper.push_back(data_.rowType[i] == 'G' ? COIN_DBL_MAX : data_.rhs[i]);
  }
  simplex_.loadProblem(int(columns_.size()), int(rows_.size()), start.data(), row.data(), value.data(),
                       lower.data(), upper.data(), nullptr, rowLower.data(), rowUpper.data());
}

void LinearRows::findProof() {
  proof_.clear();
  // The caller owns the array that Clp returns, which is null if there is no ray.
  const std::unique_ptr<double[]> ray(simplex_.infeasibilityRay());
  if (ray) proof_ = proofFrom(ray.get(), 1);
  // The multipliers may come with either sign, so the opposite one is tried when the first proves
  // nothing.
  if (ray && proof_.empty()) proof_ = proofFrom(ray.get(), -1);
}

// Compares the most that the multiplied rows allow for their sum with the least that the column
// bounds allow. For x <= 3 with multiplier 1 and x >= 5, most is 3 and least is 5: a contradiction
// of the row and the lower bound.
std::vector<int> LinearRows::proofFrom(const double* ray, double sign) const {
  const size_t rows = rows_.size();
  double largest = 0, most = 0, least = 0, scale = 0;
  for (size_t i = 0; i < rows; ++i) largest = std::max(largest, std::fabs(ray[i]));
  std::vector<int> proof;
  std::vector<double> multipliers(rows);
  for (size_t i = 0; i < rows; ++i) {
    double y = sign * ray[i];
    if (std::fabs(y) <= 1e-9 * largest) continue;
    // A positive multiplier uses the row's upper limit and a negative one its lower, so each
    // product caps its share of the sum. If that side is open, there is no cap and no proof.
    double limit = y > 0 ? simplex_.rowUpper()[i] : simplex_.rowLower()[i];
    if (isInfinite(limit)) return {};
    most += y * limit;
    scale += std::fabs(y * limit);
    multipliers[i] = y;
    proof.push_back(rows_[i]);
  }
  const CoinPackedMatrix& matrix = *simplex_.matrix();
  for (size_t j = 0; j < columns_.size(); ++j) {
    double sum = 0, size = 0;
    for (CoinBigIndex k = matrix.getVectorFirst(int(j)); k < matrix.getVectorLast(int(j)); ++k) {
      double term = multipliers[matrix.getIndices()[k]] * matrix.getElements()[k];
      sum += term, size += std::fabs(term);
    }
    // Terms that cancel but for rounding count as zero; otherwise a meaningless remainder would
    // call for a bound.
    if (std::fabs(sum) <= 1e-10 * size) continue;
    double limit = sum > 0 ? simplex_.columnLower()[j] : simplex_.columnUpper()[j];
    if (isInfinite(limit)) return {};
    least += sum * limit;
    scale += std::fabs(sum * limit);
    proof.push_back(sum > 0 ? number_.lower(columns_[j]) : number_.upper(columns_[j]));
  }
  // The gap must stand out from rounding in the sums, so it is measured against the size of their
  // terms.
  return least - most > 1e-9 * scale ? proof : std::vector<int>();
}

// Reads the limits in the solver, not those in the model, so dropped members aren't listed.
std::vector<int> LinearRows::everyMember() const {
  std::vector<int> members;
  for (size_t i = 0; i < rows_.size(); ++i)
    if (!isInfinite(simplex_.rowLower()[i]) || !isInfinite(simplex_.rowUpper()[i]))
      members.push_back(rows_[i]);
  for (size_t j = 0; j < columns_.size(); ++j) {
    if (!isInfinite(simplex_.columnLower()[j])) members.push_back(number_.lower(columns_[j]));
    if (!isInfinite(simplex_.columnUpper()[j])) members.push_back(number_.upper(columns_[j]));
  }
  return members;
}

void LinearRows::setLimit(int member, bool holds) {
  if (number_.isRow(member)) {
    if (localRow_[member] < 0) return;
    char type = data_.rowType[member];
    simplex_.setRowBounds(localRow_[member], holds && type != 'L' ? data_.rhs[member] : -COIN_DBL_MAX,
                          holds && type != 'G' ? data_.rhs[member] : COIN_DBL_MAX);
    return;
  }
  int column = number_.column(member), local = localColumn_[column];
  // A column that is in none of the rows has no bounds here to set.
  if (local < 0) return;
  if (number_.isUpper(member))
    simplex_.setColumnUpper(local, holds ? solverBound(data_.upper[column]) : COIN_DBL_MAX);
  else
    simplex_.setColumnLower(local, holds ? solverBound(data_.lower[column]) : -COIN_DBL_MAX);
}

// Gleeson and Ryan's method: each vertex of the polyhedron of Farkas multipliers, with which the members add
// up to a contradiction 0 <= -s, gives an irreducible set. So one linear program finds one.
std::vector<int> irreducibleProof(const ModelData& data, const std::vector<int>& members,
                                  ConflictSearch& search) {
  const MemberNumbers number{data.rows};
  // The rows of the program: one for each column of the model that occurs, one for the right-hand sides.
  std::vector<int> localColumn(data.columns, -1), localRow(data.rows, -1);
  std::vector<std::vector<std::pair<int, double>>> entries;
  int count = 0;
  for (int member : members)
    if (number.isRow(member)) localRow[member] = count++;
  entries.resize(count);
  // Starts again, now to number the columns that occur; the final count is also the number of the
  // program's last row, for the right-hand sides.
  count = 0;
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      int row = localRow[data.matrix.row[k]];
      if (row < 0) continue;
      if (localColumn[j] < 0) localColumn[j] = count++;
      entries[row].emplace_back(localColumn[j], data.matrix.value[k]);
    }

  std::vector<CoinBigIndex> start{0};
  std::vector<int> row, owner;
  std::vector<double> value;
  double size = 0;
  // Adds one nonnegative variable for an inequality in the form "at most"; a sign of -1 turns "at
  // least" around.
  auto addMultiplier = [&](int member, double sign, const std::vector<std::pair<int, double>>& terms,
                           double rhs) {
    for (auto [column, coefficient] : terms) {
      row.push_back(column);
      value.push_back(sign * coefficient);
    }
    row.push_back(count);
    value.push_back(sign * rhs);
    size += std::fabs(rhs);
    start.push_back(CoinBigIndex(row.size()));
    owner.push_back(member);
  };
  for (int member : members) {
    if (number.isRow(member)) {
      // An equality gets two multipliers, one for each direction.
      if (data.rowType[member] != 'G') addMultiplier(member, 1, entries[localRow[member]], data.rhs[member]);
      if (data.rowType[member] != 'L') addMultiplier(member, -1, entries[localRow[member]], data.rhs[member]);
    } else if (int j = number.column(member); localColumn[j] >= 0) {
      bool upper = number.isUpper(member);
      addMultiplier(member, upper ? 1 : -1, {{localColumn[j], 1}}, upper ? data.upper[j] : data.lower[j]);
    }
  }
  // Each column's terms must cancel to 0. The costs of 1 keep the sum of the multipliers small.
  // For x <= 3 and x >= 5, the last right-hand side is -8, and 3y - 5y = -8 gives both the
  // multiplier 4.
  std::vector<double> rhs(count + 1), cost(owner.size(), 1);
  // Any contradiction will do; one of the size of the limits keeps the multipliers well above the tolerances.
  rhs[count] = -std::max(size, 1.0);
  ClpSimplex simplex;
  simplex.loadProblem(int(owner.size()), count + 1, start.data(), row.data(), value.data(), nullptr, nullptr,
                      cost.data(), rhs.data(), rhs.data());
  std::vector<int> proof;
  if (search.solve(simplex, ConflictSearch::Method::Dual) != ConflictSearch::Outcome::Optimal) return proof;
  const double* multipliers = simplex.primalColumnSolution();
  const double largest = *std::max_element(multipliers, multipliers + owner.size());
  // Multipliers that are tiny beside the largest count as zero. The two of an equality are
  // neighbours, so a look at the last entry is enough to list the row once.
  for (size_t k = 0; k < owner.size(); ++k)
    if (multipliers[k] > 1e-9 * largest && (proof.empty() || proof.back() != owner[k]))
      proof.push_back(owner[k]);
  return proof;
}

}  // namespace karst::nimba
