#include "tests/nimba/stochastic_model.h"

using namespace nimba_test;

namespace {

enum Method { kChosen = -1, kEquivalent = 0, kCuts = 1 };
constexpr int kMethodOption = 6603;

// Orders before the demand is known; what isn't sold goes back at a loss.
struct Newsvendor : StochasticModel {
  explicit Newsvendor(const Env& env, double sign = 1) : StochasticModel(env) {
    const Expr order = decision(0), sold = decision(-1), back = decision(-1), demand = random(1);
    const Expr profit = 60 * sold + 10 * back - 30 * order;
    sign > 0 ? maximise(profit) : minimise(-profit);
    row(sold + back, 'E', order);
    row(sold, 'L', demand);
    load(2);
  }
};

TEST(Stochastic, Newsvendor) {
  const Env env;
  for (const double sign : {1, -1})
    for (const Method method : {kChosen, kEquivalent, kCuts}) {
      SCOPED_TRACE(testing::Message() << sign << " " << method);
      Newsvendor model(env, sign);
      model.outcomes(0, {0.25, 0.5, 0.25}, {80, 90, 140});
      model.option(kMethodOption, method);
      EXPECT_EQ(model.info(NB_STOC_SCENARIOS), 3);
      ASSERT_EQ(model.solve(), NB_STATUS_OPTIMAL);
      EXPECT_NEAR(model.info(NB_STOC_EXPECTED), sign * 2575, 1e-6);
      EXPECT_NEAR(model.info(NB_STOC_WAIT_AND_SEE), sign * 3000, 1e-6);
      EXPECT_NEAR(model.info(NB_STOC_PERFECT_INFORMATION), 425, 1e-6);
      EXPECT_NEAR(model.info(NB_STOC_MEAN_PLAN), sign * 2500, 1e-6);
      EXPECT_NEAR(model.info(NB_STOC_MODELLING_UNCERTAINTY), 75, 1e-6);
      expectNear(model.scenario(0), {90, 80, 10});
      expectNear(model.scenario(2), {90, 90, 0});
    }
}

}  // namespace
