#include <gtest/gtest.h>

#include "tests/engine/test_host.h"

namespace {

using namespace karst;

// What a report tells is what its reader gets with a pencil: fees and price steps count at the value that is
// shown, not a hair's breadth beside it, and no row is broken.
TEST(SolvedAnswers, AreWhatTheirFormulasGive) {
  const struct {
    const char *rows, *objective;
  } cases[] = {
      {"MIN = 50*@IF(X #GE# 10, 1, 0) + X; X >= 10;", "60.000"},
      {"MIN = @IF(X #GT# 100, 8, 10)*X + 20*Y; X + Y = 120; X <= 100;", "1400.000"},
      {"MIN = 30*@IF(Y #GT# 10, 1, 0) + 2*X + Y; X + Y >= 20; Y <= 40; X <= 10;", "30.000"},
      {"MIN = X + 3*Z; X >= 3; Y >= X + 1 - 50*(1 - A); X >= Y + 4 - 50*A; Z >= X + 1 - 50*(1 - B); "
       "X >= Z + 1 - 50*B; Z >= Y + 4 - 50*(1 - C); Y >= Z + 1 - 50*C; @BIN(A); @BIN(B); @BIN(C); B >= 1;",
       "15.000"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(test::calculate("SUBMODEL M: [GOAL] " + std::string(c.rows) + " ENDSUBMODEL\r",
                              "@SET('TERSEO', 2); @SOLVE(M); @WRITE(@FORMAT(GOAL, '.3f'));"),
              c.objective)
        << c.rows;
}

}  // namespace
