/*
 * Solves small nonlinear models in which equations give some columns as formulas of others, and
 * compares the results with closed formulas or with a second formulation of the same problem.
 * Columns and rows are numbered in the order they are added, and primal values, duals and reduced
 * costs come back in that order, so adding one elsewhere shifts the expected lists. The expected
 * duals are the rate at which the objective changes with the right side of a row.
 */
#include <cmath>

#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

// b = 2, a = log(b) + 3: the equations that were substituted have their dual values, too.
TEST(SubstitutedForm, EquationsThatTellAValue) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), a = model.column(), b = model.column();
  model.minimise(x + b);
  model.row(a - log(b), 'E', 3);
  model.row(a * x, 'G', 12);
  model.row(b, 'E', 2);
  EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
  // With b = 2, a is about 3.693 and the second row forces x up to 12 / a, about 3.249. A higher
  // right side in the first row raises a and lowers x at the rate slope, about 0.88. A higher b
  // costs 1 in the objective but lifts a by 1 / b = 1/2, hence 1 - slope / 2.
  const double value = 3 + std::log(2), slope = 12 / (value * value);
  expectNear(model.primal(), {12 / value, value, 2});
  expectNear(model.duals(), {-slope, 1 / value, 1 - slope / 2});
  expectNear(model.reducedCosts(), {0, 0, 0});
}

// A column that is substituted in the objective may have bounds, which count only where they bind.
TEST(SubstitutedForm, ObjectiveMayHaveAName) {
  const Env env;
  struct Case {
    double lower, upper;
    int sense, status;
    double best;
  };
  for (const auto& [lower, upper, sense, status, best] : {Case{0, INF, 1, NB_STATUS_OPTIMAL, 2},
                                                          {-INF, INF, -1, NB_STATUS_OPTIMAL, 2},
                                                          {2.5, INF, 1, NB_STATUS_OPTIMAL, 2.5}}) {
    Model model(env);
    const Expr x = model.column(-5, 5), cost = model.column(lower, upper);
    if (sense > 0)
      model.minimise(cost);
    else
      model.maximise(-cost);
    // Dividing by -2 leaves cost = (x - 1)^2 + 2, which is least at x = 1 with the value 2. The
    // factor shows in the dual: one more on the right side lowers cost by 0.5.
    model.row(-2 * cost, 'E', -2 * (pow(x - 1, 2) + 2));
    EXPECT_EQ(optimise(model), status);
    EXPECT_NEAR(sense * model.objectiveValue(), best, 1e-6);
    EXPECT_NEAR(model.primal()[1], best, 1e-6);
    // Where the bound of 2.5 binds, the row no longer decides the cost, so this price does not
    // apply.
    if (best == 2) expectNear(model.duals(), {sense * -0.5});
  }
}

// The mean has the least squares; residuals that may not be negative allow the smallest observation at most.
TEST(SubstitutedForm, ResidualsMakeWayForWhatTheyDependOn) {
  const Env env;
  constexpr int count = 12;
  struct Case {
    double lower;
    bool isNamed;
    double best;
  };
  for (const auto& [lower, isNamed, best] : {Case{-INF, false, 0.55}, {-INF, true, 0.55}, {0, false, 0}}) {
    Model model(env);
    const Expr level = model.column(0.1, 10), sum = model.column();
    Expr squares = 0.0;
    std::vector<double> prices(count);
    for (int i = 0; i < count; ++i) {
      const Expr residual = model.column(lower);
      squares = squares + pow(residual, 2);
      model.row(log(level) + 2 * residual, 'E', i / 10.0);
      // Residual i is (i / 10 - log(level)) / 2, and the dual of its row is 2 * residual / 2, the
      // residual itself: 0.075 for i = 7 and a best of 0.55.
      prices[i] = (i / 10.0 - best) / 2;
    }
    model.minimise(isNamed ? sum : squares);
    if (isNamed) model.row(sum, 'E', squares);
    EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
    EXPECT_NEAR(model.primal()[0], std::exp(best), 1e-6);
    EXPECT_NEAR(model.primal()[2 + 7], (0.7 - best) / 2, 1e-6);
    std::vector<double> found = model.duals();
    // The row that ties sum to the squares comes last, at index 12, and is cut off before the
    // other prices are compared.
    if (isNamed) {
      EXPECT_NEAR(found[count], 1, 1e-6);
    }
    found.resize(count);
    if (lower == 0) found[0] = prices[0];  // also limits the level
    expectNear(found, prices);
  }
}

// A curve with a parameter in its exponent, fitted to enough points that it ended far from the best when the
// residuals were columns of the search.
TEST(SubstitutedForm, FitsWithNamedResidualsAreThoseOfOneFormula) {
  const Env env;
  constexpr int count = 1000;
  double best[2];
  for (const bool isNamed : {false, true}) {
    Model model(env);
    const Expr level = model.column(), growth = model.column(), rate = model.column();
    Expr squares = 0.0;
    for (int i = 0; i < count; ++i) {
      const double x = 0.1 + 9.9 * i / (count - 1), y = 2 + 5 * std::exp(-0.7 * x) + 0.1 * std::sin(i * i);
      const Expr miss = y - (level + growth * exp(-rate * x)), residual = isNamed ? model.column(-INF) : miss;
      squares = squares + pow(residual, 2);
      if (isNamed) model.row(residual, 'E', miss);
    }
    model.minimise(squares);
    EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
    best[isNamed] = model.objectiveValue();
  }
  EXPECT_NEAR(best[true], best[false], 1e-6);
}

TEST(SubstitutedForm, EquationsWithoutAValue) {
  const Env env;
  for (const bool undefined : {true, false}) {
    Model model(env);
    const Expr a = model.column(-INF), b = model.column(0, 4), x = model.column();
    model.minimise(a * x);
    model.row(b, 'E', undefined ? 0 : 5);
    model.row(a - log(b), 'E', 0);
    EXPECT_EQ(optimise(model), undefined ? NB_STATUS_NUMERIC_ERROR : NB_STATUS_INFEASIBLE);
    // No row has the index -2, so finding it afterwards means that no row was blamed. The
    // logarithm of 0 is in row 1; b = 5 merely breaks the upper bound of 4.
    int row = -2;
    NBgetErrorRowIndex(model.handle, &row);
    EXPECT_EQ(row, undefined ? 1 : -2);
  }
}

TEST(SubstitutedForm, PricesOnABendAreThoseOfTheOptimum) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF, INF), known = model.column();
  model.minimise(call(1018, {x - known}));
  model.row(known, 'E', 3);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // The optimum lies where the argument x - known is 0, right on the bend.
  expectNear(model.primal(), {3, 3});
  expectNear(model.reducedCosts(), {0, 0});
}

}  // namespace
