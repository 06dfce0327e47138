/*
 * Runs through the whole table of numeric functions and compares the derivatives from
 * differentiate() with difference quotients. First derivatives are held against differences of the
 * value, second ones against differences of the first, so an error in a first derivative can upset
 * both checks. Fixed cases with known results follow for edges that differences cannot reach.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "numerics/functions.h"

namespace karst {

namespace {

// Slope of g at x by five points; NaN when one of them is refused.
template <class G>
double slope(double x, G g) {
  // The step is relative to x, so x must not be 0, or the quotient would be 0 / 0. A NaN from g
  // carries through to the result.
  const double h = 3e-4 * std::fabs(x);
  return (8 * (g(x + h) - g(x - h)) - (g(x + 2 * h) - g(x - 2 * h))) / (12 * h);
}

// Sizes the argument arrays and the rows of points; a function with more arguments needs a larger
// value and longer points.
constexpr int MOST = 4;

}  // namespace

// First derivatives against differences of the value, second ones against differences of the first.
TEST(Derivatives, AgreeWithDifferences) {
  // No point lies on a kink; the last ones serve functions with whole-number parameters.
  const double points[][MOST] = {
      {0.37, 1.91, 4.33, 2.62}, {0.62, 0.41, 0.87, 0.33}, {1.71, 3.42, 2.64, 1.93}, {12.41, 5.32, 3.63, 1.45},
      {-0.7, 0.3, 0.6, 0.45},   {-2.43, 3.3, 1.34, 0.22}, {0.21, 1.13, 2.34, 3.72}, {29.2, 12.3, 7.4, 3.41},
      {10, 0.23, 0.44, 0.4},    {20, 8, 5, 0.44}};
  for (const NumericFunction& f : numericFunctions()) {
    const int count = f.argCount < 0 ? 3 : f.argCount;
    const double near = f.slopes ? 1e-6 : 1e-3;  // some working values have single precision
    int compared = 0;
    for (const auto& point : points) {
      double args[MOST], first[MOST], second[MOST * (MOST + 1) / 2];
      std::copy_n(point, MOST, args);
      // A point outside the domain is passed over; the count at the end makes sure that some point
      // was compared.
      if (!differentiate(f, args, count, first, second)) continue;
      for (int i = 0; i < count; i++) {
        // Bit i marks an argument in which the function moves in steps, so its slope has to be
        // exactly 0.
        if (f.jumps >> i & 1) {
          EXPECT_EQ(first[i], 0) << f.name;
          compared++;
          continue;
        }
        const double x = args[i];
        // A ramp has its kinks at whole numbers, where differences from both sides would not
        // agree.
        if ((f.ramps >> i & 1) && x == std::floor(x)) continue;
        const double expected = slope(x, [&](double at) {
          // The argument is changed in place and put back, since later differences start from the
          // same point.
          args[i] = at;
          const NumericResult r = f.value(args, count);
          args[i] = x;
          return r.ok() ? r.value : NAN;
        });
        if (std::isnan(expected) || std::fabs(expected) > 1e3) continue;
        compared++;
        EXPECT_NEAR(first[i], expected, near * std::max(1.0, std::fabs(expected)))
            << f.name << " by " << i << " at " << args[0] << ", " << args[1] << ", " << args[2] << ", "
            << args[3];
        for (int j = 0; j <= i; j++) {
          const double y = args[j];
          const double bend = slope(y, [&](double at) {
            double other[MOST];
            args[j] = at;
            const bool ok = differentiate(f, args, count, other, nullptr);
            args[j] = y;
            return ok ? other[i] : NAN;
          });
          if (std::isnan(bend) || std::fabs(bend) > 1e3) continue;
          // Second derivatives are packed as a lower triangle, row by row: i = 2, j = 1 is at 3 +
          // 1 = 4.
          EXPECT_NEAR(second[i * (i + 1) / 2 + j], bend, 30 * near * std::max(1.0, std::fabs(bend)))
              << f.name << " by " << i << " and " << j << " at " << args[0] << ", " << args[1] << ", "
              << args[2] << ", " << args[3];
        }
      }
    }
    EXPECT_TRUE(compared > 0 || count == 0) << f.name;
  }
}

TEST(Derivatives, ConstantsCostNothingAndEdgesAreReported) {
  const NumericFunction& power = *findByScalarCode(1005);
  const double cube[] = {-2, 3}, root[] = {0, 0.5};
  double first[3], second[6];
  EXPECT_TRUE(differentiate(power, cube, 2, first, second));
  EXPECT_EQ(first[0], 12);
  EXPECT_EQ(second[0], -12);
  EXPECT_FALSE(differentiate(power, root, 2, first, second, 1));
  EXPECT_EQ(first[0], 0);

  const double payments[] = {0, 12};  // where the closed form is 0 / 0
  EXPECT_TRUE(differentiate(*findByOperation(57), payments, 2, first, second));
  // The expected numbers are those of the sum of (1 + r)^-k for k = 1 to 12 at r = 0: the slope is
  // -78 and the second derivative 728.
  EXPECT_NEAR(first[0], -12 * 13 / 2, 1e-12);
  EXPECT_NEAR(second[0], 12 * 13 * 14 / 3, 1e-10);

  const double gamma[] = {2, 1.5, 0.7};
  EXPECT_TRUE(differentiate(*findByOperation(220), gamma, 3, first, second, 0));
}

}  // namespace karst
