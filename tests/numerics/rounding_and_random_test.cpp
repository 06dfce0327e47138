/*
 * Checks the rounding helpers against a table of edge cases and the random generator against fixed
 * sequences. The generator keeps no state of its own in these calls: the caller passes a state
 * that each call advances, so results depend on the starting number and the order of draws. The
 * stratified samples are checked twice, once for exact numbers and once for how they spread over
 * (0, 1).
 */
#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <vector>

#include "numerics/random.h"
#include "numerics/rounding.h"

namespace karst {

TEST(Rounding, WholeNumbersAndDigits) {
  // The values are computed while the table is built. Several cases sit where plain arithmetic
  // slips: floor(x + 0.5) turns 0.49999999999999994 into 1, because the sum itself rounds up, and
  // scaling 16.01 by 100 may land just above 1601, which a bare ceiling would raise to 16.02.
  const struct {
    const char* name;
    double value, expected;
  } cases[] = {
      {"INTFN just below 3", wholePart(2.9999999999999996), 3},
      {"INTFN below 3", wholePart(2.99999), 2},
      {"INTFN toward zero", wholePart(-2.7), -2},
      {"INTFN large whole number", wholePart(123456789012345), 123456789012345},
      {"INTFN beyond all digits", wholePart(1e300), 1e300},
      {"INT of a whole number", wholeBelow(-2), -2},
      {"INT", wholeBelow(-2.5), -3},
      {"INT within the tolerance", wholeBelow(-2.0000000000000004), -2},
      {"INT small", wholeBelow(-1e-10), -1},
      {"half up", roundToDecimals(2.345, 2), 2.35},
      {"half away from zero", roundToDecimals(-2.5, 0), -3},
      {"hundreds up", roundToDecimals(1250, -2), 1300},
      {"hundreds down", roundToDecimals(1249, -2), 1200},
      {"large tens", roundToDecimals(1e16, -1), 1e16},
      {"digits nearly whole", roundToDecimals(1.2345, 1.9999999999), 1.23},
      {"digits clamped", roundToDecimals(1 / 3., 20), roundToDecimals(1 / 3., 14)},
      {"up", roundAwayFromZero(2.1, 0), 3},
      {"up, nothing to do", roundAwayFromZero(2, 0), 2},
      {"up, below 0", roundAwayFromZero(-2.1, 0), -3},
      {"up, a price", roundAwayFromZero(16.01, 2), 16.01},
      {"up, a large price", roundAwayFromZero(9196051.2, 4), 9196051.2},
      {"up, behind the point", roundAwayFromZero(100.5, -2), 200},
      {"half up, large", roundToDecimals(64.005, 2), 64.01},
      {"down", roundTowardZero(4.35, 2), 4.35},
      {"down, large", roundTowardZero(8305989.1, 1), 8305989.1},
      {"down, below 0", roundTowardZero(-2.7, 0), -2},
      {"MOD", modulo(-7, 3), 2},
      {"MOD of a negative", modulo(7, -3), -2},
      {"MOD exact", modulo(-6, 3), 0},
      {"MOD beyond the quotient's digits", modulo(1e22, 7), std::fmod(1e22, 7)},
      {"WRAP to the end", wrapped(0, 3), 3},
      {"WRAP to the start", wrapped(4, 3), 1},
      {"clamped nearest", nearestInteger(-2.5), -3},
      {"clamped nearest below a half", nearestInteger(0.49999999999999994), 0},
      {"clamped up", integerAbove(-2.1), -2},
      {"clamped down", integerBelow(-2.1), -3},
      {"clamped", nearestInteger(3e9), 2147483640},
      {"clamped below", integerAbove(-1e300), -2147483640},
  };
  for (const auto& c : cases) EXPECT_DOUBLE_EQ(c.value, c.expected) << c.name;
  // -0.0 compares equal to 0.0, so a minus sign left on a zero would pass the table above.
  EXPECT_FALSE(std::signbit(roundToDecimals(-0.2, 0)));
  EXPECT_FALSE(std::signbit(wholePart(-0.2)));
}

TEST(Random, EachNumberIsTheNextState) {
  std::int32_t state = 1;
  for (const int expected : {742938285, 1710921057, 1796558312}) {
    // The state moves on first and the result is about the new state divided by 2^31: state 1
    // becomes 742938285, which gives 0.345957598.
    EXPECT_NEAR(uniformRandom(state), expected / 2147483648.0, 1e-9);
    EXPECT_EQ(state, expected);
  }
}

TEST(Random, DependsOnTheDigitsAfterThePoint) {
  EXPECT_EQ(randomFrom(0), 0.34595759818330407);
  EXPECT_EQ(randomFrom(7), randomFrom(0));
  EXPECT_EQ(randomFrom(0.5), 0.6729787988588214);
  // -0.25 and 2.75 give different numbers, so the sign counts and the fraction is not measured
  // from the next lower whole number.
  EXPECT_EQ(randomFrom(-0.25), 0.3364893994294107);
  EXPECT_EQ(randomFrom(2.75), 0.009468198753893375);
}

TEST(Random, StratifiedSampleIsReproducible) {
  std::int32_t state = 12345;
  std::vector<double> out(8);
  fillStratified(4, 2, out, state);
  const double expected[] = {.3453185861, .1284733710, .9077154329, .4024881907,
                             .2116378904, .6698580882, .6686554253, .7510019245};
  for (int i = 0; i < 8; i++) EXPECT_NEAR(out[i], expected[i], 1e-10) << i;
  // The final state also pins how many numbers were drawn, which a caller that goes on with it
  // relies on.
  EXPECT_EQ(state, 12010461);
}

// Ten points split 5 by 2: every pair of strata once, and every tenth of (0, 1) once in each column.
TEST(Random, StratifiedSampleCoversEveryStratumOnce) {
  std::int32_t state = 1;
  std::vector<double> out(20);
  fillStratified(10, 2, out, state);
  std::set<std::pair<int, int>> cells;
  std::set<int> columns[2];
  for (int i = 0; i < 10; i++) {
    // Conversion to int cuts off the fraction: the point (0.37, 0.81) falls into cell (1, 1) and
    // into tenths 3 and 8. The sets drop duplicates, so ten entries from ten points mean that none
    // was hit twice.
    cells.emplace(out[2 * i] * 5, out[2 * i + 1] * 2);
    for (int k = 0; k < 2; k++) columns[k].insert(static_cast<int>(out[2 * i + k] * 10));
  }
  EXPECT_EQ(cells.size(), 10u);
  EXPECT_EQ(columns[0].size(), 10u);
  EXPECT_EQ(columns[1].size(), 10u);
}

}  // namespace karst
