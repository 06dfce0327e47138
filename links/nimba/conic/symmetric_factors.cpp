#include "links/nimba/conic/symmetric_factors.h"

#include <dmumps_c.h>

#include <algorithm>
#include <cmath>
#include <numeric>

namespace karst::nimba {
namespace {

constexpr double SPARSE_WORK = 2000;  // operations for each row, up to which blocks don't pay
// What takes the place of smaller pivots, or those of the wrong sign.
constexpr double SMALLEST_PIVOT = 1e-13, REPLACEMENT_PIVOT = 1e-7, SMALLEST_BLOCK_PIVOT = 1e-8;

enum Job { BEGIN = -1, END = -2, ANALYSE = 1, FACTORIZE = 2, SOLVE = 3 };

constexpr int SYMMETRIC = 2;    // of any sign
constexpr int ALONE = -987654;  // the library's mark for "no other process"
constexpr int MINIMUM_DEGREE = 6, AUTOMATIC_ORDER = 7;
constexpr double LARGE_WORK = 1e8, MUCH_FILL = 2;  // from here on, a better order is worth its search
constexpr int MOST_MEMORY_GROWTH = 10;             // doublings of what the analysis has estimated

}  // namespace

struct SymmetricFactors::Blocks {
  Blocks(int size, std::vector<int> givenRows, std::vector<int> givenColumns)
      : rows(std::move(givenRows)), columns(std::move(givenColumns)) {
    for (int& row : rows) ++row;
    for (int& column : columns) ++column;
    state.sym = SYMMETRIC;
    state.par = 1;
    state.comm_fortran = ALONE;
    run(BEGIN);
    std::fill_n(state.icntl, 4, 0);  // no output
    state.n = size;
    state.nnz = static_cast<MUMPS_INT8>(rows.size());
    state.irn = rows.data();
    state.jcn = columns.data();
    state.cntl[0] = 0;                     // no numerical pivoting,
    state.cntl[3] = SMALLEST_BLOCK_PIVOT;  // but smaller pivots are replaced by this
    state.icntl[5] = state.icntl[7] = 0;
    state.icntl[6] = MINIMUM_DEGREE;
  }
  ~Blocks() { run(END); }

  bool run(int job) {
    state.job = job;
    dmumps_c(&state);
    return state.infog[0] >= 0;
  }
  bool lacksMemory() const { return state.infog[0] == -8 || state.infog[0] == -9; }

  std::vector<int> rows, columns;  // counted from 1
  DMUMPS_STRUC_C state{};
};

SymmetricFactors::SymmetricFactors(const std::vector<int>& rows, const std::vector<int>& columns,
                                   std::vector<bool> isPositive)
    : values(rows.size()),
      size_(static_cast<int>(isPositive.size())),
      rows_(rows),
      columns_(columns),
      isPositive_(std::move(isPositive)) {}

SymmetricFactors::~SymmetricFactors() = default;

bool SymmetricFactors::factorize() {
  if (!blocks_ && !sparse_ && !plan()) return false;
  if (sparse_) {
    factorizeSparse();
    return true;
  }
  blocks_->state.a = values.data();
  for (int growth = 0; !blocks_->run(FACTORIZE); ++growth) {
    if (!blocks_->lacksMemory() || growth == MOST_MEMORY_GROWTH) return false;
    blocks_->state.icntl[13] *= 2;
  }
  return true;
}

int SymmetricFactors::negativePivots() const {
  return sparse_ ? sparse_->negativePivots : blocks_->state.infog[11];
}

bool SymmetricFactors::solve(std::vector<double>& rhs) {
  if (sparse_) {
    solveSparse(rhs);
  } else {
    blocks_->state.rhs = rhs.data();
    if (!blocks_->run(SOLVE)) return false;
  }
  return std::all_of(rhs.begin(), rhs.end(), [](double v) { return std::isfinite(v); });
}

bool SymmetricFactors::plan() {
  blocks_ = std::make_unique<Blocks>(size_, rows_, columns_);
  DMUMPS_STRUC_C& state = blocks_->state;
  if (!blocks_->run(ANALYSE)) return false;
  const double work = state.rinfog[0];
  if (work <= SPARSE_WORK * size_) {
    std::vector<int> placeOf(state.sym_perm, state.sym_perm + size_);
    for (int& place : placeOf) --place;
    blocks_.reset();
    planSparse(std::move(placeOf));
    return true;
  }
  if (work <= LARGE_WORK || state.infog[19] <= MUCH_FILL * static_cast<double>(state.nnz)) return true;
  state.icntl[6] = AUTOMATIC_ORDER;
  return blocks_->run(ANALYSE);
}

void SymmetricFactors::planSparse(std::vector<int> placeOf) {
  sparse_ = std::make_unique<Sparse>();
  Sparse& s = *sparse_;
  s.placeOf = std::move(placeOf);
  s.start.assign(size_ + 1, 0);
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
void SymmetricFactors::factorizeSparse() {
  Sparse& s = *sparse_;
  std::vector<int> end(s.first.begin(), s.first.end() - 1), seen(size_, -1), path(size_), pattern(size_);
  std::vector<double> row(size_);
  s.negativePivots = 0;
  for (int i = 0; i < size_; ++i) {
    int top = size_;
    seen[i] = i;
    for (int k = s.start[i]; k < s.start[i + 1]; ++k) {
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
      for (int k = s.first[j]; k < end[j]; ++k) row[s.row[k]] -= s.factor[k] * value;
      const double factor = value / s.diagonal[j];
      pivot -= factor * value;
      s.row[end[j]] = i;
      s.factor[end[j]++] = factor;
    }
    s.negativePivots += pivot < 0;
    s.diagonal[i] = s.sign[i] * pivot > SMALLEST_PIVOT ? pivot : s.sign[i] * REPLACEMENT_PIVOT;
  }
}

void SymmetricFactors::solveSparse(std::vector<double>& rhs) const {
  const Sparse& s = *sparse_;
  std::vector<double> x(size_);
  for (int i = 0; i < size_; ++i) x[s.placeOf[i]] = rhs[i];
  for (int j = 0; j < size_; ++j)
    for (int k = s.first[j]; k < s.first[j + 1]; ++k) x[s.row[k]] -= s.factor[k] * x[j];
  for (int j = size_ - 1; j >= 0; --j) {
    x[j] /= s.diagonal[j];
    for (int k = s.first[j]; k < s.first[j + 1]; ++k) x[j] -= s.factor[k] * x[s.row[k]];
  }
  for (int i = 0; i < size_; ++i) rhs[i] = x[s.placeOf[i]];
}

}  // namespace karst::nimba
