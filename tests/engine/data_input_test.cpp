#include "engine/functions/data_input.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/engine/test_host.h"

using namespace karst;

namespace {

TEST(Bounds, AreNarrowedSideBySide) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  ASSERT_EQ(INITMODELWS(ks), POOL_DONE);
  ASSERT_EQ(GROWVARS(ks, 1), POOL_DONE);
  const double infinity = ks.run.infinity;
  using Side = std::optional<double>;
  struct Step {
    Side lower, upper;
    int status = 0;
  };
  const Step free{0, -infinity}, upTo10{{}, 10}, fromMinus5{-5, {}};
  const struct {
    std::vector<Step> steps;
    double lower, upper;
  } cases[] = {
      {{upTo10, fromMinus5}, -5, 10},          {{fromMinus5, upTo10}, -5, 10},
      {{upTo10, free}, -infinity, 10},         {{free, upTo10}, -infinity, 10},
      {{{0, 10}, fromMinus5}, 0, 10},          {{{2, 5}, free}, 2, 5},
      {{{-infinity, infinity}}, 0, -infinity}, {{{3, 1, 2}}, 0, infinity},
      {{{0, 2 * infinity, 1}}, 0, infinity},
  };
  for (const auto& c : cases) {
    DEFVARBOUNDS(ks, 1);
    for (const Step& step : c.steps) EXPECT_EQ(SETVARBOUNDS(ks, 1, step.lower, step.upper), step.status);
    EXPECT_EQ(at(ks, ks.vars.VARLB, 1), c.lower) << &c - cases;
    EXPECT_EQ(at(ks, ks.vars.VARUB, 1), c.upper) << &c - cases;
  }
}

}  // namespace
