#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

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
  const double value = model.primal()[0];
  expectNear(model.slacks(), {0, 1 - (10 - std::abs(value))});

  Model other(env);
  const Expr u = other.column(-4, 3);
  other.maximise(size(u));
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
    EXPECT_LE(values[2], least ? 6 + 1e-6 : 18);
  }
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
  EXPECT_NEAR(objective, 27, 1e-9);
  expectNear(values, {3, 6});
  EXPECT_EQ(NBgetDualMIPsolution(model.handle, nullptr, nullptr, reducedCosts.data(), nullptr, nullptr), 0);
}

}  // namespace
