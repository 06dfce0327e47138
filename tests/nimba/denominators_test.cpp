#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

// Columns and rows of the library's own stay inside.
TEST(DenominatorForm, PricesAreThoseOfTheModel) {
  const Env env;
  Model model(env);
  const Expr speed = model.column(), load = model.column();
  model.minimise(20 * speed + 80 / (speed - load));
  model.row(load, 'G', 6);
  model.row(speed, 'G', load);
  EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {8, 6});
  expectNear(model.slacks(), {0, -2});
  expectNear(model.duals(), {20, 0});
  expectNear(model.reducedCosts(), {0, 0});
}

// The root of -1 stands in a denominator that the first row keeps above 0.
TEST(DenominatorForm, ErrorsAreInTheRowThatWasWritten) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column(), z = model.column();
  model.minimise(x + z);
  model.row(z, 'G', 1);
  model.row(1.0 / (sqrt((x + 1.0) * (y + 1.0) - x * y - x - y - 2.0) + z - 1.0), 'L', 4);
  model.row(x, 'L', 8);
  EXPECT_EQ(optimise(model), NB_STATUS_NUMERIC_ERROR);
  int row = -1;
  EXPECT_EQ(NBgetErrorRowIndex(model.handle, &row), 0);
  EXPECT_EQ(row, 1);
}

}  // namespace
