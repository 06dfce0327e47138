#include "links/nimba/conic/symmetric_factors.h"

#include <dmumps_c.h>

#include <algorithm>
#include <cmath>

namespace karst::nimba {
namespace {

enum Job { BEGIN = -1, END = -2, ANALYSE = 1, FACTORIZE = 2, SOLVE = 3 };

constexpr int SYMMETRIC = 2;    // of any sign
constexpr int ALONE = -987654;  // the library's mark for "no other process"
constexpr double SMALLEST_PIVOT = 1e-8;
constexpr int MINIMUM_DEGREE = 6, AUTOMATIC_ORDER = 7;
constexpr double LARGE_WORK = 1e8, MUCH_FILL = 2;  // from here on, a better order is worth its search
constexpr int MOST_MEMORY_GROWTH = 10;             // doublings of what the analysis has estimated

bool wantsMoreMemory(int error) {
  return error == -8 || error == -9;
}

}  // namespace

struct SymmetricFactors::Solver {
  DMUMPS_STRUC_C state{};
};

SymmetricFactors::SymmetricFactors(int size, const std::vector<int>& rows, const std::vector<int>& columns)
    : values(rows.size()), rows_(rows), columns_(columns), solver_(std::make_unique<Solver>()) {
  for (int& row : rows_) ++row;
  for (int& column : columns_) ++column;
  DMUMPS_STRUC_C& state = solver_->state;
  state.sym = SYMMETRIC;
  state.par = 1;
  state.comm_fortran = ALONE;
  run(BEGIN);
  std::fill_n(state.icntl, 4, 0);  // no output
  state.n = size;
  state.nnz = static_cast<MUMPS_INT8>(rows_.size());
  state.irn = rows_.data();
  state.jcn = columns_.data();
}

SymmetricFactors::~SymmetricFactors() {
  run(END);
}

bool SymmetricFactors::run(int job) {
  solver_->state.job = job;
  dmumps_c(&solver_->state);
  return solver_->state.infog[0] >= 0;
}

bool SymmetricFactors::takeAnyPivots(std::vector<int>& placeOf, double& work) {
  DMUMPS_STRUC_C& state = solver_->state;
  state.a = values.data();
  state.cntl[0] = 0;               // no numerical pivoting,
  state.cntl[3] = SMALLEST_PIVOT;  // but smaller pivots are replaced by this
  state.icntl[5] = state.icntl[7] = 0;
  state.icntl[6] = MINIMUM_DEGREE;
  if (!run(ANALYSE)) return false;
  work = state.rinfog[0];
  placeOf.assign(state.sym_perm, state.sym_perm + state.n);
  for (int& place : placeOf) --place;
  if (work > LARGE_WORK && state.infog[19] > MUCH_FILL * static_cast<double>(state.nnz)) {
    state.icntl[6] = AUTOMATIC_ORDER;
    if (!run(ANALYSE)) return false;
  }
  analysed_ = true;
  return true;
}

bool SymmetricFactors::factorize() {
  DMUMPS_STRUC_C& state = solver_->state;
  state.a = values.data();
  if (!analysed_ && !run(ANALYSE)) return false;
  analysed_ = true;
  for (int growth = 0; !run(FACTORIZE); ++growth) {
    if (!wantsMoreMemory(state.infog[0]) || growth == MOST_MEMORY_GROWTH) return false;
    state.icntl[13] *= 2;
  }
  return true;
}

int SymmetricFactors::negativePivots() const {
  return solver_->state.infog[11];
}

bool SymmetricFactors::solve(std::vector<double>& rhs) {
  solver_->state.rhs = rhs.data();
  return run(SOLVE) && std::all_of(rhs.begin(), rhs.end(), [](double v) { return std::isfinite(v); });
}

}  // namespace karst::nimba
