/*
 * Nonlinear optimisation problems with known answers are written as expressions and handed to the
 * solver, and its status, values and prices are compared with results from calculus, enumeration
 * or dynamic programming. A test creates an environment, then a model in it, then columns, and
 * combines these into an objective and rows. Control then goes either through optimise, or through
 * load followed by a direct call of an NB function; parameters and extra data such as sets go
 * between load and the solve. The expected status matters as much as the value: a global optimum
 * is expected where the solver can prove one, and a local one where it can't. Models of one test
 * share its environment, so a parameter set there is set before the models are made.
 */
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <fstream>
#include <functional>
#include <numeric>
#include <random>

#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

TEST(Nonlinear, KnownOptima) {
  // Columns are numbered in the order of their creation, and start, primal and reducedCosts use
  // that order. An environment is declared before its models and so outlives them.
  const Env env;
  {
    Model model(env);
    const Expr a = model.column(1, 5), b = model.column(1, 5), c = model.column(1, 5), d = model.column(1, 5);
    model.start = {1, 5, 5, 1};
    model.minimise(a * d * (a + b + c) + c);
    model.row(a * b * c * d, 'G', 25);
    model.row(pow(a, 2) + b * b + c * c + d * d, 'E', 40);
    EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), 17.0140173, 1e-7);
    expectNear(model.primal(), {1, 4.7429994, 3.8211503, 1.3794082});
    // The duals follow the order of the rows. Both rows are tight at this point: the product is 1
    // * 4.743 * 3.821 * 1.379 = 25, and the squares add up to 40.
    expectNear(model.duals(), {0.5522937, -0.1614686});
    // Only the first column lies at a limit, its lower one of 1, so only its reduced cost may
    // differ from 0. The others lie strictly between 1 and 5.
    expectNear(model.reducedCosts(), {1.0878712, 0, 0, 0});
  }
  {
    Model model(env);
    const Expr x = model.column(-INF, INF), y = model.column(-INF, INF);
    model.start = {-1.2, 1};
    model.maximise(-(100 * pow(y - x * x, 2) + pow(1 - x, 2)));
    EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);  // squares can't be better than 0
    EXPECT_NEAR(model.objectiveValue(), 0, 1e-9);
    expectNear(model.primal(), {1, 1});
  }
}

// Of sums with parameters of 1E20 only rounding errors are left, which may be 0; and where the exponential is
// 0, no slope leads on.
TEST(Nonlinear, FitsOfCurves) {
  constexpr int globalLook = 6420;
  const Env env;
  // An ASSERT leaves the test at once, so no curve is fitted if the environment refuses the
  // parameter.
  ASSERT_EQ(NBsetEnvIntParameter(env.env, globalLook, 1), 0);
  using Curve = Expr (*)(const Expr& x, const Expr& a, const Expr& b, const Expr& c);
  // Each curve is a lambda without captures, because only such a lambda converts to the plain
  // function pointer Curve. All take three parameters, so that one loop serves them; saturation
  // leaves its third unused, and that column then occurs in no formula.
  const struct {
    const char* what;
    Curve curve;
    double least;  // of the parameters
    std::vector<std::pair<double, double>> points;
    double best;
  } cases[] = {
      {"exponential growth above a level",
       [](const Expr& x, const Expr& a, const Expr& b, const Expr& c) { return a + b * exp(c * x); },
       -INF,
       {{-5, 127}, {-3, 151}, {-1, 379}, {5, 421}, {3, 460}, {1, 426}},
       14085.14},
      {"logistic growth",
       [](const Expr& x, const Expr& a, const Expr& b, const Expr& c) { return a / (1 + exp(-b * (x - c))); },
       -INF,
       {{0, 0.6},
        {1, 11.7},
        {2, 30},
        {3, 74.3},
        {4, 152.2},
        {5, 221.6},
        {6, 259},
        {7, 273.1},
        {8, 279.1},
        {9, 278.1},
        {10, 279.8},
        {11, 279.3}},
       16.67424},
      {"saturation",
       [](const Expr& x, const Expr& a, const Expr& b, const Expr&) { return a * (1 - exp(-b * x)); },
       0,
       {{77.6, 10.07},
        {141.1, 17.94},
        {239.9, 29.61},
        {332.8, 40.02},
        {434.8, 50.76},
        {536.8, 61.01},
        {689.1, 75.47}},
       0.039425150},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Model model(env);
    const Expr a = model.column(one.least), b = model.column(one.least), c = model.column(one.least);
    Expr sum = 0.0;
    // The sum of squared residuals is built as one expression: the observed y minus the curve at
    // x, where x is a number and only a, b and c are columns.
    for (const auto& [x, y] : one.points) sum = sum + pow(y - one.curve(x, a, b, c), 2);
    model.minimise(sum);
    EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
    // The tolerance is relative, as the best sums lie far apart: 14085.14 may be missed by 1.4,
    // but 0.03942515 only by 0.000004. An absolute tolerance that suits one would be useless for
    // the other.
    EXPECT_NEAR(model.objectiveValue(), one.best, 1e-4 * one.best);
  }
}

// Multiplied out, the squares have terms of 1E19, whose rounding errors are larger than their sum.
TEST(Nonlinear, TrendsOverTheYears) {
  const Env env;
  Model model(env);
  const Expr a = model.column(-INF), b = model.column(-INF), c = model.column(-INF), d = model.column(-INF);
  Expr sum = 0.0;
  // The year is a double because its cube, 8.2E9 for 2015, doesn't fit into an int of 32 bits.
  double year = 2015;
  for (const double value : {3.1, 3.4, 4.2, 4.3, 5.1, 5.6, 5.9, 6.6, 7.1, 7.4}) {
    // The parameters enter linearly and the years are plain numbers, so each residual is linear
    // and the sum of squares convex. That is why a global optimum is expected here, unlike in the
    // fits of curves above.
    sum = sum + pow(value - a - b * year - c * (year * year) - d * (year * year * year), 2);
    ++year;
  }
  model.minimise(sum);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), 0.1410117, 1e-5);
}

// The Poisson distribution is linear between integers, so the optimum is at a kink.
TEST(Nonlinear, OptimumAtKink) {
  const Env env;
  Model model(env);
  const Expr stock = model.column(0, 20);
  // Raising the stock from k - 1 to k costs 3 and saves 100 times the probability of k. With a
  // mean of 4 that saving is 5.95 for k = 7 but 2.98 for k = 8, so the cost falls up to 7 and
  // rises after it.
  model.minimise(3 * stock + 100 * (1 - call(1044, {4., stock})));
  // The slope jumps from about -2.95 to 0.02 at 7 without being 0 anywhere near, so the usual test
  // for an optimum can't succeed there and the status claims no more than a feasible point.
  EXPECT_EQ(optimise(model), NB_STATUS_FEASIBLE);
  expectNear(model.primal(), {7});
}

// Rows with a single column say where it may lie, and so where functions have to be defined.
TEST(Nonlinear, StartsWhereRowsPutSingleColumns) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF), y = model.column(-INF), z = model.column(-INF);
  // This start lies outside both logarithms, which need x > 800 and y < -7. The solver has to move
  // it by what the two rows below say.
  model.start = {0, 0, 0};
  model.row(z - log(x - 800) - log(-7 - y), 'E', 0);
  model.row(2 * x, 'G', 1602);
  // Dividing by a negative factor turns the relation round: -3 y >= 24 means y <= -8, an upper
  // limit. The row before gives x >= 801 as a lower one.
  model.row(-3 * y, 'G', 24);
  model.minimise(x - y);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // At x = 801 and y = -8 both logarithms have the argument 1 and are 0, so the equation leaves z
  // = 0.
  expectNear(model.primal(), {801, -8, 0});
}

// A large system of equations is solved from 0, but hardly ever from random points.
TEST(Nonlinear, ChainedEquationsAreSolvedFromZero) {
  constexpr int count = 300;
  const Env env;
  Model model(env);
  // Constant zeros stand before the first and after the last column, so that the equations at both
  // ends need no special case. Because of them x[i] is the model's column i - 1.
  std::vector<Expr> x{0.0};
  for (int i = 0; i < count; ++i) x.push_back(model.column(-INF));
  x.push_back(0.0);
  model.start.assign(count, 1);
  // The model has no objective; a point that satisfies all equations is all that is asked for.
  for (int i = 1; i <= count; ++i) model.row((3 - 2 * x[i]) * x[i] - x[i - 1] - 2 * x[i + 1], 'E', -1);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // Far from both ends neighbours are practically equal, and the equation becomes (3 - 2x)x - x -
  // 2x = -1, which is 2x^2 = 1. Of the two roots the chain takes the negative one.
  EXPECT_NEAR(model.primal()[count / 2], -std::sqrt(0.5), 1e-6);
}

// The usual start point, 1, lies outside the domain.
TEST(Nonlinear, StartsWhereTheFunctionIsDefined) {
  const Env env;
  for (const bool small : {true, false}) {
    Model model(env);
    const Expr x = model.column();
    // The first objective has the slope 3 - 1/(1 - x), which is 0 at 2/3. In the second, with u =
    // x - 10, the slope is -1/u + 5/u^2, which is 0 at u = 5 and so at x = 15.
    model.maximise(small ? log(1 - x) + 3 * x : -log(x - 10) - 5 / (x - 10));
    // The first function is concave, so its maximum is known to be global. The second bends the
    // other way for u > 10, and only a local optimum can be claimed.
    EXPECT_EQ(optimise(model), small ? NB_STATUS_OPTIMAL : NB_STATUS_LOCAL_OPTIMAL);
    expectNear(model.primal(), {small ? 2. / 3 : 15});
  }
}

// At huge values rounding hides that the objective still falls.
TEST(Nonlinear, QuadraticModelsWithoutAnEndAreUnbounded) {
  const Env env;
  for (const bool withRow : {false, true}) {
    Model model(env);
    const Expr x = model.column(-INF, INF), y = model.column(-INF, 5), z = model.column(0, 5);
    // The way without an end keeps the large square constant: when y falls by 1 and x rises by
    // 1.75, then 0.8x + 1.4y stays the same, while 0.4x + 0.8y falls by 0.1. In the variant with a
    // row the square moves there and limits nothing along this way.
    model.minimise((withRow ? Expr(0.0) : pow(0.8 * x - 1.6 * z + 1.4 * y - 1, 2)) + 0.4 * x + 0.8 * y +
                   pow(z - 1, 2));
    if (withRow) model.row(pow(0.8 * x - 1.6 * z + 1.4 * y - 1, 2) + pow(z - 2, 2), 'L', 0.4);
    EXPECT_EQ(optimise(model), NB_STATUS_UNBOUNDED);
  }
  for (const bool convex : {false, true}) {
    Model model(env);
    const Expr x = model.column(0, INF), y = model.column(-3, 5);
    // Either form falls forever as x grows: with y = 0 the convex one is -2x, and with y = 5 the
    // other is -12x.
    model.minimise((convex ? 4 * y * y : -2 * x * y) - 2 * x);
    // This row never binds, since x >= 0 and y >= -3 already give at least -6. It only makes sure
    // that a row which can't stop the fall doesn't hide it.
    model.row(2 * x + 2 * y, 'G', -7);
    EXPECT_EQ(optimise(model), NB_STATUS_UNBOUNDED);
  }
  for (const char type : {'C', 'I'}) {
    Model model(env);
    const Expr x = model.column(), y = model.column(0, INF, type), z = model.column(-INF, INF);
    model.maximise(x + y);
    // The row limits y to 1E6 and z to a narrow range, but x occurs only in the objective, and
    // that alone makes the model unbounded.
    model.row(pow(12 * z + 2, 2) + y, 'L', 1e6);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    // The same quadratic entry point is used for the continuous and the integer variant.
    EXPECT_EQ(NBoptimizeQP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_UNBOUNDED) << type;
  }
  // A lower limit of minus infinity may come as the floating-point infinity, as the library's own
  // constant or as a number beyond that. All three have to count as no limit.
  for (const double none : {-INF, -NB_INFINITY, -2 * NB_INFINITY}) {
    Model model(env);
    const Expr x = model.column(none, 10), y = model.column(0, 0.1);
    // The objective is x(7y - 1). As y is at most 0.1, the factor is at most -0.3, so the value
    // grows without end as x falls; the upper limit of x is of no help.
    model.maximise(7 * x * y - x);
    EXPECT_EQ(optimise(model), NB_STATUS_UNBOUNDED) << none;
  }
}

// Slopes are infinite there, or the neighbouring points are outside the domain.
TEST(Nonlinear, FindsOptimaAtTheEdgeOfAFunctionsDomain) {
  const Env env;
  struct Case {
    std::function<Expr(Expr)> objective, row;  // row >= 0
    double lower, upper, best;
  };
  const auto self = [](Expr x) { return x; };
  // This gives the row 0 >= 0, which holds for every x, for the cases in which only the objective
  // has a domain.
  const auto nothing = [](Expr) { return Expr(0.0); };
  // Every case runs twice, so that both the local solver and the branching search meet the edge.
  for (const bool withInteger : {false, true})
    for (const auto& [objective, row, lower, upper, best] : {
             // Here limits and domain leave a single point: x may be at most 0, and the root needs
             // at least 0.
             Case{[](Expr x) { return -pow(3 * x, 0.5); }, nothing, -5, 0, 0},
             Case{[](Expr x) { return pow(x - 4, 0.5) + x; }, nothing, -INF, INF, 4},
             Case{[](Expr x) { return call(1029, {x}); }, nothing, -3, 3, 1},  // @ACOS
             Case{self, [](Expr x) { return pow(x - 3, 0.5); }, -INF, INF, 3},
             Case{[](Expr x) { return -x; }, [](Expr x) { return log(3 - x) + 100; }, 0, INF, 3},
         }) {
      Model model(env);
      const Expr x = model.column(lower, upper);
      // The additional column occurs in no row and not in the objective. It leaves the answer
      // alone and is there only to make the model one with integers.
      if (withInteger) model.column(0, 3, 'I');
      model.minimise(objective(x));
      model.row(row(x), 'G', 0);
      ASSERT_EQ(model.load(), 0);
      int status = 0;
      // The two functions have different parameters, so a lambda gives NBoptimize the shape of
      // NBsolveMIP. Having no captures, it converts to the function pointer that both branches of
      // the choice need.
      EXPECT_EQ((withInteger ? NBsolveMIP : [](NBmodel* m, int* s) { return NBoptimize(m, 0, s); })(
                    model.handle, &status),
                0);
      EXPECT_TRUE(status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL) << status;
      EXPECT_NEAR(model.primal()[0], best, 1e-6);
    }
}

// A local optimum is the global one where sums and compositions keep everything convex.
TEST(Nonlinear, ConvexFunctionsAreGlobal) {
  const Env env;
  struct Case {
    std::function<Expr(Expr, Expr)> objective, row;  // row <= 4
    bool convex;
  };
  const auto line = [](const Expr& x, const Expr& y) { return x + y; };
  // The last column of the table says whether convexity can be shown for objective and row
  // together. One part that isn't convex is enough to reduce the expected status to a local
  // optimum.
  for (const auto& [objective, row, convex] : {
           Case{[](Expr x, Expr y) { return exp(x - y) + pow(y - 2, 4); }, line, true},
           Case{[](Expr x, Expr y) { return 1 / (x + 1) - log(y + 1) + x * x; },
                [](Expr x, Expr y) { return exp(x * x) + pow(y, 1.5); }, true},
           Case{[](Expr x, Expr y) { return x * (log(x / (x + y)) - 1) + y * log(y); }, line, true},
           Case{[](Expr x, Expr y) { return log(1 + exp(x - y)) + log(exp(-x) + 2 * exp(y)); }, line, true},
           Case{[](Expr x, Expr y) { return log(exp(x) + y + 1) - x; }, line, false},
           Case{[](Expr x, Expr y) { return exp(-(x * x)) + x + y; }, line, false},
           Case{[](Expr x, Expr y) { return pow(x - 1, 3) - x + y; }, line, false},
           Case{[](Expr x, Expr y) { return exp(x) + exp(-x) + y; },
                [](Expr x, Expr y) { return -exp(x) + y; }, false},
       }) {
    Model model(env);
    const Expr x = model.column(0, 3), y = model.column(0, 3);
    model.minimise(objective(x, y));
    model.row(row(x, y), 'L', 4);
    EXPECT_EQ(optimise(model), convex ? NB_STATUS_OPTIMAL : NB_STATUS_LOCAL_OPTIMAL);
  }
}

// Rows may be repeated in other units, and equations written as two inequalities.
TEST(Nonlinear, RepeatedRowsChangeNothing) {
  const Env env;
  for (int seed = 0; seed < 40; ++seed) {
    double objectives[2];
    for (const bool repeated : {false, true}) {
      // Two generators keep the model and its wording apart: one draws columns, rows and limits,
      // the other only how often and how a row is written. Both passes therefore get the same
      // model. Drawing a wording from the first generator would shift all later numbers and leave
      // two different models to compare.
      std::mt19937 random(seed), wording(seed);
      const auto from = [](std::mt19937& numbers, int low, int high) {
        return std::uniform_int_distribution(low, high)(numbers);
      };
      Model model(env);
      std::vector<Expr> x;
      std::vector<int> inside;  // a point that all rows allow
      Expr distance = 0.0;
      for (int j = 0; j < 5; ++j) {
        x.push_back(model.column(0, 10));
        inside.push_back(from(random, 0, 10));
        // The wanted values reach from -5 to 15 while the columns end at 0 and 10, so that limits
        // of columns bind in some of the models.
        const Expr way = x[j] - from(random, -5, 15);
        // Every second seed replaces one square by an exponential. The model stays convex but is
        // no longer quadratic, so both kinds of model are covered.
        distance = distance + (seed % 2 == 1 && j == 0 ? exp(way / 5) : pow(way, 2));
      }
      model.minimise(distance);
      for (int i = 0; i < 4; ++i) {
        Expr sum = 0.0;
        int limit = 0;
        const int columns = from(random, 1, 3);
        // The columns of a row are neighbours in a ring of five. With at most three of them none
        // is taken twice.
        for (int k = 0, j = from(random, 0, 4); k < columns; ++k, j = (j + 1) % 5) {
          const int factor = from(random, 1, 4);
          sum = sum + factor * x[j];
          // This adds up the value of the row at the inside point. With factors 2 and 1 and inside
          // values 3 and 4 it is 10.
          limit += factor * inside[j];
        }
        const char type = "LGE"[from(random, 0, 2)];
        const int room = type == 'E' ? 0 : from(random, 0, 3);
        // The room moves the limit away from the inside point, so that every row allows it and no
        // model is infeasible. With a value of 10 and a room of 2, an upper limit becomes 12 and a
        // lower one 8; an equation gets no room.
        const double rhs = type == 'L' ? limit + room : limit - room;
        for (int times = repeated ? from(wording, 1, 3) : 1; times > 0; --times) {
          const int way = repeated ? from(wording, 0, 2) : 0;
          if (way == 1 && type == 'E') {
            // These two rows together are the equation: the second, divided by -3, says that the
            // sum is at least rhs.
            model.row(sum, 'L', rhs);
            model.row(-3 * sum, 'L', -3 * rhs);
          } else if (way == 2) {
            // A negative factor swaps the two kinds of inequality and leaves an equation as it is.
            // It has to be applied to both sides.
            model.row(-0.7 * sum, type == 'L' ? 'G' : type == 'G' ? 'L' : 'E', -0.7 * rhs);
          } else {
            model.row(sum, type, rhs);
          }
        }
      }
      EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL) << seed << repeated;
      // The bool serves as index: 0 for the plain model, 1 for the repeated one.
      objectives[repeated] = model.objectiveValue();
    }
    EXPECT_NEAR(objectives[0], objectives[1], 1e-5 * (1 + std::abs(objectives[0]))) << seed;
  }
}

TEST(Nonlinear, WhatCostsNothingStaysAtItsLimit) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), v = model.column(), w = model.column(), fixed = model.column(2, 2);
  model.minimise(x * x + fixed);
  model.row(x, 'G', 1);
  model.row(v, 'G', 5);
  model.row(w - x, 'G', 3);
  model.row(fixed, 'G', 2);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // v and w cost nothing, so any larger value would be just as good. Expected are the smallest
  // ones that the rows allow: v = 5, and w = 1 + 3 = 4.
  expectNear(model.primal(), {1, 5, 4, 2});
  // Raising the first row's limit costs the slope of x^2 at 1, which is 2. The rows of v and w
  // have no price, although they are tight.
  expectNear(model.duals(), {2, 0, 0, 0});
  // The last column is held at 2 by its own limits and by a row. Its cost of 1 could be assigned
  // to either; expected is that the limits carry it and the row has 0.
  expectNear(model.reducedCosts(), {0, 0, 0, 1});
}

// A portfolio in which one row fixes two shares at 0: its dual value isn't unique, and any large number would
// do.
TEST(Nonlinear, PricesAreNoLargerThanTheyMustBe) {
  const Env env;
  Model model(env);
  const Expr a = model.column(), b = model.column(), c = model.column(), d = model.column();
  model.minimise(4 * a * a + 3 * b * b + 2 * c * c + a * b - b * c + d * d);
  model.row(a + b + c + d, 'E', 1);
  model.row(a + 2 * d, 'L', 0);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {0, 5 / 12., 7 / 12., 0});
  // Without a and d the objective is 3b^2 + 2c^2 - bc with b + c = 1. Equal slopes, 6b - c = 4c -
  // b, give b = 5/12 and c = 7/12, and the slope 23/12 is the price of the budget.
  const double budget = 23 / 12., pinned = model.duals()[1];
  expectNear(model.duals(), {budget, pinned});
  // The reduced cost of a, 5/12 - 23/12 - pinned, is not negative for any pinned value up to -1.5,
  // and that of d asks for less. So the price has no lower end, and the size of the budget's price
  // serves as the bound.
  EXPECT_LE(std::abs(pinned), budget);
  // A reduced cost is the slope of the objective minus each row's price times its coefficient. The
  // formula uses the price actually found, since that isn't unique.
  expectNear(model.reducedCosts(), {5 / 12. - budget - pinned, 0, 0, -budget - 2 * pinned});
}

TEST(Nonlinear, ConvexQuadraticIsGlobal) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column();
  model.column();  // used nowhere
  model.minimise(2 * x * x + y * y - 4 * x + x * y);
  model.row(x + y, 'G', 2);
  model.row(x * x, 'L', 9);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), -0.5, 1e-7);
  expectNear(model.primal(), {1.5, 0.5, 0});
  int type = 0, terms = 0;
  EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_MODEL_CLASS, &type), 0);
  EXPECT_EQ(type, 20);
  std::vector<int> rows(4), first(4), second(4);
  std::vector<double> coefficients(4);
  EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_QUADRATIC_TERMS, &terms), 0);
  // The arrays above have room for four terms, so the number has to be right before the next call
  // writes into them.
  ASSERT_EQ(terms, 4);
  EXPECT_EQ(NBgetQCData(model.handle, rows.data(), first.data(), second.data(), coefficients.data()), 0);
  // Terms of the objective have row -1, and those of a constraint the index of its row. Here the
  // last term belongs to the second row.
  EXPECT_EQ(rows, (std::vector<int>{-1, -1, -1, 0 + 1}));
  // The coefficients are second derivatives: 2x^2 gives 4, xy gives 1 and is listed once, y^2
  // gives 2, and so does x^2 in the row.
  expectNear(coefficients, {4, 1, 2, 2});
}

// At the only optimum Y and its reduced cost are both 0, and nothing is feasible but one line: there the
// interior-point method stopped at Y = 0.03, with dual values of 162,000.
TEST(Nonlinear, DualValuesWhereLimitsMeet) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column();
  model.minimise(x * x + y * y + 200 * y);
  model.row(x + y, 'G', 100);
  model.row(x + y, 'L', 100);
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {100, 0});
  // At x = 100 the slope of x^2 is 200, which is the price of the line; the slope of y there is
  // 200 as well, and so its reduced cost is 0. Both rows describe the same line, and expected is
  // that the first carries the whole price.
  expectNear(model.duals(), {200, 0});
}

TEST(Nonlinear, UnitsDontMoveTheOptimum) {
  const Env env;
  // Each model below is written so that multiplying all sizes by the unit multiplies the objective
  // by it as well. Linear limits therefore carry the unit once and quadratic ones twice, and the
  // objective divided by the unit must always be the same.
  for (const double unit : {1e-2, 1.0, 1e4, 1e7}) {
    SCOPED_TRACE(unit);
    Model model(env);
    const Expr x = model.column(), y = model.column();
    model.maximise(0.08 * x + 0.12 * y);
    model.row(x + y, 'L', unit);
    model.row(0.04 * x * x + 0.09 * y * y + 0.02 * x * y, 'L', 0.03 * unit * unit);
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    // Only the quadratic row binds: in units the columns are about 0.567 and 0.378, whose sum of
    // 0.945 is below 1.
    EXPECT_NEAR(model.objectiveValue() / unit, 0.09071147, 1e-6);

    Model curved(env);
    const Expr a = curved.column(0, 2 * unit), b = curved.column(0, 0.2 * unit),
               c = curved.column(0, 2 * unit);
    const Expr squares = a * a + 100 * (b * b) + c * c;
    curved.maximise(5 * a + 10 * b + 8 * c);
    curved.row(1 / unit * squares - 2 * a - 20 * b - c, 'L', -0.25 * unit);
    curved.row(squares, 'L', 2 * unit * unit);
    ASSERT_EQ(optimise(curved), NB_STATUS_OPTIMAL);
    // With 10b taken as a coordinate, the second row is a ball with the radius sqrt(2), and the
    // objective has the coefficients 5, 1 and 8, whose squares add up to 90. The other row and the
    // limits of the columns have room at that optimum.
    EXPECT_NEAR(curved.objectiveValue() / unit, std::sqrt(2 * 90), 1e-5);

    Model circles(env);
    const Expr p = circles.column(), q = circles.column();
    circles.maximise(3 * p + 9 * q);
    circles.row(p * p + q * q - 2 * unit * p - 2 * unit * q, 'L', 0);
    circles.row(p * p + q * q - 2 * unit * q, 'L', unit * unit);
    ASSERT_EQ(optimise(circles), NB_STATUS_OPTIMAL);
    // In units both rows are circles with the radius sqrt(2), around (1, 1) and (0, 1). The
    // optimum is where they cross, at p = 0.5 and q = 1 + sqrt(1.75): 1.5 + 9 * 2.322876 =
    // 22.405881.
    EXPECT_NEAR(circles.objectiveValue() / unit, 22.405881, 1e-5);

    Model opened(env);
    const double gain[] = {5, 3, 1, 9}, cost[] = {0.5, 0.05, 0.05, 0.05}, most[] = {1, 1, 2, 1};
    Expr total = 0.0, sizes = 0.0;
    for (int j = 0; j < 4; ++j) {
      const Expr size = opened.column(), isOpen = opened.column(0, 1, 'B');
      total = total + gain[j] * size - cost[j] * unit * isOpen;
      sizes = sizes + size * size;
      // A size may differ from 0 only if its binary column is 1, and then it may reach its own
      // maximum. The factor carries the unit, so at 1E7 this row mixes coefficients of very
      // different size.
      opened.row(size - most[j] * unit * isOpen, 'L', 0);
    }
    opened.maximise(total);
    opened.row(sizes, 'L', 2 * unit * unit);
    ASSERT_EQ(opened.load(), 0);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(opened.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // All four are open. The last size is at its maximum of 1, which leaves 1 of the sum of
    // squares for the others; their best gain is sqrt(25 + 9 + 1). In total that is 9 + 5.91608 -
    // 0.65.
    EXPECT_NEAR(opened.objectiveValue() / unit, 14.266080, 1e-5);

    // Its only large numbers are linear coefficients.
    Model slope(env);
    const Expr width = slope.column(), height = slope.column(), isOpen = slope.column(0, 1, 'B');
    slope.maximise(8 * width - 6 * height - 0.05 * unit * isOpen);
    slope.row(width * width - 2 * unit * height, 'L', 0);
    slope.row(width - 9 * unit * isOpen, 'L', 0);
    ASSERT_EQ(slope.load(), 0);
    EXPECT_EQ(NBsolveMIP(slope.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // In units the first row makes the height half the square of the width, so 8w - 3w^2 is left.
    // It is largest at w = 4/3 with 16/3, from which the cost of opening is taken.
    EXPECT_NEAR(slope.objectiveValue() / unit, 16 / 3.0 - 0.05, 1e-5);
  }
}

TEST(Nonlinear, OtherQuadraticIsLocal) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 4), y = model.column(0, 4);
  // A convex function is maximised here, so optima lie at corners and a local one proves nothing
  // about the others. The test looks only at status, class and the convexity check, not at the
  // value.
  model.maximise(x * x + x * y + y);
  model.row(x + y, 'L', 5);
  ASSERT_EQ(model.load(), 0);
  int status = 0, type = 0;
  EXPECT_EQ(NBoptimizeQP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_LOCAL_OPTIMAL);
  EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_MODEL_CLASS, &type), 0);
  EXPECT_EQ(type, 11);
  EXPECT_EQ(NBcheckConvexity(model.handle), NB_ERR_NOT_CONVEX);
}

TEST(Nonlinear, ConvexFunctionsAreKnown) {
  const Env env;
  const auto isConvex = [&](const auto& function) {
    Model model(env);
    const Expr x = model.column(0, 4), y = model.column(-1, 4);
    model.minimise(function(x, y));
    EXPECT_EQ(model.load(), 0);
    // Nothing is solved; the answer comes from the form of the formula and the limits of the
    // columns. Each code other than NB_OK counts as not convex. Loading is checked by EXPECT
    // because ASSERT can't be used in a function that returns a value.
    return NBcheckConvexity(model.handle) == NB_OK;
  };
  using E = const Expr&;
  EXPECT_TRUE(isConvex([](E x, E y) { return x * log(x / (x + y + 1)) - sqrt(x); }));
  EXPECT_TRUE(isConvex([](E x, E y) { return log(exp(x) + 2 * exp(y * y)) + 1 / (y + 2); }));
  EXPECT_FALSE(
      isConvex([](E x, E y) { return pow(y * y - 1, 1.5) + x; }));  // without a value between -1 and 1
  // The cube is concave for negative y, and y may go down to -1.
  EXPECT_FALSE(isConvex([](E x, E y) { return exp(x) + y * y * y; }));
  EXPECT_FALSE(isConvex([](E x, E y) { return x * log(y + 2); }));
}

TEST(Nonlinear, StructureOfMixedRows) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 4), y = model.column(0, 4), z = model.column(0, 4);
  model.start = {1, 2, 3};
  model.minimise(exp(y) + 2 * x);
  // As the square makes y nonlinear in this row, its term 5y is counted there too and not among
  // the linear elements. The constant 1 moves to the other side, so the stored limit is 19.
  model.row(3 * x + 5 * y + y * y + 1, 'L', 20);  // y only counts as nonlinear
  model.row(x + z, 'G', 1);
  model.row(x * z, 'L', 9);
  ASSERT_EQ(model.load(), 0);
  int nonzeros = 0, quadratic = 0, inRows = 0, inObjective = 0;
  ASSERT_EQ(NBgetDimensions(model.handle, nullptr, nullptr, nullptr, &nonzeros, &quadratic, nullptr, &inRows,
                            &inObjective, nullptr, nullptr, nullptr),
            0);
  // Three linear elements are left: x in the first row, and x and z in the second. The nonlinear
  // ones are y in the first row and x and z in the third. The exponential makes the model a
  // general one, so that squares and products aren't counted as quadratic terms.
  EXPECT_EQ((std::vector<int>{nonzeros, quadratic, inRows, inObjective}), (std::vector<int>{3, 0, 3, 1}));
  std::vector<int> starts(4), lengths(3), rows(3);
  std::vector<double> slopes(3);
  std::vector<char> flags(3);
  int objectiveCount = 0, objectiveColumn = -1;
  double objectiveSlope = 0;
  ASSERT_EQ(NBgetNLPData(model.handle, starts.data(), lengths.data(), slopes.data(), rows.data(),
                         &objectiveCount, &objectiveColumn, &objectiveSlope, flags.data()),
            0);
  EXPECT_EQ(starts, (std::vector<int>{0, 1, 2, 3}));
  EXPECT_EQ(lengths, (std::vector<int>{1, 1, 1}));
  EXPECT_EQ(rows, (std::vector<int>{2, 0, 2}));
  // These are the slopes at the start point (1, 2, 3), column by column: x z has the slope 3 in x,
  // 5y + y^2 has 5 + 4 = 9 in y, and x z has 1 in z.
  expectNear(slopes, {3, 9, 1});
  // The entries with 1 belong to x and z, in each of which the product is linear while the other
  // stands still. The square of y has 0.
  EXPECT_EQ(flags, (std::vector<char>{1, 0, 1}));
  EXPECT_EQ(objectiveColumn, 1);
  EXPECT_NEAR(objectiveSlope, std::exp(2), 1e-9);
  std::vector<double> rhs(3);
  ASSERT_EQ(NBgetLPData(model.handle, nullptr, nullptr, nullptr, rhs.data(), nullptr, nullptr, nullptr,
                        nullptr, nullptr, nullptr, nullptr),
            0);
  expectNear(rhs, {19, 1, 9});
}

TEST(Nonlinear, DomainErrorsOnTheWay) {
  const Env env;
  {
    Model model(env);  // the start point lies outside the logarithm's domain
    const Expr x = model.column(-10, 10), y = model.column(-10, 10);
    model.start = {-5, 0};
    // The start also puts y at the pole of 1/y. Just below 0 this term falls without end, so there
    // is no global optimum, and the test asks only for a local one with a finite value.
    model.minimise(x - log(x) + 1 / y + y);
    EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
    EXPECT_TRUE(std::isfinite(model.objectiveValue()));
  }
  {
    Model model(env);  // nowhere defined
    const Expr x = model.column(1, 2);
    model.minimise(x);
    model.row(x, 'L', 5);
    model.row(log(x - 4), 'L', 3);
    EXPECT_EQ(optimise(model), NB_STATUS_NUMERIC_ERROR);
    // This value is no index of a row, so the test also notices a call that leaves it untouched.
    int row = -5;
    EXPECT_EQ(NBgetErrorRowIndex(model.handle, &row), 0);
    // Row 1 is the logarithm, whose argument is at most -2 for the allowed x. The harmless row
    // before it makes sure that an index is really reported and not just 0.
    EXPECT_EQ(row, 1);
  }
}

TEST(Nonlinear, InfeasibleAndUnbounded) {
  const struct {
    const char* what;
    void (*build)(Model&, const Expr&, const Expr&);
    int status;
  } cases[] = {
      {"convex, no solution",
       [](Model& m, const Expr& x, const Expr& y) {
         m.minimise(x * x);
         m.row(x * x + y * y, 'L', 1);
         // Within the unit circle x + y is at most sqrt(2), so 3 is out of reach. Both rows are
         // convex, which makes this provable.
         m.row(x + y, 'G', 3);
       },
       NB_STATUS_INFEASIBLE},
      {"no solution near by",
       [](Model& m, const Expr& x, const Expr& y) {
         m.minimise(x);
         // The two sines together never fall below -2 cos(0.5) = -1.755, and the square only adds
         // to that. But the sines aren't convex, so a local search can say no more than that it
         // found nothing.
         m.row(sin(x) + sin(x + 1) + y * y, 'E', -1.9);
       },
       NB_STATUS_LOCAL_INFEASIBLE},
      {"no solution at all",
       [](Model& m, const Expr& x, const Expr& y) {
         m.minimise(x);
         // Here the left side is convex and positive everywhere, so that the lack of a solution
         // can be proved although the row is an equation.
         m.row(exp(x) + y * y, 'E', -1);
       },
       NB_STATUS_INFEASIBLE},
      {"unbounded", [](Model& m, const Expr& x, const Expr& y) { m.maximise(exp(x) + y); },
       NB_STATUS_UNBOUNDED},
      {"more equations than columns",
       [](Model& m, const Expr& x, const Expr& y) {
         m.minimise(x * y * x);
         // Three equations for two columns agree in x = 2 and y = 3 only. No freedom is left for
         // the objective, and the solver mustn't take the surplus equation for a contradiction.
         m.row(x * x * x, 'E', 8);
         m.row(y * x, 'E', 6);
         m.row(x + y, 'E', 5);
       },
       NB_STATUS_LOCAL_OPTIMAL},
  };
  const Env env;
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Model model(env);
    const Expr x = model.column(-INF, INF), y = model.column(-INF, INF);
    one.build(model, x, y);
    EXPECT_EQ(optimise(model), one.status);
  }
}

// Integer columns without bounds: what the rows allow is enumerated, unbounded problems are recognised, and
// the search terminates.
TEST(Nonlinear, EndlessIntegers) {
  const Env env;
  const struct {
    const char* what;
    void (*build)(Model&, const Expr&);
    int status;
    double best;
  } cases[] = {
      {"bounded by a curved row",
       [](Model& m, const Expr& x) {
         m.minimise(x);
         // The row needs x > 0 and x <= 1, so 1 is the only integer left. The smallest value of
         // the column, 0, is where the function isn't defined.
         m.row(1 / x, 'G', 1);
       },
       NB_STATUS_OPTIMAL, 1},
      {"one of many optima of the relaxation",
       [](Model& m, const Expr& x) {
         // The square is 0 along a whole line, on which the relaxation may stop at a fractional x.
         // With x = 0 and the other column at 0.5 an integer solution reaches 0 as well.
         m.minimise(0.5 * pow(7 * x + 10 * m.column() - 5, 2));
         m.row(m.column(0, 0), 'E', 0);
       },
       NB_STATUS_OPTIMAL, 0},
      {"approaches 5", [](Model& m, const Expr& x) { m.maximise(5 * x / (x + 2)); }, NB_STATUS_LOCAL_OPTIMAL,
       5},
      {"without end",
       [](Model& m, const Expr& x) {
         const Expr y = m.column(0, INF, 'I');
         m.maximise(x * x * x + y);
         m.row(x * y, 'G', 3);
       },
       NB_STATUS_UNBOUNDED, 0},
      {"without end along a bilinear term",
       [](Model& m, const Expr& x) { m.minimise(-3 * x * m.column(-5, 5, 'I') + x); }, NB_STATUS_UNBOUNDED,
       0},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Model model(env);
    // The integer column is created before the case adds its own, so it is the first one in every
    // model.
    one.build(model, model.column(0, INF, 'I'));
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, one.status);
    if (status != NB_STATUS_UNBOUNDED) {
      EXPECT_NEAR(model.objectiveValue(), one.best, 1e-3);
    }
  }
}

TEST(Nonlinear, WithIntegers) {
  const Env env;
  {
    Model model(env);
    const Expr x = model.column(-INF, INF), y = model.column(0, 5, 'I');
    model.minimise(pow(x - 1.3, 2) + pow(y - 2.6, 2));
    model.row(x * x + y, 'L', 4);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBoptimizeQP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // With y = 3 the row allows x up to 1, which costs 0.09 + 0.16 = 0.25. With y = 2 the best x
    // of 1.3 is allowed, but this costs 0.36.
    EXPECT_NEAR(model.objectiveValue(), 0.25, 1e-6);
    expectNear(model.primal(), {1, 3});
    std::vector<double> duals(1);
    EXPECT_EQ(NBgetDualMIPsolution(model.handle, nullptr, duals.data(), nullptr, nullptr, nullptr), 0);
    // The dual is that of the problem with y held at 3: the slope of the objective in x is 2(1 -
    // 1.3) = -0.6 and that of the row is 2, so the price is -0.3.
    expectNear(duals, {-0.3});
  }
  {
    Model model(env);  // at most one of two, and the model isn't convex
    const Expr x = model.column(0, 4), y = model.column(0, 4), n = model.column(0, 3, 'I');
    model.maximise(x * y + 3 * x + exp(y) / 10 + n);
    model.row(x + y + n, 'L', 6);
    model.row(log(1 + n), 'L', 1);
    ASSERT_EQ(model.load(), 0);
    const char type = 1;
    // The columns of a set lie between its start and the next one, so one set needs two starts.
    const int starts[] = {0, 2}, columns[] = {0, 1};
    ASSERT_EQ(NBloadSETSData(model.handle, 1, &type, nullptr, starts, columns), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_LOCAL_OPTIMAL);
    // The logarithm allows n up to e - 1 and so 1 as an integer. With x = 4 and y = 0 the value is
    // 12 + 0.1 + 1, while y = 4 and x = 0 would give only about 6.5.
    EXPECT_NEAR(model.objectiveValue(), 13.1, 1e-5);
    expectNear(model.primal(), {4, 0, 1});
  }
  {
    Model model(env);  // semicontinuous: 0, or an integer of at least 3
    const Expr x = model.column(0, 7.5, 'I');
    model.maximise(x * sin(x));
    ASSERT_EQ(model.load(), 0);
    const int column = 0;
    const double low = 3, high = 8;
    ASSERT_EQ(NBloadSemiContData(model.handle, 1, &column, &low, &high), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    // At 8 the objective would be 7.9 and thus better than 4.6 at 7. So the limit of 7.5 from the
    // column must still hold, although the semicontinuous data name 8.
    expectNear(model.primal(), {7});
  }
  {
    Model model(env);  // two that are 1 can't differ
    const Expr x = model.column(1, 1, 'I'), y = model.column(1, 1, 'I');
    model.minimise(x * x + y);
    ASSERT_EQ(model.load(), 0);
    const int count = 2, low = -5, high = 5, start = 0, columns[] = {0, 1};
    ASSERT_EQ(NBloadALLDIFFData(model.handle, 1, &count, &low, &high, &start, columns), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_INFEASIBLE);
  }
}

// Whatever search finds it, and in whatever form of the model.
TEST(Nonlinear, EachIncumbentIsShown) {
  const Env env;
  const struct {
    const char* name;
    std::function<void(Model&)> write;
  } cases[] = {
      {"convex quadratic",
       [](Model& m) {
         const Expr x = m.column(0, 1000, 'I'), y = m.column(0, 1000, 'I'), z = m.column();
         m.minimise(pow(x - 3.3, 2) + pow(y - 41.7, 2) + pow(z - 2, 2));
         m.row(x + y + z, 'L', 40.5);
       }},
      {"convex, with a name for the costs",
       [](Model& m) {
         const Expr x = m.column(0, 1000, 'I'), y = m.column(), cost = m.column();
         m.minimise(cost);
         m.row(cost, 'E', exp(0.1 * x) + pow(y, 4));
         m.row(x + y, 'G', 30.5);
       }},
      {"not convex",
       [](Model& m) {
         const Expr x = m.column(0, 1000, 'I'), y = m.column(0, 100);
         m.maximise(x * y + sin(x));
         m.row(x + pow(y, 2), 'L', 200.5);
       }},
      {"enumerated",
       [](Model& m) {
         const Expr x = m.column(0, 10, 'I'), y = m.column(0, 10, 'I');
         m.maximise(x * y - sin(x));
         m.row(x + 2 * y, 'L', 12);
       }},
      {"with a kink",
       [](Model& m) {
         const Expr x = m.column(0, 100, 'I'), y = m.column(-100, 100), bend = m.column();
         m.maximise(x - 3 * bend);
         m.row(bend, 'E', call(1018, {y}));
         m.row(y, 'E', x - 7.5);
       }},
      {"with a pole",
       [](Model& m) {
         const Expr x = m.column(0, 100, 'I'), y = m.column();
         m.minimise(x + 5 * y + 20 / (x + y - 6.5));
         m.row(x + y, 'G', 6.5);
       }},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    Model model(env);
    one.write(model);
    ASSERT_EQ(model.load(), 0);
    struct Shown {
      size_t columns;
      // If the callback is never called, the objective stays NaN, and the comparison at the end
      // fails.
      double objective = NAN;
      std::vector<double> values{};
    } last{model.lower.size()};
    // The callback is a plain function pointer, so the lambda captures nothing and gets its target
    // through the pointer argument. The values are copied because they are compared only after the
    // solve has ended.
    const auto show = [](NBmodel*, void* to, double objective, double* values) {
      Shown& shown = *static_cast<Shown*>(to);
      shown.objective = objective;
      shown.values.assign(values, values + shown.columns);
      return 0;
    };
    ASSERT_EQ(NBsetMIPCallback(model.handle, show, &last), 0);
    ASSERT_EQ(NBsolveMIP(model.handle, nullptr), 0);
    // Each call overwrites the one before, so what is left is the last incumbent, which has to be
    // the solution that the solver returns. The values must be in terms of the model's own
    // columns, not of a reformulated one.
    EXPECT_NEAR(last.objective, model.objectiveValue(), 1e-4);
    expectNear(last.values, model.primal(), 1e-3);
  }
}

TEST(Nonlinear, IntegersAgreeWithEnumeration) {
  const Env env;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> target(0, 5), weight(1, 4), room(3, 20);
  for (int round = 0; round < 8; ++round) {
    SCOPED_TRACE(round);
    const double a = target(random), b = target(random), v = weight(random), w = weight(random),
                 most = room(random);
    Model model(env);
    const Expr x = model.column(0, 6, 'I'), y = model.column(0, 6, 'I');
    // Odd rounds add an exponential, which turns the quadratic model into a general convex one.
    model.minimise(pow(x - a, 2) + pow(y - b, 2) + (round % 2 ? exp(x / 7) : Expr(0.0)));
    model.row(v * x * x + w * y * y, 'L', most);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    double best = INF;
    // All 49 points are tried. The point (0, 0) is always allowed, as the limit is at least 3, so
    // there is a best one in every round.
    for (int i = 0; i <= 6; ++i)
      for (int j = 0; j <= 6; ++j)
        if (v * i * i + w * j * j <= most)
          best =
              std::min(best, std::pow(i - a, 2) + std::pow(j - b, 2) + (round % 2 ? std::exp(i / 7.0) : 0));
    EXPECT_NEAR(model.objectiveValue(), best, 1e-6);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  }
}

// Waves with a hundred local optima: a single start ends in the nearest.
// All columns start at the same value: there rows on distances have no slopes, or infinite ones.
TEST(Nonlinear, PlacesThatStartTogetherMoveApart) {
  constexpr int globalLook = 6420;
  const Env env;
  ASSERT_EQ(NBsetEnvIntParameter(env.env, globalLook, 1), 0);
  constexpr int count = 10;
  for (const bool hasRoots : {false, true}) {
    Model model(env);
    const Expr distance = model.column();
    std::vector<Expr> x, y;
    for (int i = 0; i < count; ++i) {
      x.push_back(model.column(0, 1));
      y.push_back(model.column(0, 1));
      for (int j = 0; j < i; ++j) {
        const Expr square = pow(x[i] - x[j], 2) + pow(y[i] - y[j], 2);
        // Both forms say that each pair is at least the common distance apart. For points that
        // coincide the squared form has slopes of 0 and the root infinite ones, so the two forms
        // fail in different ways without a special start.
        model.row(hasRoots ? sqrt(square) : square, 'G', hasRoots ? distance : pow(distance, 2));
      }
    }
    model.maximise(distance);
    EXPECT_EQ(optimise(model), NB_STATUS_LOCAL_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), 0.4212795, 1e-6);
  }
}

// The slopes are huge at the start, and the solver's tolerance is relative to them.
TEST(Nonlinear, FlatTopsAreReached) {
  const Env env;
  Model model(env);
  const Expr a = model.column(-INF), b = model.column(-INF);
  Expr sum = 0.0;
  for (const auto& [x, count] : {std::pair{6.0, 6},
                                 {8.66667, 4},
                                 {11.3333, 6},
                                 {14.0, 9},
                                 {16.6667, 7},
                                 {19.3333, 7},
                                 {22.0, 15},
                                 {24.6667, 15},
                                 {27.3333, 29},
                                 {30.0, 36}})
    sum = sum + count * (a + b * x) - exp(a + b * x);
  model.maximise(sum / 1000);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), 0.24437831, 1e-7);
}

TEST(Nonlinear, TheBestOfManyStartsWins) {
  constexpr int starts = 2521, hurdle = 2553, useHurdle = 2554, threadCount = 1048;
  // On 0 to 20 the function x sin(x) has its lowest value, -17.3076, near 17.34. Both columns can
  // reach it independently, and the shift costs nothing at 50.
  constexpr double lowest = -2 * 17.3076;
  const Env env;
  for (const char type : {'C', 'I'})
    for (const int threads : {1, 4}) {
      SCOPED_TRACE(type + std::to_string(threads));
      Model model(env);
      const Expr x = model.column(0, 20), y = model.column(0, 20), shift = model.column(0, 100, type);
      model.start = {5, 5, 50};
      model.minimise(x * sin(x) + y * sin(y) + pow(shift - 50, 2));
      ASSERT_EQ(model.load(), 0);
      NBsetModelIntParameter(model.handle, threadCount, threads);
      int status = 0;
      const auto solve = [&] {
        return type == 'C' ? NBoptimize(model.handle, 0, &status) : NBsolveMIP(model.handle, &status);
      };
      ASSERT_EQ(solve(), 0);
      // From (5, 5) a single search ends in the valley near 4.91, where both terms together give
      // about -9.6. This shows that the second solve owes its success to the many starts.
      EXPECT_GT(model.objectiveValue(), lowest + 1);
      NBsetModelIntParameter(model.handle, starts, type == 'C' ? 500 : 60);
      NBsetModelIntParameter(model.handle, useHurdle,
                             1);  // the first solution beyond the cutoff ends the search
      // The cutoff admits only the global optimum: the second best combination of valleys has a
      // value of about -28.3, far above -34.6.
      NBsetModelDouParameter(model.handle, hurdle, lowest + 0.01);
      ASSERT_EQ(solve(), 0);
      EXPECT_EQ(status, NB_STATUS_LOCAL_OPTIMAL);
      EXPECT_NEAR(model.objectiveValue(), lowest, 1e-3);
    }
}

// However little memory the process may take in addition: either the optimum comes or the error about memory.
TEST(Nonlinear, ShortMemoryIsNoAnswer) {
#if defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizer takes all addresses";
#endif
  const Env env;
  Model small(env), fit(env);
  const Expr x = small.column(), y = small.column();
  small.minimise(pow(x - 3, 2) + exp(y) - y);
  small.row(x * x + y * y, 'L', 20);
  ASSERT_EQ(small.load(), 0);

  constexpr int factors = 30, observations = 1500;
  std::mt19937 random(1);
  std::vector<Expr> weights;
  for (int j = 0; j < factors; ++j) weights.push_back(fit.column(-INF));
  Expr squares = 0.0;
  for (int i = 0; i < observations; ++i) {
    Expr sum = fit.column(-INF);
    // Each observation has its own column for the residual, and only these are squared. The fit
    // becomes a large model with 1500 equations and a simple objective.
    squares = squares + sum * sum;
    double meant = 0;
    for (int j = 0; j < factors; ++j) {
      const double factor = std::uniform_real_distribution(0.0, 1.0)(random);
      sum = sum + factor * weights[j];
      // The right-hand side is what the weights 0, 1, 2 and so on would give, so a fit without
      // residuals exists. The objective is then the constant 1.
      meant += j * factor;
    }
    fit.row(sum, 'E', meant);
  }
  fit.minimise(squares + 1);
  ASSERT_EQ(fit.load(), 0);

  for (const rlim_t megabytes : {10, 100, 150, 180, 200, 220, 1000}) {
    // Each limit is tried in a child process, since it couldn't be taken back reliably in the
    // test's own. The models are already loaded, so only the memory for solving is restricted.
    const pid_t copy = fork();
    if (copy == 0) {
      // A child that hangs is ended by the signal, and its wait status then differs from 0.
      alarm(50);
      std::ifstream state("/proc/self/statm");
      rlim_t pages = 0;
      // The first number in this file is the size of the address space in pages. The limit covers
      // the whole address space, so what is in use already has to be added.
      state >> pages;
      const rlim_t limit = pages * getpagesize() + (megabytes << 20);
      const rlimit addresses{limit, limit};
      setrlimit(RLIMIT_AS, &addresses);
      bool isRight = true;
      for (auto [model, value] : {std::pair(&small, 1.0), std::pair(&fit, 1.0)}) {
        const int code = NBoptimize(model->handle, 0, nullptr);
        double found = 0;
        if (code == 0) NBgetObjective(model->handle, &found);
        // An error other than the one about memory counts as wrong, and so does a success with a
        // wrong value. Both optima are 1: in the small model at x = 3 and y = 0.
        isRight &= code == 0 ? std::abs(found - value) < 1e-5 : code == NB_ERR_MEMORY;
      }
      // Unlike a return or exit, this neither runs the parent's exit handlers nor writes its
      // buffered test output a second time.
      _exit(isRight ? 0 : 1);
    }
    int end = -1;
    waitpid(copy, &end, 0);
    // The raw status is 0 only for a child that ended by itself with exit code 0, so a crash is
    // noticed as well.
    EXPECT_EQ(end, 0) << megabytes << " MB";
  }
}

TEST(Nonlinear, AnIterationLimitProvesNothing) {
  constexpr int iterationLimit = 2513;
  const Env env;
  for (const char type : {'C', 'B'}) {
    Model model(env);
    const Expr x = model.column(0, 1, type), y = model.column(-INF, INF), z = model.column(-INF, INF);
    model.minimise(pow(z, 4) - 3 * z * y + x * y * y);
    model.row(y + z - x, 'G', 1);
    model.row(y * y + z * z, 'L', 40);
    ASSERT_EQ(model.load(), 0);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, iterationLimit, 4), 0);
    int status = 0;
    EXPECT_EQ(type == 'C' ? NBoptimize(model.handle, 0, &status) : NBsolveMIP(model.handle, &status),
              NB_ERR_ITERATION_LIMIT);
    // After four iterations the solver may have a feasible point or nothing, but it mustn't claim
    // an optimum, infeasibility or an unbounded model.
    EXPECT_TRUE(status == NB_STATUS_FEASIBLE || status == NB_STATUS_LOADED) << status;
  }
}

TEST(Nonlinear, ColumnsThatChangeNothingKeepNoSearchFromEnding) {
  constexpr int timeLimit = 5300;
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 10000, 'I'), z = model.column(0, 10000, 'I'),
             idle = model.column(0, INF, 'I');
  model.minimise(x * z + (z - 1743) * (z - 1743));
  model.row(idle, 'L', 10000);
  // For an integer this means at least 3, as 2.5 is rounded up. The column costs nothing, so all
  // values from 3 to 10000 are equally good, and a search that told them apart would not end.
  model.row(2 * idle, 'G', 5);
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, timeLimit, 10), 0);
  EXPECT_EQ(NBsolveMIP(model.handle, nullptr), 0);
  // x = 0 removes the product, and z = 1743 the square. The comparison is exact, so integer
  // columns have to come back as whole numbers.
  EXPECT_EQ(model.primal(), (std::vector<double>{0, 1743, 3}));
}

// Both kinds had no end: tangents at whole numbers leave much room between them.
TEST(Nonlinear, IntegersWithManyPlansOfNearlyTheSameWorth) {
  constexpr int timeLimit = 5300;
  const Env env;
  {
    SCOPED_TRACE("each of 5 nurses has the same load over 14 days, and nights count twice");
    Model model(env);
    constexpr int nurses = 5, days = 14;
    std::vector<Expr> early(days, 0.0), night(days, 0.0);
    Expr unfair = 0.0;
    for (int i = 0; i < nurses; ++i) {
      Expr load = 0.0;
      for (int t = 0; t < days; ++t) {
        const Expr e = model.column(0, 1, 'B'), n = model.column(0, 1, 'B');
        early[t] = early[t] + e;
        night[t] = night[t] + n;
        load = load + e + 2 * n;
        model.row(e + n, 'L', 1);
      }
      unfair = unfair + pow(load - 8.4, 2);
    }
    for (int t = 0; t < days; ++t) {
      model.row(early[t], 'G', 1);
      model.row(night[t], 'G', 1);
    }
    model.minimise(unfair);
    ASSERT_EQ(model.load(), 0);
    NBsetModelIntParameter(model.handle, timeLimit, 60);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // At least 14 early shifts and 14 nights make a load of 42, or 8.4 for each nurse. Loads are
    // whole numbers, so the best is three times 8 and twice 9: 3 * 0.16 + 2 * 0.36 = 1.2.
    EXPECT_NEAR(model.objectiveValue(), 1.2, 1e-6);
  }
  {
    SCOPED_TRACE("what sells on a shelf grows like the root of its room");
    Model model(env);
    constexpr int products = 40, most = 12, room = 80 * products;
    std::vector<double> best(room + 1);  // by dynamic programming, for each room
    Expr gain = 0.0, used = 0.0;
    for (int j = 0; j < products; ++j) {
      const int worth = 5 + 17 * j % 56, width = 8 + 11 * j % 33;
      const Expr number = model.column(1, most, 'I');
      gain = gain + worth * pow(number, 0.5);
      used = used + width * number;
      // The table is updated in place. Going down from the full room, best[filled - k * width]
      // still belongs to the products before this one; going up, it would already contain this
      // product.
      for (int filled = room; filled >= 0; --filled) {
        // Starting at minus infinity makes each product appear at least once, like the lower limit
        // of its column. A room too small for that stays impossible for all later products.
        double next = -INF;
        for (int k = 1; k <= most && k * width <= filled; ++k)
          next = std::max(next, best[filled - k * width] + worth * std::sqrt(k));
        best[filled] = next;
      }
    }
    model.maximise(gain);
    model.row(used, 'L', room);
    ASSERT_EQ(model.load(), 0);
    NBsetModelIntParameter(model.handle, timeLimit, 60);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // The table starts with 0 for each room, not only for 0, so its last entry allows unused
    // space, as the row does.
    EXPECT_NEAR(model.objectiveValue(), best[room], 1e-5);
  }
}

// Two of 130 assets, each with 20 to 80 %. All pairs are compared by formula.
TEST(Nonlinear, FewOfManyAssetsAreTheBestOfAllPairs) {
  constexpr int assets = 130, factors = 3;
  constexpr double least = 0.2, most = 0.8, wantedGain = 9, allowedRisk = 2;
  std::mt19937 dice(1);
  std::normal_distribution<double> normal;
  std::vector<std::array<double, factors>> loads(assets);
  std::vector<double> own(assets), gain(assets);
  for (int i = 0; i < assets; ++i) {
    for (int k = 0; k < factors; ++k) loads[i][k] = (k == 0) + 0.4 * normal(dice);
    own[i] = 0.8 + std::abs(normal(dice));
    gain[i] = 6 + 2 * normal(dice);
  }
  const auto covariance = [&](int i, int j) {
    // The risk of an asset is made of factors shared by all assets and a part of its own. The own
    // part is the start value of the sum, and it counts only for an asset with itself.
    return std::inner_product(loads[i].begin(), loads[i].end(), loads[j].begin(),
                              i == j ? own[i] * own[i] : 0.0);
  };
  double leastRisk = INF, leastWithGain = INF, mostGain = -INF;
  // A single asset can't reach 100 %, as each may have at most 80 %, so exactly two are chosen.
  // Since 20 % and 80 % add up to 1, a share of asset i within these limits keeps that of asset j
  // within them too.
  for (int i = 0; i < assets; ++i)
    for (int j = 0; j < i; ++j) {
      // With the share x of asset i the risk is curve x^2 + 2 slope x + foot.
      const double foot = covariance(j, j), slope = covariance(i, j) - foot,
                   curve = covariance(i, i) - slope - covariance(i, j), best = -slope / curve;
      const auto riskAt = [&](double x) { return curve * x * x + 2 * slope * x + foot; };
      // The curve is positive, so the risk is a parabola open to the top, and moving its lowest
      // point into the allowed range gives the least risk there.
      leastRisk = std::min(leastRisk, riskAt(std::clamp(best, least, most)));
      const double rise = gain[i] - gain[j], enough = (wantedGain - gain[j]) / rise;
      // The gain is gain[j] + rise * x. With gains of 10 and 6 a gain of 9 needs x >= 0.75. If the
      // rise is negative, dividing by it makes the same number an upper limit.
      const double low = rise > 0 ? std::max(least, enough) : least,
                   high = rise > 0 ? most : std::min(most, enough);
      // If the pair can't reach the wanted gain, the range is empty. It has to be skipped before
      // clamp, which requires low <= high.
      if (low <= high) leastWithGain = std::min(leastWithGain, riskAt(std::clamp(best, low, high)));
      // The risk at x is the least one plus curve * (x - best)^2, so the allowed risk holds up to
      // this distance from the best share on either side.
      const double reach = std::sqrt((allowedRisk - riskAt(best)) / curve);  // NaN where none is allowed
      const double from = std::max(least, best - reach), to = std::min(most, best + reach);
      if (reach >= 0 && from <= to) mostGain = std::max(mostGain, gain[j] + rise * (rise > 0 ? to : from));
    }

  const Env env;
  const auto solve = [&](bool isRiskLimited, bool isGainWanted) {
    Model model(env);
    Expr all = 0.0, number = 0.0, gains = 0.0, risk = 0.0;
    std::array<Expr, factors> sums{0.0, 0.0, 0.0};
    for (int i = 0; i < assets; ++i) {
      const Expr share = model.column(0, 1), chosen = model.column(0, 1, 'B');
      // This row and the next tie the share to the binary column: 0 forces the share to 0, and 1
      // puts it between 20 and 80 %.
      model.row(share - most * chosen, 'L', 0);
      model.row(share - least * chosen, 'G', 0);
      all = all + share;
      number = number + chosen;
      gains = gains + gain[i] * share;
      risk = risk + pow(own[i] * share, 2);
      for (int k = 0; k < factors; ++k) sums[k] = sums[k] + loads[i][k] * share;
    }
    // The squares of the factor sums and the own parts add up to the same risk as the covariances
    // above, with few squares instead of a product for each pair.
    for (const Expr& sum : sums) risk = risk + pow(sum, 2);
    model.row(all, 'E', 1);
    model.row(number, 'L', 2);
    if (isGainWanted) model.row(gains, 'G', wantedGain);
    if (isRiskLimited) {
      model.row(risk, 'L', allowedRisk);
      model.maximise(gains);
    } else {
      model.minimise(risk);
    }
    EXPECT_EQ(model.load(), 0);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    return model.objectiveValue();
  };
  EXPECT_NEAR(solve(false, false), leastRisk, 1e-5);
  EXPECT_NEAR(solve(false, true), leastWithGain, 1e-5);
  EXPECT_NEAR(solve(true, false), mostGain, 1e-5);
}

// Factorising the squares leaves tiny coefficients, of which all others are multiples: no sum is an integer
// in such a unit.
TEST(Nonlinear, RoundingMakesNoSumAnInteger) {
  const Env env;
  Model model(env);
  const Expr y = model.column(0, 10), a = model.column(0, 30, 'I'), b = model.column(0, 30, 'I'),
             c = model.column(0, 1, 'B'), d = model.column(0, 3, 'I'), e = model.column(0, 1, 'B');
  model.minimise(pow(0.7 * c + 0.7 * e - 2 * y, 2) + 0.5 * pow(2 * b + 2 * c + 2 * e - 12, 2) +
                 2 * pow(2 * b - c, 2) + pow(0.7 * a + 2 * b + d + e, 2) - 3 * a - 3 * b + 5 * c - 2 * y);
  model.row(2 * pow(3 * a + c - d + y, 2), 'L', 1);
  model.row(5 * b + 2 * d + e - y, 'L', 8);
  model.row(2 * a + 2 * b + 2 * d + 2 * e - y, 'L', 8);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  // The assignments are 31 * 31 * 2 * 4 * 2 values of the integer columns; y is continuous and
  // isn't counted.
  EXPECT_NEAR(model.objectiveValue(), 36.5859885, 1e-5);  // of all 15,376 assignments
}

// What one column alone would cost has 50 digits, so that no tangent may be taken there.
TEST(Nonlinear, SteepCostsOfIntegersHaveAnOptimum) {
  const Env env;
  Model model(env);
  constexpr int columns = 60;
  Expr cost = 0.0, sum = 0.0;
  for (int j = 0; j < columns; ++j) {
    const Expr x = model.column(0, INF, 'I');
    cost = cost + exp(0.4 * x);
    sum = sum + x;
  }
  model.minimise(cost);
  model.row(sum, 'G', 5 * columns);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  // The cost is convex and the same for all columns, so an equal share of 5 each is best, at
  // exp(2) for each. One column alone would have to be 300 and cost exp(120).
  EXPECT_NEAR(model.objectiveValue(), columns * std::exp(2), 1e-6);
}

// The cost's slope is infinite at 0, where the relaxation has its optimum: the local solver gives up near it.
TEST(Nonlinear, ManySteepCostsOfIntegersKeepNoSearchFromEnding) {
  const Env env;
  Model model(env);
  Expr cost = 0.0, cover = 0.0;
  for (int j = 0; j < 20; ++j) {
    // The root needs x >= -1, although the column may go down to -3, so part of its range lies
    // outside the domain.
    const Expr x = model.column(-3, 3, 'I');
    cost = cost + (1. + j % 7) * sqrt(x + 1.);
    cover = cover + (2. + j % 5) * x;
  }
  model.minimise(cost);
  model.row(cover, 'G', 31);
  ASSERT_EQ(model.load(), 0);
  constexpr int timeLimit = 5300;
  ASSERT_EQ(NBsetModelIntParameter(model.handle, timeLimit, 30), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  // Roots are concave, so minimising their sum isn't convex, and no more than a local optimum is
  // expected. The search has to end with it before the time limit.
  EXPECT_EQ(status, NB_STATUS_LOCAL_OPTIMAL);
}

TEST(Nonlinear, WhatGrowsForeverHasNoOptimum) {
  const Env env;
  for (const char type : {'C', 'I'}) {
    Model model(env);
    const Expr x = model.column(0, INF, type);
    for (const bool bounded : {false, true}) {
      // The row stays in the model, so the unbounded pass has to come first. Both passes use the
      // same columns and load the model anew.
      if (bounded) model.row(x, 'L', 1e6);
      model.maximise(log(x));
      ASSERT_EQ(model.load(), 0);
      int status = 0;
      ASSERT_EQ(type == 'I' ? NBsolveMIP(model.handle, &status) : NBoptimize(model.handle, 0, &status), 0);
      // Both statuses are checked against the flag, so any third status fails in either pass.
      EXPECT_EQ(status == NB_STATUS_OPTIMAL, bounded) << type << status;
      EXPECT_EQ(status == NB_STATUS_UNBOUNDED, !bounded) << type;
    }
  }
}

}  // namespace
