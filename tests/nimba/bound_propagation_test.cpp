#include "links/nimba/relations/bound_propagation.h"

#include <gtest/gtest.h>

using namespace karst;
using namespace karst::nimba;

namespace {

// Each period's upper limit follows from the one before, while there is no lower limit. The rows stand in the
// order in which a round gains the least.
TEST(BoundPropagation, LimitsFollowFromPeriodToPeriod) {
  constexpr int periods = 40;
  Relations form;
  form.columns = periods;
  form.box.resize(periods);
  form.box[0].high = 5;
  form.isIntegral.resize(periods);
  for (int t = periods - 1; t > 0; --t) form.rows.push_back({-UNLIMITED, 2, {{t - 1, -1}, {t, 1}}});
  Box box = form.box;
  ASSERT_TRUE(BoundPropagator(form).tighten(box, UNLIMITED, 1000));
  EXPECT_NEAR(box[periods - 1].high, 5 + 2 * (periods - 1), 1e-4);
}

}  // namespace
