#include <gtest/gtest.h>

#include "tests/engine/test_host.h"

namespace {

using namespace karst;

std::string solved(const std::string& rows, const std::string& before, const std::string& written) {
  return test::calculate(
      "SETS: S/1..5/: PART; T/1..30/: ORDER; ENDSETS\rSUBMODEL M: " + rows + " ENDSUBMODEL\r",
      "@SET('TERSEO', 2); " + before + " @SOLVE(M); @WRITE(" + written + ");");
}

std::string goalOf(const std::string& rows, const std::string& before = "") {
  return solved("[GOAL] " + rows, before, "@FORMAT(GOAL, '.3f')");
}

// How a solve ended, and the objective if there is one.
std::string claimOf(const std::string& rows, int starts = 0) {
  const std::string told = test::calculate(
      "SUBMODEL M: [GOAL] " + rows + " ENDSUBMODEL\r",
      "@SET('TERSEO', 2); @SET('MULTIS', " + std::to_string(starts) +
          "); @SOLVE(M); "
          "@IFC(@STATUS() #EQ# 1: @WRITE('>no solution'); @ELSE @IFC(@STATUS() #EQ# 2: @WRITE('>no end'); "
          "@ELSE @WRITE(@IF(@STATUS() #EQ# 0, '>best=', '>found='), @FORMAT(GOAL, '.3f'))););");
  return told.substr(told.find('>') + 1);
}

// Reported objectives agree with the model's formulas at the reported values: fees and price steps count at
// the value that is shown, and no row is violated.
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
      // the best plan stands where a fee or a bonus begins
      {"MIN = 8*X + 6*Y + @IF(X + 2*Y #GT# 54.4, 95, 0); X + Y = 42; X <= 39; Y <= 24;", "311.200"},
      {"MIN = 3*X; D = @IF(X #GE# 100, 20, 5); D = 20;", "300.000"},
      // a binary that is almost off lets through a little, for which the whole fee is due
      {"MIN = 0.04*L + 0.02*X + 0.02*Y + @IF(1.5*X + 1.5*Y #GT# 2619.99, 157, 0); L + X + Y = 4189; "
       "X <= 2500*A; @BIN(A); Y <= 2200*B; @BIN(B);",
       "132.627"},
      // the place of a step is a corner
      {"MAX = @SIGN(Y - 10); Y <= 10;", "0.000"},
      {"MIN = @IF(X + Y #GE# 10, 1, 0); X >= 10; X <= 10; Y <= 10;", "1.000"},
      {"MIN = 2*X - Y + 50*@IF(X #LT# 5, 1, 0); X + Y <= 10; X <= 10; Y <= 20;", "5.000"},
      {"MIN = @SIGN(X + Y - 5); 2*X + Y >= 10; X <= 20; Y <= 10;", "0.000"},
      {"MAX = 0.5*X + Y + 3*@SIGN(Y - 3) - 20*@IF(Y #GE# 3, 1, 0); X + Y <= 12; X <= 12; Y <= 12;", "4.500"},
      {"MIN = X; Z = (X #GE# 2); Z >= 1;", "2.000"},
      {"MAX = X; X <= 5; X <= 7*ON; (ON #OR# ON) <= 0; @BIN(ON);", "0.000"},
      // the last multiple is the limit itself
      {"MAX = Y; X + Y <= 20; @MOD(X + Y + 1, 3) = 0; X <= 20; Y <= 20;", "20.000"},
      // remainders of constants are numbers
      {"MAX = @SUM(T(I): @IF(ORDER(I) #GT# 2, 3, 0) - (0.1 + 0.2*@MOD(I, 11))*ORDER(I)); "
       "@FOR(T: @BND(0, ORDER, 5));",
       "30.800"},
      // whole numbers in fractions
      {"MIN = 7*X + 15*Y + 3*@FLOOR((2*X + 30)/3); 2*X + Y >= 18; X <= 15; Y <= 999; @GIN(X);", "111.000"},
      {"MAX = N + K - 20*@IF(0.1*N + 0.2*K #GT# 3, 1, 0); N + K <= 45; K <= 10; @GIN(N); @GIN(K);", "30.000"},
      {"MIN = 3*X + @IF(X #LE# 0, 1, 0); 3*@SMIN(X, 1) <= 1; @MOD(X, 4) = 0; X <= 12;", "1.000"},
      // a semicontinuous column has a limit
      {"MAX = 5*X - @IF(X #GT# 0, 65, 0); @SEMIC(40, X, 100);", "435.000"},
      // what a row wants of a step limits the column
      {"MIN = X + Y; FEE = @IF(X #GE# 10, 5, 1); FEE >= 3; X*Y >= 30; X <= 50; Y <= 50;", "13.000"},
      // nothing limits what is bought but its costs
      {"MIN = @SUM(T(I) | I #LE# 7: (3 - 0.1*I)*ORDER(I) + 0.1*ORDER(I)^2 + 10*@IF(ORDER(I) #GT# 0, 1, 0)); "
       "@FOR(T(I) | I #LE# 7: @SUM(T(J) | J #LE# I: ORDER(J)) >= 4*I);",
       "131.533"},
      {"MIN = 3*X + 2*Y + @IF(X #GT# 0, 50, 0) + @IF(Y #GT# 0, 90, 0); 0.001*X + 0.001*Y >= 5;", "10090.000"},
      {"MIN = 3*X; D = @IF(X #GT# 100, 20, 5); D = 20;", "300.000"},
      // jobs on one machine, and places of which the nearer one counts
      {"MIN = @SMAX(0, X - 1) + @SMAX(0, Y - 1) + @SMAX(0, Z - 7); ((X + 4 #LE# Y) #OR# (Y + 3 #LE# X)) = 1; "
       "((X + 4 #LE# Z) #OR# (Z + 5 #LE# X)) = 1; ((Y + 3 #LE# Z) #OR# (Z + 5 #LE# Y)) = 1;",
       "2.000"},
      {"MIN = @SMIN(@ABS(1 - X), @ABS(1 - Y)) + @SMIN(@ABS(3 - X), @ABS(3 - Y)) + "
       "@SMIN(@ABS(12 - X), @ABS(12 - Y));",
       "2.000"},
      // 1.1*3 is 3.3 on paper
      {"MIN = 3*L + X + @IF(1.1*X #GT# 3.3, 9, 0); L + X = 4;", "6.000"},
      {"MIN = 3*L + X + @IF(1.1*X - 3.3 #GT# 0, 9, 0); L + X = 4;", "6.000"},
      // the supremum is not attained
      {"MAX = @MOD(X + Y, 5); X - Y >= 2; X <= 10; Y <= 10;", "5.000"},
      {"MAX = 6 + 3*Y + @MOD(12 + Y, 4); Y <= 20;", "70.000"},
      // lots with a fee for the first, at costs that grow
      {"MAX = 0.13*A - 100*U - 2E-6*A^2 + 0.11*B - 10*V - 2E-6*B^2 + 0.12*C - 10*W - 1E-5*C^2; "
       "A = 1000*K; B = 450*L; C = 3500*N; K <= 60*U; L <= 60*V; N <= 60*W; A + B + C <= 50000; "
       "@GIN(K); @GIN(L); @GIN(N); @BIN(U); @BIN(V); @BIN(W);",
       "3612.875"},
      // a bound where a fee would end
      {"MAX = 2*X + Y + @IF(Y #LE# 2, 0.5*Y, 3*Y - 5) - 5*@IF(Y #LE# 10, 1, 0); X + Y = 10; X <= 10; Y <= "
       "10;",
       "30.000"},
      // beside nonlinear terms
      {"MIN = (X - 9)^2 + 5*@IF(X #GE# 9, 1, 0); X <= 20;", "0.000"},
      {"MIN = (A + B + 1E-4*A^1.5 + 1E-4*B^1.5 + 0.1*L)/1E4 + 1000*@IF(A #GT# 0, 1, 0) + 1000*@IF(B #GT# 0, "
       "1, 0); "
       "A = 8E6 + L; L + B >= 9E6;",
       "3490.928"},
      {"MIN = @FLOOR(X/3) + (X - 9)^2; X <= 20;", "2.000"},
      {"MIN = 5*@IF(X #NE# 3, 1, 0) + (X - 3.5)^2; X <= 9;", "0.250"},
      {"MIN = 50*@IF(X + Y #GE# 9, 0, 1) + X^2 + Y^2; X <= 20; Y <= 20;", "40.500"},
      {"MIN = X^2 + 50*@IF(X #GE# 10, 1, 0); X >= 10;", "150.000"},
      {"MIN = @IF(X #GE# 10 #AND# Y #LE# 5, X*Y, X + Y); X >= 10; Y >= 2; X <= 20; Y <= 5;", "20.000"},
  };
  // A limit leaves small models to the search for large ones.
  for (const auto& c : cases)
    for (const char* setting : {"", "@SET('GLOBAL', 1);", "@SET('ITRLIM', 1000000);"})
      EXPECT_EQ(goalOf(c.rows, setting), c.objective) << c.rows << setting;
}

// Limits follow from the costs of a first plan, which is found within trial limits.
TEST(SolvedAnswers, NeedNoLimits) {
  EXPECT_EQ(goalOf("MIN = @SUM(T(I) | I #LE# 12: (3 - 0.1*I)*ORDER(I) + 0.1*ORDER(I)^2 + "
                   "10*@IF(ORDER(I) #GT# 0, 1, 0)); "
                   "@FOR(T(I) | I #LE# 12: @SUM(T(J) | J #LE# I: ORDER(J)) >= 4*I);",
                   ""),
            "213.483");
  EXPECT_EQ(goalOf("MIN = C; @PBINOCDF(50, 0.02, C) >= 0.95; @GIN(C);", ""), "3.000");
}

TEST(SolvedAnswers, AgreeWithCalculationsAtAStep) {
  EXPECT_EQ(solved("MIN = 3*L + X + @IF(1.1*X #GT# 3.3, 9, 0); L + X = 4;", "", "@IF(1.1*X #GT# 3.3, 9, 0)"),
            "0");
}

// A search over the sides of all jumps may not terminate within its limit. Its incumbent is kept.
TEST(SolvedAnswers, KeepThePlanOfASearchWithoutEnd) {
  const std::string told = test::calculate(
      "SETS: T/1..12/: MADE, LEFT, NEED; ENDSETS DATA: NEED = 26 31 9 48 22 37 53 14 41 29 7 35; ENDDATA\r"
      "SUBMODEL M: [GOAL] MIN = @SUM(T(I): 3*LEFT(I) + 70*@IF(MADE(I) #GT# 0, 1, 0));"
      "@FOR(T(I): @MOD(MADE(I), 7) = 0; MADE(I) <= 84;"
      "MADE(I) + @IF(I #GT# 1, LEFT(@WRAP(I - 1, 12)), 0) = NEED(I) + LEFT(I)); ENDSUBMODEL\r",
      "@SET('TERSEO', 2); @SET('ITRLIM', 50); @SOLVE(M);"
      "@WRITE('>', @STATUS(), @IF(GOAL #LE# 1500, ' a plan', ' no plan'));");
  EXPECT_EQ(told.substr(told.find('>')), ">4 a plan") << told;
}

// Costs that no solver can take arise where a function makes way for columns: they must not end the program.
TEST(SolvedAnswers, SurviveEnormousCosts) {
  for (const char* function : {"@ABS(X - 3)", "@SMAX(X - 3, Y - 1)", "@IF(X #GT# 3, 1, 0)", "@EXP(X)"})
    claimOf("MIN = 1E30*" + std::string(function) + " + Y; X + Y >= 2; X <= 9; Y <= 9;");
}

// Hundreds of fees are proved optimal where all else is linear.
TEST(SolvedAnswers, AreProvedForHundredsOfSteps) {
  const std::string told = test::calculate(
      "SETS: T/1..400/: MADE, LEFT, NEED; ENDSETS\r"
      "SUBMODEL M: [GOAL] MIN = @SUM(T(I): 3*LEFT(I) + 70*@IF(MADE(I) #GT# 0, 1, 0)); @FOR(T(I): MADE(I) <= "
      "150;"
      "MADE(I) + @IF(I #GT# 1, LEFT(@WRAP(I - 1, 400)), 0) = NEED(I) + LEFT(I)); ENDSUBMODEL\r",
      "@SET('TERSEO', 2); @FOR(T(I): NEED(I) = 5 + @MOD(I*I*31, 53)); @SOLVE(M);"
      "@WRITE('>', @STATUS(), '/', @FORMAT(GOAL, '.3f'));");
  EXPECT_EQ(told.substr(told.find('>')), ">0/24645.000") << told;
}

// No point fits where a row wants the one side of a step and the others leave its place or the other side.
TEST(SolvedAnswers, DontStandOnBothSidesOfAStep) {
  constexpr const char* infeasible = "[81]/  No feasible solution found.//1";
  for (const char* rows : {"MIN = 0; X + Y >= 20; 20*@IF(X + Y #GE# 20, 1, 0) <= 10; X <= 20; Y <= 12;",
                           "MIN = X; 5*@SIGN(X - 6) >= 1; X <= 6;",
                           "MIN = 0; X + Y = 12; 5*@MOD(X + Y, 3) >= 2; X <= 6; Y <= 12;",
                           "MIN = 0; X + Y <= 10; @SIGN(X + Y - 10) >= 1; @MOD(Y, 4) = 0; X <= 10; Y <= 6;",
                           "MIN = 0.5*X + Y; X >= 20; 50*@IF(X #LT# 20, 1, 0) >= 1; X <= 20; Y <= 6;"})
    EXPECT_EQ(solved(rows, "", "@STATUS()"), infeasible) << rows;
}

// Dual prices hold with the side of each jump and kink fixed, as with integers in a linear model.
TEST(SolvedAnswers, PriceWhatOneMoreUnitBrings) {
  const struct {
    const char *rows, *price;
  } cases[] = {
      {"MAX = @IF(Y #GE# 5, 3*Y, Y); [R] 2*X + Y <= 10; X <= 10; Y <= 12;", "3.000"},
      {"MAX = @IF(X #LE# 3, X, 2*X - 3); [R] 2*X + Y = 20; X <= 20; Y <= 20;", "1.000"},
      {"MAX = 5*X - @IF(X #GT# 0, 3, 0); [R] X <= 4;", "5.000"},
      // rounding puts the point on the other side
      {"MIN = A*@IF(A #GE# 15000, 0.95, 1) + B*@IF(B #GE# 15000, 0.95, 1); A = 8*X; B = 9*Y; [R] X + Y = "
       "2945; "
       "X <= 1767; Y <= 1767;",
       "-8.000"},
      // a step at the same place that no row needs
      {"MIN = X + 2*Y + @MOD(Y, 3); [R] X + Y >= 12; 20*@INT(0.5*X + 0.5*Y) >= 1; X <= 10; Y <= 12;",
       "-1.000"},
      {"MAX = 3*X*B + 2*X*C; B + C <= 1; [R] X + Z <= 7; X <= 20; Z >= 2; @BIN(B); @BIN(C);", "3.000"},
      {"MIN = @SMIN(X, 5); [R] 2*X + Y >= 10; X <= 10; Y <= 6;", "-0.500"},
      {"MIN = @SMAX(X, 3) + @SMIN(X, 7); [R] X >= 5; X <= 20;", "-2.000"},
      {"MIN = @SUM(S(I): @ABS(X + I*Y + 3*Z - 20)); [R] 2*X + 3*Y + 4*Z <= 13;", "2.727"},
      {"MIN = @SUM(S: PART); @FOR(S(I): PART(I) = @ABS(X + I*Y + 3*Z - 20)); [R] 2*X + 3*Y + 4*Z <= 13;",
       "2.727"},
      {"MIN = @SMAX(X, @SMAX(Y, 3), 2*X - Y); [R] X + Y >= 12;", "-0.500"},
      {"MAX = @SMAX(X, @SMAX(2*Y, 3)) - @ABS(X - Y); [R] X + Y <= 12; X <= 9; Y <= 9;", "1.000"},
      // the row binds where the jump or kink lies
      {"MIN = 2*X + 3*Y; [R] 2*X + Y >= 6; 0.5*@SMIN(X, 3) <= 5; X <= 6; Y <= 6;", "-1.000"},
      {"MIN = 2*X + 3*Y; [R] 2*X + Y >= 6; 0.5*@SMIN(X, 3, 2*X - 3) <= 5; X <= 6; Y <= 6;", "-1.000"},
      {"MAX = @IF(X + Y #LE# 12, 2*X + 2*Y, X + Y + 12); [R] X + Y <= 12; X <= 12; Y <= 10;", "2.000"},
      // nothing is left to one side of what the row demands
      {"MIN = X^2 + Y^2; [R] X + Y >= 10; X <= 4; Y <= 6;", "-12.000"},
      {"MAX = -8*X - 9*Y - 8*@SMAX(0, X - Y); [R] X + Y + Z >= 14; X <= 4; Y <= 4; Z <= 6;", "-8.500"},
      {"MAX = A + B + 7*C - A^2 - B^2 - C^2; [R] A + B + C <= 3; @GIN(C);", "1.000"},
      {"MIN = X + 4*Y + 2*@SMAX(0, X - Y) + 2*@ABS(Y - 3); [R] X + Y >= 20; X <= 10;", "-4.000"},
      // a step alone holds a variable back
      {"MIN = 0.5*X + 3*Y + 20*@INT(0.2*X); [R] X + Y >= 20; X <= 20; Y <= 6;", "-3.000"},
      // the row alone settles a variable that stands at a kink
      {"MAX = 10*@SMIN(Q, D) - 6*Q; [R] D = 100;", "4.000"},
      {"MIN = 2*P + 8*@SMAX(0, D - P) + 0.5*@SMAX(0, P - D); [R] 2*D = 100; P <= 80;", "-1.000"},
  };
  for (const auto& c : cases) EXPECT_EQ(solved(c.rows, "", "@FORMAT(@DUAL(R), '.3f')"), c.price) << c.rows;
}

// Values with a proof, within a moment.
TEST(SolvedAnswers, AreProvedWhereStepsAreStraight) {
  const struct {
    const char *rows, *objective;
  } cases[] = {
      {"MIN = @SIGN(Z) + U; @BIN(Z); U <= 1;", "0.000"},
      {"MIN = X + 2*Y; @MOD(X, 4) = 0; X + Y >= 10; X <= 10; Y <= 20;", "12.000"},
      {"MAX = X; X <= 9.5; @MOD(X, 1) = 0;", "9.000"},
      {"MIN = 4*X + @IF(X #GE# 10, 30, 0) + 7*Y; X + Y >= 12; @GIN(X); X <= 20;", "57.000"},
      {"MIN = 7*X - X*X + 5*(X + Y #GT# 5); X <= 10; Y <= 10;", "-25.000"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(
        solved("[GOAL] " + std::string(c.rows), "@SET('GLOBAL', 1);", "@FORMAT(GOAL, '.3f'), '/', @STATUS()"),
        c.objective + std::string("/0"))
        << c.rows;
}

// Towards a pole a global search doesn't terminate unless it recognises an unbounded objective.
TEST(SolvedAnswers, HaveNoEndInGlobalSearchesEither) {
  for (const char* const rows : {"MIN = @LOG(X + 1); @BND(-9, X, 9);", "MIN = @LOG(X - 2) + Y^2; X <= 50;"})
    EXPECT_TRUE(solved(rows, "@SET('GLOBAL', 1);", "@STATUS()").ends_with("/2")) << rows;
}

// An equation with one unknown may leave it several values, or one that is hard to find: the best one counts.
TEST(SolvedAnswers, AreTheBestRootsOfEquations) {
  const struct {
    const char *rows, *objective;
  } cases[] = {
      // whole pallets
      {"MIN = X; X >= 400; @MOD(X, 144) = 0; @GIN(X);", "432.000"},
      {"MAX = X; @MOD(X + 1, 4) = 0; X <= 50;", "47.000"},
      {"MAX = X; @WRAP(X, 7) = 3; X <= 50;", "45.000"},
      {"MAX = X; @MOD(X, 2) + @MOD(X, 3) = 0; X <= 20;", "18.000"},
      {"MAX = X + Y; @MOD(X, 3) = 0; X <= 3.5; Y <= 1;", "4.000"},
      // whole numbers
      {"MAX = X; @MOD(X, 1) = 0; X <= 9.5;", "9.000"},
      {"MAX = X; X = @INT(X); X <= 9.5;", "9.000"},
      {"MAX = X; X = @FLOOR(X); @BND(-9.5, X, -1.5);", "-2.000"},
      {"MIN = X; @FLOOR(X) = 2;", "2.000"},
      {"MIN = X; @ROUND(X, 1) = 2.5;", "2.450"},
      {"MAX = X; @ROUNDUP(X, 0) = 3;", "3.000"},
      {"MIN = X; @ROUNDDOWN(X, -1) = 20;", "20.000"},
      // curves
      {"MAX = X; X*(X - 100) = 0; @BND(0, X, 100);", "100.000"},
      {"MIN = X; X^2 = 4; @FREE(X);", "-2.000"},
      {"MAX = X*Y; X^2 = 4; Y <= 3;", "6.000"},
      {"MAX = X; X^3 - 6*X^2 + 11*X = 6;", "3.000"},
      {"MAX = X; @ABS(X - 3) = 2;", "5.000"},
      {"MAX = X; @SIN(X) = 1; X <= 20;", "14.137"},
      {"MIN = X; 1/(X - 1000) = 1;", "1001.000"},
      // any value does
      {"MAX = X; X*Y = 0; Y = 0; X <= 4;", "4.000"},
      {"MAX = X; 0.1*X + 0.2*X - 0.3*X = 0; X <= 4;", "4.000"},
      // other rows depend on it
      {"MAX = @SUM(S: PART); N^2 = 9; @FOR(S: PART <= 1); @FOR(S(I) | I #GT# N: PART(I) = 0);", "3.000"},
      {"MAX = @SUM(S: PART); @FLOOR(N) = 3; @GIN(N); @FOR(S: PART <= 1); @FOR(S(I) | I #GT# N: PART(I) = 0);",
       "3.000"},
  };
  for (const auto& c : cases) EXPECT_EQ(goalOf(c.rows), c.objective) << c.rows;
}

// Global optimum, infeasible and unbounded are only reported when they are proved.
TEST(SolvedAnswers, ClaimNoMoreThanIsProved) {
  const struct {
    const char *rows, *claim;
  } cases[] = {
      // at huge values rounding hides that a row is violated
      {"MAX = 3*X; -X + B*X = 1; @BIN(B);", "no solution"},
      {"MAX = X; X - B*X = 1; @BIN(B);", "best=1.000"},
      {"MIN = -3*X; -2*X + 2*N*X = 7; @GIN(N); N <= 2;", "best=-10.500"},
      {"MIN = -X; X*N - 2*X = 1; @GIN(N);", "best=-1.000"},
      {"MIN = (3*X + 3*Y + Z)^2/5 + 3*X^2; 3*X = 100; Z <= 1E12; @FREE(Y);", "best=3333.333"},
      {"MIN = 2/(X + 0.1); X <= 1E9;", "best=0.000"},
      {"MIN = (3*X + 3*Y + Z)^2/5 + (X - 2000)^2; 1E6*X <= 1E9; Z <= 1E12; @FREE(Y);", "best=1000000.000"},
      // or gains from a violation
      {"MAX = (P - 4)*D + (Q - 5)*E; D = 400*@EXP(0 - P/10); E = 400*@EXP(0 - Q/6.25);", "found=1399.635"},
      // large units
      {"MIN = T/1E6; T = 2E5*@SQRT((X - 2E4)^2 + (Y - 6E3)^2) + 6E5*@SQRT((X - 1E3)^2 + (Y - 4E3)^2); "
       "@FREE(T); "
       "X <= 2E4; Y <= 2E4;",
       "best=3820.995"},
      {"MIN = 1E7/X; X <= 5E7;", "best=0.200"},
      {"MIN = 1.5E5/X + 2E-4*X; X <= 6E4;", "best=10.954"},
      {"MAX = 20*@LOG(1 + X/7.5E6) + 15*@LOG(1 + Y/1E6); X + 0.5*Y <= 6E7;", "best=93.880"},
      {"MIN = (A + 2000*B - 300)^2 + (A + 2004*B - 900)^2 + (A + 2008*B - 3200)^2; @BND(-1E11, A, 1E11); "
       "@BND(-1E4, B, 1E4);",
       "best=481666.667"},
      {"MAX = X; X - Y*X = 1; Y <= 1;", "no end"},
      {"MAX = X + N; X = Y^2; @GIN(N);", "no end"},
      {"MAX = @LOG(X);", "no end"},
      {"MAX = @EXP(X);", "no end"},
      {"MAX = 1/(2*X); X <= 8;", "no end"},
      {"MAX = N - @LOG(X); X <= 7; N <= 1; @GIN(N);", "no end"},
      {"MAX = N + 1/(X - 2); X >= 2; X <= 9; N <= 2; @GIN(N);", "no end"},
      {"MAX = @EXP(N/9) + @ABS(K - 1); K <= 6; @GIN(N); @GIN(K);", "no end"},
      {"MAX = @LOG(X + 1) - @EXP(-Y); Y <= 6;", "no end"},
      // B grows like a root of the others
      {"MAX = 2*C + 9*E + 6*D + 7*A + 7*B + @LOG(1 + B^2); @FREE(D); -5*B - D + 3*C + E + E^2 >= -31; "
       "2*C + A + 2*E - 2*D - 4*B + B^2 <= 59; -5*C - 5*B + 6*E - 6*A + 6*D >= -45; -5*C - 5*D + 6*A >= -44; "
       "2*C + 4*D + A^2 >= 21;",
       "no end"},
      {"MIN = @LOG(X) + 1/X; X <= 4;", "best=1.000"},
      {"MIN = X^0.02 + Y^2 - 5*Y;", "best=-6.250"},
      {"MAX = X^3; X <= 1000000000;", "best=1000000000000000013287555072.000"},
      // whole numbers without limits
      {"MIN = X*N^2 - 3*X*N; N*N + X >= 2; @BIN(X); @GIN(N);", "best=-2.000"},
      {"MIN = X; X*X - X <= -1; @GIN(X);", "no solution"},
      {"MIN = X; X*X - X <= -1;", "no solution"},
      // rows that only touch their limits
      {"MAX = X; (X - 3)^2 = 0;", "best=3.000"},
      {"MAX = X; X^2 + Y^2 = 2; X + Y = 2;", "best=1.000"},
      // powers of 0 and of negative numbers
      {"MIN = X^Y; @BIN(X); @BND(0.5, Y, 1);", "best=0.000"},
      {"MAX = Y; X^Y <= 0.5; @BIN(X); @BND(0.5, Y, 1);", "best=1.000"},
      {"MAX = Y; X^Y <= 0.5; X*(X - 1) = 0; @BND(0.5, Y, 1);", "best=1.000"},
      {"MIN = X; N^X = 0; @BND(-2, X, 3); N <= 5; @GIN(N);", "best=0.000"},
      {"MIN = X^Y; X <= 5; @GIN(X); @BND(-1, Y, -0.5);", "best=0.200"},
      {"MAX = (X - 2)^Y; X <= 5; @BND(0.5, Y, 3);", "found=27.000"},
  };
  for (const auto& c : cases) EXPECT_EQ(claimOf(c.rows), c.claim) << c.rows;
}

// A row that is overstepped by a tolerance doesn't lead behind a pole, or to where a function has no value.
TEST(SolvedAnswers, StayOnTheSideOfAPoleThatRowsAllow) {
  const struct {
    const char *rows, *claim;
  } cases[] = {
      {"MIN = 20*V; 6/(V - 6) <= 0.5; V >= 6;", "best=360.000"},
      {"MIN = 20*V - 15/(6 - V); V >= 6;", "best=154.641"},
      {"MIN = 20*V + 15*(V - 6)^(-1); V >= 6;", "best=154.641"},
      {"MIN = X/(5 - X) + Y/(8 - Y); X + Y = 6; X <= 5; Y <= 8;", "best=1.664"},
      {"MIN = N + 60/(3*N - X); 3*N >= X; X >= 4; @GIN(N);", "best=10.286"},
      {"MAX = 20*@LOG(A + B - 20) - 2*A - 3*B; A + B >= 21;", "best=-13.948"},
      {"MAX = 20*@SQRT(A + B - 20) - 2*A - 3*B; A + B >= 21;", "best=10.000"},
      // one factor of a denominator, and one within another
      {"MIN = 20*V + 100*L^2/(V*(V - L)); V >= L; L >= 6;", "best=285.403"},
      {"MIN = X + 4/(X - 1 - 1/(Y - 1)) + Y; Y >= 1; X >= 1 + 1/(Y - 1);", "best=8.000"},
      // what keeps the side are two rows, a larger value, a share, a row between the arguments
      {"MIN = C - 2*A + 9/(C - A) + (A - 3)^2; A <= B; B <= C;", "best=2.750"},
      {"MIN = 5*X + 60/(X - Y) + 6/(X - Z); X >= @SMAX(Y, Z); Y >= 1; Z >= 2;", "best=41.931"},
      {"MIN = 20*V + 30/(1 - L/V); V >= L; L >= 6;", "best=270.000"},
      {"MIN = 5*X + 60/(@LOG(X) - @LOG(Y)); X >= Y; Y >= 1;", "best=62.249"},
      // the pole is the aim
      {"MAX = 1/(Y - X); Y >= X; Y <= 5;", "no end"},
      {"MAX = 1/(5 - X); X <= 5; X + Y = 6;", "no end"},
  };
  for (const auto& c : cases) EXPECT_EQ(claimOf(c.rows), c.claim) << c.rows;
}

// Several starts give the best of all, including the usual start with its brief global search.
TEST(SolvedAnswers, DoNotGetWorseWithMoreStarts) {
  for (const char* const rows : {
           "MAX = @INT(X); @SIGN(X) <= 1; @BND(1, X, 3);",
           "MAX = 2*@SIN(2*X) - 2*@EXP(-1*(Z - 3)^2) + 0.5*Z + 2*@EXP(-1*(X - 6)^2); "
           "2*X*@COS(X) + 3*Z^3 = 3; X <= 7; Z <= 6;",
           "MIN = 2*Z + 3*Y*@COS(X) - 2*X*Y; 3*W*@COS(W) + 3*@ABS(Y - 1) = 9; W <= 4; X <= 7; Y <= 12;",
       })
    EXPECT_EQ(claimOf(rows, 8), claimOf(rows)) << rows;
}

}  // namespace
