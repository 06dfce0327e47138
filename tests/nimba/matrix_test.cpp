/*
 * Checks the dense matrix, regression and histogram functions against small cases with known
 * answers. Matrices are flat vectors stored row by row, and results are mostly tested by what
 * defines them: product() multiplies factors or eigenvectors back, and expectNear() compares the
 * entries. This avoids fixing things that a correct routine may choose freely, such as the sign of
 * a vector. Bad input has to come back as a nonzero return code.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "links/nimba/nimba.h"

namespace {

using Matrix = std::vector<double>;

// Multiplies an m by k matrix by a k by n one. The sums rely on the vector starting out as zeros.
Matrix product(int m, int k, int n, const Matrix& a, const Matrix& b) {
  Matrix c(m * n);
  for (int i = 0; i < m; ++i)
    for (int j = 0; j < n; ++j)
      for (int t = 0; t < k; ++t) c[i * n + j] += a[i * k + t] * b[t * n + j];
  return c;
}

void expectNear(const Matrix& expected, const Matrix& actual) {
  ASSERT_EQ(expected.size(), actual.size());
  for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(expected[i], actual[i], 1e-10) << "entry " << i;
}

TEST(Matrix, EigenvectorsBelongToTheirValues) {
  // One real and a pair of complex eigenvalues; not symmetric, so a transposed matrix shows.
  const int n = 3;
  const Matrix a = {0, -2, 1, 1, 0, 0, 0, 0, 5};
  Matrix re(n), im(n), vre(n * n), vim(n * n);
  int error = -1;
  ASSERT_EQ(
      0, NBgetEigg(n, 'R', a.data(), re.data(), im.data(), vre.data(), vim.data(), nullptr, nullptr, &error));
  EXPECT_EQ(0, error);
  Matrix are = product(n, n, n, a, vre), aim = product(n, n, n, a, vim);
  double complexPart = 0;
  for (int j = 0; j < n; ++j) {
    // The eigenvalues are 5 and a pair of plus and minus i times the root of 2. Adding up sizes
    // makes their order irrelevant and shows that the pair was found.
    complexPart += std::fabs(im[j]);
    for (int i = 0; i < n; ++i) {
      double x = vre[i * n + j], y = vim[i * n + j];
      // Column j holds vector j. This is the real part of (re + i im)(x + i y), and the next line
      // is the imaginary part; both must equal the matrix times the vector.
      EXPECT_NEAR(re[j] * x - im[j] * y, are[i * n + j], 1e-10);
      EXPECT_NEAR(re[j] * y + im[j] * x, aim[i * n + j], 1e-10);
    }
  }
  EXPECT_NEAR(2 * std::sqrt(2), complexPart, 1e-10);
}

TEST(Matrix, SymmetricEigenvalues) {
  const Matrix a = {2, 1, 1, 2};
  Matrix values(2), vectors(4);
  int error;
  ASSERT_EQ(0, NBgetEigs(2, 'V', a.data(), values.data(), vectors.data(), &error));
  expectNear({1, 3}, values);
  Matrix image = product(2, 2, 2, a, vectors);
  // The columns are the vectors, so multiplying by the matrix scales the first column by 1 and the
  // second by 3. This holds for either sign of a vector.
  expectNear({vectors[0], 3 * vectors[1], vectors[2], 3 * vectors[3]}, image);
}

TEST(Matrix, FactorsGiveTheMatrixBack) {
  const Matrix a = {4, 2, 2, 5};
  Matrix lower(4);
  int error;
  ASSERT_EQ(0, NBgetMatrixCholFactor(2, 'L', a.data(), lower.data(), &error));
  // Multiplied by its transpose this gives 4, 2, 2, 5. The entry above the diagonal has to be
  // written as zero.
  expectNear({2, 0, 1, 2}, lower);
  // The determinant is 1 - 4 = -3, so the matrix isn't positive definite and has no such factor.
  EXPECT_EQ(2018, NBgetMatrixCholFactor(2, 'L', Matrix{1, 2, 2, 1}.data(), lower.data(), &error));
  EXPECT_NE(0, error);

  const Matrix tall = {1, 2, 3, 4, 5, 7}, wide = {1, 2, 3, 4, 5, 7};
  // The same six numbers are read once as 3 by 2 and once as 2 by 3. In both shapes q is a full m
  // by m matrix.
  for (auto [m, n] : {std::pair(3, 2), std::pair(2, 3)}) {
    Matrix q(m * m), r(m * n);
    ASSERT_EQ(0, NBgetMatrixQRFactor(m, n, tall.data(), q.data(), r.data(), &error));
    expectNear(tall, product(m, m, n, q, r));
    // The first entry of the second row lies below the diagonal and must be exactly zero, not just
    // small.
    EXPECT_EQ(0, r[n]);
    Matrix gram(m * m);
    for (int i = 0; i < m; ++i)
      for (int j = 0; j < m; ++j)
        for (int k = 0; k < m; ++k) gram[i * m + j] += q[k * m + i] * q[k * m + j];
    for (int i = 0; i < m; ++i)
      for (int j = 0; j < m; ++j) EXPECT_NEAR(i == j, gram[i * m + j], 1e-12);
  }
}

TEST(Matrix, InverseAndDeterminant) {
  const Matrix a = {0, 2, 1, 3}, singular = {1, 2, 3, 4, 5, 6, 7, 8, 9};
  Matrix inverse(9);
  double determinant;
  int error;
  ASSERT_EQ(0, NBgetMatrixInverse(2, a.data(), inverse.data(), &error));
  // expectNear() compares sizes too, so the room meant for the 3 by 3 case is cut off first. The
  // leading 0 in the matrix means that elimination has to swap rows.
  inverse.resize(4);
  expectNear({-1.5, 1, 0.5, 0}, inverse);
  ASSERT_EQ(0, NBgetMatrixDeterminant(2, a.data(), &determinant, &error));
  EXPECT_DOUBLE_EQ(-2, determinant);

  inverse.resize(9);
  EXPECT_NE(0, NBgetMatrixInverse(3, singular.data(), inverse.data(), &error));
  // A singular matrix is an error for the inverse but not for the determinant, which is simply
  // zero up to rounding.
  ASSERT_EQ(0, NBgetMatrixDeterminant(3, singular.data(), &determinant, &error));
  EXPECT_NEAR(0, determinant, 1e-12);

  // The partial products pass 1e308, the determinant doesn't.
  const Matrix large = {1e200, 0, 0, 0, 1e200, 0, 0, 0, 1e-200};
  ASSERT_EQ(0, NBgetMatrixDeterminant(3, large.data(), &determinant, &error));
  EXPECT_NEAR(1, determinant / 1e200, 1e-12);
  EXPECT_NE(0, NBgetMatrixInverse(2, Matrix{1, 0, 0, std::nan("")}.data(), inverse.data(), &error));
}

TEST(Regression, WithAndWithoutIntercept) {
  const Matrix x = {1, 2, 3, 4, 5}, y = {2.2, 4.1, 6.2, 7.9, 10.1};
  double b, b0 = 1, statistics[4];
  Matrix residuals(5);
  ASSERT_EQ(0, NBregress(5, 1, y.data(), x.data(), &b, &b0, residuals.data(), statistics));
  EXPECT_NEAR(1.96, b, 1e-12);
  EXPECT_NEAR(0.22, b0, 1e-12);
  EXPECT_NEAR(0.02, residuals[0], 1e-12);
  // The deviations from the means give a slope of 19.6 / 10 = 1.96. Of the total sum of squares
  // 38.46 the line explains 38.416 and leaves 0.044 over 5 - 2 = 3 degrees of freedom. The four
  // statistics are the explained share, the F value, its probability and the error variance.
  EXPECT_NEAR(38.416 / 38.46, statistics[0], 1e-9);
  EXPECT_NEAR(38.416 / (0.044 / 3), statistics[1], 1e-6);
  EXPECT_NEAR(1.64287e-5, statistics[2], 1e-9);
  EXPECT_NEAR(0.044 / 3, statistics[3], 1e-12);
  // A null intercept forces the line through the origin, where the slope is the sum of xy over the
  // sum of x squared, 111.1 / 55.
  ASSERT_EQ(0, NBregress(5, 1, y.data(), x.data(), &b, nullptr, residuals.data(), statistics));
  EXPECT_NEAR(111.1 / 55, b, 1e-12);

  // The second column is twice the first: no unique answer.
  EXPECT_NE(0, NBregress(3, 2, y.data(), Matrix{1, 2, 2, 4, 3, 6}.data(), Matrix(2).data(), nullptr, nullptr,
                         nullptr));
  // One observation can't settle two coefficients.
  EXPECT_NE(0, NBregress(1, 2, y.data(), x.data(), Matrix(2).data(), nullptr, nullptr, nullptr));
}

TEST(Histogram, CountsEveryValueOnce) {
  const Matrix values = {0, 1, 2, 3, 4, 5, 6, 7, 8, 10};
  int bins = 0;
  // Zero bins with no output arrays asks only for a suitable number, which then sizes the arrays
  // for the second call. Equal bounds take the range from the data.
  ASSERT_EQ(0, NBgetHistogram(nullptr, 10, values.data(), nullptr, 0, 0, &bins, nullptr, nullptr, nullptr,
                              nullptr, nullptr, nullptr));
  EXPECT_EQ(5, bins);
  std::vector<int> counts(bins);
  Matrix left(bins), right(bins), density(bins);
  ASSERT_EQ(0, NBgetHistogram(nullptr, 10, values.data(), nullptr, 0, 0, &bins, counts.data(), nullptr,
                              density.data(), nullptr, left.data(), right.data()));
  // Bins are 2 wide and a value on an edge goes to the bin on its right, except that the last bin
  // keeps its upper end: 8 and 10 share it. The density is then 2 / (10 * 2) = 0.1.
  EXPECT_EQ((std::vector{2, 2, 2, 2, 2}), counts);
  expectNear({0, 2, 4, 6, 8}, left);
  expectNear({2, 4, 6, 8, 10}, right);
  EXPECT_DOUBLE_EQ(0.1, density[0]);

  bins = 2;  // given bounds leave the rest out
  ASSERT_EQ(0, NBgetHistogram(nullptr, 10, values.data(), nullptr, 1, 5, &bins, counts.data(), nullptr,
                              nullptr, nullptr, nullptr, nullptr));
  // The bins are 1 to 3 and 3 to 5: the first takes 1 and 2, the second 3, 4 and 5, with the upper
  // bound included.
  EXPECT_EQ(2, counts[0]);
  EXPECT_EQ(3, counts[1]);
}

}  // namespace
