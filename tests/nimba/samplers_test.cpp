/*
 * Checks density, cumulative probability and inverse of four distributions against known figures,
 * with one sampler created, used and deleted per case.
 */
#include <gtest/gtest.h>

#include "links/nimba/nimba.h"

namespace {

TEST(Samplers, DensityCumulativeAndInverse) {
  struct Case {
    int distribution;
    double parameters[3];
    double x, density, cumulative;
  };
  const Case cases[] = {
      {811, {1, 2, 0}, 3, 0.12098536225957168, 0.8413447460685429},   // normal: mean, deviation
      {815, {0, 4, 1}, 1, 0.5, 0.25},                                 // triangular: low, high, mode
      {804, {2, 0, 0}, 0.5, 0.7357588823428847, 0.6321205588285577},  // exponential: rate
      {701, {10, 0.5, 0}, 5, 0.24609375, 0.623046875},                // binomial: trials, chance
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.distribution);
    int error = -1;
    NBsample* sample = NBsampCreate(nullptr, c.distribution, &error);
    ASSERT_TRUE(sample);
    // All three slots are filled even where the distribution has one or two parameters; the
    // surplus zeros must be accepted.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(0, NBsampSetDistrParam(sample, i, c.parameters[i]));
    double density = 0, cumulative = 0, x = 0;
    EXPECT_EQ(0, NBsampEvalDistr(sample, 1, c.x, &density));
    EXPECT_EQ(0, NBsampEvalDistr(sample, 2, c.x, &cumulative));
    // The inverse starts from the known probability, not the computed one, so an error in the
    // cumulative value can't hide here: 0.25 must lead the triangular case back to 1.
    EXPECT_EQ(0, NBsampEvalDistr(sample, 3, c.cumulative, &x));
    EXPECT_NEAR(c.density, density, 1e-12);
    EXPECT_NEAR(c.cumulative, cumulative, 1e-12);
    EXPECT_NEAR(c.x, x, 1e-9);
    EXPECT_NE(0, NBsampEvalDistr(sample, 3, 2, &x));  // no probability
    EXPECT_EQ(0, NBsampDelete(&sample));
    EXPECT_EQ(nullptr, sample);
  }
  // Starts at zero, so a code other than zero below must come from the failed call.
  int error = 0;
  EXPECT_EQ(nullptr, NBsampCreate(nullptr, 999, &error));
  EXPECT_NE(0, error);
}

}  // namespace
