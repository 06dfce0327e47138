#include "numerics/classic_probability.h"

#include <gtest/gtest.h>

namespace karst::numerics {

TEST(ClassicProbability, FollowsItsSeriesToTheLastFixedDigit) {
  const struct {
    const char* name;
    double value, expected;
  } cases[] = {
      {"PSN", PSNFN(1.96), 0.9750021748},
      {"PSN far out", PSNFN(9.0), PSNFN(8.0)},
      {"LGM", LGMFN(2.5), 0.2846828705},
      {"PPS", PPSFN(4, 2.5).cumulative, 0.3357867130},
      {"PPL", PPSFN(4, 6).loss, 0.1954345816},
      {"PPL below 0", PPSFN(4, -1).loss, 5},
      {"PPS outside", PPSFN(-1, 2).cumulative, -1000.5},
      {"PEL", PELFN(3, 2.5).value, 0.4377828054},
      {"PEL no server", PELFN(3, 0).value, 1},
      {"PEL outside", PELFN(-1, 2).value, -10},
      {"PEB", PEBFN(2, 3).value, 0.4444444444},
      {"PEB half a server", PEBFN(0, 0.5).value, 0.5},
      {"PBN", PBNFN(10.5, 0.3, 3).value, 0.6095865286},
      {"PBN sure failure", PBNFN(5, 0, 0).value, 1},
      {"PBN sure success", PBNFN(5, 1, 4).value, 0},
      {"PBN outside", PBNFN(5, 1.2, 2).value, -120.5},
      {"PHG", PHGFN(50, 10, 8, 2).value, 0.8122270927},
      {"PHG whole sample", PHGFN(50, 10, 8, 8).value, 1},
      {"PFS", PFSFN(3, 10, 4).value, 3.6459147295},
      {"PFS half a server", PFSFN(0.5, 10, 4).value, -51},
      {"PFS nothing at all", PFSFN(1, 0, 0).value, 0},
      {"PCXFN", PCXFN(5, 4), 0.4505841623},
      {"PCXFN sure", PCXFN(2, 12), 1},
      {"PCXFN between", PCXFN(1.5, 3), (PCXFN(1, 3) + PCXFN(2, 3)) / 2},
      {"PTDFN", PTDFN(2, 5), 0.9490302587},
      {"PTDFN one degree", PTDFN(1, 1), 0.75},
      {"PFDFN", PFDFN(3, 5, 2), 0.7673760487},
      {"PFDFN even", PFDFN(2, 2, 3), 0.75},
      {"PFDFN huge", PFDFN(2e7, 5, 1.1), 1},
  };
  for (const auto& c : cases) EXPECT_NEAR(c.value, c.expected, 1e-9) << c.name;
  EXPECT_EQ(PSNFN(0.0), 0.5);
}

}  // namespace karst::numerics
