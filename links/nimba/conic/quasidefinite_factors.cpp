/*
 * Factorizes a symmetric matrix whose pivots have known signs into L D L', and solves with it. The
 * first `factorize` plans: it gets an order of the rows and an estimate of the work, and either
 * keeps the block factors or builds the pattern of L for a plain sparse method. Later calls reuse
 * that choice with new numbers in `values`, one for each entry given to the constructor. `solve`
 * needs a successful `factorize` before it.
 */
#include "links/nimba/conic/quasidefinite_factors.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace karst::nimba {
namespace {

constexpr double SPARSE_WORK = 2000;  // operations for each row, up to which blocks don't pay
constexpr double SMALLEST_PIVOT =
    1e-13;  // and what takes the place of smaller ones, or those of the wrong sign
constexpr double REPLACEMENT_PIVOT = 1e-7;

}  // namespace

// Members are initialised in the order of their declaration, so size_ has to stand before
// isPositive_, whose move empties the parameter.
QuasidefiniteFactors::QuasidefiniteFactors(const std::vector<int>& rows, const std::vector<int>& columns,
                                           std::vector<bool> isPositive)
    : values(rows.size()),
      size_(static_cast<int>(isPositive.size())),
      rows_(rows),
      columns_(columns),
      isPositive_(std::move(isPositive)) {}

bool QuasidefiniteFactors::factorize() {
  if (!blocks_ && !sparse_ && !plan()) return false;
  if (sparse_) {
    factorizeSparse();
    return true;
  }
  // Lends the numbers to the block factors without copying, and takes them back even if these
  // fail.
  blocks_->values.swap(values);
  const bool done = blocks_->factorize();
  blocks_->values.swap(values);
  return done;
}

bool QuasidefiniteFactors::solve(std::vector<double>& rhs) {
  if (!sparse_) return blocks_->solve(rhs);
  solveSparse(rhs);
  return std::all_of(rhs.begin(), rhs.end(), [](double v) { return std::isfinite(v); });
}

bool QuasidefiniteFactors::plan() {
  blocks_ = std::make_unique<SymmetricFactors>(size_, rows_, columns_);
  std::vector<int> placeOf;
  double work = 0;
  if (!blocks_->takeAnyPivots(placeOf, work)) return false;
  // For 1000 rows, blocks are kept from above 2 million operations.
  if (work > SPARSE_WORK * size_) return true;
  blocks_.reset();
  planSparse(std::move(placeOf));
  return true;
}

void QuasidefiniteFactors::planSparse(std::vector<int> placeOf) {
  sparse_ = std::make_unique<Sparse>();
  Sparse& s = *sparse_;
  s.placeOf = std::move(placeOf);
  s.start.assign(size_ + 1, 0);
  // In the new order an entry may land above the diagonal; the larger place as row and the smaller
  // as column bring it back to the lower triangle.
  const auto rowOf = [&](size_t e) { return std::max(s.placeOf[rows_[e]], s.placeOf[columns_[e]]); };
  for (size_t e = 0; e < rows_.size(); ++e) ++s.start[rowOf(e) + 1];
  std::partial_sum(s.start.begin(), s.start.end(), s.start.begin());
  s.column.resize(rows_.size());
  s.entry.resize(rows_.size());
  std::vector<int> next(s.start.begin(), s.start.end() - 1);
  for (size_t e = 0; e < rows_.size(); ++e) {
    const int place = next[rowOf(e)]++;
    s.column[place] = std::min(s.placeOf[rows_[e]], s.placeOf[columns_[e]]);
    s.entry[place] = static_cast<int>(e);
  }

  // Row i of L has entries where paths of parents lead from its entries in the matrix up to i.
  s.parent.assign(size_, -1);
  s.first.assign(size_ + 1, 0);
  std::vector<int> seen(size_, -1);
  for (int i = 0; i < size_; ++i) {
    seen[i] = i;
    // Entries (1,0) and (2,0) make 1 the parent of 0; row 2 then goes from 0 to 1, which adds the
    // new entry (2,1). Marking with i ends paths at i itself or where an earlier one passed.
    for (int k = s.start[i]; k < s.start[i + 1]; ++k)
      for (int j = s.column[k]; seen[j] != i; j = s.parent[j]) {
        if (s.parent[j] < 0) s.parent[j] = i;
        ++s.first[j + 1];
        seen[j] = i;
      }
  }
  std::partial_sum(s.first.begin(), s.first.end(), s.first.begin());
  s.row.resize(s.first.back());
  s.factor.resize(s.first.back());
  s.diagonal.resize(size_);
  s.sign.resize(size_);
  for (int i = 0; i < size_; ++i) s.sign[s.placeOf[i]] = isPositive_[i] ? 1 : -1;
}

// Row by row: each is solved for with those above it.
void QuasidefiniteFactors::factorizeSparse() {
  Sparse& s = *sparse_;
  std::vector<int> end(s.first.begin(), s.first.end() - 1), seen(size_, -1), path(size_), pattern(size_);
  std::vector<double> row(size_);
  for (int i = 0; i < size_; ++i) {
    // The pattern is filled from its end, each path ahead of those before it, so that a column
    // comes before its parents. Elimination below relies on that order.
    int top = size_;
    seen[i] = i;
    for (int k = s.start[i]; k < s.start[i + 1]; ++k) {
      // Adds, since several entries may share a place.
      row[s.column[k]] += values[s.entry[k]];
      int length = 0;
      for (int j = s.column[k]; seen[j] != i; j = s.parent[j]) {
        path[length++] = j;
        seen[j] = i;
      }
      while (length > 0) pattern[--top] = path[--length];
    }
    double pivot = row[i];
    row[i] = 0;
    for (; top < size_; ++top) {
      const int j = pattern[top];
      const double value = row[j];
      row[j] = 0;
      // Column j holds only rows above i so far; its entry for row i is appended afterwards.
      for (int k = s.first[j]; k < end[j]; ++k) row[s.row[k]] -= s.factor[k] * value;
      const double factor = value / s.diagonal[j];
      pivot -= factor * value;
      s.row[end[j]] = i;
      s.factor[end[j]++] = factor;
    }
    // An expected positive pivot of 1e-15, or of -3, becomes 1e-7. NaN fails the comparison too
    // and is replaced.
    s.diagonal[i] = s.sign[i] * pivot > SMALLEST_PIVOT ? pivot : s.sign[i] * REPLACEMENT_PIVOT;
  }
}

void QuasidefiniteFactors::solveSparse(std::vector<double>& rhs) const {
  const Sparse& s = *sparse_;
  std::vector<double> x(size_);
  for (int i = 0; i < size_; ++i) x[s.placeOf[i]] = rhs[i];
  for (int j = 0; j < size_; ++j)
    for (int k = s.first[j]; k < s.first[j + 1]; ++k) x[s.row[k]] -= s.factor[k] * x[j];
  // Goes backwards, so that the rows below j are final when they are subtracted.
  for (int j = size_ - 1; j >= 0; --j) {
    x[j] /= s.diagonal[j];
    for (int k = s.first[j]; k < s.first[j + 1]; ++k) x[j] -= s.factor[k] * x[s.row[k]];
  }
  for (int i = 0; i < size_; ++i) rhs[i] = x[s.placeOf[i]];
}

}  // namespace karst::nimba
