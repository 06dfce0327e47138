/*
 * Tests three steps: matching rows to columns, ordering blocks by what they need, and solving a
 * row for X within its bounds. The first two work on plain integer lists, with helpers that
 * flatten nested vectors into one list plus offsets. The solver tests compile an equation into row
 * 1, set the start, bounds and integrality of X as needed, and then ask isMonotoneIn or call
 * solveEquation, which leaves its result in X. The bounds have to be set before either call
 * because both answers depend on them.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "engine/compiler/compiler.h"
#include "engine/generator/generator.h"
#include "engine/generator/row_shape.h"
#include "engine/generator/transversal.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

/// Pairs rows with columns; the result names the row of each column, -1 for none.
struct Pairing {
  std::vector<std::vector<int>> rows;
  int columns;
  int questions = 0;  ///< how often the search asked whether it may go on
  // More than the small cases here ask, so the search runs to its end unless a test lowers it.
  int interruptedAt = 1000;
  // A pair that the callback turns down; the default matches no real row.
  std::pair<int, int> refused{-1, -1};

  // Joins the rows into one list; row i is then the stretch of length[i] entries from start[i].
  // The rows {0, 1} and {0} become 0 1 0 with the starts 0 2 and the lengths 2 1.
  std::vector<int> run() {
    std::vector<int> all, start, length;
    for (const std::vector<int>& row : rows) {
      start.push_back(static_cast<int>(all.size()));
      length.push_back(static_cast<int>(row.size()));
      all.insert(all.end(), row.begin(), row.end());
    }
    return maximumMatching(
        {all, start, length}, columns, [&](int row, int column) { return std::pair(row, column) != refused; },
        [&] { return ++questions == interruptedAt; });
  }
};

TEST(Transversal, PairsAsManyRowsAsItCan) {
  EXPECT_EQ((Pairing{{}, 2}.run()), (std::vector{-1, -1}));
  EXPECT_EQ((Pairing{{{0}, {0}, {}}, 1}.run()), (std::vector{0}));
  EXPECT_EQ((Pairing{{{0, 1}, {0}}, 2}.run()), (std::vector{1, 0})) << "the first row gives way";
  // Row 2 can have only column 0, so row 0 moves on to column 1 and row 1 to column 2.
  EXPECT_EQ((Pairing{{{0, 1}, {1, 2}, {0}}, 3}.run()), (std::vector{2, 0, 1})) << "a longer path";

  Pairing both{{{0, 1}, {0, 1}, {0, 1}, {0, 1}}, 2};
  both.run();
  EXPECT_EQ(both.questions, 2) << "nothing is left to pair after two rows";
  EXPECT_EQ((Pairing{{{0}, {0, 1}}, 2, 0, 1000, {0, 0}}.run()), (std::vector{1, -1}));
  // Stopped at the third question, the search gives back nothing, not even the pairs it had.
  EXPECT_TRUE((Pairing{{{0}, {1}, {2}}, 3, 0, 3}.run().empty()));
}

TEST(BlockOrder, EveryBlockComesAfterWhatItNeeds) {
  // The needs of node i lie from begin[i] up to begin[i + 1], so begin has one entry more than
  // there are nodes.
  const auto order = [](const std::vector<std::vector<int>>& needs) {
    std::vector<int> begin{0}, needed;
    for (const std::vector<int>& node : needs) {
      needed.insert(needed.end(), node.begin(), node.end());
      begin.push_back(static_cast<int>(needed.size()));
    }
    return topologicalOrder(begin, needed);
  };
  EXPECT_EQ(order({{0}, {1}, {2}}), (std::vector{0, 1, 2}));
  EXPECT_EQ(order({{0, 1}, {1, 2}, {2}}), (std::vector{2, 1, 0}));
  EXPECT_EQ(order({{0, 1}, {1, 0}}), (std::vector{1, 0}));
  // Nodes that need each other, such as 1 and 2 or 6 and 7, form one block and stay side by side.
  // Node 5 needs 1, so it comes after both 1 and 2.
  EXPECT_EQ(order({{0}, {1, 2}, {2, 1}, {3, 0}, {4, 3}, {5, 1}, {6, 7}, {7, 6}}),
            (std::vector{0, 2, 1, 3, 4, 5, 7, 6}));
}

class EquationSolver : public testing::Test {
 protected:
  /// The equation as row 1 of a model; X has the slot 1.
  void compile(const std::string& equation) {
    prepareWorkspace(ks);
    startReading(ks);
    std::string text("\0\1\0\0\0\0 ", 7);
    text += equation + "; END";
    text.copy(ks.reader.buffer, text.size());
    ks.reader.bufferLength = static_cast<int>(text.size());
    ks.reader.textEnded = 1;
    CompileUnit unit;
    while (unit.state != grammar::TextEnd) ASSERT_EQ(compileStatement(ks, unit), 0) << equation;
    reserveRows(ks, 8);
    ks.rows.count = 1;
    at(ks, ks.rows.firstCodeWord, 1) = 1;
    at(ks, ks.rows.firstIndexValue, 1) = at(ks, ks.rows.firstIndexValue, 2) = 1;
    at(ks, ks.rows.nameEntry, 1) = 0;
  }

  test::Engine engine;
  KSTTYPE& ks = engine.ks;
};

TEST_F(EquationSolver, FindsTheOneRootWithinBounds) {
  constexpr double none = 1e307;
  constexpr bool solved = true, unsolved = false;
  // For an unsolved case the root tells where X is left: X = 5 with an upper bound of 3 stops at
  // 3. NAN leaves that open.
  struct {
    const char* equation;
    bool isSolved;
    double root;
    double start = 1, lower = -none, upper = none;
    bool integer = false;
  } const cases[] = {
      {"X = 5", solved, 5},
      {"X = 5", solved, 5, 1, 2, 10},
      {"X = 5", solved, 5, 1, 0, -none},  // the mark of a free variable
      {"X = -5", solved, -5, 1, 0, -none},
      {"X = 5", unsolved, 3, 1, 0, 3},
      {"X = 5", unsolved, 1, 1, 3, 1},
      {"X^2 = 4", solved, 2, 1, 0, none},
      {"X^2 = -1", unsolved, NAN, 1, 0, none},
      {"2*X = 5", unsolved, 2.5, 1, -none, none, true},
      {"X = 3", solved, 3, 1, -none, none, true},
      {"59.002*X = 2397015.252", solved, 40626, 1, -none, none, true},          // off 40626 by rounding
      {"@EXP(X) + @INT(X) = 2.718281828459045", unsolved, NAN, 0, 0, 1, true},  // jumps at 1
      {"X*1E-19 = 3", solved, 3e19},
      {"X*1E-19 = -3", solved, -3e19, 0, -none, 0},
      {"@LOG(X) = 1", solved, std::exp(1), 1, 0, none},
      {"5*X + X = 24", solved, 4, 1.2345678, 0, none},  // one end of the bracket stays away from the root
      // steep functions, along which secants creep
      {"@EXP(X) = 50", solved, std::log(50), 1.2345678, 0, none},
      {"X^5 = 900", solved, std::pow(900, 0.2), 1.2345678, 0, none},
      {"1000*1.05^X = 15000", solved, std::log(15) / std::log(1.05), 1.2345678, 0, none},
      {"@EXP(X) = 1000000", solved, std::log(1e6), 0, 0, none},            // the first steps overflow
      {"1 - 1/(1 + X) = 0.99999", solved, 99999, 0, 0, none},              // nearly flat around its root
      {"@EXP(X/100) = 50", solved, 100 * std::log(50), 1e6, -none, none},  // overflows at the start
      {"5*@EXP(X) = 2", unsolved, 0, 0, 0, none},                          // below its least value
      {"@IF(2 #GT# 1, X, 2*X) = 6", solved, 6},
      {"X^3 = 27", solved, 3, 1, 0, 3},  // a bound
      // Undefined or enormous values at 0, at a bound or at the start
      {"(0.003/X)^3 = 216", solved, 0.0005, 0.0012, 0, none},
      {"3/X = -3", solved, -1, 1, -1, 0},
      {"2^((0.05*X - 1.8)^3) = 0.125", solved, (1.8 - std::cbrt(3)) / 0.05, 7e4, 5, 1e6},
      {"X^1.5 = 8", solved, 4, 1e9, 0, none},
      {"@EXP(@SQRT(X)) = 20", solved, std::pow(std::log(20), 2), 3e4, 0, none},
      {"@LOG10(X)^0.5 = 0", solved, 1, 1e9, 0, none},
      {"@NORMSINV(X) = -2", solved, 0.0227501, 1, 0, none},
      {"@NORMSINV(X) = -9", unsolved, NAN, 1, 0, none},  // leaps to -infinity
      {"@SINH(X - 50) = 3", solved, 50 + std::asinh(3), 100.01, 0, none},
      {"@SINH(X - 50) = 3", unsolved, 52, 100.01, 52, 200},
      {"165*@ATAN(X) = 259.1738244193741", solved, 21798, 0, 0, none, true},  // flat: rounding moves the root
  };
  for (const auto& c : cases) {
    compile(c.equation);
    at(ks, ks.vars.variableValue, 1) = c.start;
    at(ks, ks.vars.lowerBound, 1) = c.lower;
    at(ks, ks.vars.upperBound, 1) = c.upper;
    at(ks, ks.vars.isInteger, 1) = c.integer;
    // Being monotone depends on the bounds just set: X^2 is so from 0 on, but not over all
    // numbers.
    EXPECT_TRUE(isMonotoneIn(ks, 1, 1)) << c.equation;
    const EquationResult result = solveEquation(ks, 1, 1);
    EXPECT_EQ(result.solved, c.isSolved) << c.equation;
    if (std::isnan(c.root)) continue;
    // The relative part takes over beyond 1e9: for the root 3e19 a deviation of 3e5 is allowed, as
    // neighbouring doubles there are already 4096 apart.
    EXPECT_NEAR(at(ks, ks.vars.variableValue, 1), c.root, std::fmax(1e-5, 1e-14 * std::abs(c.root)))
        << c.equation;
  }
}

TEST_F(EquationSolver, KnowsNoUnits) {
  constexpr double unlimited = 1e307;
  // The constants range from 1E-34 to 1E8, so a fixed tolerance on the difference of the two sides
  // would fail. In 1E-19*X = 2.5E-19 the integers 2 and 3 miss by just 5E-20, yet they are no
  // solution.
  struct {
    const char* equation;
    double root;  // NaN: none
    double start = 1.2345678, upper = unlimited;
    bool integer = false;
  } const cases[] = {
      {"8.854E-16/X = 1E-12", 8.854e-4},
      {"X^4 = 1E-14", std::pow(1e-14, 0.25)},
      {"6.626E-34*X = 3E-19", 3e-19 / 6.626e-34},
      {"3E8/X = 1E-10", 3e18},
      {"1E-15*@EXP(X/1E-9) = 2E-15", 1e-9 * std::log(2), 0},
      {"1E-15*@EXP(X) = 5E-16", NAN},  // below its least value
      {"1E-15/X = 1E-19", NAN, 1, 9999},
      {"X = 2E-12", NAN, 1, 1E-12},
      {"1E-19*X = 5E-19", 5, 1, unlimited, true},
      {"1E-19*X = 2.5E-19", NAN, 1, unlimited, true},
      {"0.3 = 0.1*3 + X^2", 0},  // 5.6e-17 are missing
      {"0.1*3 = 0.3 + X", 0, 0},
  };
  for (const auto& c : cases) {
    compile(c.equation);
    at(ks, ks.vars.variableValue, 1) = c.start;
    at(ks, ks.vars.lowerBound, 1) = 0;
    at(ks, ks.vars.upperBound, 1) = c.upper;
    at(ks, ks.vars.isInteger, 1) = c.integer;
    EXPECT_EQ(solveEquation(ks, 1, 1).solved, !std::isnan(c.root)) << c.equation;
    if (std::isnan(c.root)) continue;
    // The small constant is for roots at 0, where a relative margin would be nothing.
    EXPECT_NEAR(at(ks, ks.vars.variableValue, 1), c.root, 1e-10 * c.root + 1e-15) << c.equation;
  }
}

TEST_F(EquationSolver, FindsRootsCloseToTheEdgeOfTheDomain) {
  // The left side stops being defined not far from the root: @LOG(1000 - X) ends at 1000, and the
  // root is about 999.95.
  const struct {
    const char* equation;
    double root;
  } cases[] = {{"(X - 20)^1.25 = 5", 20 + std::pow(5, 0.8)},
               {"@LOG(1000 - X) = -3", 1000 - std::exp(-3)},
               {"(-X - 20)^0.5 = 0.001", -20.000001}};
  for (const auto& c : cases) {
    compile(c.equation);
    // The last root is negative, so X must be allowed below 0.
    at(ks, ks.vars.lowerBound, 1) = -1e307;
    EXPECT_TRUE(solveEquation(ks, 1, 1).solved) << c.equation;
    EXPECT_NEAR(at(ks, ks.vars.variableValue, 1), c.root, 1e-8) << c.equation;
  }
}

TEST_F(EquationSolver, LeavesRowsThatMayHaveSeveralRoots) {
  // The answer errs on the side of refusing: @ABS(X) from 0 on has one root, 3, and is refused all
  // the same. 0.1*X + 0.2*X - 0.3*X keeps a factor of about 5.6e-17 from rounding, which must not
  // pass for a dependence on X.
  struct {
    const char* equation;
    double lower = 0, upper = 1e307;
  } const cases[] = {
      {"X^2 = 4", -1e307},
      {"X*(X - 100) = 0", 0, 100},
      {"X^3 - 6*X^2 + 11*X = 6"},
      {"1/(X - 1000) = 1"},  // a pole lies between
      {"1/X - X = 0", -1e307},
      {"X^(-1) - X = 0", -1e307},
      {"@ABS(X) = 3"},
      {"@SIN(X) = 1", 0, 20},
      {"@MOD(X, 7) = 3"},
      {"@FLOOR(X) = 2"},
      {"X - @INT(X) = 0"},
      {"@SMIN(X, 10 - X) = 3"},
      {"@IF(X #GT# 2, 3, X) = 3"},
      {"0*X = 0"},
      {"0.1*X + 0.2*X - 0.3*X = 0"},
  };
  for (const auto& c : cases) {
    compile(c.equation);
    at(ks, ks.vars.lowerBound, 1) = c.lower;
    at(ks, ks.vars.upperBound, 1) = c.upper;
    at(ks, ks.vars.isInteger, 1) = 0;
    EXPECT_FALSE(isMonotoneIn(ks, 1, 1)) << c.equation;
  }
}

}  // namespace
