/*
 * Solves models whose natural units make the numbers tiny, where a fixed tolerance could accept
 * wrong answers. The expected results are worked out in units of ordinary size, and what the
 * solver returns is divided by size and cost before it is compared. The same is done for duals,
 * ranges, callback values and next best solutions, so a scale used inside the solver must not show
 * in any of them. The last test solves the same models in plain and in tiny units and compares the
 * two records entry by entry.
 */
#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

TEST(NaturalUnits, SmallDesignsAndEquilibriaAreRight) {
  const Env env;
  Model bracket(env);  // in metres
  const Expr width = bracket.column(), height = bracket.column();
  bracket.minimise(785 * width * height);
  // At a given strength the cost falls as the height grows, so both rows bind. With height = 4 *
  // width, 16 * width^3 / 6 = 1e-8 gives a width of about 1.554e-3 and a cost of about 7.579e-3.
  bracket.row(width * height * height / 6, 'G', 1e-8);
  bracket.row(height, 'L', 4 * width);
  EXPECT_EQ(optimise(bracket), NB_STATUS_LOCAL_OPTIMAL);
  EXPECT_NEAR(bracket.objectiveValue(), 7.5790917e-3, 1e-8);

  Model tooThin(env);
  const Expr x = tooThin.column(0, 1e-4), y = tooThin.column(0, 1e-4);
  tooThin.minimise(785 * x * y);
  // At both upper bounds the left side is only 1e-12 / 6, far short of 1e-8. The miss is itself
  // about 1e-8, so an absolute tolerance of 1e-6 would let it pass.
  tooThin.row(x * y * y / 6, 'G', 1e-8);
  EXPECT_EQ(optimise(tooThin), NB_STATUS_INFEASIBLE);

  Model acid(env);  // moles of boric acid in a litre
  const Expr h = acid.column(), a = acid.column(), ha = acid.column(), oh = acid.column();
  acid.start.assign(4, 1.2345678);  // as hosts begin where the user gives no start
  acid.row(h * a, 'E', 6.2e-10 * ha);
  acid.row(ha + a, 'E', 0.01);
  acid.row(h, 'E', a + oh);
  acid.row(h * oh, 'E', 1e-14);
  // The status is left unchecked, as only the values matter here. They span many sizes: h is close
  // to the root of 6.2e-10 * 0.01 + 1e-14, about 2.49e-6, and oh is 1e-14 / h, about 4e-9.
  optimise(acid);
  EXPECT_NEAR(acid.primal()[0], 2.4916777e-6, 1e-11);
  EXPECT_NEAR(acid.primal()[3], 4.0133602e-9, 1e-14);
}

TEST(NaturalUnits, LinearModelsOfTinyNumbersAreRight) {
  constexpr double size = 1e-9;
  const Env env;
  Model none(env);
  const Expr x = none.column(), y = none.column();
  none.minimise(x + y);
  none.row(x + y, 'G', size);
  // x + y can't exceed x + 2y, so the rows contradict each other, though by no more than 0.6e-9.
  none.row(x + 2 * y, 'L', 0.4 * size);
  EXPECT_EQ(optimise(none), NB_STATUS_INFEASIBLE);

  Model plan(env);
  const Expr a = plan.column(0, 0.4 * size), b = plan.column(), n = plan.column(0, 5, 'I');
  plan.minimise(2 * a + 3 * b + 1.2 * size * n);
  plan.row(a + b + size * n, 'G', 4.5 * size);
  ASSERT_EQ(plan.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(plan.handle, &status), 0);
  std::vector<double> costs, values(3), duals(1), reduced(3);
  // Fetched before the loop below moves on, so the duals belong to the best solution.
  ASSERT_EQ(NBgetDualMIPsolution(plan.handle, values.data(), duals.data(), reduced.data(), nullptr, nullptr),
            0);
  do {
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    costs.push_back(plan.objectiveValue() / size);
  } while (costs.size() < 4 && NBgetNextBestMIPSol(plan.handle, &status) == 0);
  // In units of size, n = 4 leaves 0.5 to cover: 0.4 from a and 0.1 from b, so 0.8 + 0.3 + 4.8 =
  // 5.9. Then n = 5 costs 6, n = 3 costs 7.7 and n = 2 costs 9.5.
  expectNear(costs, {5.9, 6, 7.7, 9.5});
  // With n held at 4, b covers the last of the row and sets its dual to 3. One more n would save 3
  // and cost 1.2, hence -1.8.
  expectNear({duals[0], reduced[2] / size}, {3, -1.8});
}

TEST(NaturalUnits, CallersSeeTheirOwn) {
  constexpr double size = 1e-6, cost = 1e-9;
  const Env env;
  for (const char type : {'C', 'I'}) {
    Model model(env);
    const Expr a = model.column(), b = model.column(0, 2.5 * size), n = model.column(0, 5, type);
    // Measured in size and cost this is a^3 + 2b + 0.8n. a grows until 3a^2 reaches the 2 that b
    // costs, and each n replaces 0.5 of b, worth 1, for 0.8, so all five are used. That is a whole
    // number, so both column types have the same optimum.
    model.minimise(cost / size * (pow(a, 3) / (size * size) + 2 * b) + 0.8 * cost * n);
    model.row(a + b + 0.5 * size * n, 'G', 4.5 * size);
    model.row(b, 'L', 5 * size);
    ASSERT_EQ(model.load(), 0);
    // The root of 2 / 3, and what is left for b, with all five of n.
    const double first = 0.81649658, second = 2 - first, best = first * first * first + 2 * second + 4;
    struct Seen {
      double objective = 0, best = 0;
      std::vector<double> values;
    } seen;
    const auto see = [](NBmodel* host, void* data, double objective, double* values) {
      Seen& seen = *static_cast<Seen*>(data);
      seen.objective = objective;
      // The values are copied out so that they can be compared after the solve.
      seen.values.assign(values, values + 3);
      return NBgetMIPCallbackInfo(host, NB_INFO_NOW_BEST, &seen.best);
    };
    NBsetMIPCallback(model.handle, see, &seen);
    int status = 0;
    ASSERT_EQ(type == 'I' ? NBsolveMIP(model.handle, &status) : NBoptimize(model.handle, 0, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue() / cost, best, 1e-6);
    const std::vector<double> values = model.primal(), duals = model.duals(), slacks = model.slacks();
    expectNear({values[0] / size, values[1] / size, values[2]}, {first, second, 5});
    // A dual is cost per unit of right-hand side, so it scales with cost / size, the other way
    // round from the values.
    expectNear({duals[0] * size / cost, duals[1]}, {2, 0});
    expectNear({slacks[0] / size, slacks[1] / size}, {0, 5 - second});
    EXPECT_NEAR(model.reducedCosts()[2] / cost, -0.2, 1e-6);
    if (type == 'I') {
      EXPECT_NEAR(seen.objective / cost, best, 1e-5);
      EXPECT_NEAR(seen.best / cost, best, 1e-5);
      expectNear({seen.values[0] / size, seen.values[2]}, {first, 5}, 1e-3);
      // The ranges below are asked for only in the continuous model.
      continue;
    }
    std::vector<double> less(3), more(3);
    ASSERT_EQ(
        NBgetNLPRanges(model.handle, &status, less.data(), more.data(), nullptr, nullptr, nullptr, nullptr),
        0);
    // b takes up changes in the first row: it can fall by all it has before reaching 0, or rise to
    // its bound of 2.5. The second row can tighten by its slack, 5 - second.
    expectNear({less[0] / size, more[0] / size, less[1] / size}, {second, 2.5 - second, 5 - second});
  }
}

TEST(NaturalUnits, SearchesKeepToTheCallersUnits) {
  constexpr int starts = 2521, startsHurdle = 2553, useStartsHurdle = 2554, globalDelta = 6404,
                globalBoundLimit = 6405;
  const auto solveAll = [](double size, double cost) {
    const Env env;
    std::vector<double> seen;
    int status = 0;
    // The solver call is the argument for code, so it has finished and filled status before this
    // body reads it.
    const auto note = [&](const Model& model, int code) {
      EXPECT_EQ(code, 0);
      seen.insert(seen.end(), {1.0 * status, model.objectiveValue() / cost, model.primal()[0] / size});
    };
    Model plan(env);
    const Expr a = plan.column(0, 20 * size), b = plan.column();
    const Expr n = plan.column(0, 5, 'I'), m = plan.column(0, 3, 'I');
    plan.minimise(cost * (pow(a / size, 3) + 2 * b / size + 0.8 * n + 0.1 * n * m + 0.5 * m));
    plan.row(a + b + 0.5 * size * n + 0.7 * size * m, 'G', 4.5 * size);
    EXPECT_EQ(plan.load(), 0);
    note(plan, NBsolveMIP(plan.handle, &status));
    for (int next = 0; next < 2; ++next) note(plan, NBgetNextBestMIPSol(plan.handle, &status));
    for (const double gap : {0.5, 5.0}) {
      // The gap is a difference between objectives, so it has to be given in the units of the
      // objective.
      NBsetModelDouParameter(plan.handle, globalDelta, gap * cost);
      note(plan, NBsolveGOP(plan.handle, &status));
      double bound = 0;
      NBgetInfo(plan.handle, NB_INFO_GLOBAL_BOUND, &bound);
      seen.push_back(bound / cost);
    }

    Model waves(env);
    const Expr x = waves.column(0, 60 * size);
    waves.minimise(cost * (sin(x / size) - 0.01 * x / size));
    EXPECT_EQ(waves.load(), 0);
    NBsetModelIntParameter(waves.handle, starts, 12);
    NBsetModelIntParameter(waves.handle, useStartsHurdle, 1);
    // The minima lie about 6.28 apart and each is about 0.063 lower than the last. Only the one
    // near x = 55, at -1 - 0.55, gets below -1.5; the one near 48.7 reaches about -1.487.
    NBsetModelDouParameter(waves.handle, startsHurdle, -1.5 * cost);  // the first local optimum is worse
    note(waves, NBoptimize(waves.handle, 0, &status));

    Model ripples(env);  // no limits: the search keeps to that of the caller
    const Expr u = ripples.column(-INF), v = ripples.column(-INF);
    ripples.minimise(cost * (sin(u / size) * sin(v / size) + 0.001 * pow(u / size - 30, 2) +
                             0.001 * pow((u - v) / size, 2)));
    EXPECT_EQ(ripples.load(), 0);
    for (const double limit : {5, 50}) {
      // This limit applies to the columns, so it scales with size and not with cost.
      NBsetModelDouParameter(ripples.handle, globalBoundLimit, limit * size);
      EXPECT_EQ(NBsolveGOP(ripples.handle, &status), 0);
      seen.push_back(status);
    }
    return seen;
  };
  const std::vector<double> natural = solveAll(1, 1);
  // The last four entries are the objective and column of the waves model and the two statuses of
  // ripples, so this one is the waves objective. Adding to the record moves this index.
  EXPECT_NEAR(natural[natural.size() - 4], -1.5498, 1e-4);
  expectNear(solveAll(1e-6, 1e-9), natural, 1e-5);
}

}  // namespace
