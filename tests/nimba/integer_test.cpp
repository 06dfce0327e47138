/*
 * Checks the search for models with integer columns, on small problems whose answers are known and
 * on larger ones where a limit or a callback ends the run. The log level selects the search: 0
 * takes the one for small models, 1 the MIP solver, and two helpers run a model through both and
 * compare. Random models come from fixed seeds, so a part can be built twice with the same
 * numbers. Where a search is stopped early, the tests look at the solution and the bound it
 * leaves, since a bound that claims too much would pass a poor answer off as the best.
 */
#include <algorithm>
#include <cmath>
#include <random>

#include "links/nimba/integer/tabu_search.h"
#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

// By the large search, then by the small one.
void expectSolution(Model& model, int status, double objective, const std::vector<double>& values) {
  // The order leaves the level at 0, so what a test solves afterwards uses the small search unless
  // it sets the level again.
  for (const int level : {1, 0}) {
    SCOPED_TRACE(level);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, level), 0);
    int found = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &found), 0);
    EXPECT_EQ(found, status);
    // Without values only the status is compared, as for infeasible and unbounded models, which
    // have no solution to fetch.
    if (values.empty()) continue;
    double value = 0;
    // The buffer gets its length from the expected values, so callers have to list one for each
    // column of the model.
    std::vector<double> primal(values.size());
    ASSERT_EQ(NBgetMIPSolution(model.handle, &value, primal.data()), 0);
    EXPECT_NEAR(value, objective, 1e-6);
    expectNear(primal, values);
  }
}

TEST(Integer, SolvesAndPricesWithDecisionsFixed) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 10, 'I'), y = model.column(0, 1, 'B'), z = model.column(0, INF);
  model.maximise(5 * x + 4 * y + z);
  model.row(2 * x + 3 * y + z, 'L', 5.5);
  model.row(4 * x + y + 2 * z, 'L', 11.5);
  ASSERT_EQ(model.load(), 0);
  expectSolution(model, NB_STATUS_OPTIMAL, 11.5, {2, 0, 1.5});
  std::vector<double> duals(2), costs(3);
  // Prices are those of the linear model that remains when x = 2 and y = 0 are fixed. There z
  // alone moves and is limited by the first row, whose price is 1. The second row has 11 of 11.5
  // and costs nothing. So x is worth 5 - 2 * 1 = 3 and y 4 - 3 * 1 = 1.
  ASSERT_EQ(NBgetDualMIPsolution(model.handle, nullptr, duals.data(), costs.data(), nullptr, nullptr), 0);
  expectNear(duals, {1, 0});
  expectNear(costs, {3, 1, 0});
}

TEST(Integer, SetsAndSemicontinuousColumns) {
  const Env env;
  {
    Model model(env);  // ordered sets of types 1, 2 and 3, and at most two of three
    const Expr a = model.column(0, 10), b = model.column(0, 10), c = model.column(0, 10);
    model.maximise(3 * a + 2 * b + 4 * c);
    model.row(a + b + c, 'L', 15);
    ASSERT_EQ(model.load(), 0);
    const int starts[] = {0, 3}, columns[] = {0, 1, 2}, most[] = {2};
    const struct {
      char type;
      double objective;
      std::vector<double> values;
    } cases[] = {{1, 40, {0, 0, 10}}, {2, 50, {0, 5, 10}}, {3, 4, {0, 0, 1}}, {4, 55, {5, 0, 10}}};
    for (const auto& one : cases) {
      ASSERT_EQ(NBloadSETSData(model.handle, 1, &one.type, most, starts, columns), 0);
      expectSolution(model, NB_STATUS_OPTIMAL, one.objective, one.values);
    }
  }
  {
    Model model(env);  // 0 or from 10 to 50; and a cardinality set without bounds
    const Expr s = model.column(), t = model.column(), u = model.column();
    model.minimise(3 * s + 5 * t + 4 * u);
    model.row(s + t + u, 'G', 7);
    ASSERT_EQ(model.load(), 0);
    const int column = 0;
    const double low = 10, high = 50;
    ASSERT_EQ(NBloadSemiContData(model.handle, 1, &column, &low, &high), 0);
    // Without the gap s = 7 would cost only 21. As s has to be 0 or at least 10, it would cost 30,
    // and u = 7 wins with 28.
    expectSolution(model, NB_STATUS_OPTIMAL, 28, {0, 0, 7});
    const char type = 4;
    const int starts[] = {0, 2}, columns[] = {0, 2}, none[] = {0};
    // The set allows none of columns 0 and 2 to differ from 0, although they have no upper bounds
    // that a switch could use. Only t is left, at 5 * 7 = 35.
    ASSERT_EQ(NBloadSETSData(model.handle, 1, &type, none, starts, columns), 0);
    expectSolution(model, NB_STATUS_OPTIMAL, 35, {0, 7, 0});
    const int twice[] = {0, 0};
    const double lows[] = {1, 1}, highs[] = {2, 0};
    // Naming column 0 twice is refused. The next call passes only the second entries, with a lower
    // bound of 1 above an upper bound of 0, and is refused for that reason.
    EXPECT_EQ(NBloadSemiContData(model.handle, 2, twice, lows, highs), NB_ERR_SEMICONT_DUPLICATE);
    EXPECT_EQ(NBloadSemiContData(model.handle, 1, twice, lows + 1, highs + 1), NB_ERR_SEMICONT_BOUND);
  }
  {
    Model model(env);  // values from 1 to 3, each once
    const Expr a = model.column(0, INF, 'I'), b = model.column(0, INF, 'I'), c = model.column(0, INF, 'I');
    model.maximise(a + 3 * b + 2 * c);
    model.row(b, 'L', 2);
    ASSERT_EQ(model.load(), 0);
    const int count = 3, low = 1, high = 3, start = 0, columns[] = {0, 1, 2};
    ASSERT_EQ(NBloadALLDIFFData(model.handle, 1, &count, &low, &high, &start, columns), 0);
    // The row keeps b from taking the 3, which would give 14. With b = 2 the 3 goes to c, and 1 +
    // 6 + 6 = 13.
    expectSolution(model, NB_STATUS_OPTIMAL, 13, {1, 2, 3});
  }
}

// Trickle flow: with a large big M, a binary of 3.5e-8 counts as 0 and still lets much pass.
TEST(Integer, SwitchesThatAreAlmostOffLetNothingThrough) {
  const Env env;
  for (const double large : {1e7, 1e9, 1e12})
    for (const double penalty : {0.05, 3.0}) {
      SCOPED_TRACE(large);
      Model model(env);
      const Expr open = model.column(0, 1, 'B'), flow = model.column(), missing = model.column(),
                 pump = model.column(0, 1, 'B');
      // The best plan opens both switches and sends 35 units: 1 + 1 + 0.035 = 2.035. Even at the
      // low penalty, missing all 35 would cost 1.75 and so more than the 1.035 for opening.
      model.minimise(open + pump + 0.001 * flow + penalty * missing);
      model.row(flow + missing, 'G', 35);
      model.row(flow - large * open, 'L', 0);
      // The pump needs only 35 / large to satisfy this row, 3.5e-8 for 1e9. Rounded to 0 it would
      // leave the row short by 35, so it has to count as 1.
      model.row(large * pump, 'G', 35);
      ASSERT_EQ(model.load(), 0);
      int status = 0;
      ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
      EXPECT_EQ(status, NB_STATUS_OPTIMAL);
      EXPECT_NEAR(model.objectiveValue(), 2.035, 1e-6);
    }
}

// A binary of 1e-7 passed as 0, and the flow that it let through made the incumbent refuse the best plan.
TEST(Integer, ConvexCostsBesideSwitchesThatAreAlmostOff) {
  const Env env;
  Model model(env);
  const Expr open = model.column(0, 1, 'B'), load = model.column(), way = model.column(),
             other = model.column(0, 1, 'B'), otherLoad = model.column(), otherWay = model.column(),
             lastLoad = model.column(), lastWay = model.column();
  // All 50 units by the second way cost 200 + 0.01 * 2500 + 14 * 50 = 925. The first way would
  // cost 1375 and the last 1400. Splitting doesn't pay either, as the last way costs at least 16 a
  // unit and the second at most 15.
  model.minimise(600 * open + 0.09 * load * load + 11 * way + 200 * other + 0.01 * otherLoad * otherLoad +
                 14 * otherWay + 0.24 * lastLoad * lastLoad + 16 * lastWay);
  model.row(load - way, 'E', 0);
  model.row(load - 150 * open, 'L', 0);
  model.row(otherLoad - otherWay, 'E', 0);
  model.row(otherLoad - 100 * other, 'L', 0);
  model.row(lastLoad - lastWay, 'E', 0);
  model.row(way + otherWay + lastWay, 'E', 50);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), 925, 1e-4);
}

TEST(Integer, NextBestSolutionsFallInValueUntilNoneIsLeft) {
  const Env env;
  Model model(env);
  const Expr a = model.column(0, 1, 'B'), b = model.column(0, 1, 'B'), c = model.column(0, 1, 'B');
  model.maximise(5 * a + 4 * b + 3 * c);
  model.row(2 * a + 3 * b + c, 'L', 5);
  ASSERT_EQ(model.load(), 0);
  std::vector<double> found;
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  // Each further call excludes the solutions found so far. Of the eight combinations only all
  // three together break the row, with 6 against 5, so seven values come before the model is
  // called infeasible.
  while (status == NB_STATUS_OPTIMAL) {
    found.push_back(model.objectiveValue());
    ASSERT_EQ(NBgetNextBestMIPSol(model.handle, &status), 0);
  }
  EXPECT_EQ(status, NB_STATUS_INFEASIBLE);
  expectNear(found, {9, 8, 7, 5, 4, 3, 0});
}

// Further best solutions differ in general integer columns, too, whether a bound, a row or nothing limits
// them.
TEST(Integer, NextBestSolutionsDifferInAnyIntegerColumn) {
  const Env env;
  for (const bool curved : {false, true}) {
    Model model(env);
    const Expr switched = model.column(0, 1, 'B'), bounded = model.column(-1, 1, 'I'),
               held = model.column(0, INF, 'I'), free = model.column(0, INF, 'I');
    model.minimise(3.5 * switched + 5 * bounded - 1.25 * held + 7 * free +
                   (curved ? bounded * bounded : Expr(0.0)));
    model.row(held + switched, 'L', 2);
    ASSERT_EQ(model.load(), 0);
    std::vector<double> wanted, found;
    for (int s = 0; s <= 1; ++s)
      for (int b = -1; b <= 1; ++b)
        for (int h = 0; h + s <= 2; ++h)
          for (int f = 0; f <= 9; ++f)
            wanted.push_back(3.5 * s + 5 * b - 1.25 * h + 7 * f + (curved ? b * b : 0));
    std::sort(wanted.begin(), wanted.end());
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    while (found.size() < (curved ? 5 : 12)) {
      ASSERT_EQ(status, NB_STATUS_OPTIMAL);
      found.push_back(model.objectiveValue());
      ASSERT_EQ(NBgetNextBestMIPSol(model.handle, &status), 0);
    }
    // Only as many of the sorted values are compared as the solver was asked for, 5 for the curved
    // model and 12 for the linear one. Equal values count separately, so a solution that is
    // returned twice or left out shifts the list.
    wanted.resize(found.size());
    expectNear(found, wanted);
  }
}

// Linear, quadratic, nonlinear and conic models each have a search of their own.
TEST(Integer, ASearchThatMayStopEarlyTellsWhatItLeftOpen) {
  const Env env;
  int leftOpen = 0;
  for (int seed = 0; seed < 12; ++seed) {
    std::mt19937 random(seed);
    // The standard doesn't fix the numbers that uniform_int_distribution draws, so other libraries
    // may build other models. That is why the checks below compare results with each other and not
    // with constants.
    const auto from = [&](int low, int high) { return std::uniform_int_distribution(low, high)(random); };
    Model model(env);
    Expr value = 0.0, bend = 0.0, weights[4] = {0.0, 0.0, 0.0, 0.0};
    constexpr int columns = 16;
    std::vector<Expr> x;
    for (int j = 0; j < columns; ++j) x.push_back(model.column(0, 1, 'B'));
    for (int j = 0; j < columns; ++j) {
      const Expr pair = x[j] + x[(j + 3) % columns];
      value = value + from(20, 60) * x[j];
      bend = bend + from(2, 9) * (seed % 4 == 2 ? exp(pair) : pair * pair);
      for (Expr& weight : weights) weight = weight + from(10, 50) * x[j];
    }
    // The remainder of the seed chooses the kind of model: 0 is linear, 1 has a quadratic
    // objective, 2 an exponential one, and 3 has the squares in a row.
    model.maximise(seed % 4 == 1 || seed % 4 == 2 ? value - bend : value);
    for (const Expr& weight : weights) model.row(weight, 'L', 8 * columns);
    if (seed % 4 == 3) model.row(bend, 'L', 6 * columns);
    ASSERT_EQ(model.load(), 0);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, 1), 0);
    double objectives[2], bounds[2];
    for (const bool early : {false, true}) {
      constexpr int relativeAfter = 5301, relativeGap = 5308;
      // The first run has to prove its optimum to 1e-5. The second may stop at a relative gap of
      // 0.2 right away.
      ASSERT_EQ(NBsetModelIntParameter(model.handle, relativeAfter, early ? 0 : 100), 0);
      ASSERT_EQ(NBsetModelDouParameter(model.handle, relativeGap, early ? 0.2 : 1e-5), 0);
      int status = 0;
      ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
      ASSERT_EQ(status, NB_STATUS_OPTIMAL) << seed;
      objectives[early] = model.objectiveValue();
      ASSERT_EQ(NBgetInfo(model.handle, NB_INFO_MIP_BOUND, &bounds[early]), 0);
    }
    // The exact run's bound has to meet its solution. The early run's bound may be loose, but in a
    // maximisation it may not fall below the true optimum, which the exact run has found.
    EXPECT_NEAR(bounds[0], objectives[0], 1e-5 * objectives[0]) << seed;
    EXPECT_GE(bounds[1], objectives[0] * (1 - 1e-6)) << seed;
    EXPECT_LE(bounds[1], objectives[1] * 1.3) << seed;
    leftOpen += bounds[1] > objectives[1] + 1;
  }
  // At least one early run has to end with a real gap, else the comparison of bounds above would
  // have tested nothing.
  EXPECT_GT(leftOpen, 0);
}

TEST(Integer, StartPointsAndHurdles) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 10, 'I'), y = model.column(0, 10, 'I'), z = model.column(0, 4);
  model.maximise(5.5 * x + 4 * y + z);
  model.row(6 * x + 4 * y + z, 'L', 25);
  model.row(x + 2 * y, 'L', 7);
  // The optimum is 5.5 * 3 + 4 + 3 = 23.5, which uses up the first row. The first start has the
  // right x and y but a z of 0. The last breaks both rows and the upper bound of z, and may not do
  // any harm.
  for (const std::vector<double>& start : {std::vector<double>{3, 1, 0}, {1, 1, 1}, {9, 9, 9}}) {
    model.start = start;  // the best one, another one, and none at all
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_OPTIMAL, 23.5, {3, 1, 3});
  }
  constexpr int simplexIterationLimit = 1030;
  model.start = {1, 1, 1};
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, simplexIterationLimit, 1), 0);
  int status = 0;
  // One simplex iteration is too few to solve the relaxation, so all that remains is the start
  // point: a feasible status, and no bound to ask for.
  EXPECT_EQ(NBsolveMIP(model.handle, &status), NB_ERR_ITERATION_LIMIT);
  EXPECT_EQ(status, NB_STATUS_FEASIBLE);
  double bound = 0;
  EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_MIP_BOUND, &bound), NB_ERR_INFO_ITEM) << "nothing has proved one";
  ASSERT_EQ(NBsetModelIntParameter(model.handle, simplexIterationLimit, -1), 0);

  // Who stops at the first solution that is shown has the start, with the best Z for it.
  const auto stop = [](NBmodel*, void*, double, double*) { return -1; };
  ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, 1), 0);  // the MIP solver, for large models
  ASSERT_EQ(NBsetMIPCallback(model.handle, stop, nullptr), 0);
  EXPECT_EQ(NBsolveMIP(model.handle, &status), NB_ERR_INTERRUPTED);
  EXPECT_EQ(status, NB_STATUS_FEASIBLE);
  // The start has z = 1, but with x = y = 1 fixed z can rise to its upper bound of 4, which gives
  // 5.5 + 4 + 4 = 13.5.
  EXPECT_NEAR(model.objectiveValue(), 13.5, 1e-9);
  // The callback has to go before the solves below, or it would stop them at their first solution
  // as well.
  ASSERT_EQ(NBsetMIPCallback(model.handle, nullptr, nullptr), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, 0), 0);

  ASSERT_EQ(NBsetModelIntParameter(model.handle, 5323, 1), 0);
  // Parameter 5323 switches the hurdle on and 5322 holds its value. The optimum of 23.5 passes a
  // hurdle of 23.2. With 24 no solution is good enough, and the model is reported as infeasible
  // although it has solutions.
  ASSERT_EQ(NBsetModelDouParameter(model.handle, 5322, 23.2), 0);
  expectSolution(model, NB_STATUS_OPTIMAL, 23.5, {3, 1, 3});
  ASSERT_EQ(NBsetModelDouParameter(model.handle, 5322, 24), 0);
  expectSolution(model, NB_STATUS_INFEASIBLE, 0, {});
}

TEST(Integer, ANonlinearSearchThatIsStoppedHasItsStartPoint) {
  const Env env;
  Model model(env);
  Expr value = 0.0, used = 0.0;
  for (int j = 0; j < 12; ++j) {
    const Expr x = model.column(0, 20, 'I'), y = model.column(0, 5);
    value = value + x * y / (x + 3. + j);
    used = used + x * pow(y, 1.5);
    model.start.insert(model.start.end(), {1, 1});
  }
  model.maximise(value);
  model.row(used, 'L', 40);
  ASSERT_EQ(model.load(), 0);
  constexpr int nonlinearIterationLimit = 2513;
  ASSERT_EQ(NBsetModelIntParameter(model.handle, nonlinearIterationLimit, 1), 0);
  int status = 0;
  EXPECT_EQ(NBsolveMIP(model.handle, &status), NB_ERR_ITERATION_LIMIT);
  EXPECT_EQ(status, NB_STATUS_FEASIBLE);
  // The start with all columns at 1 is worth 1/4 + 1/5 + ... + 1/15 = 1.485 and uses 12 of the 40.
  // A stopped search may improve on it but not lose it.
  EXPECT_GT(model.objectiveValue(), 1);
}

TEST(Integer, InfeasibleAndUnbounded) {
  const Env env;
  Model none(env);
  const Expr x = none.column(0, 10, 'I');
  none.minimise(x);
  // Only x = 2.5 satisfies this row, so the relaxation has a solution and the integer model has
  // none.
  none.row(2 * x, 'E', 5);
  ASSERT_EQ(none.load(), 0);
  expectSolution(none, NB_STATUS_INFEASIBLE, 0, {});
  Model open(env);
  const Expr y = open.column(0, INF, 'I');
  open.maximise(y);
  open.row(y, 'G', 1);
  ASSERT_EQ(open.load(), 0);
  expectSolution(open, NB_STATUS_UNBOUNDED, 0, {});
}

// Independent components take as long together as one after the other.
TEST(Integer, PartsThatNothingJoinsAreSolvedAlone) {
  const Env env;
  const auto addWeek = [](Model& model, int week, bool isNonlinear) {
    // Each week starts its own generator with its number, so the week in the whole model and the
    // one solved alone have the same coefficients.
    std::mt19937 random(week);
    const int orders = isNonlinear ? 3 : 40, resources = isNonlinear ? 1 : 4;
    Expr value = 0.0;
    std::vector<Expr> used(resources, Expr(0.0));
    for (int i = 0; i < orders; ++i) {
      const Expr take = model.column(0, 1, 'B');
      const double worth = 10 + random() % 67;
      if (isNonlinear) {
        const Expr amount = model.column(0, 10, 'I');
        // The amount can be above 0 only when the order is taken, which costs 5 in the objective.
        model.row(amount - 10 * take, 'L', 0);
        value = value + worth * amount / (amount + double(3 + random() % 7)) - 5 * take;
        used[0] = used[0] + pow(amount, 1.2);
      } else {
        value = value + worth * take;
        for (Expr& one : used) one = one + double(5 + random() % 41) * take;
      }
    }
    for (const Expr& one : used) model.row(one, 'L', isNonlinear ? 12 : 300);
    return value;
  };
  constexpr int weeks = 7;
  for (const bool isNonlinear : {false, true}) {
    SCOPED_TRACE(isNonlinear);
    Model whole(env);
    Expr sum = 0.0;
    double alone = 0;
    for (int week = 0; week < weeks; ++week) {
      // The weeks share no row and no column, so the whole falls apart into seven models, and its
      // optimum has to be the sum of theirs.
      sum = sum + addWeek(whole, week, isNonlinear);
      Model part(env);
      part.maximise(addWeek(part, week, isNonlinear));
      ASSERT_EQ(part.load(), 0);
      int status = 0;
      ASSERT_EQ(NBsolveMIP(part.handle, &status), 0);
      alone += part.objectiveValue();
    }
    whole.maximise(sum);
    ASSERT_EQ(whole.load(), 0);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(whole.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(whole.objectiveValue(), alone, 1e-6 * alone);
  }
}

// The constant of the square counts in the whole only, whose objective is far smaller than the components'.
TEST(Integer, ComponentsAreProvedAsCloselyAsTheWhole) {
  const Env env;
  Model model(env);
  const Expr e = model.column(0, INF, 'I'), f = model.column(), c = model.column(), d = model.column(),
             a = model.column(), b = model.column(0, INF, 'I');
  // The part with c and d is best at 0, with c = 12.5 and d = 0. The part with e and f gives -2,
  // since e * (f - 1) with f = 4 - e is 2 at e = 1 or 2. The part with a and b gives -sqrt(5): at
  // b = 2 the circle limits a to 2.236. The constant 12.5^2 = 156.25 belongs to no part, and
  // without it the first part's value is -156.25.
  model.minimise(pow(c - 12.5, 2) + 4 * d - a - e * f + e);
  model.row(a * a + b * b, 'L', 9);
  model.row(a - b, 'L', 1);
  model.row(c + d, 'G', 8);
  model.row(e + f, 'L', 4);
  ASSERT_EQ(model.load(), 0);
  constexpr int globalLook = 6420;
  ASSERT_EQ(NBsetModelIntParameter(model.handle, globalLook, 1), 0);
  int status = 0;
  EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), -2 - std::sqrt(5), 1e-5);
}

// Problems whose optimum the MIP solver's preprocessing cuts off, or whose cut generation doesn't terminate.
TEST(Integer, KeepsWhatThePresolveOfTheSearchLoses) {
  const Env env;
  {
    Model model(env);  // a redundant row with integer coefficients; called infeasible
    const Expr x = model.column(-3, 6, 'I'), y = model.column(0, 20), z = model.column(0, 20);
    model.maximise(x + y - 8.75 * z);
    model.row(x - 0.5 * z, 'G', 2);
    // As y is at most 20, this row can never bind. The best point takes x and y at their upper
    // bounds and z at 0, so 6 + 20 = 26.
    model.row(y - 22.25 * z, 'L', 860);
    for (const std::vector<double>& start : {std::vector<double>{}, {3, 0, 0}}) {
      model.start = start;
      ASSERT_EQ(model.load(), 0);
      expectSolution(model, NB_STATUS_OPTIMAL, 26, {6, 20, 0});
    }
  }
  {
    Model model(env);  // a continuous column that preprocessing takes for integer
    const Expr x = model.column(2, 21.5), y = model.column(-3, 28, 'I');
    model.maximise(4 * x);
    // With y = 1 the row allows x its upper bound of 21.5, so the best value is 86. If x had to be
    // whole, only 84 would be left.
    model.row(4 * x - 2000 * y, 'L', 24);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_NEAR(model.objectiveValue(), 86, 1e-6);
  }
  {
    Model model(env);  // y has no lower bound, can satisfy the first two rows at no cost, and is integer
    const Expr x = model.column(1, 9, 'I'), y = model.column(-INF, 1000, 'I'), z = model.column(0, 6);
    model.minimise(7 * x + 5.25 * z);
    model.row(3 * y + 9.75 * x + 9 * z, 'L', 20);
    model.row(y + x, 'L', 3);
    model.row(4 * z - x, 'G', 12);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    // X = 1 needs z = 13 / 4 = 3.25, which costs 7 + 17.0625. The first row then asks for y of at
    // most -19 / 3, so -7 or less. The checks below make sure that y comes back whole and still
    // satisfies that row.
    EXPECT_NEAR(model.objectiveValue(), 24.0625, 1e-6);
    const std::vector<double> values = model.primal();
    EXPECT_EQ(values[1], std::round(values[1]));
    EXPECT_LE(3 * values[1] + 9.75 * values[0] + 9 * values[2], 20 + 1e-6);
  }
  {
    Model model(env);  // no sum of quarters is 23.8
    const Expr x = model.column(0, INF, 'I'), y = model.column(-INF, INF, 'I');
    model.minimise(x);
    model.row(4.25 * x + 3 * y, 'E', 23.8);
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_INFEASIBLE, 0, {});
  }
  {
    Model model(env);  // the sum of two numbers is even, their difference odd
    const Expr x = model.column(0, INF, 'I'), y = model.column(0, INF, 'I');
    const Expr v = model.column(0, INF, 'I'), w = model.column(0, INF, 'I');
    model.minimise(x + y);
    model.row(x + y - 2 * v, 'E', 0);
    model.row(x - y - 2 * w, 'E', 1);
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_INFEASIBLE, 0, {});
  }
  {
    Model model(env);  // multiples of three, and what z adds, reach 1 with z = 2 only
    const Expr x = model.column(0, INF, 'I'), y = model.column(0, INF, 'I'), z = model.column(0, 1);
    model.minimise(x + y);
    model.row(6 * x - 9 * y + 0.5 * z, 'E', 1);
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_INFEASIBLE, 0, {});
    // The bound is changed in the model's own data, so it takes effect only with the load that
    // follows.
    model.upper[2] = 2;
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_OPTIMAL, 0, {0, 0, 2});
  }
  {
    Model model(env);  // quarters and tenths make twentieths
    const Expr x = model.column(0, INF, 'I'), y = model.column(0, INF, 'I');
    model.maximise(3 * x + 2 * y);
    // Times 20 this row reads 5 * x + 2 * y = 17. Of its solutions x = 1, y = 6 breaks the second
    // row with 13, and x = 3, y = 1 remains.
    model.row(0.25 * x + 0.1 * y, 'E', 0.85);
    model.row(x + 2 * y, 'L', 9);
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_OPTIMAL, 11, {3, 1});
  }
  {
    Model model(env);  // a heuristic replaces x by two thirds less z
    const Expr x = model.column(0, 3, 'I'), z = model.column(0, 3, 'I');
    const Expr v = model.column(0, 1, 'I'), w = model.column(0, 1, 'I');
    model.minimise(v);
    // As v = w, the left side has to make 3 * (x + z) equal to 2 or 4, and neither is a multiple
    // of 3.
    model.row(3 * x + 3 * z - v - w, 'E', 2);
    model.row(v - w, 'E', 0);
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_INFEASIBLE, 0, {});
  }
  {
    Model model(env);  // an unbounded set of integer points
    const Expr x = model.column(-INF, INF, 'I'), y = model.column(0, 2, 'I'), z = model.column(0, INF, 'I');
    model.maximise(2 * z);
    // With y = 0 each step of x downwards raises z by 5, for example x = -7 gives z = 4 and x = -8
    // gives 9. So the objective has no limit.
    model.row(-5 * x + 6.25 * y - z, 'E', 31);
    model.row(x - 100 * y, 'L', 0);
    ASSERT_EQ(model.load(), 0);
    expectSolution(model, NB_STATUS_UNBOUNDED, 0, {});
  }
  {
    Model model(env);  // the integers that come back violate a row, whatever the continuous columns are
    const Expr a = model.column(), b = model.column(), c = model.column(-INF, INF);
    const Expr d = model.column(), e = model.column(), f = model.column(), g = model.column(-INF, INF);
    const Expr h = model.column(0, INF, 'I'), i = model.column(), j = model.column(-INF, INF, 'I');
    const Expr k = model.column(0, INF, 'I'), l = model.column(-INF, INF, 'I');
    // The objective is a constant, so any point that satisfies the rows is optimal and the status
    // alone shows whether one was found.
    model.minimise(0.0);
    for (const Expr& none : {a + b + c, -i - j, k + l - c}) model.row(none, 'E', 0);
    model.row(g + h, 'E', 1);
    model.row(a, 'L', 1);
    for (const Expr& most : {8 * b, e - d, 8 * c - d + f}) model.row(most, 'L', 7);
    for (const Expr& most : {d - e, 8 * g - e, 8 * h - e + f}) model.row(most, 'L', 6);
    for (const Expr& most : {d - f, 8 * j + e - f}) model.row(most, 'L', 4);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  }
  {
    Model model(env);  // cuts that leave out the optimum
    const Expr a = model.column(0, 6, 'I'), b = model.column(0, 3, 'I'), c = model.column(0, 1, 'I'),
               d = model.column(0, 8, 'I'), e = model.column(0, 8, 'I');
    model.minimise(8.33 * a + 17.44 * b + c + 5.61 * d + 4.11 * e);
    // Four of d give 64, and the single c adds the missing 2 for a cost of 1, while a fifth d
    // would cost 5.61. Together with three of e this makes 1 + 22.44 + 12.33 = 35.77.
    model.row(2 * c + 16 * d + 1.9 * b, 'G', 65);
    model.row(25 * e + 22 * a, 'G', 56);
    ASSERT_EQ(model.load(), 0);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, 1), 0);
    expectSolution(model, NB_STATUS_OPTIMAL, 35.77, {0, 0, 1, 4, 3});
  }
}

// Compares the objective only, because models with several equally good solutions may return a
// different one from each search. Unlike expectSolution it leaves the log level at 1.
void expectOptimumOfBothSearches(Model& model, double best) {
  for (const int level : {0, 1}) {  // from 1 on the MIP solver, which is for large models
    ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, level), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), best, 1e-6);
  }
}

// Supply from plants that cost a fee when they are open: of the small search's and the MIP solver's answers
// none may be dearer than the best.
TEST(Integer, PlantsWithFeesAreOpenOnlyWhereThatPays) {
  const struct {
    std::vector<double> demands, fees, costs;  // costs by customer, then by plant
    // In the first case the second plant alone serves everybody for 192 plus its fee of 56. In the
    // second case the cheaper fee misleads: the first plant costs 149 + 31 = 180, the second 56 +
    // 95 = 151.
    double best;
  } cases[] = {
      {{7, 9, 8, 8, 5, 9},
       {107, 56, 78},
       {7, 2, 10, 23, 2, 16, 26, 3, 17, 19, 8, 26, 14, 9, 5, 16, 3, 1},
       248},
      {{3, 4}, {31, 95}, {15, 12, 26, 5}, 151},
  };
  const Env env;
  for (const auto& [demands, fees, costs, best] : cases) {
    SCOPED_TRACE(best);
    Model model(env);
    std::vector<Expr> sent(fees.size(), 0.0);
    Expr total = 0.0;
    double most = 0;
    for (size_t j = 0; j < demands.size(); ++j) {
      Expr received = 0.0;
      for (size_t i = 0; i < fees.size(); ++i) {
        const Expr amount = model.column();
        total = total + costs[j * fees.size() + i] * amount;
        received = received + amount;
        sent[i] = sent[i] + amount;
      }
      model.row(received, 'E', demands[j]);
      most += demands[j];
    }
    for (size_t i = 0; i < fees.size(); ++i) {
      const Expr isOpen = model.column(0, 1, 'B');
      total = total + fees[i] * isOpen;
      // A plant never sends more than the whole demand, so this sum is a limit that doesn't bind
      // an open plant and still holds a closed one at 0.
      model.row(sent[i] - most * isOpen, 'L', 0);
    }
    model.minimise(total);
    ASSERT_EQ(model.load(), 0);
    expectOptimumOfBothSearches(model, best);
  }
}

TEST(Integer, EveryWayToSearchFindsTheOptimum) {
  const Env env;
  Model model(env);
  Expr weight = 0.0, worth = 0.0;
  for (int j = 0; j < 12; ++j) {
    const Expr item = model.column(0, 1 + j % 3, 'I');
    weight = weight + (17 + 31 * j % 23) * item;
    worth = worth + (19 + 37 * j % 29) * item;
  }
  model.maximise(worth);
  // The weights are whole numbers, so the half in the limit cuts off nothing. It only keeps the
  // row from being met exactly.
  model.row(weight, 'L', 200.5);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  const double optimum = model.objectiveValue();
  ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, 1), 0);
  const struct {
    int parameter, value;
  } ways[] = {{1048, 4},     {1048, 8}, {5303, 0}, {5304, 1}, {5304, 2},     {5304, 3}, {5309, 5}, {5310, 0},
              {5314, 16384}, {5318, 0}, {5319, 0}, {5324, 0}, {5314, 16640}, {5326, 1}, {5326, 2}, {5335, 4}};
  for (const auto& way : ways) {
    SCOPED_TRACE(std::to_string(way.parameter) + " = " + std::to_string(way.value));
    int before = 0;
    // Each setting is read first and put back at the end of the round, so that each way is tried
    // alone and not on top of the ones before.
    ASSERT_EQ(NBgetModelIntParameter(model.handle, way.parameter, &before), 0);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, way.parameter, way.value), 0);
    EXPECT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // The comparison is exact: worths and amounts are whole numbers, and no way to search may
    // return a value that is merely close.
    EXPECT_EQ(model.objectiveValue(), optimum);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, way.parameter, before), 0);
  }
}

// A market-split problem, which takes hours: a search that ends was stopped.
void loadHardModel(Model& model) {
  const int columns = 40, rows = 5;
  unsigned seed = 7;
  std::vector<Expr> on;
  for (int j = 0; j < columns; ++j) on.push_back(model.column(0, 1, 'B'));
  Expr misses = 0.0;
  for (int i = 0; i < rows; ++i) {
    // Over and under take up whatever the choices miss, so any choice is feasible and a stopped
    // search can have a solution. The objective is 0 only if all five sums are hit exactly.
    const Expr over = model.column(), under = model.column();
    misses = misses + over + under;
    Expr sum = over - under;
    double half = 0;
    for (const Expr& choice : on) {
      // Unsigned arithmetic wraps around by definition, so the generator gives the same weights in
      // each run. The higher bits are used and reduced to 0 to 99.
      seed = seed * 1103515245 + 12345;
      const double weight = (seed >> 16) % 100;
      half += weight / 2;
      sum = sum + weight * choice;
    }
    model.row(sum, 'E', std::floor(half));
  }
  model.minimise(misses);
  ASSERT_EQ(model.load(), 0);
}

TEST(Integer, StopsOnRequestAndKeepsTheBestSolution) {
  const Env env;
  Model model(env);
  loadHardModel(model);
  const auto expectStopped = [&](int expected) {
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), expected);
    EXPECT_EQ(status, NB_STATUS_FEASIBLE);
    // The values are preset the wrong way round, with the bound above the objective, so the
    // comparison below fails if neither call fills them in.
    double objective = -1, bound = 1;
    EXPECT_EQ(NBgetMIPSolution(model.handle, &objective, nullptr), 0);
    EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_MIP_BOUND, &bound), 0);
    EXPECT_LE(bound, objective + 1e-6);
  };
  ASSERT_EQ(NBsetModelIntParameter(model.handle, 5300, 2), 0);
  expectStopped(NB_ERR_TIME_LIMIT);

  // Takes the limit of the first run off again, so that only the callback can end the second one.
  ASSERT_EQ(NBsetModelIntParameter(model.handle, 5300, -1), 0);
  // Is called during the search and lets it go on with 0 until there is a first solution, then
  // asks for a stop with -1.
  const auto stopAtFirst = [](NBmodel* running, int location, void*) {
    int status = 0;
    NBgetCallbackInfo(running, location, NB_INFO_NOW_STATUS, &status);
    return status == NB_STATUS_FEASIBLE ? -1 : 0;
  };
  ASSERT_EQ(NBsetCallback(model.handle, stopAtFirst, nullptr), 0);
  expectStopped(NB_ERR_INTERRUPTED);
}

TEST(Integer, ParallelColumnsKeepTheirSolutions) {
  const Env env;
  Model model(env);
  const Expr a = model.column(0, 10, 'I'), b = model.column(0, 6, 'I'), c = model.column(0, 7, 'I');
  const Expr d = model.column(-2, 1, 'I'), e = model.column(-4, 3, 'I'), f = model.column(0, 2, 'I');
  const Expr g = model.column(0, 2, 'I'), h = model.column(0, 2, 'I');  // the second two times the first
  // The coefficients of h are -2 times those of g here and in the last row, so the model depends
  // only on g - 2 * h, a whole number from -4 to 2. If the two columns are merged, the result has
  // to be split into values that respect both bounds.
  model.minimise(6 * a - 4 * b + 19 * c + 4 * d + 10 * e + 13 * f + 4 * g - 8 * h);
  model.row(9 * a - 3 * c, 'L', 7);
  model.row(6 * c - 2 * d - 6 * e + f, 'E', 0);
  model.row(-7 * b + 6 * c + 6 * d + 3.5 * e - 3 * g + 6 * h, 'E', 7);
  ASSERT_EQ(model.load(), 0);
  expectOptimumOfBothSearches(model, 34);
}

TEST(Integer, RowsMayStandTwice) {
  const Env env;
  Model model(env);
  const Expr a = model.column(0, 3, 'I'), b = model.column(0, 1), c = model.column(-5, 10);
  const Expr d = model.column(0, 10, 'I'), e = model.column(0, NB_INFINITY, 'I');
  model.minimise(0 * a);
  model.row(2.25 * b + 2.25 * c - 5 * d - e, 'E', -11.75);
  model.row(100 * c + 0.5 * d, 'G', 494);
  model.row(100 * c + 0.5 * d, 'G', 494);
  // Forces a and b to 0, as neither can be negative. A solution still exists, for instance c = 5,
  // d = 0, e = 23: 2.25 * 5 - 23 = -11.75, and 500 is above the 494 of the row that stands twice.
  model.row(8 * a + 7 * b, 'E', 0);
  ASSERT_EQ(model.load(), 0);
  expectOptimumOfBothSearches(model, 0);
}

// What is bought less what is sold has limits, but neither of them alone.
TEST(Integer, QuantitiesWithoutLimitsKeepTheirSolutions) {
  const Env env;
  Model model(env);
  const Expr spare = model.column(0, 21, 'I'), sold = model.column(0, NB_INFINITY, 'I');
  const Expr bought = model.column(0, NB_INFINITY, 'I');
  model.minimise(0.25 * spare - sold + bought);
  // Only sold less bought matters, at most (73 + spare) / 4. Without spare that is 18. Three spare
  // units make it 19 for 0.75, so the best value is 0.75 - 19 = -18.25.
  model.row(spare - 4 * sold + 4 * bought, 'G', -73);
  ASSERT_EQ(model.load(), 0);
  expectOptimumOfBothSearches(model, -18.25);
}

// HiGHS alone calls -1.79 the best value of this model.
TEST(Integer, AShortSearchIsCheckedByAnother) {
  const Env env;
  Model model(env);
  std::vector<Expr> x{model.column(0, NB_INFINITY)};
  for (const double limit : {21.0, NB_INFINITY, NB_INFINITY, NB_INFINITY, 21.0, NB_INFINITY, 100.0,
                             NB_INFINITY, NB_INFINITY, NB_INFINITY, 3.0})
    x.push_back(model.column(0, limit, 'I'));
  // The optimum has x[6] = 2 for -0.26, x[8] = 19 with x[11] = 1 for -1.28, and x[4] = 10 with
  // x[5] = 19 for -0.2625. The last pair is easily missed: beyond x[4] = 4 each further unit needs
  // three of x[5] and gains only 0.0125.
  model.minimise(0.13 * x[0] + 0.0075 * x[1] + 0.05 * x[2] + 0.07 * x[3] - 0.05 * x[4] + 0.0125 * x[5] -
                 0.13 * x[6] + 0.0125 * x[7] - 0.07 * x[8] + 0.12 * x[9] - 0.12 * x[10] + 0.05 * x[11]);
  model.row(3 * x[0] + 2 * x[1] - 3 * x[6], 'G', -13);
  model.row(2 * x[7] + 5 * x[9] - 5 * x[10], 'G', -30);
  model.row(4 * x[3] - 4 * x[8] + x[11], 'G', -75);
  model.row(3 * x[2] - 3 * x[4] + x[5], 'G', -11);
  model.row(5 * x[6] + 2 * x[7] + 5 * x[10], 'L', 13);
  model.row(x[0] + x[6], 'L', 1e5);
  model.row(x[9] + x[10], 'L', 1e5);
  model.row(1e4 * x[3] + 1e4 * x[8], 'L', 1e9);
  ASSERT_EQ(model.load(), 0);
  expectOptimumOfBothSearches(model, -1.8025);
}

// Lot sizing on a shared machine. Presolve fixes the first days, and a limit may stop the solver anywhere.
TEST(Integer, TheBestPlanComesHomeFromEachLimit) {
  constexpr int iterationLimit = 5342, products = 10, days = 40;
  const Env env;
  Model model(env);
  std::mt19937 random(3);
  const auto amount = [&](int least, int most) {
    return static_cast<double>(least + random() % (most - least + 1));
  };
  Expr costs = 0.0;
  std::vector<Expr> load(days, 0.0);
  for (int i = 0; i < products; ++i) {
    const double start = amount(50, 200), keep = amount(1, 3);
    Expr stock = 0.0;
    for (int t = 0; t < days; ++t) {
      const Expr made = model.column(), on = model.column(0, 1, 'B'), left = model.column();
      // What is left of one day is the stock of the next, which joins the days of a product. Every
      // third day has no demand and draws no random number.
      model.row(stock + made - left, 'E', t % 3 == 1 ? 0 : amount(5, 40));
      // The 300 exceeds the 290 that a day has room for, so it never limits an open day.
      model.row(made - 300 * on, 'L', 0);
      load[t] = load[t] + made + 5 * on;
      costs = costs + start * on + keep * left;
      stock = left;
    }
  }
  for (const Expr& used : load) model.row(used, 'L', 290);
  model.minimise(costs);
  ASSERT_EQ(model.load(), 0);

  double best = INF;
  // Records the best value that the search has reported while it ran, through the pointer given as
  // the last argument. It never asks for a stop.
  const auto watch = [](NBmodel* running, int location, void* best) {
    int status = 0;
    double value = 0;
    NBgetCallbackInfo(running, location, NB_INFO_NOW_STATUS, &status);
    NBgetCallbackInfo(running, location, NB_INFO_NOW_BEST, &value);
    if (status == NB_STATUS_FEASIBLE)
      *static_cast<double*>(best) = std::min(*static_cast<double*>(best), value);
    return 0;
  };
  ASSERT_EQ(NBsetCallback(model.handle, watch, &best), 0);
  for (const double limit : {3000, 4000, 5000, 7000, 10000, 15000}) {
    best = INF;
    ASSERT_EQ(NBsetModelDouParameter(model.handle, iterationLimit, limit), 0);
    int status = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, &status), NB_ERR_ITERATION_LIMIT);
    // A small limit may end the search before it has reported a solution, and then there is
    // nothing that could have been lost. Otherwise the final plan may not be worse than the best
    // one reported.
    if (best == INF) continue;
    ASSERT_EQ(status, NB_STATUS_FEASIBLE) << limit << ": " << best;
    EXPECT_LE(model.objectiveValue(), best + 1e-6) << limit;
  }
}

// Nearly all columns of a large knapsack are soon fixed, and the solver goes on in a smaller tree without
// them.
TEST(Integer, SolutionsOfASmallerTreeAreShownAtOnce) {
  constexpr int things = 400, sizes = 2;
  const Env env;
  Model model(env);
  std::mt19937 random(7);
  std::vector<Expr> room(sizes, 0.0);
  std::vector<double> all(sizes);
  Expr value = 0.0;
  for (int j = 0; j < things; ++j) {
    const Expr taken = model.column(0, 1, 'B');
    double worth = 1 + random() % 500;
    for (int i = 0; i < sizes; ++i) {
      const double size = 1 + random() % 1000;
      room[i] = room[i] + size * taken;
      all[i] += size;
      worth += size / sizes;
    }
    // A thing's worth grows with its size, so few choices are obvious. Rounding it down makes all
    // objective values whole, on which the callback below relies.
    value = value + std::floor(worth) * taken;
  }
  for (int i = 0; i < sizes; ++i) model.row(room[i], 'L', std::floor(all[i] / 2));
  model.maximise(value);
  ASSERT_EQ(model.load(), 0);

  const auto stepsOfSearch = [&](int expected) {
    int steps = 0;
    EXPECT_EQ(NBsolveMIP(model.handle, nullptr), expected);
    // The count of iterations is read after the solve has ended and still holds the figure of that
    // run.
    NBgetCallbackInfo(model.handle, 0, NB_INFO_NOW_ITERATIONS, &steps);
    return steps;
  };
  const int allSteps = stepsOfSearch(0);
  double best = model.objectiveValue();
  const auto stopAtBest = [](NBmodel*, void* best, double objective, double*) {
    // Values are whole, so anything above best - 0.5 is the optimum itself. The search stops as
    // soon as it is shown.
    return objective > *static_cast<double*>(best) - 0.5 ? -1 : 0;
  };
  ASSERT_EQ(NBsetMIPCallback(model.handle, stopAtBest, &best), 0);
  // If solutions of the smaller tree were shown only at its end, the stopped run would take as
  // many steps as the complete one.
  EXPECT_LT(stepsOfSearch(NB_ERR_INTERRUPTED), allSteps);
  EXPECT_NEAR(model.objectiveValue(), best, 1e-6);
}

TEST(Integer, StoppedBeforeItsFirstNodeASearchProvesNothing) {
  constexpr int mipIterationLimit = 5342, columns = 40, rows = 20;
  const Env env;
  Model model(env);
  std::vector<Expr> x;
  for (int i = 0; i < columns; ++i) x.push_back(model.column(0, INF, 'I'));
  const auto sum = [&](int row) {
    Expr total = 0;
    // The coefficients lie between 1000 and 9998. They are all positive, so x = 0 satisfies all
    // rows and a stopped search can always have a solution.
    for (int i = 0; i < columns; ++i) total = total + (1000 + 7919 * (i + 1) * (row + 1) % 8999) * x[i];
    return total;
  };
  model.maximise(sum(0));
  for (int row = 1; row <= rows; ++row) model.row(sum(row), 'L', 90000);
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelDouParameter(model.handle, mipIterationLimit, 200), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), NB_ERR_ITERATION_LIMIT);
  ASSERT_EQ(status, NB_STATUS_FEASIBLE);
  double bound = 0;
  ASSERT_EQ(NBgetInfo(model.handle, NB_INFO_MIP_BOUND, &bound), 0);
  // In a maximisation the bound has to stay at or above the optimum. Stopped this early, the
  // search may not pass the value of its own solution off as a bound.
  EXPECT_GE(bound, 114772);  // the optimum
}

// All open nodes may be in the hands of the threads when the search is stopped.
TEST(Integer, StoppedWhileItsThreadsWorkASearchStillKnowsItsBound) {
  constexpr int threads = 1048, mipIterationLimit = 5342, columns = 90, rows = 25;
  const Env env;
  Model model(env);
  std::mt19937 random(5);
  std::vector<Expr> x;
  for (int i = 0; i < columns; ++i) x.push_back(model.column(0, 1, 'B'));
  const auto sum = [&](int least) {
    Expr total = 0;
    for (const Expr& one : x) total = total + (least + static_cast<int>(random() % 50)) * one;
    return total;
  };
  model.maximise(sum(40));
  for (int row = 0; row < rows; ++row) model.row(sum(20), 'L', 1800);
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, threads, 4), 0);
  for (const int limit : {6000, 10000}) {
    ASSERT_EQ(NBsetModelDouParameter(model.handle, mipIterationLimit, limit), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), NB_ERR_ITERATION_LIMIT);
    ASSERT_EQ(status, NB_STATUS_FEASIBLE);
    double bound = 0;
    ASSERT_EQ(NBgetInfo(model.handle, NB_INFO_MIP_BOUND, &bound), 0);
    // The objective has whole coefficients, so a better solution gains at least 1. A bound within
    // less than 1 of the solution would therefore prove it, which an unfinished search hasn't
    // done.
    EXPECT_GT(bound, model.objectiveValue() + 1) << "else the solution would be proved";
  }
}

// Quadratic assignment of seven machines to places, two of which exclude two machines.
TEST(Integer, ExchangesFindTheBestPlaces) {
  constexpr int count = 7;
  std::mt19937 random(2);
  int flow[count][count], way[count][count];
  for (int i = 0; i < count; ++i)
    for (int j = 0; j < count; ++j) {
      flow[i][j] = static_cast<int>(random() % 10);
      way[i][j] = i == j ? 0 : static_cast<int>(random() % 10);
    }
  const Env env;
  Model model(env);
  std::vector<Expr> x;
  for (int i = 0; i < count * count; ++i) x.push_back(model.column(0, 1, 'B'));
  Expr sum = 0.0;
  for (int i = 0; i < count; ++i)
    for (int j = 0; j < count; ++j)
      for (int k = 0; k < count && i != j; ++k)
        for (int m = 0; m < count; ++m)
          if (k != m) sum = sum + double(flow[i][j] * way[k][m]) * (x[i * count + k] * x[j * count + m]);
  model.maximise(-sum);
  for (int i = 0; i < count; ++i) {
    Expr machine = 0.0, place = 0.0;
    for (int k = 0; k < count; ++k) {
      machine = machine + x[i * count + k];
      place = place + x[k * count + i];
    }
    model.row(machine, 'E', 1);
    model.row(place, 'E', 1);
  }
  // Keeps machines 0 and 1 away from places 0 and 1, as a sum of four binaries that may not exceed
  // 0.
  model.row(x[0] + x[1] + x[count] + x[count + 1], 'L', 0);

  int best = 1 << 30, order[count] = {0, 1, 2, 3, 4, 5, 6};
  // Tries all 5040 orders, where order[i] is the place of machine i. The array has to start
  // sorted, or next_permutation would leave some out. Diagonal flows cost nothing, since the way
  // from a place to itself is 0.
  do {
    int total = 0;
    for (int i = 0; i < count; ++i)
      for (int j = 0; j < count; ++j) total += flow[i][j] * way[order[i]][order[j]];
    if (order[0] > 1 && order[1] > 1) best = std::min(best, total);
  } while (std::next_permutation(order, order + count));

  ASSERT_EQ(model.load(), 0);
  ASSERT_TRUE(karst::nimba::canExchange(model.handle->data));
  karst::nimba::RunWatch watch(*model.handle, 1);
  // The tabu search is called directly and without a start, so no other search can hide a poor
  // result. Its answer is then priced from the tables and not from the model.
  const std::vector<double> found = karst::nimba::searchByTabu(model.handle->data, {}, watch);
  ASSERT_EQ(found.size(), x.size());
  double total = 0;
  for (size_t a = 0; a < x.size(); ++a)
    for (size_t b = 0; b < x.size(); ++b)
      total += flow[a / count][b / count] * way[a % count][b % count] * found[a] * found[b];
  EXPECT_EQ(total, best);
}

// Three jobs on each of two machines, with the same order of the first two. The relaxation has WAY near 0.5,
// on the side of the worse solution.
TEST(Integer, SchedulesWithDecisionsOfOtherKinds) {
  constexpr double length[] = {3, 4, 5}, large = 50;
  const Env env;
  Model model(env);
  const Expr end = model.column(), detour = model.column(), way = model.column(0, 1, 'B');
  const Expr sameOrder = model.column(0, 1, 'B');
  for (int machine = 0; machine < 2; ++machine) {
    std::vector<Expr> start;
    for (int i = 0; i < 3; ++i) {
      start.push_back(model.column());
      model.row(end - start[i], 'G', length[i]);
      for (int j = 0; j < i; ++j) {
        const Expr first = i == 1 ? sameOrder : model.column(0, 1, 'B');
        // A binary of 1 puts job j before job i and makes the second row slack by 50, and 0 does
        // the reverse. For jobs 0 and 1 it is the same column on both machines.
        model.row(start[i] - start[j] - large * first, 'G', length[j] - large);
        model.row(start[j] - start[i] + large * first, 'G', length[i]);
      }
    }
  }
  // With way = 0 the detour is 10, with way = 1 it is 15. The relaxation meets both rows at way =
  // 0.625 with a detour of 3.75, so rounding leads to the worse choice.
  model.row(detour + 10. * way, 'G', 10);
  model.row(detour - 30. * way, 'G', -15);
  model.minimise(end + detour);
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, 1),
            0);  // small ones are solved without the MIP solver
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_OPTIMAL);
  // The three jobs of a machine follow each other without a gap in 3 + 4 + 5 = 12, and the better
  // detour adds 10.
  EXPECT_NEAR(model.objectiveValue(), 12 + 10, 1e-6);
}

// With a log the search in one piece solves it, without one the places are blocks.
TEST(Integer, JobsGivenOutToPlacesWithLittleRoom) {
  constexpr int places = 5, jobs = 42;
  const Env env;
  Model model(env);
  std::mt19937 dice(3);
  std::vector<Expr> done(jobs, 0.0);
  Expr costs = 0.0;
  for (int i = 0; i < places; ++i) {
    Expr used = 0.0;
    double sizes = 0;
    for (int j = 0; j < jobs; ++j) {
      const Expr does = model.column(0, 1, 'B');
      const double size = 5 + dice() % 21;
      sizes += size;
      used = used + size * does;
      costs = costs + (10. + dice() % 41) * does;
      done[j] = done[j] + does;
    }
    // A place has room for only 80 percent of an average fifth of the jobs, measured by its own
    // sizes. So jobs have to go largely where they are small, and not just where they are cheap.
    model.row(used, 'L', std::floor(0.8 * sizes / places));
  }
  for (const Expr& places : done) model.row(places, 'E', 1);
  model.minimise(costs);
  ASSERT_EQ(model.load(), 0);
  std::vector<double> found;
  for (const int level : {1, 0}) {
    ASSERT_EQ(NBsetModelIntParameter(model.handle, MIP_LOG_LEVEL, level), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    found.push_back(model.objectiveValue());
  }
  // No optimum is written down here. The two searches check each other, and both values are there
  // because a failed solve ends the test earlier.
  EXPECT_NEAR(found[0], found[1], 1e-6);
}

}  // namespace
