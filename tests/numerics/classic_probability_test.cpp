/*
 * Compares probability and queueing functions with fixed results in one table, within an absolute
 * 1e-9. The values are computed while the table is being built, and one loop then checks them,
 * with the name telling which entry failed. Arguments outside the range do not raise an error but
 * give a negative number such as -10 or -51, which callers can tell from a probability.
 */
#include "numerics/classic_probability.h"

#include <gtest/gtest.h>

namespace karst::numerics {

TEST(ClassicProbability, FollowsItsSeriesToTheLastFixedDigit) {
  // Some entries follow by reasoning: the loss below 0 is 4 - (-1) = 5, and five sure successes
  // cannot be four at most, so that chance is 0.
  const struct {
    const char* name;
    double value, expected;
  } cases[] = {
      {"PSN", normalProbability(1.96), 0.9750021748},
      {"PSN far out", normalProbability(9.0), normalProbability(8.0)},
      {"LGM", lnGamma(2.5), 0.2846828705},
      {"PPS", poissonProbability(4, 2.5).cumulative, 0.3357867130},
      {"PPL", poissonProbability(4, 6).loss, 0.1954345816},
      {"PPL below 0", poissonProbability(4, -1).loss, 5},
      {"PPS outside", poissonProbability(-1, 2).cumulative, -1000.5},
      {"PEL", probabilityOfLoss(3, 2.5), 0.4377828054},
      {"PEL no server", probabilityOfLoss(3, 0), 1},
      {"PEL outside", probabilityOfLoss(-1, 2), -10},
      {"PEB", probabilityOfDelay(2, 3), 0.4444444444},
      {"PEB half a server", probabilityOfDelay(0, 0.5), 0.5},
      {"PBN", binomialProbability(10.5, 0.3, 3), 0.6095865286},
      {"PBN sure failure", binomialProbability(5, 0, 0), 1},
      {"PBN sure success", binomialProbability(5, 1, 4), 0},
      {"PBN outside", binomialProbability(5, 1.2, 2), -120.5},
      {"PHG", hypergeometricProbability(50, 10, 8, 2), 0.8122270927},
      {"PHG whole sample", hypergeometricProbability(50, 10, 8, 8), 1},
      {"PFS", finiteSourceQueue(3, 10, 4), 3.6459147295},
      {"PFS half a server", finiteSourceQueue(0.5, 10, 4), -51},
      {"PFS nothing at all", finiteSourceQueue(1, 0, 0), 0},
  };
  for (const auto& c : cases) EXPECT_NEAR(c.value, c.expected, 1e-9) << c.name;
  EXPECT_EQ(normalProbability(0.0), 0.5);
}

}  // namespace karst::numerics
