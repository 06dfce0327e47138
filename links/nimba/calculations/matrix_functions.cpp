// Dense matrix functions over LAPACK. Callers hand over matrices row by row; LAPACK reads them column by
// column, that is, transposed, which each function below puts to use or undoes.
#include <algorithm>
#include <cctype>
#include <cmath>
#include <limits>
#include <vector>

#include "links/nimba/lapack.h"
#include "links/nimba/runs/guarded_call.h"

namespace {

using karst::nimba::withWork;
using Matrix = std::vector<double>;

// Widened before the multiplication, because the product can exceed an int for large matrices.
// With the arguments (column, rows, row) it addresses LAPACK's order by columns.
size_t at(int row, int columns, int column) {
  return size_t(row) * columns + column;
}

// The result can be read in two ways: as the transposed matrix by rows, or as the same matrix by
// columns. It works in both directions, for input as well as for results.
Matrix transposed(int rows, int columns, const double* a) {
  Matrix t(size_t(rows) * columns);
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j < columns; ++j) t[at(j, rows, i)] = a[at(i, columns, j)];
  return t;
}

bool allFinite(size_t count, const double* a) {
  return std::all_of(a, a + count, [](double v) { return std::isfinite(v); });
}

// The sizes and the pointer are tested before the entries, so the scan never starts on a null
// pointer or a negative size.
bool usable(int rows, int columns, const double* a) {
  return rows > 0 && columns > 0 && a && allFinite(size_t(rows) * columns, a);
}

// `error` gets the function's result too.
template <class Body>
int reported(int* error, Body body) {
  // The body returns its code instead of writing it, so argument errors reach `error` as well.
  const int code = karst::nimba::guardedCall(body);
  if (error) *error = code;
  return code;
}

// LAPACK packs a conjugate pair of eigenvectors into two columns: the real and the imaginary part.
void unpackVectors(int n, const Matrix& packed, const Matrix& imaginary, double* re, double* im) {
  for (int j = 0; j < n; ++j) {
    // The two values of a pair stand next to each other, the one with the positive imaginary part
    // first. Its vector is column j plus i times column j + 1; the second vector is the conjugate.
    // Packed columns (1, 0) and (0, 2) thus give (1, 2i) and (1, -2i).
    bool pair = imaginary[j] != 0 && j + 1 < n;
    for (int i = 0; i < n; ++i) {
      double real = packed[at(j, n, i)], other = pair ? packed[at(j + 1, n, i)] : 0;
      if (re) re[at(i, n, j)] = real;
      if (im) im[at(i, n, j)] = other;
      if (pair && re) re[at(i, n, j + 1)] = real;
      if (pair && im) im[at(i, n, j + 1)] = -other;
    }
    // The second column of the pair has been used up as an imaginary part and isn't a vector of
    // its own.
    if (pair) ++j;
  }
}

}  // namespace

extern "C" {

int NBgetEigg(int n, char wanted, const double* a, double* valuesRe, double* valuesIm, double* rightRe,
              double* rightIm, double* leftRe, double* leftIm, int* error) {
  return reported(error, [&]() -> int {
    if (!usable(n, n, a)) return NB_ERR_ARGUMENT;
    bool vectors = std::toupper(static_cast<unsigned char>(wanted)) != 'N';
    bool right = vectors && (rightRe || rightIm), left = vectors && (leftRe || leftIm);
    // Transposed here, as otherwise left and right eigenvectors would change places. Vectors that
    // nobody wants get one element, so that there is still a valid pointer to pass.
    Matrix copy = transposed(n, n, a), re(n), im(n), vr(right ? size_t(n) * n : 1),
           vl(left ? size_t(n) * n : 1);
    int info = withWork([&](double* work, int* size, int* status) {
      dgeev_(left ? "V" : "N", right ? "V" : "N", &n, copy.data(), &n, re.data(), im.data(), vl.data(), &n,
             vr.data(), &n, work, size, status);
    });
    // dgeev_ reports here that the iteration didn't converge; the caller's arrays haven't been
    // touched yet.
    if (info) return NB_ERR_NUMERIC;
    if (valuesRe) std::copy(re.begin(), re.end(), valuesRe);
    if (valuesIm) std::copy(im.begin(), im.end(), valuesIm);
    if (right) unpackVectors(n, vr, im, rightRe, rightIm);
    if (left) unpackVectors(n, vl, im, leftRe, leftIm);
    return NB_OK;
  });
}

int NBgetEigs(int n, char wanted, const double* a, double* values, double* vectors, int* error) {
  return reported(error, [&]() -> int {
    if (!usable(n, n, a) || !values) return NB_ERR_ARGUMENT;
    if (std::toupper(static_cast<unsigned char>(wanted)) == 'N') vectors = nullptr;
    // A symmetric matrix is its own transpose, so a plain copy does. The "U" below is LAPACK's
    // upper triangle, which is the lower one in the caller's order by rows; the entries above the
    // diagonal aren't used.
    Matrix copy(a, a + size_t(n) * n);
    int info = withWork([&](double* work, int* size, int* status) {
      // The eigenvalues go straight to the caller's array, in ascending order.
      dsyev_(vectors ? "V" : "N", "U", &n, copy.data(), &n, values, work, size, status);
    });
    if (info) return NB_ERR_NUMERIC;
    if (vectors) {
      // dsyev_ leaves the vectors in its columns, in the order of the eigenvalues. Transposing
      // makes vector j column j of the caller's matrix too.
      Matrix byRows = transposed(n, n, copy.data());
      std::copy(byRows.begin(), byRows.end(), vectors);
    }
    return NB_OK;
  });
}

int NBgetMatrixCholFactor(int n, char triangle, const double* a, double* factor, int* error) {
  return reported(error, [&]() -> int {
    if (!usable(n, n, a) || !factor) return NB_ERR_ARGUMENT;
    bool upper = std::toupper(static_cast<unsigned char>(triangle)) == 'U';
    int info = 0;
    Matrix copy(a, a + size_t(n) * n);
    // The letters are swapped because the caller's upper triangle is LAPACK's lower one. For 'U'
    // the result satisfies A = U'U: the rows (4, 2) and (2, 5) give (2, 1) and (0, 2).
    dpotrf_(upper ? "L" : "U", &n, copy.data(), &n, &info);
    // A positive result means that a leading minor isn't positive, so the matrix isn't positive
    // definite.
    if (info) return NB_ERR_NOT_CONVEX;
    // dpotrf_ leaves the other triangle as it was in the input, so it has to be set to 0 here.
    for (int i = 0; i < n; ++i)
      for (int j = 0; j < n; ++j) factor[at(i, n, j)] = (upper ? j >= i : j <= i) ? copy[at(i, n, j)] : 0;
    return NB_OK;
  });
}

int NBgetMatrixInverse(int n, const double* a, double* inverse, int* error) {
  return reported(error, [&]() -> int {
    if (!usable(n, n, a) || !inverse) return NB_ERR_ARGUMENT;
    // The inverse of the transposed matrix is the transposed inverse.
    Matrix copy(a, a + size_t(n) * n), work(4 * size_t(n));
    // The 1-norm of the matrix as LAPACK sees it, that is, the largest sum over one of the
    // caller's rows. It has to be taken now, because dgetrf_ overwrites the copy with the factors
    // and dgecon_ needs the norm of the original.
    double norm = 0;
    for (int j = 0; j < n; ++j) {
      double sum = 0;
      for (int i = 0; i < n; ++i) sum += std::fabs(copy[at(j, n, i)]);
      norm = std::max(norm, sum);
    }
    std::vector<int> pivots(n), counts(n);
    int info = 0;
    dgetrf_(&n, &n, copy.data(), &n, pivots.data(), &info);
    // A positive result is a pivot of exactly 0.
    if (info) return NB_ERR_NUMERIC;
    double reciprocal = 0;
    dgecon_("1", &n, copy.data(), &n, &norm, &reciprocal, work.data(), counts.data(), &info);
    // Rounding hides an exactly singular matrix behind a tiny pivot; its "inverse" would be noise.
    if (info || !(reciprocal > std::numeric_limits<double>::epsilon() / 2)) return NB_ERR_NUMERIC;
    info = withWork([&](double* room, int* size, int* status) {
      // Works in place on the factors and needs the pivots to undo the row exchanges.
      dgetri_(&n, copy.data(), &n, pivots.data(), room, size, status);
    });
    if (info) return NB_ERR_NUMERIC;
    std::copy(copy.begin(), copy.end(), inverse);
    return NB_OK;
  });
}

int NBgetMatrixDeterminant(int n, const double* a, double* determinant, int* error) {
  return reported(error, [&]() -> int {
    if (!usable(n, n, a) || !determinant) return NB_ERR_ARGUMENT;
    // Transposing doesn't change a determinant, so the plain copy does.
    Matrix copy(a, a + size_t(n) * n);
    std::vector<int> pivots(n);
    int info = 0;
    dgetrf_(&n, &n, copy.data(), &n, pivots.data(), &info);
    // Only a negative result is an error. A positive one means a pivot of 0, and then 0 is the
    // right determinant.
    if (info < 0) return NB_ERR_NUMERIC;
    // Fraction and exponent apart, so that no partial product overflows.
    double fraction = 1;
    long exponent = 0;
    for (int i = 0; i < n; ++i) {
      int shift = 0;
      // Pivots count from 1, and each one that differs from its own place is a row exchange that
      // flips the sign. For the rows (0, 2) and (3, 0) the diagonal is 2, 3 with one exchange: -2
      // becomes -0.5 with exponent 2, then -1.5 becomes -0.75 with exponent 3 in all, and -0.75 *
      // 8 = -6.
      fraction = std::frexp(fraction * copy[at(i, n, i)] * (pivots[i] == i + 1 ? 1 : -1), &shift);
      exponent += shift;
    }
    *determinant = std::scalbln(fraction, exponent);
    // The determinant itself may be too large for a double even though the partial products
    // weren't.
    if (!std::isfinite(*determinant)) return NB_ERR_NUMERIC;
    return NB_OK;
  });
}

int NBgetMatrixQRFactor(int m, int n, const double* a, double* q, double* r, int* error) {
  return reported(error, [&]() -> int {
    if (!usable(m, n, a)) return NB_ERR_ARGUMENT;
    int reflectors = std::min(m, n);
    // Transposed so that LAPACK factors A itself; factoring the transpose would give a triangular
    // factor on the other side.
    Matrix copy = transposed(m, n, a), tau(reflectors);
    int info = withWork([&](double* work, int* size, int* status) {
      dgeqrf_(&m, &n, copy.data(), &m, tau.data(), work, size, status);
    });
    if (info) return NB_ERR_NUMERIC;
    // dgeqrf_ keeps its reflectors below the diagonal, so only the part from the diagonal on
    // belongs to R. R is m by n, with rows of zeros at the end if m > n.
    if (r)
      for (int i = 0; i < m; ++i)
        for (int j = 0; j < n; ++j) r[at(i, n, j)] = j >= i ? copy[at(j, m, i)] : 0;
    if (q) {
      // Q is the full m by m matrix even where the factorization has fewer reflectors. dorgqr_
      // expects them in the first columns and fills in the others; with n > m the columns beyond m
      // hold only parts of R and are left out.
      Matrix full(size_t(m) * m);
      std::copy_n(copy.begin(), size_t(m) * reflectors, full.begin());
      info = withWork([&](double* work, int* size, int* status) {
        dorgqr_(&m, &m, &reflectors, full.data(), &m, tau.data(), work, size, status);
      });
      if (info) return NB_ERR_NUMERIC;
      Matrix byRows = transposed(m, m, full.data());
      std::copy(byRows.begin(), byRows.end(), q);
    }
    return NB_OK;
  });
}
}
