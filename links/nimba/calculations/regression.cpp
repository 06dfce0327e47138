// Ordinary least squares with the usual statistics.
#include <algorithm>
#include <boost/math/distributions/fisher_f.hpp>
#include <cmath>
#include <vector>

#include "links/nimba/lapack.h"
#include "links/nimba/runs/guarded_call.h"

namespace {

bool allFinite(const double* values, size_t count) {
  return std::all_of(values, values + count, [](double v) { return std::isfinite(v); });
}

// Solves min |y - x b| for a matrix column by column; false when its columns are linearly dependent.
bool leastSquares(int n, int columns, std::vector<double> x, std::vector<double> y, std::vector<double>& b) {
  // Each column is scaled to length 1, so that the rank test doesn't depend on the units of the
  // variables. `x` and `y` are copies because this and dgelsy_ overwrite them.
  std::vector<double> lengths(columns);
  for (int j = 0; j < columns; ++j) {
    double* column = x.data() + size_t(j) * n;
    // hypot adds up the length without squares that overflow or underflow.
    for (int i = 0; i < n; ++i) lengths[j] = std::hypot(lengths[j], column[i]);
    if (lengths[j] == 0) return false;
    for (int i = 0; i < n; ++i) column[i] /= lengths[j];
  }
  // Zeros leave dgelsy_ free to exchange all columns.
  std::vector<int> pivots(columns);
  // Columns count as dependent when the estimated condition number exceeds 1e13.
  const double condition = 1e-13;
  const int one = 1;
  int rank = 0;
  const int info = karst::nimba::withWork([&](double* work, const int* size, int* result) {
    dgelsy_(&n, &columns, &one, x.data(), &n, y.data(), &n, pivots.data(), &condition, &rank, work, size,
            result);
  });
  if (info || rank < columns) return false;
  b.resize(columns);
  // Takes back the scaling: 5 for a column of length 10 means a coefficient of 0.5 for the
  // original one. dgelsy_ has already undone its column exchanges.
  for (int j = 0; j < columns; ++j) b[j] = y[j] / lengths[j];
  return true;
}

int regress(int n, int p, const double* y, const double* x, double* coefficients, double* intercept,
            double* residuals, double* statistics) {
  if (n < 1 || p < 1 || !y || !x || !coefficients || !allFinite(y, n) || !allFinite(x, size_t(n) * p))
    return NB_ERR_ARGUMENT;
  // The pointer decides about the model too: null means a fit through the origin, not just an
  // intercept that isn't reported.
  int columns = p + (intercept ? 1 : 0);
  // More unknowns than observations have no unique solution. This also ensures that `y` has room
  // for the solution that dgelsy_ writes over it.
  if (columns > n) return NB_ERR_NUMERIC;
  // Filled with ones because the loop below leaves the last column alone, and that is the
  // intercept's. The loop turns the caller's rows into columns.
  std::vector<double> matrix(size_t(n) * columns, 1.0), solution;
  for (int j = 0; j < p; ++j)
    for (int i = 0; i < n; ++i) matrix[size_t(j) * n + i] = x[size_t(i) * p + j];
  if (!leastSquares(n, columns, matrix, {y, y + n}, solution)) return NB_ERR_NUMERIC;

  std::copy_n(solution.begin(), p, coefficients);
  if (intercept) *intercept = solution[p];
  double mean = 0, unexplained = 0, total = 0;
  if (intercept)
    for (int i = 0; i < n; ++i) mean += y[i] / n;
  for (int i = 0; i < n; ++i) {
    double fitted = 0;
    // `matrix` is still unscaled, since leastSquares worked on a copy, and so matches the rescaled
    // coefficients.
    for (int j = 0; j < columns; ++j) fitted += matrix[size_t(j) * n + i] * solution[j];
    double residual = y[i] - fitted;
    if (residuals) residuals[i] = residual;
    unexplained += residual * residual;
    total += (y[i] - mean) * (y[i] - mean);
  }
  if (!statistics) return 0;

  // Without an intercept the model is compared with y = 0, with one against the mean of y.
  int freedom = n - columns;
  // Rounding can push the difference slightly below 0.
  double explained = std::max(0.0, total - unexplained), variance = freedom > 0 ? unexplained / freedom : 0;
  double f = 0, pValue = 1;
  if (freedom > 0 && explained > 0) {
    // A perfect fit has no variance to divide by, so F is capped at 1e30.
    f = variance > 0 ? std::min(explained / p / variance, 1e30) : 1e30;
    // The complement gives the upper tail directly; 1 - cdf would lose small probabilities to
    // rounding.
    pValue = cdf(complement(boost::math::fisher_f(p, freedom), f));
  }
  // R squared, F, its p-value and the residual variance. With an intercept, x = 1, 2, 3 and y = 1,
  // 3, 2 give a slope of 0.5, an unexplained 1.5 of 2 in total, and so 0.25, F = 0.5 / 1.5 = 0.33
  // and a variance of 1.5. A constant y has a total of 0 and counts as explained.
  statistics[0] = total > 0 ? explained / total : 1;
  statistics[1] = f;
  statistics[2] = pValue;
  statistics[3] = variance;
  return 0;
}

}  // namespace

extern "C" int NBregress(int n, int p, const double* y, const double* x, double* coefficients,
                         double* intercept, double* residuals, double* statistics) {
  return karst::nimba::guardedCall(
      [&] { return regress(n, p, y, x, coefficients, intercept, residuals, statistics); });
}
