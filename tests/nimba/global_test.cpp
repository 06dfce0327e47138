/*
 * Checks the global search from its parts up to whole models. Curves of one variable are sampled
 * first, because their ranges, inverses and supporting lines must enclose what the curve does.
 * Then small models run through NBsolveGOP, or through a local or MIP solve with a brief global
 * look, and their values are compared with known optima or a brute-force minimum. A model takes
 * columns, an objective and rows, then load() hands it over before parameters, callbacks and the
 * solve, and a changed objective is loaded again. Some searches are stopped early by time, work or
 * a callback, and what they leave behind is checked.
 */
#include <algorithm>
#include <cmath>

#include "links/nimba/global/stall_limit.h"
#include "links/nimba/model.h"
#include "links/nimba/relations/univariate_function.h"
#include "numerics/functions.h"
#include "tests/nimba/test_model.h"

using namespace nimba_test;
using namespace karst;
using namespace karst::nimba;

namespace {

// Under- and overestimators of a univariate function must not cross it, and its range and inverse must be
// complete: else the solver proves wrong bounds. They are tried on parts of a range with all inflection
// points.
void checkCurve(const UnivariateFunction& curve, const Interval& whole) {
  constexpr int steps = 100;
  // The pairs with from below to give ten parts, so a curve that bends within the whole range can
  // be tried both on parts that hold its inflection point and on parts beside it.
  constexpr double cuts[] = {0, 0.2, 0.45, 0.7, 1};
  const auto at = [](const Interval& x, double part) { return x.low + part * (x.high - x.low); };
  const double place = at(whole, 0.45);
  // Whatever slack the range adds against rounding has to stay small: for an interval of 1e-12 the
  // bounds may lie at most 1e-6 apart, else the bounds of tiny boxes would stop improving.
  const Interval narrow = curve.range({place, place + 1e-12});  // the search gets that close
  EXPECT_LT(narrow.high - narrow.low, 1e-6);
  for (const double from : cuts)
    for (const double to : cuts) {
      if (from >= to) continue;
      const Interval x{at(whole, from), at(whole, to)};
      const Interval range = curve.range(x);
      // The value at 0.4 of the part splits it in two: the inverse of all values up to it and the
      // inverse of all values from it on. Each sampled point has to lie in the one that belongs to
      // its value.
      const double middle = curve.value(at(x, 0.4));
      const Interval below = curve.inverse({-UNLIMITED, middle}, x),
                     above = curve.inverse({middle, UNLIMITED}, x);
      std::vector<std::pair<int, Line>> lines;
      // Support may return no line for a place or a side, and such a pair is left out. So this
      // checks that the lines which are given are valid, not that there are any.
      for (const double touch : {0.0, 0.3, 0.6, 1.0})
        for (const int side : {1, -1})
          if (const auto line = curve.support(side, x, at(x, touch))) lines.push_back({side, *line});
      for (int i = 0; i <= steps; ++i) {
        const double place = at(x, double(i) / steps), value = curve.value(place);
        // Ranges may begin or end where the curve has no finite value, as at a pole, and nothing
        // can be compared there.
        if (!std::isfinite(value)) continue;
        // The tolerance is absolute up to a value of 1 and relative above it: 1e-9 for a value of
        // 0.5, but 2e-6 for one of 2000.
        const double room = 1e-9 * std::max(1.0, std::abs(value));
        EXPECT_TRUE(value >= range.low - room && value <= range.high + room) << "range at " << place;
        const Interval& allowed = value <= middle ? below : above;
        EXPECT_TRUE(place >= allowed.low - 1e-9 && place <= allowed.high + 1e-9) << "inverse at " << place;
        // Side 1 stands for lines that stay below the curve and -1 for lines above it. The factor
        // turns the difference around, so one comparison serves both. With side -1, a value of 2
        // and a line at 3 it gives -1 * (2 - 3) = 1, which is allowed.
        for (const auto& [side, line] : lines)
          EXPECT_GE(side * (value - line.slope * place - line.offset), -room)
              << "side " << side << " at " << place << " of " << x.low << " to " << x.high;
        // One failing point is enough, as its neighbours would fail as well. HasFailure() looks at
        // the whole test, so after a first failure later curves end after their first finite
        // point, and only the first message tells much.
        if (testing::Test::HasFailure()) return;
      }
    }
}

TEST(Global, CurvesStayBetweenTheirLines) {
  struct Case {
    const char* name;
    std::vector<double> parameters;  // before the varying argument
    double low, high;
  };
  const Case cases[] = {
      {"@ATAN(", {}, -4, 3},
      {"@ASIN(", {}, -1, 1},
      {"@ACOS(", {}, -1, 1},
      {"@SINH(", {}, -2, 2.5},
      {"@COSH(", {}, -2, 1},
      {"@TANH(", {}, -3, 2},
      {"@ASINH(", {}, -4, 3},
      {"@ACOSH(", {}, 1, 5},
      {"@ATANH(", {}, -1, 1},
      {"@LOG10(", {}, 0, 9},
      {"@LGM(", {}, 0, 6},
      {"@PSN(", {}, -3, 4},
      {"@PSL(", {}, -2, 3},
      {"@NORMSINV(", {}, 0, 1},
      {"@NORMSDENS(", {}, -3, 4},
      {"@PBETACDF(", {2, 3}, 0, 1},
      {"@PBETACDF(", {0.5, 2}, 0, 1},
      {"@PCACYCDF(", {1, 2}, -9, 9},
      {"@PCHISCDF(", {5}, 0, 20},
      {"@PCHISCDF(", {1}, 0, 9},
      {"@PEXPOCDF(", {2}, -1, 4},
      {"@PFDSTCDF(", {6, 4}, 0, 9},
      {"@PGAMMCDF(", {3, 2}, 0, 20},
      {"@PGMBLCDF(", {1, 2}, -6, 12},
      {"@PLAPLCDF(", {1, 2}, -6, 9},
      {"@PLGSTCDF(", {1, 2}, -9, 12},
      {"@PLOGNCDF(", {0, 1}, 0, 6},
      {"@PNORMCDF(", {3, 2}, -4, 9},
      {"@PPRTOCDF(", {2, 3}, 1, 12},
      {"@PSTUTCDF(", {4}, -5, 6},
      {"@PTRIACDF(", {1, 5, 2}, 0, 6},
      {"@PUNIFCDF(", {1, 3}, 0, 5},
      {"@PWEIBCDF(", {3, 2}, 0, 5},
      {"@PWEIBCDF(", {0.7, 2}, 0, 5},
      {"@PCACYPDF(", {1, 2}, -9, 9},
      {"@PCHISPDF(", {5}, -1, 20},
      {"@PGAMMPDF(", {1.5, 2}, -1, 20},
      {"@PGMBLPDF(", {1, 2}, -6, 12},
      {"@PLGSTPDF(", {1, 2}, -9, 12},
      {"@PLOGNPDF(", {0, 1}, -1, 6},
      {"@PNORMPDF(", {3, 2}, -4, 9},
      {"@PSTUTPDF(", {4}, -5, 6},
      {"@PTRIAPDF(", {1, 5, 2}, 0, 6},
      {"@PWEIBPDF(", {3, 2}, -1, 5},
      {"@PBETAINV(", {2, 3}, 0, 1},
      {"@PCACYINV(", {1, 2}, 0, 1},
      {"@PGAMMINV(", {3, 2}, 0, 1},
      {"@PGMBLINV(", {1, 2}, 0, 1},
      {"@PLOGNINV(", {0, 1}, 0, 1},
      {"@PNORMINV(", {3, 2}, 0, 1},
      {"@PTRIAINV(", {1, 5, 2}, 0, 1},
      {"@PWEIBINV(", {3, 2}, 0, 1},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    const auto functions = karst::numericFunctions();
    const auto function =
        std::ranges::find_if(functions, [&](const auto& f) { return std::string(f.name) == one.name; });
    ASSERT_NE(function, functions.end());
    std::vector<double> arguments = one.parameters;
    // The varying argument comes last here, and the 0 only holds its place. For parameters {2, 3}
    // the arguments are {2, 3, 0} and the varying index is 2.
    arguments.push_back(0);
    const auto curve =
        UnivariateFunction::ofTable(*function, arguments, static_cast<int>(one.parameters.size()));
    ASSERT_TRUE(curve);
    checkCurve(*curve, {one.low, one.high});
  }
  for (const double exponent : {-3.0, -2.0, -1.0, -0.5, 0.3, 0.5, 1.7, 2.0, 3.0, 4.0, 5.0}) {
    SCOPED_TRACE("power " + std::to_string(exponent));
    // Only positive whole exponents give finite values on both sides of 0 and at 0 itself. So an
    // exponent of 3 is tried from -2, 0.5 from 0, and -1 from 0.2, clear of the pole.
    const bool anywhere = exponent > 0 && isWhole(exponent);
    checkCurve(UnivariateFunction::power(exponent), {anywhere ? -2.0 : exponent > 0 ? 0 : 0.2, 3});
    // Whole exponents also have values for negative numbers. For the negative ones this is the
    // branch on the other side of the pole, which the range above leaves out.
    if (isWhole(exponent)) checkCurve(UnivariateFunction::power(exponent), {-3, -0.2});
  }
  constexpr int signPower = 1182;
  // Here the varying argument is the first one, with index 0, and the exponent is the fixed second
  // one.
  for (const double exponent : {0.5, 1.5, 3.0})
    checkCurve(*UnivariateFunction::ofTable(*karst::findByScalarCode(signPower), {0, exponent}, 0), {-2, 3});
  checkCurve(UnivariateFunction::exponential(), {-2, 3});
  checkCurve(UnivariateFunction::logarithm(), {0.01, 3});
  checkCurve(UnivariateFunction::size(), {-2, 3});
  checkCurve(UnivariateFunction::sine(0.7), {-5, 9});
  const Interval x{-2, 2.5};
  // The number after the list is the slope of a linear term, not a constant, so this curve has 0.5
  // * x added to its terms. The sum is built for x and is checked on that same interval.
  const auto hills = UnivariateFunction::sum({{1, UnivariateFunction::power(4)},
                                              {-3, UnivariateFunction::power(2)},
                                              {2, UnivariateFunction::sine(0), 3, 1}},
                                             0.5, x);
  ASSERT_TRUE(hills);
  checkCurve(*hills, x);
  const auto polynomial =
      UnivariateFunction::sum({{1, UnivariateFunction::power(4)}, {-3, UnivariateFunction::power(2)}}, 1, {});
  ASSERT_TRUE(polynomial);
  checkCurve(*polynomial, {-3, 4});
  // The curve is x^4 - 3 * x^2 + x = x * (x^3 - 3 * x + 1), with zeros at -1.879, 0, 0.347 and
  // 1.532. It is at most 0 in two separate valleys, from -1.879 to 0 and from 0.347 to 1.532. An
  // inverse is a single interval, so it has to span both, with the hump between them.
  const Interval valleys = polynomial->inverse({-UNLIMITED, 0}, {});
  EXPECT_NEAR(valleys.low, -1.8793852, 1e-6);
  EXPECT_NEAR(valleys.high, 1.5320889, 1e-6);
}

TEST(Global, NegativeNumbersHavePowersWithWholeExponents) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-2, 1), whole = model.column(1, 3, 'I');
  int status = 0;
  for (const bool minimised : {true, false}) {
    // The smallest power is (-2)^3 = -8. For the largest difference an even exponent is best:
    // (-2)^2 - (-2) = 6. Both need a negative base, which is allowed because the exponent is an
    // integer column.
    minimised ? model.minimise(pow(x, whole)) : model.maximise(pow(x, whole) - x);
    ASSERT_EQ(model.load(), 0);
    ASSERT_EQ(NBsolveGOP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), minimised ? -8 : 6, 1e-6);
  }
  // The same power with a continuous exponent has no real value between the whole numbers, for
  // instance (-0.5)^1.5. The search has to refuse the function instead of giving an answer.
  model.minimise(pow(-0.5, model.column(1, 3)));
  ASSERT_EQ(model.load(), 0);
  EXPECT_EQ(NBsolveGOP(model.handle, &status), NB_ERR_GLOBAL_FUNCTION);
}

// A parabola moves the optimum before the jump or behind it.
TEST(Global, FunctionsWithJumpsHaveProvedOptima) {
  constexpr int modulo = 1031, wholePart = 1039, wrap = 1048, wholeBelow = 1089, round = 1163, roundUp = 1164,
                ROUND_DOWN = 1165;
  const Env env;
  for (const auto& [function, second] : std::vector<std::pair<int, std::vector<double>>>{{modulo, {3}},
                                                                                         {wholePart, {}},
                                                                                         {wrap, {4}},
                                                                                         {wholeBelow, {}},
                                                                                         {round, {0}},
                                                                                         {roundUp, {0}},
                                                                                         {ROUND_DOWN, {0}}})
    for (const double middle : {-2.3, 3.7})
      for (const double sense : {1, -1}) {
        double least = INF;
        // Brute force on a grid of 1e-4 gives the value to compare with. At whole numbers i / 1e4
        // is exact, so a jump there is hit on its very place and not just beside it.
        for (int i = -50'000; i <= 50'000; ++i) {
          // Functions with one argument get a 0 in the second place, while the model's call below
          // passes x alone.
          double arguments[] = {i / 1e4, second.empty() ? 0 : second[0]}, value = 0;
          ASSERT_EQ(NBcomputeFunction(function, arguments, &value), 0);
          least = std::min(least, sense * value + 0.4 * std::pow(i / 1e4 - middle, 2));
        }
        Model model(env);
        const Expr x = model.column(-5, 5);
        const Expr steps = second.empty() ? call(function, {x}) : call(function, {x, second[0]});
        model.minimise(sense * steps + 0.4 * pow(x - middle, 2));
        ASSERT_EQ(model.load(), 0);
        int status = 0;
        ASSERT_EQ(NBsolveGOP(model.handle, &status), 0);
        EXPECT_EQ(status, NB_STATUS_OPTIMAL) << function << " around " << middle;
        // The parabola's slope is at most 0.8 * 8.7 = 6.96 between -5 and 5, so one step of the
        // grid changes it by less than 7e-4. That is why the tolerance is 1e-3 and not finer.
        EXPECT_NEAR(model.objectiveValue(), least, 1e-3) << function << " around " << middle;
      }
}

// Columns may lack bounds where the objective grows in all directions.
TEST(Global, ProvesOptimaOfFreeColumns) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF, INF), y = model.column(-INF, INF), z = model.column(-INF, INF);
  int status = 0;
  for (const auto& [objective, best] :
       {std::pair(pow(x, 4) + pow(y, 4) - x * y, -0.125),
        std::pair(x * x * y * y + pow(x - 1, 2) + pow(y + 2, 2), 0.79295551),
        std::pair(pow(x, 4) + pow(y, 4) + pow(z, 4) - x * y * z, -0.00390625),
        std::pair(4 * x * x - 2.1 * pow(x, 4) + pow(x, 6) / 3 + x * y - 4 * y * y + 4 * pow(y, 4),
                  -1.03162845)}) {
    model.minimise(objective);
    ASSERT_EQ(model.load(), 0);
    ASSERT_EQ(NBsolveGOP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), best, 1e-6);
  }
}

// Probabilities are never below 0, so the first solution limits how many servers or spares are worth their
// cost.
TEST(Global, CountsNeedNoLimit) {
  constexpr int lossOfCalls = 1042, delay = 1043, demand = 1044, shortage = 1045;
  const Env env;
  Model model(env);
  const Expr count = model.column(0, INF, 'I');
  // In the first model 8 servers cost 96, and the lost calls add 300 * 0.07005 = 21.01. At 12 for
  // each server no count above 9 can beat 117.01. The third model subtracts the probability, so
  // there it is the upper limit of 1 that ends the search: 12 - 300 * 0.99798 = -287.394.
  for (const auto& [objective, best] :
       {std::pair(12 * count + 300 * call(lossOfCalls, {5., count}), 117.01441),
        std::pair(12 * count + 300 * call(delay, {5., count}), 130.83161),
        std::pair(count - 300 * call(demand, {5., count}), -287.39435),
        std::pair(count + 10 * call(shortage, {12., count}), 18.450651),
        std::pair(2 * count + 50 * call(shortage, {0.5, count}), 4.8163325)}) {
    model.minimise(objective);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveGOP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), best, 1e-4 * std::abs(best));
  }
}

// At huge values its factors cancel out, and their rounding errors may fall below any bound.
TEST(Global, RoundingIsNoEndlessGain) {
  constexpr int timeLimit = 6406;
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF), y = model.column(-INF);
  // The minimum of 3 is at x = 0, y = -1: the first factor is 1 because x + y + 1 = 0, and the
  // second is 30 + 9 * (18 - 48 + 27) = 3.
  model.minimise(
      (1 + pow(x + y + 1, 2) * (19 - 14 * x + 3 * x * x - 14 * y + 6 * x * y + 3 * y * y)) *
      (30 + pow(2 * x - 3 * y, 2) * (18 - 32 * x + 12 * x * x + 48 * y - 36 * x * y + 27 * y * y)));
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, timeLimit, 4), 0);
  int status = 0;
  // The returned code is left unchecked, since the search may either finish or run into its limit.
  // Only the value and the absence of a claim of unboundedness matter.
  NBsolveGOP(model.handle, &status);
  EXPECT_NE(status, NB_STATUS_UNBOUNDED);
  EXPECT_NEAR(model.objectiveValue(), 3, 1e-6);
}

// Z may violate its equation by the tolerance, and 1 / Z has a value there that it lacks at 0.
TEST(Global, EquationsOfWholeNumbersHoldToTheLastDigit) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 100, 'I'), z = model.column(-INF, INF);
  model.minimise(x);
  // This row wants Z above 0 and at most 1 / 3.9 = 0.256, while the equation makes Z the whole
  // number x - 2. At x = 2 a Z of, say, 1e-7 would pass both rows within tolerance, so Z has to be
  // treated as exactly whole.
  model.row(1 / z, 'G', 3.9);
  model.row(z - x, 'E', -2);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveGOP(model.handle, &status), 0);
  EXPECT_EQ(status, NB_STATUS_INFEASIBLE);
}

TEST(Global, TheHostSeesSolutionsAndMayStop) {
  struct Seen {
    int solutions = 0;
    double last = 0;
    bool stops = false;
  };
  // The lambda captures nothing, so that it can be passed as a plain function pointer, and its
  // state comes through data. A return of -1 stops the search, 0 lets it go on.
  const auto take = [](NBmodel*, void* data, double objective, double*) {
    Seen& seen = *static_cast<Seen*>(data);
    // The first solution has nothing to be compared with. From the second on each has to be
    // strictly better than the one before.
    if (seen.solutions++ > 0) {
      EXPECT_LT(objective, seen.last);
    }
    seen.last = objective;
    return seen.stops ? -1 : 0;
  };
  const Env env;
  for (const bool stops : {false, true}) {
    Model model(env);
    Expr sum = 0.0;
    std::vector<Expr> x;
    for (int i = 0; i < 12; ++i) x.push_back(model.column(0, 5));
    for (int i = 0; i < 12; ++i) sum = sum + sin(x[i] * x[(i + 5) % 12] + Expr(i)) * x[(i + 1) % 12];
    model.minimise(sum);
    ASSERT_EQ(model.load(), 0);
    Seen seen{.stops = stops};
    // The callback keeps a pointer to seen, which therefore has to live until the solve has
    // returned.
    NBsetGOPCallback(model.handle, take, &seen);
    constexpr int globalTimeLimit = 6406;
    if (!stops) NBsetModelIntParameter(model.handle, globalTimeLimit, 1);
    int status = 0;
    EXPECT_EQ(NBsolveGOP(model.handle, &status), stops ? NB_ERR_INTERRUPTED : NB_ERR_TIME_LIMIT);
    EXPECT_EQ(status, NB_STATUS_FEASIBLE);
    EXPECT_GE(seen.solutions, 1);
    double bound = 0;
    ASSERT_EQ(NBgetInfo(model.handle, NB_INFO_GLOBAL_BOUND, &bound), 0);
    // In a minimisation the proved bound may not lie above the solution, even when the search was
    // cut short.
    EXPECT_LE(bound, model.objectiveValue());
    EXPECT_GE(bound, -60.001);  // no term is less than -5
  }
}

// Unbounded objectives, by growth or at a pole: the search ends with the first point that proves it.
TEST(Global, WhatHasNoEndHasNoOptimum) {
  const Env env;
  for (const bool pole : {false, true}) {
    Model model(env);
    const Expr x = pole ? model.column(1, 8) : model.column(-INF, INF, 'I'),
               y = pole ? model.column(0, 2) : model.column(-INF, INF, 'I'), z = model.column(0, INF);
    // With the pole, x * x / y grows without end as y falls to 0, since x is at least 1. Without
    // it, y alone can rise for ever at a gain of 2.5 a step while x and z stay at 0. In both cases
    // the call itself succeeds and the status tells the result.
    model.minimise(pole ? z - x * x / y : pow(x - 5 * z, 2) - 2.5 * y + 2 * z);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    EXPECT_EQ(NBsolveGOP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_UNBOUNDED) << pole;
  }
}

// A brief global search improves bad local optima and finds feasible points that the local search misses.
TEST(Global, HelpsLocalSearches) {
  constexpr int globalLook = 6420;
  const Env env;
  for (const char type : {'C', 'I'})
    for (const bool lost : {false, true}) {
      SCOPED_TRACE(type + std::to_string(lost));
      Model model(env);
      const Expr x = model.column(0, 20), y = model.column(0, 20), z = model.column(0, 400, type);
      model.start = {5, 5, 50};
      // Near the start at 5, x * sin(x) has a poor valley of about -4.8, while the best one near
      // 17.3 is worth -17.3076. Two of these make -34.6152.
      model.minimise(lost ? z : x * sin(x) + y * sin(y) + pow(z - 50, 2));
      // This leaves 0.0152 for the last term, so z may be at most 1.234 away from 50. The least z
      // is 48.766, or 49 when it has to be whole.
      if (lost) model.row(x * sin(x) + y * sin(y) + 0.01 * pow(z - 50, 2), 'L', -34.6);
      ASSERT_EQ(model.load(), 0);
      ASSERT_EQ(NBsetModelIntParameter(model.handle, globalLook, 1), 0);
      int status = 0;
      ASSERT_EQ(type == 'C' ? NBoptimize(model.handle, 0, &status) : NBsolveMIP(model.handle, &status), 0);
      EXPECT_EQ(status, NB_STATUS_OPTIMAL);
      EXPECT_NEAR(model.objectiveValue(), lost ? (type == 'C' ? 48.766 : 49) : -34.6152, 1e-2);
    }
}

// Three places anywhere, each for 4 of 12 customers: the global search alone is far from a good plan when it
// ends.
TEST(Global, StoppedSearchesAreNoWorseThanLocalOnes) {
  constexpr int customers = 12, places = 3;
  const Env env;
  Model model(env);
  Expr distances = 0.0, x[places], y[places], served[places];
  for (int j = 0; j < places; ++j) x[j] = model.column(0, 100), y[j] = model.column(0, 100), served[j] = 0.0;
  for (int i = 0; i < customers; ++i) {
    Expr takers = 0.0;
    for (int j = 0; j < places; ++j) {
      const Expr isServed = model.column(0, 1, 'B');
      // The products and remainders are taken before the subtraction, so customer 3 is at (11,
      // 83). The 1 under the root keeps the slope finite where a place lies exactly on a customer.
      const Expr distance = sqrt(pow(x[j] - 37 * i % 100, 2) + pow(y[j] - 61 * i % 100, 2) + 1);
      distances = distances + isServed * distance;
      takers = takers + isServed;
      served[j] = served[j] + isServed;
    }
    model.row(takers, 'E', 1);
  }
  // With 12 customers and at most 4 for each of 3 places, every place has to serve exactly 4.
  for (const Expr& number : served) model.row(number, 'L', customers / places);
  model.minimise(distances);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  const double known = model.objectiveValue();
  model.handle->workAllowed = 3;
  EXPECT_EQ(NBsolveGOP(model.handle, &status), NB_ERR_TIME_LIMIT);
  // Distances are at least 1 each, so known is positive and the factor really loosens the
  // comparison.
  EXPECT_LE(model.objectiveValue(), known * (1 + 1e-9));
}

// At values of 1e10 the row is violated by a fifth of a unit, and the objective seems to gain.
TEST(Global, PointsFarOutDontReplaceASolution) {
  constexpr int globalLook = 6420;
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF), y = model.column(-INF);
  model.start = {0, 0};
  // On the row x = 3 * t and y = 4 * t, so the objective is sin(a) * cos(a) = sin(2 * a) / 2 with
  // a = pi * t / 4, and no point on it is below -0.5. A lower value can only come from violating
  // the row.
  model.minimise(sin(M_PI / 12 * x) * sin(M_PI / 16 * y + M_PI_2));
  model.row(4 * x - 3 * y, 'E', 0);
  ASSERT_EQ(model.load(), 0);
  ASSERT_EQ(NBsetModelIntParameter(model.handle, globalLook, 1), 0);
  int status = 0;
  ASSERT_EQ(NBoptimize(model.handle, 0, &status), 0);
  EXPECT_EQ(status, NB_STATUS_LOCAL_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), -0.5, 1e-6);
}

// After a local optimum of 10 the brief search has one second; what it has proved after 0.9 s decides how
// long it goes on.
TEST(Global, SearchesThatGetNowhereEndSoon) {
  constexpr double allowed = 1;
  const struct {
    const char* name;
    double objective, bound, ends;
  } cases[] = {
      {"no bound", 10, -1e30, 1},
      {"a poor bound", 10, -20, 1},
      {"a good bound", 10, 9.9, 1.8},
      {"a better solution", 9.9, -1e30, NB_INFINITY},
  };
  // The arguments of isOver are the seconds passed, the best objective and the proved bound. The
  // calls build on each other and have to come in order of time, beginning with the local optimum
  // of 10 and no bound.
  for (const auto& [name, objective, bound, ends] : cases) {
    SCOPED_TRACE(name);
    StallLimit patience(allowed);
    EXPECT_FALSE(patience.isOver(0.1, 10, -1e30));
    EXPECT_FALSE(patience.isOver(0.9, objective, bound));
    // Just before the end the search must still go on, and just after it must stop. For the good
    // bound the end is 1.8, twice the 0.9 s at which the bound was seen. An endless case is tried
    // at about 100 s and must not be over even then.
    EXPECT_FALSE(patience.isOver(std::min(ends, 100.0) - 0.01, objective, bound));
    EXPECT_EQ(patience.isOver(std::min(ends, 100.0) + 0.01, objective, bound), ends < NB_INFINITY);
  }
}

}  // namespace
