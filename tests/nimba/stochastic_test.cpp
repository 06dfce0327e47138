/*
 * Checks stochastic programs against results worked out by hand, against theory, and by solving
 * the same model in two ways, as one large equivalent and by cuts. A model is built, loaded with
 * its number of stages and given outcomes or distributions; then options are set and it is solved.
 * Expected values and scenario solutions are read afterwards. Where the two methods are compared
 * on samples, equal seeds let both see the same scenarios. Further tests cover chance constraints,
 * correlated samples, threads, callbacks and written files.
 */
#include <algorithm>
#include <atomic>
#include <fstream>
#include <random>
#include <sstream>
#include <thread>

#include "tests/nimba/stochastic_model.h"
#include "tests/own_folder.h"

using namespace nimba_test;

namespace {

// EQUIVALENT and CUTS also serve as array indices in the comparisons, so they have to stay 0 and
// 1. CHOSEN names neither method and can't be used that way.
enum Method { CHOSEN = -1, EQUIVALENT = 0, CUTS = 1 };
constexpr int METHOD_OPTION = 6603;

// Orders before the demand is known; what isn't sold goes back at a loss.
struct Newsvendor : StochasticModel {
  explicit Newsvendor(const Env& env, double sign = 1) : StochasticModel(env) {
    // Stage -1 leaves it to the library to find the stage; the time file in SmpsFiles shows these
    // columns in the second period.
    const Expr order = decision(0), sold = decision(-1), back = decision(-1), demand = random(1);
    const Expr profit = 60 * sold + 10 * back - 30 * order;
    // Both directions describe the same problem, so a sign error in the reported figures shows up.
    sign > 0 ? maximise(profit) : minimise(-profit);
    row(sold + back, 'E', order);
    row(sold, 'L', demand);
    load(2);
  }
};

TEST(Stochastic, Newsvendor) {
  const Env env;
  for (const double sign : {1, -1})
    for (const Method method : {CHOSEN, EQUIVALENT, CUTS}) {
      SCOPED_TRACE(testing::Message() << sign << " " << method);
      Newsvendor model(env, sign);
      model.outcomes(0, {0.25, 0.5, 0.25}, {80, 90, 140});
      model.option(METHOD_OPTION, method);
      EXPECT_EQ(model.info(NB_STOC_SCENARIOS), 3);
      ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
      // An order of 90 earns 2200 when 80 are wanted and 2700 otherwise: 0.25 * 2200 + 0.75 * 2700
      // = 2575.
      EXPECT_NEAR(model.info(NB_STOC_EXPECTED), sign * 2575, 1e-6);
      // Knowing the demand, one earns 30 on each piece, and the mean demand is 100. The 425 that
      // this gains over the plan is positive in both directions.
      EXPECT_NEAR(model.info(NB_STOC_WAIT_AND_SEE), sign * 3000, 1e-6);
      EXPECT_NEAR(model.info(NB_STOC_PERFECT_INFORMATION), 425, 1e-6);
      // The plan for the mean demand orders 100 and earns 2000, 2500 or 3000, on average 2500,
      // which is 75 less than the best plan.
      EXPECT_NEAR(model.info(NB_STOC_MEAN_PLAN), sign * 2500, 1e-6);
      EXPECT_NEAR(model.info(NB_STOC_MODELLING_UNCERTAINTY), 75, 1e-6);
      expectNear(model.scenario(0), {90, 80, 10});
      expectNear(model.scenario(2), {90, 90, 0});
      std::vector<double> slacks(2);
      EXPECT_EQ(NBgetScenarioSlacks(model.handle, 2, 0, 2, slacks.data()), 0);
      // Of the demand of 140 only 90 is served, so 50 remain in the second row. Asking for two
      // rows from row 1 on goes past the end.
      expectNear(slacks, {0, 50});
      EXPECT_EQ(NBgetScenarioSlacks(model.handle, 2, 1, 2, slacks.data()), NB_ERR_INDEX);
    }
}

// Newsvendor: order up to the demand that isn't exceeded with probability (60 - 30) / (60 - 10).
TEST(Stochastic, ManySamplesComeCloseToTheory) {
  const Env env;
  std::vector<double> orders;
  for (const int threads : {1, 3}) {
    Newsvendor model(env);
    model.distribution(0, 811, {100, 20});
    // One size per stage: the root counts once, the second stage gets 1000 samples.
    const int sizes[] = {1, 1000};
    ASSERT_EQ(NBloadSampleSizes(model.handle, sizes), 0);
    ASSERT_EQ(NBsetModelIntParameter(model.handle, 1048, threads), 0);
    model.option(METHOD_OPTION, CUTS);
    ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
    EXPECT_EQ(model.info(NB_STOC_SCENARIOS), 1000);
    orders.push_back(model.scenario(0)[0]);
  }
  // The 0.6 quantile of this normal distribution is 100 + 20 * 0.25335 = 105.067; the 2 allows for
  // sampling error.
  EXPECT_NEAR(orders[0], 105.067, 2);
  // Compared without tolerance, as the number of threads must not change the result.
  EXPECT_EQ(orders[0], orders[1]);
}

TEST(Stochastic, TwoEqualOutcomesAreThePlainModel) {
  const Env env;
  for (const Method method : {EQUIVALENT, CUTS}) {
    Newsvendor model(env);
    model.outcomes(0, {0.5, 0.5}, {90, 90});
    model.option(METHOD_OPTION, method);
    ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
    for (const int scenario : {0, 1}) {
      expectNear(model.scenario(scenario), {90, 90, 0});
      std::vector<double> duals(2), costs(3);
      EXPECT_EQ(NBgetScenarioDualSolution(model.handle, scenario, duals.data()), 0);
      EXPECT_EQ(NBgetScenarioReducedCost(model.handle, scenario, costs.data()), 0);
      // Dual values of a scenario aren't weighted with its probability of 0.5: the margin is the
      // full 60, less the price of the balance row.
      EXPECT_NEAR(duals[1], 60 + duals[0] * -1, 1e-6);  // one more demand: one more sold
      EXPECT_NEAR(costs[1], 0, 1e-6);
    }
    EXPECT_NEAR(model.info(NB_STOC_PERFECT_INFORMATION), 0, 1e-6);
  }
}

// Buys now or later, dearer each time, for what is missing at the end.
struct ThreeStages : StochasticModel {
  explicit ThreeStages(const Env& env, char type = 'C') : StochasticModel(env) {
    const Expr first = decision(0, 0, 100, type), second = decision(1, 0, 100, type),
               third = decision(2, 0, 100, type);
    const Expr early = random(1), late = random(2);
    minimise(2 * first + 3 * second + 5 * third);
    row(first + second + third, 'G', early + late);
    load(3);
    // Outcomes have to wait until load() has passed on the parameters and their stages.
    outcomes(0, {0.5, 0.5}, {10, 30});
    outcomes(1, {0.5, 0.5}, {0, 20});
  }
};

TEST(Stochastic, DecisionsWithTheSamePastAreTheSame) {
  const Env env;
  for (const char type : {'C', 'I'})
    for (const Method method : {EQUIVALENT, CUTS}) {
      ThreeStages model(env, type);
      model.option(METHOD_OPTION, method);
      ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
      // 30 at once cover a low start for good; a high start needs up to 20 more, best bought at the end.
      EXPECT_NEAR(model.info(NB_STOC_EXPECTED), 85, 1e-6);
      // Scenarios 0 and 1 share the early demand of 10, 2 and 3 that of 30. So all four share the
      // first decision, and each pair shares the second.
      const std::vector<double> a = model.scenario(0), b = model.scenario(1), c = model.scenario(2),
                                d = model.scenario(3);
      EXPECT_EQ(a[0], d[0]);
      EXPECT_EQ(a[1], b[1]);
      EXPECT_EQ(c[1], d[1]);
      // With foresight everything is bought at 2: the demands 10, 30, 30 and 50 average 30, which
      // costs 60.
      EXPECT_NEAR(model.info(NB_STOC_WAIT_AND_SEE), 60, 1e-6);
      EXPECT_TRUE(std::isnan(model.info(NB_STOC_MEAN_PLAN)));  // of models with two stages only
    }
}

TEST(Stochastic, WithoutADecisionBeforehandThePartsAreTheWhole) {
  const Env env;
  StochasticModel model(env);
  // The only decision comes after the demand is known, so the scenarios have nothing in common and
  // can be solved one by one.
  const Expr bought = model.decision(1), demand = model.random(1);
  model.minimise(2 * bought);
  model.row(bought, 'G', demand);
  model.load(2);
  // The outcome of 90 has probability 0 and must add nothing: 2 * (0.25 * 10 + 0.75 * 20) = 35.
  model.outcomes(0, {0.25, 0, 0.75}, {10, 90, 20});
  model.option(METHOD_OPTION, CUTS);
  bool wroteAll = false;
  const auto watch = [](NBmodel*, int location, void* seen) {
    *static_cast<bool*>(seen) |= location == NB_AT_EQUIVALENT_START;
    return 0;
  };
  ASSERT_EQ(NBsetCallback(model.handle, watch, &wroteAll), 0);
  ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.info(NB_STOC_EXPECTED), 35, 1e-6);
  // The callback would have seen the start of the equivalent if the whole model had been put
  // together.
  EXPECT_FALSE(wroteAll);
}

TEST(Stochastic, CallbacksStayOnTheCallersThread) {
  const Env env;
  ThreeStages model(env, 'I');
  constexpr int threads = 1048;
  ASSERT_EQ(NBsetModelIntParameter(model.handle, threads, 4), 0);
  struct Calls {
    std::thread::id caller = std::this_thread::get_id();
    // Atomic, because calls from other threads, the very thing tested for, could come at the same
    // time.
    std::atomic<int> elsewhere = 0;
  } calls;
  const auto watch = [](NBmodel*, int, void* data) {
    auto& seen = *static_cast<Calls*>(data);
    seen.elsewhere += std::this_thread::get_id() != seen.caller;
    return 0;
  };
  ASSERT_EQ(NBsetCallback(model.handle, watch, &calls), 0);
  for (int i = 0; i < 20; ++i) ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
  EXPECT_EQ(calls.elsewhere, 0);
}

// Benders decomposition agrees with the deterministic equivalent, also with badly scaled subproblems.
TEST(Stochastic, BothMethodsAgreeOnSamples) {
  const Env env;
  for (const int seed : {7, 1031}) {
    double objectives[2];
    for (const Method method : {EQUIVALENT, CUTS}) {
      StochasticModel model(env);
      const Expr first = model.decision(0), second = model.decision(1), third = model.decision(2);
      const Expr early = model.random(1), late = model.random(2);
      model.minimise(2 * first + 3 * second + 5 * third);
      model.row(first + second, 'G', early);
      model.row(first + second + third, 'G', early + late);
      model.load(3);
      model.distribution(0, 811, {100, 20});  // normal
      model.distribution(1, 806, {2, 10});    // gamma
      // 40 samples in the second stage and 30 after each of them make 1200 scenarios.
      const int sizes[] = {1, 40, 30};
      ASSERT_EQ(NBloadSampleSizes(model.handle, sizes), 0);
      // Both methods must draw the same samples, or their objectives couldn't be compared.
      model.option(6602, seed);
      model.option(6609, 0);
      model.option(METHOD_OPTION, method);
      ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
      objectives[method] = model.info(NB_STOC_EXPECTED);
    }
    EXPECT_NEAR(objectives[0], objectives[1], 1e-5);
  }
}

// With the orders fixed, the recourse problem separates by product. Dual values must be those of the whole,
// and several threads must give identical results.
TEST(Stochastic, BothMethodsAgreeWhereProductsHaveOnlyABudgetInCommon) {
  const Env env;
  // Each kind changes where randomness or limits enter: right sides alone, prices, or the matrix.
  // LITTLE_ROOM limits what can go back, so orders far above a low demand have no feasible second
  // stage.
  enum Kind { RANDOM_DEMAND, RANDOM_PRICE, RANDOM_YIELD, LITTLE_ROOM };
  for (const Kind kind : {RANDOM_DEMAND, RANDOM_PRICE, RANDOM_YIELD, LITTLE_ROOM}) {
    SCOPED_TRACE(kind);
    constexpr int products = 4, scenarios = 150;
    const struct {
      Method method;
      int threads;
    } runs[] = {{EQUIVALENT, 1}, {CUTS, 1}, {CUTS, 4}};
    double objectives[3];
    std::vector<double> prices[3];
    for (int run = 0; run < 3; ++run) {
      StochasticModel model(env);
      Expr profit = 0.0, spent = 0.0, orders[products];
      for (Expr& order : orders) order = model.decision(0);
      for (int i = 0; i < products; ++i) {
        const Expr sold = model.decision(1), back = model.decision(1, 0, kind == LITTLE_ROOM ? 5 + i : INF);
        // Both are created for every kind, also where the second isn't used, so product i has
        // parameters 2i and 2i + 1 throughout.
        const Expr demand = model.random(1), other = model.random(1);
        profit = profit + (kind == RANDOM_PRICE ? 20 * other : Expr(20.0 + i)) * sold + (2 - i) * back -
                 (10 + i * i) * orders[i];
        spent = spent + (10 + i * i) * orders[i];
        model.row(sold + back - (kind == RANDOM_YIELD ? other * orders[i] : orders[i]), 'E', 0);
        model.row(sold, 'L', demand);
      }
      model.maximise(profit);
      model.row(spent, 'L', 4500);
      model.load(2);
      constexpr int normal = 811, sampleSeed = 6602, threads = 1048;
      for (int i = 0; i < products; ++i) {
        model.distribution(2 * i, normal, {100.0 - 9 * i, 20});
        model.distribution(2 * i + 1, normal, {1, 0.1});
      }
      const int sizes[] = {1, scenarios};
      ASSERT_EQ(NBloadSampleSizes(model.handle, sizes), 0);
      model.option(sampleSeed, 5);
      model.option(METHOD_OPTION, runs[run].method);
      ASSERT_EQ(NBsetModelIntParameter(model.handle, threads, runs[run].threads), 0);
      ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
      objectives[run] = model.info(NB_STOC_EXPECTED);
      // Two rows per product and the budget as the last row make 9 values per scenario.
      std::vector<double> duals(2 * products + 1);
      for (int scenario = 0; scenario < scenarios; ++scenario) {
        ASSERT_EQ(NBgetScenarioDualSolution(model.handle, scenario, duals.data()), 0);
        prices[run].insert(prices[run].end(), duals.begin(), duals.end());
      }
    }
    // The two methods agree within a tolerance, but cuts with 1 and with 4 threads must agree
    // exactly.
    EXPECT_NEAR(objectives[0], objectives[1], 1e-5);
    expectNear(prices[0], prices[1], 1e-5);
    EXPECT_EQ(objectives[1], objectives[2]);
    EXPECT_EQ(prices[1], prices[2]);
  }
}

// Random numbers anywhere, stages that may leave no feasible recourse, components that have only the first
// stage in common, and rows and columns that stand alone.
TEST(Stochastic, BothMethodsAgreeOnRandomModels) {
  const Env env;
  int solved = 0;
  for (unsigned seed = 1; seed <= 100; ++seed) {
    SCOPED_TRACE(seed);
    int status[2];
    double objectives[2];
    for (const Method method : {EQUIVALENT, CUTS}) {
      // Started anew for each method, so that both build the same model from the same draws. A
      // draw that depended on the method would make the comparison meaningless.
      std::mt19937 generator(seed);
      const auto pick = [&](int least, int most) {
        return least + static_cast<int>(generator() % (most - least + 1));
      };
      StochasticModel model(env);
      const int stages = pick(2, 3), components = pick(1, 3);
      std::vector<Expr> first, parameters;
      for (int j = 0; j < 2; ++j) first.push_back(model.decision(0, 0, pick(0, 2) ? 20 : INF));
      Expr cost = pick(1, 9) * first[0] + pick(1, 9) * first[1];
      const auto number = [&](int stage) {
        // Stage 0 gets constants only, as do about two of three calls elsewhere. The rest become
        // new parameters, remembered so that each gets its outcomes after loading.
        if (stage == 0 || pick(0, 2) > 0) return Expr(static_cast<double>(pick(-3, 9)));
        return parameters.emplace_back(model.random(stage));
      };
      model.row(first[0] + first[1], pick(0, 1) ? 'G' : 'L', pick(5, 15));
      // May tie a first-stage column to a random right side, with no later column that could make
      // up for a bad choice.
      if (pick(0, 3) == 0) model.row(first[pick(0, 1)], 'G', number(1));
      for (int component = 0; component < components; ++component)
        for (int stage = 1; stage < stages; ++stage) {
          const Expr a = model.decision(stage), b = model.decision(stage, 0, pick(4, 9));
          // The components share nothing but first-stage columns, so they fall apart once those
          // are fixed.
          const Expr& before = first[pick(0, 1)];
          cost = cost + number(stage) * a + pick(-5, 9) * b;
          if (pick(0, 4) > 0) model.row(a + number(stage) * b + before, 'G', number(stage));
          if (pick(0, 2) > 0) model.row(pick(1, 3) * a + b, 'L', 12 + number(stage) + pick(0, 1) * before);
        }
      pick(0, 1) ? model.minimise(cost) : model.maximise(0 - cost);
      model.load(stages);
      for (size_t p = 0; p < parameters.size(); ++p)
        model.outcomes(static_cast<int>(p), {0.25, 0.75}, {1.0 * pick(-2, 6), 1.0 * pick(0, 9)});
      model.option(6613, 60);
      model.option(6609, 0);
      model.option(METHOD_OPTION, method);
      status[method] = model.solve();
      objectives[method] = model.info(NB_STOC_EXPECTED);
    }
    EXPECT_EQ(status[EQUIVALENT], status[CUTS]);
    // Without an optimum there is no objective to compare, so agreement on the status is enough.
    if (status[EQUIVALENT] != NB_STATUS_OPTIMAL) continue;
    EXPECT_NEAR(objectives[EQUIVALENT], objectives[CUTS],
                1e-6 * std::max(1.0, std::abs(objectives[EQUIVALENT])));
    ++solved;
  }
  // Guards against draws that leave hardly any optimum to compare.
  EXPECT_GT(solved, 30);
}

// Chance constraint: one first stage for all scenarios, which has to cover the demand often enough.
TEST(Stochastic, ChanceSets) {
  // With 90 the demand is met with probability 0.75, enough for 0.7 but not for 0.8, which takes
  // 140. A weight turns the rule into a price for the probability missing: ordering nothing costs
  // 10 * 0.8 = 8, and a plan of 90 costs 90 + 1000 * 0.05 = 140. The 'L' case asks for at most
  // 0.7, which a plan of 0 meets.
  const struct {
    char sense;
    double probability, weight, plan, objective;
  } cases[] = {{'G', 0.7, 0, 90, 90}, {'G', 0.8, 0, 140, 140},   {'G', 0, 0, 0, 0},
               {'G', 0.8, 10, 0, 8},  {'G', 0.8, 1000, 90, 140}, {'L', 0.7, 0, 0, 0}};
  const Env env;
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << one.sense << one.probability << " " << one.weight);
    StochasticModel model(env);
    const Expr plan = model.decision(0), demand = model.random(0);
    model.minimise(plan);
    model.row(plan, 'G', demand);
    model.load(1);
    model.outcomes(0, {0.25, 0.5, 0.25}, {80, 90, 140});
    const int row = 0;
    ASSERT_EQ(NBaddChanceConstraint(model.handle, one.sense, 1, &row, one.probability, one.weight), 0);
    ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.info(NB_STOC_EXPECTED), one.objective, 1e-4);
    EXPECT_NEAR(model.scenario(0)[0], one.plan, 1e-4);
    int broken = -1;
    ASSERT_EQ(NBgetStocCCPInfo(model.handle, NB_CHANCE_BROKEN, 1, 0, &broken), 0);
    // Scenario 1 has a demand of 90, so it counts as broken in just those cases that plan less.
    EXPECT_EQ(broken, one.plan < 90 - 1e-5);
  }
}

// Pearson's coefficient. Both samples need the same length and some spread, as a constant one
// would divide 0 by 0.
double correlation(const std::vector<double>& a, const std::vector<double>& b) {
  double meanA = 0, meanB = 0, ab = 0, aa = 0, bb = 0;
  for (size_t i = 0; i < a.size(); ++i) meanA += a[i] / a.size(), meanB += b[i] / b.size();
  for (size_t i = 0; i < a.size(); ++i) {
    ab += (a[i] - meanA) * (b[i] - meanB);
    aa += (a[i] - meanA) * (a[i] - meanA);
    bb += (b[i] - meanB) * (b[i] - meanB);
  }
  return ab / std::sqrt(aa * bb);
}

// Kendall's rank correlation: the share of concordant pairs less that of discordant ones.
double concordance(const std::vector<double>& a, const std::vector<double>& b) {
  double sum = 0;
  // Visits each pair once, n(n - 1) / 2 in all, which is what the sum is divided by. A tie counts
  // as discordant.
  for (size_t i = 0; i < a.size(); ++i)
    for (size_t j = 0; j < i; ++j) sum += (a[i] - a[j]) * (b[i] - b[j]) > 0 ? 1 : -1;
  return 2 * sum / (a.size() * (a.size() - 1.0));
}

// The rank is the number of smaller values: 5, 2, 9 become 1, 0, 2, and equal values share a rank.
// Spearman's coefficient is correlation() applied to two such lists.
std::vector<double> ranks(const std::vector<double>& values) {
  std::vector<double> result;
  for (const double value : values)
    result.push_back(
        std::count_if(values.begin(), values.end(), [&](double other) { return other < value; }));
  return result;
}

// Two parameters, of one stage or of two: what comes later depends on what came before.
TEST(Stochastic, CorrelatedSamples) {
  const Env env;
  for (const int lastStage : {1, 2})
    for (const int kind : {NB_CORRELATION_PEARSON, NB_CORRELATION_KENDALL, NB_CORRELATION_SPEARMAN}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", stage " << lastStage);
      StochasticModel model(env);
      const Expr plan = model.decision(0), a = model.random(1), b = model.random(lastStage);
      model.minimise(plan);
      model.row(plan, 'G', a + b);
      model.load(lastStage + 1);
      model.distribution(0, 804, {5});       // exponential
      model.distribution(1, 816, {10, 20});  // uniform
      // Both shapes give 400 scenarios: 400 samples in one stage, or 20 times 20 in two. If both
      // parameters belong to stage 1, the third size goes unused.
      const int sizes[] = {1, lastStage == 1 ? 400 : 20, 20}, first[] = {0}, second[] = {1};
      const double wanted[] = {0.6}, impossible[] = {1.5};
      ASSERT_EQ(NBloadSampleSizes(model.handle, sizes), 0);
      // No correlation exceeds 1, so this must be refused, and the refusal must not stand in the
      // way of the proper one below.
      EXPECT_NE(NBloadCorrelationMatrix(model.handle, 2, kind, 1, first, second, impossible), 0);
      ASSERT_EQ(NBloadCorrelationMatrix(model.handle, 2, kind, 1, first, second, wanted), 0);
      model.option(6609, 0);
      ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
      std::vector<double> as, bs;
      for (int scenario = 0; scenario < 400; ++scenario) {
        double values[2], probability;
        ASSERT_EQ(NBgetStocParOutcomes(model.handle, scenario, values, &probability), 0);
        as.push_back(values[0]);
        bs.push_back(values[1]);
      }
      const double found = kind == NB_CORRELATION_PEARSON   ? correlation(as, bs)
                           : kind == NB_CORRELATION_KENDALL ? concordance(as, bs)
                                                            : correlation(ranks(as), ranks(bs));
      EXPECT_NEAR(found, 0.6, 0.06);
    }
}

// Three pairwise correlations whose matrix isn't semidefinite.
TEST(Stochastic, ImpossibleCorrelations) {
  const Env env;
  StochasticModel model(env);
  const Expr plan = model.decision(0);
  model.minimise(plan);
  for (int i = 0; i < 3; ++i) model.row(plan, 'G', model.random(1));
  model.load(2);
  for (int i = 0; i < 3; ++i) model.distribution(i, 811, {0, 1});
  const int first[] = {0, 0, 1}, second[] = {1, 2, 2};
  // If the first goes along so closely with both others, these can't run against each other: the
  // determinant is 1 - 2 * 0.729 - 3 * 0.81 = -2.888.
  const double values[] = {0.9, 0.9, -0.9};
  EXPECT_NE(NBloadCorrelationMatrix(model.handle, 3, 0, 3, first, second, values), 0);
}

TEST(Stochastic, TooManyScenariosAreSampled) {
  const Env env;
  ThreeStages model(env);
  // Two parameters with two outcomes each make four scenarios. A limit of 1 still leaves two, a
  // limit of 3 comes down to two, and -1 means no limit.
  const struct { int most, scenarios; } cases[] = {{1, 2}, {2, 2}, {3, 2}, {4, 4}, {-1, 4}};
  for (const auto& one : cases) {
    model.option(6613, one.most);
    EXPECT_EQ(model.info(NB_STOC_SCENARIOS), one.scenarios) << one.most;
  }
  model.option(6613, 2);
  EXPECT_EQ(model.solve(), NB_STATUS_OPTIMAL);
}

TEST(Stochastic, SmpsFiles) {
  const Env env;
  Newsvendor model(env);
  model.outcomes(0, {0.25, 0.5, 0.25}, {80, 90, 140});
  const std::string folder = ownFolder(), core = folder + "core", time = folder + "time",
                    stoc = folder + "stoc";
  ASSERT_EQ(NBwriteSMPSFile(model.handle, core.c_str(), time.c_str(), stoc.c_str(), 0), 0);
  const auto text = [](const std::string& file) {
    std::ostringstream content;
    content << std::ifstream(file).rdbuf();
    std::remove(file.c_str());
    return content.str();
  };
  // Each period is marked by its first column and row, the objective COST standing in for a row in
  // the first.
  EXPECT_EQ(text(time),
            "TIME          MODEL\n"
            "PERIODS       IMPLICIT\n"
            "    C0000001 COST PERIOD1\n"
            "    C0000002 R0000001 PERIOD2\n"
            "ENDATA\n");
  // The first scenario, with a demand of 80, is the core itself; the others list just the demand
  // in which they differ from it.
  EXPECT_EQ(text(stoc),
            "STOCH         MODEL\n"
            "SCENARIOS     DISCRETE\n"
            " SC SCEN1 'ROOT' 0.25 PERIOD1\n"
            " SC SCEN2 SCEN1 0.5 PERIOD2\n"
            "    RHS R0000002 90\n"
            " SC SCEN3 SCEN1 0.25 PERIOD2\n"
            "    RHS R0000002 140\n"
            "ENDATA\n");
  // The core is the first scenario: 80 are sold.
  Model first(env);
  ASSERT_EQ(NBreadMPSFile(first.handle, core.c_str(), 0), 0);
  std::remove(core.c_str());
  ASSERT_EQ(NBoptimize(first.handle, NB_METHOD_FREE, nullptr), 0);
  // 80 pieces bought at 30 and sold at 60 earn 2400.
  EXPECT_NEAR(first.objectiveValue(), 2400, 1e-6);
}

TEST(Stochastic, QuadraticObjective) {
  const Env env;
  StochasticModel model(env);
  const Expr plan = model.decision(0), target = model.random(1);
  // The least expected square lies at the mean, 0.75 * 4 = 3, and leaves the variance, 0.25 * 9 +
  // 0.75 * 1 = 3. With foresight the plan equals the target, which costs nothing.
  model.minimise((plan - target) * (plan - target));
  model.load(2);
  model.outcomes(0, {0.25, 0.75}, {0, 4});
  ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.scenario(0)[0], 3, 1e-4);
  EXPECT_NEAR(model.info(NB_STOC_EXPECTED), 3, 1e-4);
  EXPECT_NEAR(model.info(NB_STOC_WAIT_AND_SEE), 0, 1e-4);
}

}  // namespace
