/*
 * Declares the Fortran routines for dense matrices and wraps the two-step call that many of them
 * need. Fortran takes every argument by address, hence the pointers even for sizes and option
 * letters. The leading dimension after each matrix is the distance between the starts of
 * neighbouring columns. withWork supplies the work array, and findEigenvectors shows its use: the
 * lambda passes on the three arguments that withWork provides and captures the rest.
 */
#pragma once

#include <algorithm>
#include <vector>

// The routines of LAPACK and BLAS that the library calls; matrices stand column by column.
extern "C" {
void dgemm_(const char* transposeA, const char* transposeB, const int* m, const int* n, const int* k,
            const double* alpha, const double* a, const int* lda, const double* b, const int* ldb,
            const double* beta, double* c, const int* ldc);
void dtrmm_(const char* side, const char* uplo, const char* transpose, const char* diagonal, const int* m,
            const int* n, const double* alpha, const double* a, const int* lda, double* b, const int* ldb);
void dtrsm_(const char* side, const char* uplo, const char* transpose, const char* diagonal, const int* m,
            const int* n, const double* alpha, const double* a, const int* lda, double* b, const int* ldb);
void dsymm_(const char* side, const char* uplo, const int* m, const int* n, const double* alpha,
            const double* a, const int* lda, const double* b, const int* ldb, const double* beta, double* c,
            const int* ldc);
void dsyr2k_(const char* uplo, const char* transpose, const int* n, const int* k, const double* alpha,
             const double* a, const int* lda, const double* b, const int* ldb, const double* beta, double* c,
             const int* ldc);
void dgeev_(const char* left, const char* right, const int* n, double* a, const int* lda, double* re,
            double* im, double* vl, const int* ldvl, double* vr, const int* ldvr, double* work,
            const int* lwork, int* info);
// jpvt is read as well as written: a nonzero entry moves that column to the front, so clear it to
// leave the pivoting free.
void dgelsy_(const int* m, const int* n, const int* nrhs, double* a, const int* lda, double* b,
             const int* ldb, int* jpvt, const double* rcond, int* rank, double* work, const int* lwork,
             int* info);
void dsyev_(const char* job, const char* uplo, const int* n, double* a, const int* lda, double* w,
            double* work, const int* lwork, int* info);
void dsyevd_(const char* job, const char* uplo, const int* n, double* a, const int* lda, double* w,
             double* work, const int* lwork, int* iwork, const int* liwork, int* info);
void dgesdd_(const char* job, const int* m, const int* n, double* a, const int* lda, double* s, double* u,
             const int* ldu, double* vt, const int* ldvt, double* work, const int* lwork, int* iwork,
             int* info);
// Expects in b the Cholesky factor from dpotrf_, with the same uplo, not the matrix itself.
void dsygst_(const int* kind, const char* uplo, const int* n, double* a, const int* lda, const double* b,
             const int* ldb, int* info);
void dpotrf_(const char* uplo, const int* n, double* a, const int* lda, int* info);
void dtrtri_(const char* uplo, const char* diagonal, const int* n, double* a, const int* lda, int* info);
// Takes the factor that dpotrf_ left in a and fills only the triangle named by uplo.
void dpotri_(const char* uplo, const int* n, double* a, const int* lda, int* info);
void dgetrf_(const int* m, const int* n, double* a, const int* lda, int* pivots, int* info);
// Needs both the factors and the pivots that dgetrf_ left.
void dgetri_(const int* n, double* a, const int* lda, const int* pivots, double* work, const int* lwork,
             int* info);
void dgeqrf_(const int* m, const int* n, double* a, const int* lda, double* tau, double* work,
             const int* lwork, int* info);
// Builds the orthogonal factor from the reflectors that dgeqrf_ left in a and tau; copy the
// triangular factor out first, since a is overwritten.
void dorgqr_(const int* m, const int* n, const int* k, double* a, const int* lda, const double* tau,
             double* work, const int* lwork, int* info);
// Has no lwork, so it doesn't fit withWork: the caller sizes both work arrays. It needs the
// factors from dgetrf_ and the norm of the matrix before factoring.
void dgecon_(const char* norm, const int* n, const double* a, const int* lda, const double* anorm,
             double* rcond, double* work, int* iwork, int* info);
}

namespace karst::nimba {

// LAPACK tells the best size of its work array when asked with size -1: `call(work, size, info)` runs twice.
template <class Call>
int withWork(Call call) {
  double best = 0;
  int query = -1, info = 0;
  call(&best, &query, &info);
  // A refused argument already shows in the query; the real run is skipped then.
  if (info) return info;
  // The size comes back as a double in the first work element. At least one element keeps the
  // array valid where the answer is 0.
  std::vector<double> work(std::max<size_t>(1, size_t(best)));
  int size = int(work.size());
  call(work.data(), &size, &info);
  return info;
}

// Replaces a symmetric matrix, given by its lower triangle, by its eigenvectors. The eigenvalues ascend.
inline bool findEigenvectors(std::vector<double>& matrix, std::vector<double>& values) {
  // The length of `values` sets the order, so the caller sizes it beforehand; `matrix` must hold
  // order * order elements.
  const int order = static_cast<int>(values.size());
  // The least integer work space that dsyevd_ accepts when it computes vectors: 23 for order 4. As
  // it is known, only the other array is asked for.
  std::vector<int> places(3 + 5 * order);
  const int placesCount = static_cast<int>(places.size());
  return withWork([&](double* work, int* length, int* info) {
           dsyevd_("V", "L", &order, matrix.data(), &order, values.data(), work, length, places.data(),
                   &placesCount, info);
         }) == 0;
}

}  // namespace karst::nimba
