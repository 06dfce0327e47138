/*
 * Builds linear models whose answers can be worked out by hand or checked with a second method,
 * and holds the solver to them. A test makes an Env, puts a Model on it, adds columns, an
 * objective and rows, and then solves and looks at the status, values, duals or ranges. The Env is
 * declared before its models, so it is destroyed after them. A test that starts with NBoptimize
 * itself calls load() first. Return code and status are separate answers: an infeasible or
 * unbounded model still returns 0, while one with refused numbers returns an error.
 */
#include <algorithm>
#include <random>

#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

TEST(Linear, SignsFollowTheObjectiveAsStated) {
  const Env env;
  Model most(env);
  {
    const Expr x = most.column(), y = most.column();
    most.maximise(2 * x + 3 * y + 10);
    // The constant on the left has to move over, which makes this x + y <= 4. With x + 3y <= 6 the
    // best corner is (3, 1), worth 6 + 3 + 10 = 19.
    most.row(x + y + 1, 'L', 5);
    most.row(x + 3 * y, 'L', 6);
    most.row(x, 'G', 1);
  }
  Model least(env);
  {
    const Expr x = least.column(), y = least.column(), z = least.column();
    least.minimise(2 * x + 3 * y + 4 * z);
    least.row(x + y + z, 'G', 4);
    least.row(x - y, 'E', 2 - 1.0);
  }
  for (const int method : {NB_METHOD_FREE, NB_METHOD_PRIMAL, NB_METHOD_DUAL, NB_METHOD_BARRIER}) {
    int status = 0;
    ASSERT_EQ(most.load(), 0);
    ASSERT_EQ(NBoptimize(most.handle, method, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(most.objectiveValue(), 19, 1e-6);
    expectNear(most.primal(), {3, 1});
    // Raising a right-hand side by one raises the maximum by the dual. The two binding rows must
    // pay for the costs: 1.5 + 0.5 = 2 for x and 1.5 + 3 * 0.5 = 3 for y.
    expectNear(most.duals(), {1.5, 0.5, 0});
    // Slack is the right-hand side minus the left, so a 'G' row with room to spare has a negative
    // one: 1 - 3 = -2.
    expectNear(most.slacks(), {0, 0, -2});
    expectNear(most.reducedCosts(), {0, 0});

    ASSERT_EQ(least.load(), 0);
    ASSERT_EQ(NBoptimize(least.handle, method, &status), 0);
    EXPECT_NEAR(least.objectiveValue(), 9.5, 1e-6);
    expectNear(least.primal(), {2.5, 1.5, 0});
    // In a minimum a 'G' row has a positive dual. Here 2.5 - 0.5 = 2 pays for x and 2.5 + 0.5 = 3
    // for y, which leaves z, at zero, a reduced cost of 4 - 2.5 = 1.5.
    expectNear(least.duals(), {2.5, -0.5});
    expectNear(least.reducedCosts(), {0, 0, 1.5});
  }
}

TEST(Linear, RangesAreAllowableChanges) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column(), z = model.column();
  model.maximise(2 * x + 3 * y + z);
  model.row(x + y + z, 'L', 4);
  model.row(x + 3 * y, 'L', 6);
  model.row(x, 'L', 10);
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBoptimize(model.handle, 0, nullptr), 0);
  std::vector<double> down(3), up(3);
  ASSERT_EQ(NBgetObjectiveRanges(model.handle, down.data(), up.data()), 0);
  // The ranges are distances from the present cost, not new costs. The optimum is (3, 1, 0) with a
  // first dual of 1.5, so z enters once its cost rises by 0.5. For x a cost of 5 / 3 brings that
  // dual down to 1, where z enters, and a cost of 3 brings the second dual to 0: down 1 / 3, up 1.
  // No limit shows as 1e30.
  expectNear(down, {1.0 / 3, 1, 1e30});
  expectNear(up, {1, 1, 0.5});
  ASSERT_EQ(NBgetConstraintRanges(model.handle, down.data(), up.data()), 0);
  // The same rows stay binding while x and y stay positive. With b for the first right-hand side,
  // y = (6 - b) / 2 and x = (3b - 6) / 2, so b may run from 2 to 6, which is 2 either way from 4.
  // The third row is slack by 10 - 3 = 7 and can rise without end.
  expectNear(down, {2, 2, 7});
  expectNear(up, {2, 6, 1e30});
}

TEST(Linear, OptimaAreExactWhereTheSolversToleranceIsWorthMuch) {
  const Env env;
  // Free columns that cancel out stay at small values.
  Model balanced(env);
  const Expr a = balanced.column(), b = balanced.column(0, 2), c = balanced.column(-2, INF),
             d = balanced.column(-INF, INF);
  // Costs and rows see a and d only as a + d, so the two could run off in opposite directions at
  // no cost. At a + d = 9 - b - c the objective is -36 + 3b + 4c, and the last row keeps 3b + 4c
  // at 26 or more, hence -10.
  balanced.minimise(-4 * a - b - 4 * d);
  balanced.row(a + b + c + d, 'L', 9);
  balanced.row(3 * b + 3 * c, 'L', 24);
  balanced.row(-3 * b - 4 * c, 'L', -26);
  ASSERT_EQ(optimise(balanced), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(balanced.objectiveValue(), -10, 1e-9);
  for (const double value : balanced.primal()) EXPECT_LE(std::abs(value), 10);

  // The tolerance is relative to a row with small coefficients.
  Model small(env);
  const Expr x = small.column(0.125, INF), y = small.column(-INF, INF), z = small.column();
  small.minimise(-40 * x - 2240 * y + 0.0008 * z);
  small.row(2 * x + 64 * y + 0.000015 * z, 'L', 1.38);
  small.row(0.13 * y + 7e-8 * z, 'G', 0.002375);
  ASSERT_EQ(optimise(small), NB_STATUS_OPTIMAL);
  // The slack of a 'G' row is negated to give its surplus, which may fall short of zero by 1e-13
  // at most.
  EXPECT_GE(-small.slacks()[1], -1e-13);

  Model tiny(env);  // within the tolerance, p may go below what the row needs of it
  const Expr p = tiny.column(), q = tiny.column();
  tiny.minimise(0.00038 * q);
  // This asks for p of at least 0.00076 / 5.2e6, about 1.5e-10. Such a value is easily taken for
  // zero, yet p = 0 would miss the row by its whole right-hand side.
  tiny.row(5.2e6 * p, 'G', 0.00076);
  tiny.row(p, 'L', 1e7);
  ASSERT_EQ(optimise(tiny), NB_STATUS_OPTIMAL);
  EXPECT_GE(-tiny.slacks()[0], -1e-13);

  Model narrow(env);  // nearly a single point, which the scaled rows exclude
  const Expr k = narrow.column(), l = narrow.column(), m = narrow.column(), n = narrow.column();
  narrow.maximise(n);
  narrow.row(7 * k + 9 * m, 'L', 0.76);
  narrow.row(3 * k + 7 * l + 2 * m + 5 * n, 'L', 0.24);
  // Five times the row above minus this one gives k + 25n <= 1.2 - 1.15076912 = 0.04923088, apart
  // from l. The next row needs about that much k by itself, so n has practically no room.
  narrow.row(14 * k + 10 * m, 'G', 1.15076912);
  narrow.row(11 * k + 6 * l + 20 * n, 'G', 0.54153963);
  ASSERT_EQ(optimise(narrow), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(narrow.objectiveValue(), 0, 1e-6);

  Model cheap(env);
  const Expr u = cheap.column();
  // The cost is tiny but not zero: u has no upper limit, so the answer must be unbounded and not
  // an optimum at u = 1.
  cheap.maximise(1e-8 * u);
  cheap.row(u, 'G', 1);
  EXPECT_EQ(optimise(cheap), NB_STATUS_UNBOUNDED);
}

// Production over many periods with stock: the simplex method would take several times as long as the barrier
// method, so the solver changes to that.
TEST(Linear, LongPlansEndAtAVertexWhateverTheMethod) {
  constexpr int periods = 150, resources = 40, products = 90;
  std::mt19937 random(1);
  // The standard fixes the sequence of mt19937 but not that of its distributions, so the remainder
  // keeps the model the same on every platform. Both ends of the range can come up.
  const auto number = [&](int least, int most) {
    return static_cast<double>(least + random() % (most - least + 1));
  };
  const Env env;
  Model model(env);
  Expr profit = 0.0;
  std::vector<Expr> next(resources, 0.0);
  for (int period = 0; period < periods; ++period) {
    // Takes the rows that the last period has already put stock into and leaves empty ones for the
    // period to come.
    std::vector<Expr> now = std::exchange(next, std::vector<Expr>(resources, 0.0));
    Expr gain = 0.0;
    for (int product = 0; product < products; ++product) {
      const Expr x = model.column();
      gain = gain + number(1, 50) * x;
      for (int i = 0; i < 5; ++i) {
        Expr& use = now[random() % resources];
        use = use + number(10, 90) / 10 * x;
      }
      // A negative use in a row of the next period adds to what that period has available.
      Expr& left = next[random() % resources];
      left = left - number(1, 30) / 10 * x;
    }
    profit = profit + gain;
    for (const Expr& use : now) model.row(use, 'L', number(100, 1000));
  }
  model.maximise(profit);
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  const double found = model.objectiveValue();
  const std::vector<double> values = model.primal(), slacks = model.slacks();
  const auto isInside = [](double value) { return value > 1e-9; };
  // At a vertex no more variables, slacks included, lie off their bounds than there are rows, here
  // 150 * 40 = 6000. A barrier solution left in the middle of an optimal face could have more.
  EXPECT_LE(std::count_if(values.begin(), values.end(), isInside) +
                std::count_if(slacks.begin(), slacks.end(), isInside),
            periods * resources);
  ASSERT_EQ(NBoptimize(model.handle, NB_METHOD_BARRIER, nullptr), 0);
  EXPECT_NEAR(model.objectiveValue(), found, 1e-7 * found);
}

TEST(Linear, NumbersBeyondTheSolversAreInfiniteOrRefused) {
  const Env env;
  // A lower bound past 1e30 leaves no finite value for x, so the model counts as infeasible
  // instead of raising an error.
  for (const double limit : {1e31, 1e200}) {
    Model model(env);
    const Expr x = model.column(limit, INF), y = model.column();
    model.minimise(x + y);
    int status = 0;
    ASSERT_EQ(model.load(), 0);
    EXPECT_EQ(NBoptimize(model.handle, 0, &status), 0);
    EXPECT_EQ(status, NB_STATUS_INFEASIBLE) << limit;
  }
  // The large coefficient sits once in the costs and once in a row. Loading accepts it, and both
  // ways of solving have to refuse it.
  for (const bool inCosts : {true, false}) {
    Model model(env);
    const Expr x = model.column(), y = model.column();
    model.minimise((inCosts ? 1e26 : 1) * x + y);
    model.row((inCosts ? 1 : 1e26) * x + y, 'G', 3);
    ASSERT_EQ(model.load(), 0);
    EXPECT_EQ(NBoptimize(model.handle, 0, nullptr), NB_ERR_COEFFICIENT);
    EXPECT_EQ(NBsolveMIP(model.handle, nullptr), NB_ERR_COEFFICIENT);
  }
}

TEST(Linear, InfeasibleAndUnboundedAreToldApart) {
  struct Case {
    const char* what;
    void (*build)(Model&);
    int status;
  };
  const Case cases[] = {
      {"rows contradict",
       [](Model& m) {
         const Expr x = m.column();
         m.maximise(x);
         m.row(x, 'G', 3);
         m.row(x, 'L', 2);
       },
       3},
      {"bounds contradict",
       [](Model& m) {
         const Expr x = m.column(2, 1);
         m.maximise(x);
         m.row(x, 'L', 5);
       },
       3},
      {"infeasible with an unbounded direction",
       [](Model& m) {
         const Expr x = m.column(), y = m.column(), z = m.column();
         m.maximise(z);
         m.row(x + y, 'G', 3);
         // z could grow for ever, but no x and y meet both rows, so infeasible has to win over
         // unbounded.
         m.row(x + y, 'L', 2);
       },
       3},
      {"unbounded",
       [](Model& m) {
         const Expr x = m.column(), y = m.column();
         m.maximise(x + y);
         m.row(x - y, 'E', 2);
       },
       4},
      {"unbounded, and infeasible where the search starts",
       [](Model& m) {
         const Expr x = m.column(), y = m.column();
         m.maximise(x);
         // x = y = 0 breaks this row, which needs y >= 12.5. The search must first become feasible
         // before it can find that x has no limit.
         m.row(4 * y, 'G', 50);
       },
       4},
      {"unbounded without rows",
       [](Model& m) {
         const Expr x = m.column(-INF, INF);
         m.minimise(x);
       },
       4},
      {"no rows",
       [](Model& m) {
         const Expr x = m.column(1, 3);
         m.maximise(x);
       },
       1},
      {"a sum that is almost zero",
       [](Model& m) {
         const Expr x = m.column(1, 3);
         m.maximise(x);
         // The left side is 0 whatever x is, so the row misses by 3e-14, which has to pass as
         // rounding. The similar row 0 <= -1 in the next case must not.
         m.row(0 * x, 'E', 3e-14);
       },
       1},
      {"an empty row that can't hold, a free column",
       [](Model& m) {
         const Expr x = m.column(-INF, INF), y = m.column();
         m.maximise(x + y);
         m.row(0 * x, 'L', -1);
       },
       3},
      {"no columns, a true row",
       [](Model& m) {
         m.minimise(7);
         m.row(1, 'L', 2);
       },
       1},
      {"no columns, a false row",
       [](Model& m) {
         m.minimise(7);
         m.row(3, 'L', 2);
       },
       3},
  };
  const Env env;
  constexpr int presolve = 1041;
  // Each combination gets a fresh model, so no run can start from the basis or the settings of the
  // one before.
  for (const Case& one : cases)
    for (const int method : {0, 1, 2, 3})
      for (const int reduce : {0, 126}) {
        Model model(env);
        one.build(model);
        ASSERT_EQ(model.load(), 0) << one.what;
        NBsetModelIntParameter(model.handle, presolve, reduce);
        int status = 0;
        EXPECT_EQ(NBoptimize(model.handle, method, &status), 0) << one.what << " by method " << method;
        EXPECT_EQ(status, one.status) << one.what << " by method " << method << ", presolve " << reduce;
      }
}

}  // namespace
