/*
 * Looks up numeric functions by name in the library's own table, runs them on argument lists and
 * compares the value or the violation of the result with an expected number. Arguments inside the
 * domain must give ok() and a value; arguments outside it must give a negative violation. A last
 * sweep drops the expected numbers and asks of each function in the table only that its results
 * stay finite for extreme input.
 */
#include "numerics/functions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <stdexcept>
#include <string>
#include <vector>

namespace karst {

namespace {

// The name is the table's own spelling, such as "@EXP(" with its bracket. An unknown name throws,
// so a misspelt case fails its test.
const NumericFunction& named(const std::string& name) {
  for (const NumericFunction& f : numericFunctions()) {
    if (name == f.name) return f;
  }
  throw std::runtime_error(name);
}

// The field expected holds the value in one table of cases and the violation in the other.
struct Call {
  const char* name;
  std::vector<double> args;
  double expected;
};

NumericResult call(const char* name, const std::vector<double>& args) {
  return named(name).value(args.data(), static_cast<int>(args.size()));
}

}  // namespace

TEST(NumericFunctions, EveryCodeFindsItsFunction) {
  for (const NumericFunction& f : numericFunctions()) {
    EXPECT_EQ(findByOperation(f.operation), &f) << f.name;
    // Compares codes, not addresses, so entries that share a scalar code pass whichever of them
    // the lookup returns.
    EXPECT_EQ(findByScalarCode(f.scalarCode)->scalarCode, f.scalarCode) << f.name;
  }
  EXPECT_STREQ(findByScalarCode(1005)->name, "^");
  EXPECT_STREQ(findByScalarCode(1058)->name, "@SMAX(");
  EXPECT_STREQ(findByScalarCode(1049)->name, "@PBINOCDF(");
  // The smallest int has no positive counterpart, so a lookup that negated its argument would
  // overflow here.
  for (int code : {-67, 0, 1, 78, 280, 9999, 1063, 1999, 999, std::numeric_limits<int>::min()}) {
    EXPECT_EQ(findByOperation(code), nullptr) << code;
    EXPECT_EQ(findByScalarCode(code), nullptr) << code;
  }
}

TEST(NumericFunctions, Values) {
  // For @MULTINV( the probability comes first, then the weights, then as many values: 0.5 is
  // reached by 0.2 + 0.3 and gives 20, and weights that add up to only 0.6 still give the last
  // value, 30, for probability 1.
  const Call calls[] = {
      {"^", {-2, 3}, -8},
      {"^", {-2, 2}, 4},
      {"^", {0, 2}, 0},
      {"^", {10, -400}, 0},
      {"/", {1e300, 0.5}, 2e300},
      {"@SIGNPOWER(", {-8, 1 / 3.}, -2},
      {"@EXP(", {-706.9}, 0},
      {"@LOG(", {1e-30}, std::log(1e-30)},
      {"@LOGB(", {8, 2}, 3},
      {"@ATAN2(", {0, 1}, M_PI / 2},
      {"@ACOSH(", {1}, 0},
      {"@FLOOR(", {-2.5}, -2},
      {"@INT(", {-2}, -2},
      {"@WRAP(", {0, 3}, 3},
      {"@MOD(", {-7, 3}, 2},
      {"@IF(", {0, 1, 2}, 2},
      {"@SMIN(", {3, 1, 2}, 1},
      {"@FPA(", {0, 10}, 10},
      {"@FPA(", {0.1, 2}, 1 / 1.1 + 1 / 1.21},
      {"@FPL(", {0.1, 1}, 1 / 1.1},
      {"@LMTD(", {3, 3}, 3},
      {"@LMTD(", {10, 5}, 5 / std::log(2)},
      {"@RLMTD(", {10, 5}, std::log(2) / 5},
      {"@PSL(", {0}, 0.3989422803},
      {"@NORMSINV(", {1}, 1e30},
      {"@UNIFINV(", {0.25, 2, 6}, 3},
      {"@EXPOINV(", {1, 2}, -2 * std::log(1e-11)},
      {"@TRIAINV(", {0.5, 0, 1, 2}, 1},
      {"@TRIAINV(", {0.5, 3, 3, 3}, 3},
      {"@MULTINV(", {0.5, 0.2, 0.3, 0.5, 10, 20, 30}, 20},
      {"@MULTINV(", {0, 0.2, 0.3, 0.5, 10, 20, 30}, 10},
      {"@MULTINV(", {1, 0.2, 0.3, 0.1, 10, 20, 30}, 30},
  };
  for (const Call& c : calls) {
    const NumericResult r = call(c.name, c.args);
    EXPECT_TRUE(r.ok()) << c.name;
    // The tolerance is relative above 1 and absolute below: 2e300 may be off by 2e286, an expected
    // 0 by 1e-14.
    EXPECT_NEAR(r.value, c.expected, 1e-14 * std::max(1.0, std::fabs(c.expected))) << c.name << c.args[0];
  }
  // Stands apart because its expected number has only seven decimals.
  EXPECT_NEAR(call("@NORMINV(", {0.9, 100, 15}).value, 119.2232734, 1e-7);
}

TEST(NumericFunctions, ViolationsMeasureTheWayBack) {
  // The expected violations are negative even where an argument sits exactly on the edge, such as
  // -1 for @LOG( of 0.
  const Call calls[] = {
      {"/", {0, 0}, -1},
      {"/", {1, 1e-310}, -1},
      {"^", {0, 0}, -2},
      {"^", {-2, 0.5}, -1.5},
      {"^", {10, 400}, -798},
      {"@SQRT(", {-4}, -5},
      {"@LOG(", {0}, -1},
      {"@ATANH(", {1}, -1},
      {"@LOGB(", {8, 1}, -1},
      {"@LOGB(", {-1, -1}, -2},
      {"@WRAP(", {1, 0}, -1},
      {"@MOD(", {5, 0}, -1},
      {"@NORMSINV(", {1.5}, -1},
      {"@NORMSINV(", {-0.5}, -1},
      {"@UNIFINV(", {-1, 0, 1}, -1.5},
      {"@EXPOINV(", {1.5, 2}, -0.5},
      {"@MULTINV(", {0.5, 1.2, 1}, -0.7},
      {"@PBN(", {1.2, 5, 2}, -121.5},
      {"@PNORMCDF(", {0, -1, 0}, -2},
      {"@PPOISINV(", {0.5, 2}, -1e-30},
  };
  for (const Call& c : calls) EXPECT_NEAR(call(c.name, c.args).violation, c.expected, 1e-12) << c.name;
  // e to the 800th exceeds the range of a double, so the result is capped at exactly 1e307 instead
  // of becoming infinite.
  EXPECT_EQ(call("@EXP(", {800}).value, 1e307);
  EXPECT_EQ(call("@LOGB(", {8, 1}).culprits, 2u);
  EXPECT_LT(call("@LOGB(", {0, 2}).violation, 0);
}

// Whatever comes in: a finite value, or a domain error.
TEST(NumericFunctions, AnyArgumentGivesAValueOrAnError) {
  const double inf = std::numeric_limits<double>::infinity();
  const double samples[] = {
      0, 1e-320, 0.5,  1,     -1,     1 - 1e-16, 2.5,  -3,
      7, -1e5,   1e16, 1e300, -1e300, inf,       -inf, std::numeric_limits<double>::quiet_NaN()};
  constexpr int n = std::size(samples);
  for (const NumericFunction& f : numericFunctions()) {
    // A negative argCount gives no fixed number of arguments, so three are tried.
    const int count = f.argCount < 0 ? 3 : f.argCount;
    const int combinations = static_cast<int>(std::pow(n, std::min(count, 3)));
    for (int c = 0; c < combinations; c++) {
      double args[4];
      // Reads c as a number in base 16 with one digit per argument: c = 18 picks samples[2], then
      // samples[1]. A fourth argument is derived from c, which keeps the sweep at 4096
      // combinations.
      for (int i = 0, rest = c; i < count; i++, rest /= n)
        args[i] = samples[i == 3 ? (c * 7 + 5) % n : rest % n];
      const NumericResult r = f.value(args, count);
      ASSERT_TRUE(std::isfinite(r.value) && r.violation <= 0 && std::isfinite(r.violation))
          << f.name << args[0] << ", " << args[1] << ", " << args[2] << " -> " << r.value << ", "
          << r.violation;
    }
  }
}

}  // namespace karst
