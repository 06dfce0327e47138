/*
 * Runs small calculation sections through the whole engine and compares what they print with fixed
 * text. The tables of cases go through run, which puts the statements behind one fixed model and
 * gets the window text back from test::calculate. Each call builds its own engine, so no variable
 * or set member carries over between cases. The last test takes another path: it compiles a model
 * and checks the listing of its code.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/executor/executor.h"
#include "engine/solver/solver.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

/// What a calculation section prints, lines parted by '/'. Its model has a set S with attributes X = 3 1 2 1
/// and R, sets T(S,S) and L(S,S), and a set N without members.
std::string run(const std::string& statements) {
  // T, declared without a condition, has all 16 pairs, and L has the 6 pairs whose first index is
  // the smaller. E holds just what the statements insert. Changing a set, an attribute value or a
  // procedure here shifts the expected text of many cases.
  return test::calculate(
      "SETS: S/A,B,C,D/: X, R; T(S,S); L(S,S)|&1 #LT# &2; E(S,S); N; ENDSETS\r"
      "DATA: X = 3 1 2 1; ENDDATA\r"
      "@FOR(S(I): [LIMIT] PLANNED <= I);\r"
      "PROCEDURE TWICE(P, N): @WRITE(N, 2*P, ';'); ENDPROCEDURE\r"
      "PROCEDURE SQUARE: Y = U*U; ENDPROCEDURE\r"
      "PROCEDURE COUNTUP(P, N): @WHILE(P #LT# N: P = P + 1); ENDPROCEDURE\r"
      "PROCEDURE MEASURE(N): LENGTH = @STRLEN(N); ENDPROCEDURE\r"
      "PROCEDURE ITSELF: Y = @INTEGRAL(ITSELF, U, 0, 1, Y); ENDPROCEDURE\r"
      "PROCEDURE DEEPER: K = K + 1; DEEPER; ENDPROCEDURE\r",
      statements);
}

TEST(CalcSection, PrintTheirResults) {
  // Ties keep member order: for X = 3 1 2 1, @RANK gives 4 1 3 2, and @SORT(-X) gives the member
  // order 1 3 2 4. A loop over E also visits a pair inserted while it runs, hence 21 and then 44.
  // COUNTUP changes the variable passed to it, @INTEGRAL gives U its 7 back, and @IF leaves the
  // branch not taken unevaluated, so @LOG(-1) raises no error.
  const struct {
    const char* statements;
    const char* printed;
  } cases[] = {
      {"A = 2; B = A^3 - 1; @WRITE(A, ',', B);", "2,7"},
      {"@FOR(S(I)|X(I) #GT# 1: R(I) = I; @WRITE(S(I), R(I), ','));", "A1,C3,"},
      {"K = 0; @WHILE(1: K = K + 1; @IFC(K #EQ# 4: @BREAK)); @WRITE(K);", "4"},
      {"@IFC(@IN(L, 2, 1): @WRITE('in'); @ELSE @WRITE('out'));", "out"},
      {"@IFC(1: @WRITE('a') @ELSE @WRITE('b')); @IFC(0: @WRITE('c') @ELSE @WRITE('d'));", "ad"},
      {"@IFC(1: A = 1 + 2*(3) @ELSE A = 4); @IFC(1: @FOR(S: @WRITE(X)) @ELSE A = 5); @WRITE(A);", "31217"},
      {"R = @RANK(X); @FOR(S(I): @WRITE(R(I))); R = @SORT(-X); @FOR(S(I): @WRITE(R(I)));", "41321324"},
      {"@IFC(1:\rR = @RANK(X);\rN = 1..3;); @FOR(S: @WRITE(R)); @WRITE(',', @SIZE(N));", "4132,3"},
      {"@INSERT(E, 2, 1); @FOR(E(I, J): @WRITE(I, J, ','); @IFC(I #EQ# 2: @INSERT(E, 4, 4)));", "21,44,"},
      {"TWICE(4, 'n='); TWICE(X(1), 'X='); @FOR(S(I)|I #GT# 2: TWICE(X(I), S(I)));", "n=8;X=6;C4;D2;"},
      {"A = 1; COUNTUP(A, 3); COUNTUP(X(2), 70); @WRITE(A, ',', X(2));", "3,70"},
      {"K = 0; @WHILE(K #LT# 300: K = K + 1; MEASURE('a' + 'b')); @WRITE(LENGTH);", "2"},
      {"U = 7; @WRITE(@INTEGRAL(SQUARE, U, 0, 3, Y), ',', U);", "9,7"},
      {"@WRITE(@FORMAT(3.14159, '8.3f'), @FORMAT('6.1f', 2), @FORMAT('ab', '5s'), @STRLEN(12.5));",
       "   3.142   2.0   ab4"},
      {"@WRITE('ab' + 'c', 3 * 'xy', @NEWLINE(1), @NAME(X(2)));", "abcxyxyxy/X( B)"},
      {"Q, MO, DA = @STM2YMDHMS(@YMD2STM(2019, 11, 8, 0, 0, 0)); @WRITE(Q, '-', MO, '-', DA);", "2019-11-8"},
      {"@WRITE(@SUM(L(I, J): 10*I + J), ',', @SIZE(T), ',', @INDEX(C));", "120,16,3"},
      {"@WRITE(@IF(X(1) #GT# 5, @LOG(-1), 7));", "7"},
      {"@TEXT() = 'member', S; @TEXT() = 'done';", " member A/ member B/ member C/ member D/ done/"},
  };
  for (const auto& c : cases) EXPECT_EQ(run(c.statements), c.printed) << c.statements;
}

// Long loops are run by compiled loop code, with the same results.
TEST(CalcSection, LongLoopsDoWhatShortOnesDo) {
  // The expected numbers follow from 100 passes. In the second case the sum adds 5*K and the
  // product takes off 6, so 5*5050 - 600 = 24650. In the fourth the inner @BREAK ends just the
  // @FOR, so each pass adds 1 + 2. In the seventh the pass with K = 50 must not evaluate 1/0. The
  // last raises K twice a pass and so adds the even numbers up to 100.
  const struct {
    const char* body;
    const char* printed;  ///< A and K after the last pass
  } cases[] = {
      {"A = A + K", "5050,100"},
      {"A = A + @SUM(S(I)|X(I) #GT# 1: X(I)*K) - @PROD(S(I): X(I))", "24650,100"},
      {"A = @MAX(L(I, J): I*J + K) + @MIN(S: X - K)", "13,100"},
      {"@FOR(S(I): @IFC(I #EQ# 3: @BREAK); A = A + I)", "300,100"},
      {"@IFC(K #GT# 50: @BREAK; @ELSE A = A - 1)", "-50,51"},
      {"@FOR(T(I, J)|I #EQ# J: R(J) = K + X(I)); A = R(2) + X(5 - I4)", "104,100"},
      {"A = @IF(K #EQ# 50, 1, 1/(50 - K))", "-0.02,100"},
      {"K = K + 1; A = A + @SQRT(K*K)^2/K", "2550,100"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(run("A = 0; K = 0; I4 = 4; @WHILE(K #LT# 100: K = K + 1; " + std::string(c.body) +
                  "); @WRITE(A, ',', K);"),
              c.printed)
        << c.body;
}

TEST(CalcSection, EndsAtTheFirstError) {
  // A number in brackets is how the test host prints an error code. Output written before the
  // error stays: the first case prints X(2) to X(4) and then fails on X(5). The third fails only
  // on pass 100, where @FLOOR(K/100)*4 first becomes 4 and the subscript 5, so the error has to
  // come through from a loop that has long been running.
  const struct {
    const char* statements;
    const char* printed;
  } cases[] = {
      {"@FOR(S(I): @WRITE(X(I + 1), ','));", "1,2,1,[70]/  Subscript out of range on attribute:/     X(5)"},
      {"A = 1/0;", "[69]/  Undefined arithmetic operation."},
      {"K = 0; @WHILE(1: K = K + 1; R(1) = X(1 + @FLOOR(K/100)*4));",
       "[70]/  Subscript out of range on attribute:/     X(5)"},
      {"A = @INTEGRAL(ITSELF, U, 0, 1, Y);", "[361]"},
      {"A = @INTEGRAL(MEASURE, U, 0, 1, Y);", "[361]"},
      {"@WHILE(@LOG(0) #GT# 1: A = 1);", "[69]/  Undefined arithmetic operation."},
      {"A = 1 - 'x';", "[67]"},
      {"A = @PNORMINV(0, 1, 1.5);", "[293]"},
      {"K = 0; DEEPER;", "[353]/  The limit on recursive procedure calls is:           32"},
      {"@INSERT(L, 1, 2); @INSERT(L, 1, 2);", "[315]/  The following set member:"},
      {"@INSERT(L, 1, 7);", "[355]"},
      {"@STOP('at ', 3.5);", "[258]/  Model execution halted.  STOP statement encountered"},
      {"@SET('NOSUCH', 1);", "[257]"},
      {"@SET(LIMIT);", "[257]"},
      {"'a' = @R('a');", "[380]"},
      {"A = @FORMAT(3, '5.2s');", "[236]"},
  };
  // Only the start of the output is compared, as long as the expected text, so a case may name
  // just the code and leave the rest of the message open.
  for (const auto& c : cases)
    EXPECT_EQ(run(c.statements).substr(0, std::strlen(c.printed)), c.printed) << c.statements;
}

TEST(CalcSection, ListsItsCode) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  createSolverEnvironment(ks);
  loadModelText(ks, "SETS: S/A,B/: X; ENDSETS\r@FOR(S(I): [CAP] X(I) <= 2);\r");
  compileModel(ks, 0);
  listExpressions(ks);
  // The left column counts code words, so an instruction with an operand moves it on by two or
  // more. Jumps count from the word holding the offset: GETNEXT's 23 sits in word 7 and leads to
  // POPSET at 30, and GOTO's -23 in word 29 leads back to GETNEXT at 6. The row X(I) <= 2 is
  // compiled as X(I) - 2 compared with zero.
  EXPECT_EQ(test::host.window, R"(
    EXPRESSION:      1
    ------------------
         1)   BEGFOR
         2)   LINEMARK           2
         4)   SETUP          S
         6)   GETNEXT           23
         8)   LINEMARK           2
        10)   BEGROW
        11)   ROWNAME        CAP
        13)   LINEMARK           2
        15)   BEGSUBSCR
        16)   PUSHX              1
        18)   ENDSUBSCR
        19)   PUSHS          X
        22)   PUSHN             0.20000000E+01
        25)   SUB
        26)   ENDROW               LT
        28)   GOTO             -23
        30)   POPSET
        31)   ENDFOR

)");
}

}  // namespace
