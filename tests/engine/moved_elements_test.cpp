/*
 * Runs small models in which sets gain or lose members while something else still refers to
 * elements of attributes, and checks that the reference reaches the same element afterwards. One
 * setup declares the sets, submodels and procedures. Each case adds its own calculation
 * statements, and the whole printed text is compared.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <regex>

#include "tests/engine/test_host.h"
#include "tests/own_folder.h"

namespace {

using namespace karst;

// Elements of attributes move in memory when sets get or lose members. All references follow them: those of
// other attributes, procedure arguments, the solution, questions.
TEST(MovedElements, StayWhatTheyWere) {
  // Each line holds a member and its value, so reading the file into NONE and H gives H(1) = 7 and
  // H(2) = 8, printed as 78.
  const std::string file = ownFolder() + "members.txt";
  std::ofstream(file) << "1 7\n2 8\n";
  const std::string setup =
      "SETS: P/1..3/: A, G; T/1..2/: Y; LATE: X; MADE(LATE): W; D(P): B, V; NONE(P)/ /: H; OTHER(P): C; "
      "ENDSETS\r"
      "DATA: A = 1 2 3; Y = 10 20; B = 4 5 6; ENDDATA\r"
      "SUBMODEL LEAST: MIN = @SUM(D(I): V(I)); @FOR(D(I): [R] V(I) >= A(I)); ENDSUBMODEL\r"
      "SUBMODEL BEST: MAX = @SUM(P(I): (4 - I)*G(I)); @SUM(P: G) <= 1; @FOR(P: @BIN(G)); ENDSUBMODEL\r"
      "PROCEDURE EMPTY(Z): @NULLSET(OTHER); @NULLSET(D); Z = 9; ENDPROCEDURE\r"
      "PROCEDURE JOIN(Z): @INSERT(NONE, 2); @SOLVE(LEAST); Z = 9; ENDPROCEDURE\r";
  // Printed in every case, so that damage to A or Y shows too. With A = 1 2 3 the sum is 1*100 +
  // 2*10 + 3 = 123; EMPTY(A(1)) stores 9 in A(1) after emptying two sets, hence 923.
  const std::string showData = "@WRITE(@SUM(P(I): A(I)*10^(3 - I)), ',', Y(1), ',', Y(2));";
  const struct {
    const char *statements, *more, *printed;
  } cases[] = {
      // sets that get their members after somebody has looked at them
      {"N = @SIZE(LATE); LATE = 1..2; X(1) = 7;", "@WRITE(',', X(1));", "123,10,20,7"},
      {"@FOR(MADE(I): W(I) = 1); LATE, X = @TEXT(FILE); @FOR(MADE(I): W(I) = X(I) + 1);",
       "@WRITE(',', @SUM(MADE: W));", "123,10,20,17"},
      {"N = @SIZE(NONE); NONE, H = @TEXT(FILE);", "@WRITE(',', H(1), H(2));", "123,10,20,78"},
      {"@NULLSET(D); D, B = @TEXT(FILE); @NULLSET(OTHER);", "@WRITE(',', B(1), B(2));", "123,10,20,78"},
      // arguments of procedures
      {"@FOR(OTHER(I): C(I) = I); EMPTY(A(1));", "@WRITE(',', @SIZE(D));", "923,10,20,0"},
      {"JOIN(A(3));", "@WRITE(',', H(2) #EQ# H(2));", "129,10,20,1"},
      // what is known of a solution
      {"@SOLVE(LEAST); @FOR(OTHER(I): C(I) = I); @INSERT(NONE, 2); LATE = 1..9;",
       "@WRITE(',', V(2), ',', @DUAL(R(2)), ',', @RANGED(V(2)));", "123,10,20,2,-1,1"},
      {"@FOR(OTHER(I): C(I) = I); @SOLVE(LEAST); @NULLSET(OTHER);",
       "@WRITE(',', @DUAL(R(2)), ',', @RANGED(V(2)));", "123,10,20,-1,1"},
      {"@SOLVE(BEST); @FOR(OTHER(I): C(I) = I); @INSERT(NONE, 2); @NEXTKBEST();",
       "@WRITE(',', G(1), G(2), G(3));", "123,10,20,010"},
      {"@SOLVE(LEAST); @NULLSET(D);", "@WRITE(',', @DUAL(R(2)));", "123,10,20,-1"},
  };
  for (const auto& c : cases) {
    // FILE stands for the quoted path, which is known only at run time.
    const std::string statements = std::regex_replace(c.statements, std::regex("FILE"), "'" + file + "'");
    EXPECT_EQ(
        test::calculate(setup, "@SET('TERSEO', 2); @SET('DUALCO', 2);" + statements + showData + c.more),
        c.printed)
        << c.statements;
  }
}

}  // namespace
