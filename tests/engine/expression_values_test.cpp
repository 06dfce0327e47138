/*
 * Compiles small model texts and checks what the engine makes of their expressions: a value or a
 * failure status, whether a row is linear in X, and the pieces that output statements yield. The
 * first fixture puts the text straight into the reader's buffer, compiles it statement by
 * statement and enters the last code as row 1 by hand, so nothing is solved. The second loads and
 * solves a whole model first, because its expressions read the solution.
 */
#include <gtest/gtest.h>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/executor/executor.h"
#include "engine/generator/row_shape.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class Expressions : public testing::Test {
 protected:
  /// The row "left side = right side" of a model with these variables; X has the slot 1, Y the slot 2.
  void compileRow(const std::string& row) {
    prepareWorkspace(ks);
    startReading(ks);
    // The length is given because the text begins with a zero byte, at which a plain C string
    // would end.
    std::string text("\0\1\0\0\0\0 ", 7);
    text += "SETS: S/A,B,C/: ATT; T(S,S)|&1 #LT# &2; ENDSETS X + Y = 0; " + row + "; END";
    text.copy(ks.reader.buffer, text.size());
    ks.reader.bufferLength = static_cast<int>(text.size());
    ks.reader.textEnded = 1;
    CompileUnit unit;
    int start = 1;
    while (unit.state != grammar::TextEnd) {
      // A statement's code would begin here. One that adds no words leaves count below start, so
      // last stays at the latest statement that did add code.
      start = ks.code.words.count + 1;
      ASSERT_EQ(compileStatement(ks, unit), 0) << row;
      if (ks.code.words.count >= start) last = start;
    }
    for (int set = 1; set <= 2; ++set) ASSERT_EQ(buildSet(ks, set), 0);
    reserveRows(ks, 8);
    ks.rows.count = 1;
    at(ks, ks.rows.firstCodeWord, 1) = last;
    // Rows 1 and 2 begin at the same index value, so row 1 has none.
    at(ks, ks.rows.firstIndexValue, 1) = at(ks, ks.rows.firstIndexValue, 2) = 1;
    at(ks, ks.rows.nameEntry, 1) = 0;
  }

  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  int last = 1;
};

TEST_F(Expressions, HaveAValueOrTellWhyNot) {
  // With X = 1 and Y = 3 the first gives 1 + 6 - 9 = -2. T holds the pairs (1,2), (1,3) and (2,3),
  // hence 12 + 13 + 23 = 48. An undefined branch does harm only if the condition chooses it.
  struct {
    const char* expression;
    double value;  // of an undefined one: how far outside the domain it is
    int status = 0;
  } const cases[] = {
      {"X + 2*Y - 3^2", -2},
      {"@SUM(S(I): I*I) - @PROD(S(I)|I #NE# 2: I)", 11},
      {"@SUM(T(I,J): 10*I + J)", 48},
      {"@MAX(S(I): I - 2*I)", -1},
      {"@IF(X #GT# 2, @LOG(-1), 5)", 5},
      {"@IF(X #GT# 2, 5, @LOG(-1)) + 1", -2, 5},
      {"@EXP(800)", 1e307},
      {"('abc' #EQ# 'A*') + 2*('ab' #LT# 'abc') + 4*('b%d' #GT# 'bcd')", 3},
      {"@IN(T, 1, 3) + @IN(T, 3, 1) + 10*@INDEX(S, C)", 31},
      {"@STM2MON(@YMD2STM(2019, 11, 8, 12, 0, 0))", 11},
      {"ATT(X + 3)", 0, 2},
      {"X/(Y - 3)", -1, 5},
  };
  for (const auto& c : cases) {
    // Against a right side of 0 the row's value is that of the expression.
    compileRow(c.expression + std::string(" = 0"));
    at(ks, ks.vars.variableValue, 1) = 1;
    at(ks, ks.vars.variableValue, 2) = 3;
    const Evaluation e = evaluateRow(ks, 1);
    EXPECT_EQ(e.status, c.status) << c.expression;
    EXPECT_DOUBLE_EQ(e.value, c.value) << c.expression;
  }
}

TEST_F(Expressions, AreLinearInAVariableOrNot) {
  // Other variables count as constants, so X*Y/3 is linear. A row fails if X drops out:
  // @UNIFINV(X, 1, 3) is 1 + 2*X, and taking off 2*X leaves no X. It also fails if the choice of a
  // branch hangs on Y.
  struct {
    const char* row;
    bool isLinear;
  } const cases[] = {
      {"X = 5", true},
      {"2*X + Y = 1", true},
      {"X*Y/3 = 1", true},
      {"X*X = 4", false},
      {"Y/X = 4", false},
      {"@SQRT(X) = 4", false},
      {"@SQRT(Y) - X = 4", true},
      {"5 + Y = 2", false},
      {"X/4 - 0.25*X = 0", false},
      {"X/0 = 1", false},
      {"@LOG(-1) + X = 0", false},
      {"@IF(Y #GT# 0, X, 5) = 0", false},
      {"@IF(2 #GT# 1, X, X*X) = 0", true},
      {"@SUM(S(I)|I #LE# 2: I*X) = 3", true},
      {"@SUM(S(I)|I #LE# Y: X) = 3", false},
      {"@UNIFINV(X, 1, 3) = 0", true},
      {"@UNIFINV(X, 1, 3) - 2*X = 0", false},
      {"ATT(X) = 1", false},
      {"X^1 + (X*2)^1 = 3", true},
  };
  for (const auto& c : cases) {
    compileRow(c.row);
    EXPECT_EQ(isLinearIn(ks, 1, 1), c.isLinear) << c.row;
  }
}

class OutputExpression : public testing::Test {
 protected:
  /// What the @WRITE statements of a procedure give when they are no statements but an expression.
  Evaluation written(const std::string& statements) {
    createSolverEnvironment(ks);
    loadModelText(
        ks,
        "SETS: S/A,B,C/: U; ENDSETS DATA: U = 1.5 2 4; ENDDATA\r"
        "[PROFIT] MAX = 3*X + 5*Y; [LABOR] X + Y <= 4; [WOOD] X + 3*Y <= 6; @FOR(S(I): [CAP] X <= 9 + I);\r"
        "PROCEDURE OUT: " +
            statements + " ENDPROCEDURE\r");
    integerOption(ks, opt::DUALCO) = 2;
    EXPECT_TRUE(runSolver(ks, SolverOperation::Solve)) << test::host.window;
    // Solving may have printed; once emptied, the window shows whether the evaluation prints as
    // well.
    test::host.window.clear();
    const int endOfProcedure = at(ks, ks.compiler.procedureStart, 2) - 1;
    Evaluation e = evaluateExpression(ks, ks.compiler.procedureWords.block, 1, endOfProcedure - 1, {});
    EXPECT_EQ(test::host.window, "");
    return e;
  }

  test::Engine engine;
  KSTTYPE& ks = engine.ks;
};

TEST_F(OutputExpression, HandsOverItsPieces) {
  const Evaluation e =
      written("@WRITE('n=' + S(2), U(1), @NEWLINE(2)); @WRITEFOR(S(I)|I #GE# 2: S(I), -U(I));");
  EXPECT_EQ(e.status, 0);
  const std::vector<std::variant<double, std::string>> pieces = {"n=B", 1.5, "\n\n", "B", -2.0, "C", -4.0};
  EXPECT_EQ(e.written, pieces);
  EXPECT_EQ(e.columns, 2);
}

TEST_F(OutputExpression, ReadsTheSolution) {
  // The optimum is X = 3, Y = 1 with PROFIT 14. LABOR is used up, CAP(2) leaves 11 - 3 = 8. The
  // duals solve 3 = a + b and 5 = a + 3*b, so LABOR is worth 2. The coefficient of X may grow by
  // 2, up to 5, and LABOR may lose 2 until X is 0.
  const Evaluation e = written(
      "@WRITE(@NAME(CAP(2)), @NAME(U(3)),"
      "X, PROFIT, LABOR, CAP(2), @DUAL(LABOR), @DUAL(Y), @RANGEU(X), @RANGED(LABOR), @STATUS());");
  EXPECT_EQ(e.status, 0);
  ASSERT_EQ(e.written.size(), 11);
  EXPECT_EQ(std::get<std::string>(e.written[0]), "CAP( B)");
  EXPECT_EQ(std::get<std::string>(e.written[1]), "U( C)");
  const double numbers[] = {3, 14, 0, 8, 2, 0, 2, 2, 0};
  for (std::size_t i = 0; i < std::size(numbers); ++i)
    EXPECT_NEAR(std::get<double>(e.written[i + 2]), numbers[i], 1e-9) << i;
}

}  // namespace
