/*
 * Solves small models whose objectives and rows contain absolute values, minima and maxima, and
 * compares the results with figures worked out by hand or by trying every point. The cases differ
 * in what an answer takes: some bends can be written as linear rows, some need integer decisions
 * and some leave only a local optimum. Solutions, duals and slacks must come in terms of the
 * caller's own rows and columns.
 */
#include <algorithm>
#include <cmath>
#include <random>

#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

// Absolute value, as the checks with std::abs show; 1057 and 1058 below are minimum and maximum.
Expr size(const Expr& a) {
  return call(1018, {a});
}
Expr smallest(std::initializer_list<Expr> values) {
  return call(1057, values, true);
}
Expr largest(std::initializer_list<Expr> values) {
  return call(1058, values, true);
}

// The line y = a + b x with the least sum of distances passes by an outlier.
TEST(SmoothForm, SumOfDistancesIsLinear) {
  const Env env;
  Model model(env);
  const Expr a = model.column(-inf, inf), b = model.column(-inf, inf);
  Expr sum = 0.0;
  for (const auto& [x, y] : {std::pair{1., 3.}, {2., 5.}, {3., 7.}, {4., 40.}, {5., 11.}})
    sum = sum + 0.5 * size(y - a - b * x);
  model.minimise(sum);
  // y = 1 + 2x meets four points and misses (4, 40) by 31, which the factor 0.5 turns into 15.5.
  // The status must be a global optimum, not a local one.
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {1, 2});
  EXPECT_NEAR(model.objectiveValue(), 15.5, 1e-9);
}

TEST(SmoothForm, LeastLargestAndGreatestSmallest) {
  const Env env;
  for (const bool least : {true, false}) {
    Model model(env);
    const Expr x = model.column(), y = model.column(), z = model.column();
    if (least)
      model.minimise(largest({3 * x, size(5 * y), 4 * z}) / 2.0);
    else
      model.maximise(-(0.5 * -smallest({3 * x, 5 * y, 4 * z})));
    model.row(x + y + z, 'E', 47);
    EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    // All three terms meet at 60, from 20, 12 and 15, and half of that is 30. The objective grows
    // in proportion to the right side, so the dual is 30 / 47. Both directions share these
    // figures.
    EXPECT_NEAR(model.objectiveValue(), 30, 1e-9);
    expectNear(model.primal(), {20, 12, 15});
    expectNear(model.duals(), {30 / 47.});
    expectNear(model.reducedCosts(), {0, 0, 0});
  }
}

// Bends in rows: one that binds, one that doesn't, and one that only a local search can deal with.
TEST(SmoothForm, RowsKeepTheirFigures) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-inf, inf), y = model.column(0, 9);
  model.maximise(x + y);
  model.row(size(x - 1) + largest({y, 2 * y - 3}), 'L', 5);
  model.row(10 - size(x), 'G', 1);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), 6, 1e-9);
  expectNear(model.duals(), {1, 0});
  // While y goes from 0 to 3, each unit of it costs one of x, so many points reach 6 and x isn't
  // fixed. The expected slack is therefore computed from the x found.
  const double value = model.primal()[0];
  expectNear(model.slacks(), {0, 1 - (10 - std::abs(value))});

  Model other(env);
  const Expr u = other.column(-4, 3);
  other.maximise(size(u));
  // The ends -4 and 3 are both local maxima, of 4 and 3, so a local search can't promise the
  // better one.
  EXPECT_EQ(optimise(other), NB_STATUS_LOCAL_OPTIMAL);
}

// m = the largest may be read as m >= the largest only where m has a reason to be small.
TEST(SmoothForm, EquationsHold) {
  const Env env;
  for (const bool least : {true, false}) {
    Model model(env);
    const Expr x = model.column(), y = model.column(), m = model.column(0, 99), n = model.column(0, 99);
    if (least)
      model.minimise(m);
    else
      model.maximise(m);
    model.row(m, 'E', largest({2 * x, y}));
    model.row(n, 'E', size(x - 7));
    model.row(x + y, 'E', 9);
    const int status = optimise(model);
    EXPECT_TRUE(status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_OPTIMAL) << status;
    const std::vector<double> values = model.primal();
    EXPECT_NEAR(values[2], std::max(2 * values[0], values[1]), 1e-6);
    EXPECT_NEAR(values[3], std::abs(values[0] - 7), 1e-6);
    // With x + y = 9 the least m is 6, at x = 3 and y = 6, and the greatest is 18, at x = 9. A
    // one-sided reading would let m climb to its bound of 99.
    EXPECT_LE(values[2], least ? 6 + 1e-6 : 18);
  }
}

// Nothing keeps n and k, which the objective doesn't know, from lying below the smallest.
TEST(SmoothForm, EquationsWithoutPriceHoldToo) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column(), m = model.column(), n = model.column(0, 99),
             k = model.column(0, 99);
  model.minimise(m);
  model.row(m, 'E', largest({2 * x, y}));
  // k builds on n, which the next row defines: n = min(3, 20) and k = min(3, 50) both have to give
  // 3.
  model.row(k, 'E', smallest({n, 50}));
  model.row(n, 'E', smallest({x, 20}));
  model.row(x + y, 'E', 9);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {3, 6, 6, 3, 3});
}

TEST(SmoothForm, WholeNumbers) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 10, 'I'), y = model.column(0, 10, 'I');
  model.minimise(largest({7 * x, 4 * y}) + size(x - y));
  model.row(x + y, 'G', 9);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  std::vector<double> values(2), reducedCosts(2);
  double objective = 0;
  EXPECT_EQ(NBgetMIPSolution(model.handle, &objective, values.data()), 0);
  // max(21, 24) + 3 = 27. The neighbours are worse: 4 and 5 give 28 + 1, 2 and 7 give 28 + 5.
  EXPECT_NEAR(objective, 27, 1e-9);
  expectNear(values, {3, 6});
  EXPECT_EQ(NBgetDualMIPsolution(model.handle, nullptr, nullptr, reducedCosts.data(), nullptr, nullptr), 0);
}

// Whether a bend makes things worse or better: switches make it exact where decisions are to be made anyway.
TEST(SmoothForm, BendsAmongDecisionsAreExact) {
  const Env env;
  for (int seed = 0; seed < 25; ++seed) {
    std::mt19937 random(seed);
    const auto from = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    const int weights[] = {from(-4, 4), from(-4, 4), from(-4, 4), from(-3, 3)}, shift = from(-3, 3),
              least = from(0, 8), apart = from(0, 2);
    Model model(env);
    const Expr x = model.column(0, 6, 'I'), y = model.column(0, 6, 'I');
    Expr parts[3];
    // Wide enough not to bind: no size or maximum here exceeds 9, and no minimum falls below -3.
    for (Expr& part : parts) part = model.column(-20, 20);
    model.minimise(weights[0] * parts[0] + weights[1] * parts[1] + weights[2] * parts[2] + weights[3] * x);
    model.row(parts[0], 'E', call(1018, {x - y + shift}));
    model.row(parts[1], 'E', call(1058, {x, 2 * y - 3, Expr(2.0)}, true));
    model.row(parts[2], 'E', call(1057, {x + shift, y}, true));
    model.row(x + y, 'G', least);
    model.row(call(1018, {x - y}), 'G', apart);
    // Tries all 49 points as the yardstick. One is feasible for every seed: 6 and 4 add up to 10
    // and lie 2 apart.
    double best = inf;
    for (int a = 0; a <= 6; ++a)
      for (int b = 0; b <= 6; ++b)
        if (a + b >= least && std::abs(a - b) >= apart)
          best = std::min<double>(best, weights[0] * std::abs(a - b + shift) +
                                            weights[1] * std::max({a, 2 * b - 3, 2}) +
                                            weights[2] * std::min(a + shift, b) + weights[3] * a);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL) << seed;
    EXPECT_NEAR(model.objectiveValue(), best, 1e-5) << seed;
  }
}

}  // namespace
