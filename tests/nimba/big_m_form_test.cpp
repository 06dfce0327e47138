/*
 * Solves models with kinks, jumps and conditions through nimba and compares the results with
 * figures worked out by hand or by enumeration. Expressions are built from function codes by
 * call(), put into rows or the objective of a Model, and solved with optimise(), or with load()
 * and then NBsolveMIP or NBoptimize. Small tests fix the values of one form each; the random ones
 * compute each formula a second time in plain C++. Whole-number models are enumerated in full, so
 * their optimum must match; for fractional ones the best grid point is just an upper bound.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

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
TEST(BigMForm, SumOfDistancesIsLinear) {
  const Env env;
  Model model(env);
  const Expr a = model.column(-INF, INF), b = model.column(-INF, INF);
  // a = 1 and b = 2 meet four points exactly; the point (4, 40) is 31 above the line's 9, and half
  // of that is 15.5.
  Expr sum = 0.0;
  for (const auto& [x, y] : {std::pair{1., 3.}, {2., 5.}, {3., 7.}, {4., 40.}, {5., 11.}})
    sum = sum + 0.5 * size(y - a - b * x);
  model.minimise(sum);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {1, 2});
  EXPECT_NEAR(model.objectiveValue(), 15.5, 1e-9);
}

TEST(BigMForm, LeastLargestAndGreatestSmallest) {
  const Env env;
  for (const bool least : {true, false}) {
    Model model(env);
    const Expr x = model.column(), y = model.column(), z = model.column();
    // At the optimum the three terms are equal: t/3 + t/5 + t/4 = 47 gives t = 60, so x, y and z
    // are 20, 12 and 15 and half of t is 30. One unit more in the row adds 30/47. The second form
    // is half the smallest term behind two minus signs, so its sense must be turned twice.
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

// Kinks in rows: one that binds, one that doesn't, and one that is concave.
TEST(BigMForm, RowsKeepTheirFigures) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF, INF), y = model.column(0, 9);
  model.maximise(x + y);
  // As long as y is at most 3 the second term is y, so the row reads x - 1 + y <= 5 and the
  // objective is 6 with x anywhere from 3 to 6.
  model.row(size(x - 1) + largest({y, 2 * y - 3}), 'L', 5);
  model.row(10 - size(x), 'G', 1);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), 6, 1e-9);
  expectNear(model.duals(), {1, 0});
  // x isn't unique, so the slack of the second row is computed from the x found. Slack is limit
  // minus value: x = 3 gives 1 - 7 = -6.
  const double value = model.primal()[0];
  expectNear(model.slacks(), {0, 1 - (10 - std::abs(value))});

  Model other(env);
  const Expr u = other.column(-4, 3);
  // Both ends are local optima, 4 at -4 and 3 at 3; a search that climbs to the right would stop
  // at 3.
  other.maximise(size(u));
  EXPECT_EQ(optimise(other), NB_STATUS_OPTIMAL);
  expectNear(other.primal(), {-4});
}

// A price rises where a limit binds: how it is written doesn't matter to the dual value.
TEST(BigMForm, DualValuesAtAPriceStep) {
  const Env env;
  for (const bool isChoice : {true, false}) {
    Model model(env);
    const Expr x = model.column(0, 10), y = model.column(0, 20), all = x + y, beyond = 2 * all - 10;
    model.maximise(3 * x + 2 * y +
                   (isChoice ? call(1034, {call(1008, {all, 10}), all, beyond}) : largest({all, beyond})));
    model.row(all, 'L', 10);
    EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    expectNear(model.primal(), {10, 0});
    // One unit more has to go to y, since x is at its bound: 2 + 2. One unit less comes from x: 3
    // + 1. Both give 4.
    expectNear(model.duals(), {4});
  }
}

// m = max(...) may be relaxed to m >= max(...) only where m is penalised.
TEST(BigMForm, EquationsHold) {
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
    // A local optimum is accepted too, so the last check asks the minimum for 6, at x = 3 and y =
    // 6, but the maximum merely for no more than 18, at x = 9.
    EXPECT_TRUE(status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_OPTIMAL) << status;
    const std::vector<double> values = model.primal();
    EXPECT_NEAR(values[2], std::max(2 * values[0], values[1]), 1e-6);
    EXPECT_NEAR(values[3], std::abs(values[0] - 7), 1e-6);
    EXPECT_LE(values[2], least ? 6 + 1e-6 : 18);
  }
}

// n and k aren't in the objective, so the relaxed rows would let them lie below the smallest value.
TEST(BigMForm, EquationsWithoutPriceHoldToo) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column(), m = model.column(), n = model.column(),
             k = model.column();
  model.minimise(m);
  model.row(m, 'E', largest({2 * x, y}));
  model.row(k, 'E', smallest({n, 50}));
  model.row(n, 'E', smallest({x, 20}));
  model.row(x + y, 'G', 9);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // The least of max(2x, y) with x + y >= 9 is at 3 and 6; n is then min(3, 20) and k is min(n,
  // 50), though the row of k comes before that of n.
  expectNear(model.primal(), {3, 6, 6, 3, 3});
}

TEST(BigMForm, WholeNumbers) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 10, 'I'), y = model.column(0, 10, 'I');
  // x = 3 and y = 6 cost 24 + 3 = 27; the neighbour 4 and 5 costs 28 + 1.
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

// Fees from an amount on, beside nonlinear costs: local searches stop at the jumps or find no feasible point.
TEST(BigMForm, JumpsBesideCurves) {
  const Env env;
  const auto isAtLeast = [](const Expr& a, double b) { return call(1009, {a, Expr(b)}); };
  for (const bool whole : {true, false}) {
    SCOPED_TRACE(whole);
    Model model(env);
    const Expr x = model.column(0, 10, whole ? 'I' : 'C'), y = model.column(0, 10, whole ? 'I' : 'C'),
               fee = model.column(-INF, whole ? 9 : INF), cost = model.column(-INF, INF);
    model.minimise(cost);
    // In whole numbers a fee of 25 passes its column's limit of 9, so x stays at 3 and y at 0,
    // which costs -3. Otherwise the cost nears 0 as x comes up to 9 from below, but the fee starts
    // at 9 itself: the infimum isn't reached exactly, and the check allows 1e-4.
    model.row(cost, 'E', whole ? fee - x * exp(y / -5.0) : (x - 9) * (x - 9) + fee);
    model.row(fee, 'E', 25 * isAtLeast(x, whole ? 4 : 9));
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(whole ? NBsolveMIP(model.handle, &status) : NBoptimize(model.handle, 0, &status), 0);
    EXPECT_NEAR(model.objectiveValue(), whole ? -3 : 0, 1e-4);
  }

  constexpr int places = 6;
  const auto costOf = [](double amount) { return 40 * std::exp(amount / -3) + amount; };
  Model model(env);
  Expr cost = 0.0, sum = 0.0;
  for (int i = 0; i < places; ++i) {
    const Expr x = model.column(0, 9);
    cost = cost + 40 * exp(x / -3.0) + x + 7 * isAtLeast(x, 2);
    sum = sum + x;
  }
  model.minimise(cost);
  model.row(sum, 'G', 20);
  // costOf is convex and falls up to about 7.77, so those who pay share evenly, and the others
  // stand at 2, the edge before the fee. Paying is cheaper here: costOf(7.77) + 7 is about 17.8,
  // costOf(2) about 22.5.
  double best = INF;
  for (int paid = 0; paid <= places; ++paid)  // the others stay below the fee
    for (double amount = 2; amount <= 9; amount += 1e-3)
      if (paid * amount + (places - paid) * 2 >= 20)
        best = std::min(best, paid * (costOf(amount) + 7) + (places - paid) * costOf(2));
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), best, 1e-2);
}

// Binary columns as conditions, and conditions that others join; in the objective and in a row.
TEST(BigMForm, ConditionsAreVariables) {
  const Env env;
  const auto isAbove = [](const Expr& a) { return call(1011, {a, 0.0}); };
  const auto both = [](const Expr& a, const Expr& b) { return call(1012, {a, b}); };
  const auto either = [](const Expr& a, const Expr& b) { return call(1013, {a, b}); };
  const auto no = [](const Expr& a) { return call(1014, {a}); };
  using Truth = bool (*)(int x, int y, bool on);
  for (const bool isRow : {false, true}) {
    for (int number = 0; number < 7; ++number) {
      SCOPED_TRACE(std::to_string(number) + (isRow ? " in a row" : ""));
      Model model(env);
      const Expr x = model.column(0, 5), y = model.column(0, 9), on = model.column(0, 1, 'B');
      // Each expression stands beside a plain function with the same truth. 1 - on is a number
      // used as a condition, true where it isn't 0.
      const std::pair<Expr, Truth> conditions[] = {
          {on, [](int, int, bool on) { return on; }},
          {no(on), [](int, int, bool on) { return !on; }},
          {1 - on, [](int, int, bool on) { return !on; }},
          {both(isAbove(x), isAbove(y)), [](int x, int y, bool) { return x > 0 && y > 0; }},
          {either(on, isAbove(x - 3)), [](int x, int, bool on) { return on || x > 3; }},
          {both(no(on), isAbove(x)), [](int x, int, bool on) { return !on && x > 0; }},
          {call(1034, {on, isAbove(y), isAbove(x)}),
           [](int x, int y, bool on) { return on ? y > 0 : x > 0; }},
      };
      const auto& [condition, holds] = conditions[number];
      const Expr fee = call(1034, {condition, 10.0, 1.0});
      model.minimise(isRow ? 2 * x + 3 * y - 4 * on : 2 * x + 3 * y - 4 * on + fee);
      model.row(x + y, 'E', 6);
      if (isRow) model.row(y, 'G', call(1034, {condition, 4.0, 0.0}));
      double best = INF;
      // Whole amounts are enough: with x + y = 6 the cost falls as x grows, and the conditions
      // change at 0 or 3, so the best x is at the upper end of a stretch.
      for (int amount = 0; amount <= 5; ++amount)
        for (const bool isOn : {false, true}) {
          const int rest = 6 - amount;
          const bool isTrue = holds(amount, rest, isOn);
          if (!isRow || rest >= (isTrue ? 4 : 0))
            best = std::min<double>(best, 2 * amount + 3 * rest - 4 * isOn + (isRow ? 0 : isTrue ? 10 : 1));
        }
      ASSERT_EQ(model.load(), 0);
      int status = 0;
      ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
      EXPECT_EQ(status, NB_STATUS_OPTIMAL);
      EXPECT_NEAR(model.objectiveValue(), best, 1e-6);
    }
  }
}

// An account with 2 % interest, or 10 % below 0. Bought in the last month, the machine lets the balance be
// above 0 once, in the third: that is also the highest it can be.
TEST(BigMForm, BalancesThatReachTheirHighest) {
  const double income[] = {-12, 11, 4, -3, -58, 5, -34, 43, 25, 25, 11, -36},
               price[] = {129, 119, 158, 144, 128, 159, 199, 77, 147, 80, 79, 74};
  const Env env;
  Model model(env);
  Expr before = 0.0, bought = 0.0;
  for (int month = 0; month < 12; ++month) {
    const Expr balance = model.column(-INF), after = model.column(-INF), buys = model.column(0, 1, 'B');
    model.row(balance, 'E', before + income[month] - price[month] * buys);
    // The rate depends on the sign of the balance it multiplies. Before any purchase, month one
    // turns -12 into -13.2, month two -2.2 into -2.42 and month three 1.58 into 1.6116.
    model.row(after, 'E', balance + call(1034, {call(1011, {balance, 0.0}), 0.02, 0.1}) * balance);
    before = after;
    bought = bought + buys;
  }
  model.row(bought, 'E', 1);
  model.maximise(before);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), -146.651984, 1e-5);
}

// A row that demands a condition on a quotient says by this alone what that must be.
TEST(BigMForm, DemandedConditionOnACurve) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column();
  model.minimise(3 * x + 2 * y);
  model.row(x + y, 'E', 10);
  // A truth value that must equal 1 makes the condition itself a limit: x / 10 >= 0.3, so x = 3, y
  // = 7 and the cost is 9 + 14 = 23.
  model.row(call(1009, {x / (x + y), 0.3}), 'E', 1);
  optimise(model);
  EXPECT_NEAR(model.objectiveValue(), 23, 1e-6);
}

// A value of two columns, and how to compute it.
struct Formula {
  Expr code;
  // Holds copies of the formulas it is built from, so it outlives them.
  std::function<double(double, double)> at;
};

// Draws a formula as solver code and as a C++ function side by side. bent() nests kinks to the
// given depth and takes conditions from condition(), whose comparisons are between linear terms.
// The seed fixes the generator, so a draw added or left out changes the later formulas of that
// seed.
class RandomFormulas {
 public:
  RandomFormulas(unsigned seed, Expr x, Expr y, bool whole)
      : random_(seed), x_(std::move(x)), y_(std::move(y)), whole_(whole) {}

  int from(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }

  // Linear terms in at most two nested piecewise linear functions; `single` leaves out the second column.
  Formula bent(int depth, bool single) {
    if (depth == 0) {
      // At most 3*6 + 2*6 + 5 = 35 in size for columns from 0 to 6. Kinks pick such values or turn
      // their sign, so nested formulas stay well within the -99 to 99 of the columns that hold
      // them.
      const int a = from(-3, 3), b = single ? 0 : from(-2, 2), c = from(-5, 5);
      return {single ? a * x_ + c : a * x_ + b * y_ + c,
              [=](double x, double y) { return a * x + b * y + c; }};
    }
    // The first operand has the full depth left, the second may be shallower. Both are drawn
    // before the kind, even where just the first is used.
    const Formula one = bent(depth - 1, single), other = bent(from(0, depth - 1), single);
    switch (from(0, 4)) {
      case 0:
        return {call(1018, {one.code}), [=](double x, double y) { return std::abs(one.at(x, y)); }};
      case 1:
        return {call(1058, {one.code, other.code}, true),
                [=](double x, double y) { return std::max(one.at(x, y), other.at(x, y)); }};
      case 2:
        return {call(1057, {one.code, other.code, Expr(1.0)}, true), [=](double x, double y) {
                  return std::min({one.at(x, y), other.at(x, y), 1.0});
                }};
      default:
        const Formula is = condition(single);
        return {call(1034, {is.code, one.code, other.code}),
                [=](double x, double y) { return is.at(x, y) != 0 ? one.at(x, y) : other.at(x, y); }};
    }
  }

 private:
  Formula condition(bool single) {
    // 0 to 5 are the comparisons, 6 is not, 7 and, 8 or. Recursion ends, since a draw leads on
    // average to less than one further condition: 5/9 for whole numbers, 5/7 otherwise.
    const int kind = from(whole_ ? 0 : 2, 8);  // fractional values are rarely equal
    if (kind == 6) {
      const Formula one = condition(single);
      return {call(1014, {one.code}), [=](double x, double y) { return one.at(x, y) == 0; }};
    }
    if (kind > 6) {
      const Formula one = condition(single), other = condition(single);
      return {call(kind == 7 ? 1012 : 1013, {one.code, other.code}), [=](double x, double y) {
                const bool a = one.at(x, y) != 0, b = other.at(x, y) != 0;
                return kind == 7 ? a && b : a || b;
              }};
    }
    const Formula left = bent(0, single), right = bent(0, single);
    // The order in holds follows the codes from 1006 on: kind 3 is 1009, at least.
    return {call(1006 + kind, {left.code, right.code}), [=](double x, double y) -> double {
              const double a = left.at(x, y), b = right.at(x, y);
              const bool holds[] = {a == b, a != b, a <= b, a >= b, a<b, a> b};
              return holds[kind];
            }};
  }

  std::mt19937 random_;
  Expr x_, y_;
  bool whole_;
};

// The big-M form is exact for convex and concave kinks and for jumps.
TEST(BigMForm, SwitchesMakeBendsExact) {
  const Env env;
  const char* setting = std::getenv("KARST_RANDOM_MODELS");
  const int models = setting ? std::atoi(setting) : 40;
  int solved = 0;
  for (int seed = 0; seed < models; ++seed) {
    SCOPED_TRACE(seed);
    const bool whole = seed % 2 == 0;
    Model model(env);
    const Expr x = model.column(0, 6, whole ? 'I' : 'C'), y = model.column(0, 6, whole ? 'I' : 'C');
    RandomFormulas formulas(seed, x, y, whole);
    std::vector<Formula> parts;
    std::vector<int> weights;
    Expr cost = x;
    // Two parts bend in x alone and one in both columns. A weight of either sign makes the same
    // kink convex in one model and concave in another.
    for (const bool single : {true, true, false}) {
      parts.push_back(formulas.bent(formulas.from(1, 2), single));
      weights.push_back(formulas.from(-3, 3));
      const Expr part = model.column(-99, 99);
      model.row(part, 'E', parts.back().code);
      cost = cost + weights.back() * part;
    }
    const Formula limited = formulas.bent(formulas.from(1, 2), false);
    const int limit = formulas.from(-3, 3);
    model.row(limited.code, 'G', limit);
    model.minimise(cost);
    const auto costAt = [&](double a, double b) {
      double value = a;
      for (size_t k = 0; k < parts.size(); ++k) value += weights[k] * parts[k].at(a, b);
      return value;
    };
    // Fractional points may be better than all points of the grid, but not worse than the best.
    double best = INF;
    // Whole numbers give 49 points, all there are; steps of 1/8 give 2401, without rounding in the
    // loop.
    for (double a = 0; a <= 6; a += whole ? 1 : 0.125)
      for (double b = 0; b <= 6; b += whole ? 1 : 0.125)
        if (limited.at(a, b) >= limit) best = std::min(best, costAt(a, b));
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(
        (whole ? NBsolveMIP : [](NBmodel* m, int* s) { return NBoptimize(m, 0, s); })(model.handle, &status),
        0);
    // Infeasible is right where the grid has no feasible point either; with one, the status check
    // below fails.
    if (status == NB_STATUS_INFEASIBLE && best == INF) continue;
    // At a jump the infimum may not be attained.
    if (!whole && status == NB_STATUS_LOCAL_OPTIMAL) continue;
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    if (status != NB_STATUS_OPTIMAL) continue;
    ++solved;
    const std::vector<double> found = model.primal();
    EXPECT_LE(model.objectiveValue(), best + 1e-5);
    // At a jump rounding in the order of additions decides.
    bool isTrue = false;
    // The first two columns are x and y. Moving x by 1e-9 either way tries both sides of a jump,
    // one of which the solver has priced.
    for (const double a : {found[0], found[0] - 1e-9, found[0] + 1e-9})
      isTrue |= std::abs(model.objectiveValue() - costAt(a, found[1])) < 1e-5 &&
                limited.at(a, found[1]) >= limit - 1e-5;
    EXPECT_TRUE(isTrue);
    if (whole) {
      EXPECT_GE(model.objectiveValue(), best - 1e-5);
    }
  }
  // Skipped models don't count, so with 40 at least 21 must be solved to optimality.
  EXPECT_GT(solved, models / 2);
}

// Quadratic assignment of six jobs to three places, with a load that multiplies binaries; checked against
// enumeration.
TEST(BigMForm, ProductsWithSwitchesAreLinear) {
  constexpr int jobs = 6, places = 3, ways = 729, models = 12;
  const Env env;
  std::mt19937 random(3);
  const auto from = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
  int infeasible = 0;
  for (int number = 0; number < models; ++number) {
    SCOPED_TRACE(number);
    Model model(env);
    const bool free = number % 2;  // without the rule that each job has one place
    std::vector<Expr> x;
    for (int i = 0; i < jobs * places; ++i) x.push_back(model.column(0, 1, 'B'));
    const Expr load = model.column(-2, 5);
    std::vector<std::vector<double>> cost(x.size(), std::vector<double>(x.size())), weight = cost;
    std::vector<double> loaded(x.size());
    Expr sum = 0.0, used = 0.0;
    for (size_t i = 0; i < x.size(); ++i) {
      loaded[i] = from(-4, 4);
      sum = sum + loaded[i] * (x[i] * load);
      for (size_t j = 0; j <= i; ++j) {
        cost[i][j] = from(-9, 9);
        weight[i][j] = i % 5 == j % 5 ? from(0, 5) : 0;
        sum = sum + cost[i][j] * (x[i] * x[j]);
        used = used + weight[i][j] * (x[i] * x[j]);
      }
    }
    const double limit = from(3, 9);
    model.minimise(sum);
    model.row(used, 'L', limit);
    for (int job = 0; job < jobs; ++job)
      model.row(x[job * places] + x[job * places + 1] + x[job * places + 2], free ? 'L' : 'E', 1);

    double best = INF;
    // The digits of way are the jobs' places, in base 3, or in base 4 with 3 for a job without a
    // place: 3^6 = 729 or 4^6 = 4096 ways. Way 7 in base 3 puts job 0 in place 1 (column 1), job 1
    // in place 2 (column 5) and the others in place 0.
    for (int way = 0; way < (free ? 1 << (2 * jobs) : ways); ++way) {
      std::vector<int> on;
      for (int job = 0, rest = way; job < jobs; ++job, rest /= free ? 4 : places)
        if (const int place = rest % (free ? 4 : places); place < places) on.push_back(job * places + place);
      double total = 0, most = 0, load = 0;
      for (const int i : on) {
        load += loaded[i];
        // Above the diagonal the costs and weights are 0, so each pair counts once.
        for (const int j : on) {
          total += cost[i][j];
          most += weight[i][j];
        }
      }
      // The column load is free within its bounds, so it goes to -2 when the sum is above 0 and to
      // 5 otherwise: a sum of 3 adds -6, one of -3 adds -15.
      if (most <= limit) best = std::min(best, total + (load > 0 ? -2 : 5) * load);
    }
    infeasible += best == INF;
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, best == INF ? NB_STATUS_INFEASIBLE : NB_STATUS_OPTIMAL);
    if (status == NB_STATUS_OPTIMAL) {
      EXPECT_NEAR(model.objectiveValue(), best, 1e-4);
    }
  }
  EXPECT_LT(infeasible, models / 2);
}

TEST(SmoothForm, ProductsBesideKinksKeepTheirSense) {
  const Env env;
  for (const int sense : {-1, 1}) {
    Model model(env);
    const Expr x = model.column(-2, -1), y = model.column(-5, -4, 'I'), z = model.column(1, 2, 'I');
    // The best is |-2| - 3 * (-5 * 2) = 32. As a maximum it is reported as 32, as a minimum of the
    // negative as -32.
    const Expr worth = size(x) - 3 * (y * z);
    if (sense > 0)
      model.minimise(-1 * worth);
    else
      model.maximise(worth);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), -sense * 32, 1e-6);
  }
}

}  // namespace
