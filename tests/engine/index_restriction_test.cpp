#include <gtest/gtest.h>

#include <algorithm>
#include <regex>

#include "tests/engine/test_host.h"

namespace {

using namespace karst;

/// What a calculation section prints. Its model has the dense sets D(N,N) and C(N,N,N), the sparse set L(N,N)
/// and the set E(N,N), which gets its members from the section.
std::string run(const std::string& statements) {
  return test::calculate(
      "SETS: N/1..7/; D(N,N); L(N,N)|&1 #NE# &2 #AND# &1 + &2 #NE# 9; C(N,N,N); E(N,N); ENDSETS\r",
      statements);
}

// A condition that names single members restricts a loop to part of its set. An equivalent condition that
// isn't recognised must give the same result.
TEST(RestrictedLoops, VisitWhatTheirConditionsLetPass) {
  const struct {
    const char* condition;
    const char* unrestricted;
  } cases[] = {
      {"I #EQ# K", "I - K #EQ# 0"},
      {"K #EQ# J", "K - J #EQ# 0"},
      {"I #EQ# K #AND# J #EQ# K + 1", "I - K #EQ# 0 #AND# J - K #EQ# 1"},
      {"I #EQ# K #AND# J #GT# 2", "I - K #EQ# 0 #AND# J #GT# 2"},
      {"I #EQ# K #OR# J #EQ# 2", "I - K #EQ# 0 #OR# J - 2 #EQ# 0"},
      {"I #EQ# K #AND# (I #EQ# 1 #OR# J #EQ# 2)", "I - K #EQ# 0 #AND# (I - 1 #EQ# 0 #OR# J - 2 #EQ# 0)"},
      {"#NOT# (I #EQ# K)", "I - K #NE# 0"},
      {"(I #EQ# K) #EQ# 0", "I - K #NE# 0"},
      {"I #EQ# 2 #AND# I #EQ# K", "I - 2 #EQ# 0 #AND# I - K #EQ# 0"},
      {"J #EQ# 2.5", "0"},
      {"J #EQ# K + 100", "0"},
  };
  for (const char* set : {"D", "L"}) {
    const auto sums = [&](const char* condition) {
      return run(std::string("@FOR(N(K): @WRITE(@SUM(") + set + "(I, J)|" + condition +
                 ": 10*I + J), ','));");
    };
    for (const auto& c : cases)
      EXPECT_EQ(sums(c.condition), sums(c.unrestricted)) << set << ',' << c.condition;
  }
}

// Conditions that leave a stretch of a set: first as a calculation, then as rows of a model.
TEST(RestrictedLoops, VisitTheMembersBetweenTwoLimits) {
  const struct {
    const char* condition;
    const char* unrestricted;
  } cases[] = {
      {"I #LE# K", "I - K #LE# 0"},
      {"K #GT# I #AND# 2 #LT# I", "K - I #GT# 0 #AND# 2 - I #LT# 0"},
      {"I #GE# K - 2.5 #AND# I #LE# K + 2.5", "I - K #GE# -2.5 #AND# I - K #LE# 2.5"},
      {"I #LE# K #OR# I #GE# 38", "I - K #LE# 0 #OR# I - 38 #GE# 0"},
      {"I #EQ# K #OR# I #GT# 40", "I - K #EQ# 0"},
      {"I #GT# K - 9 #AND# I #LE# 100", "I - K #GT# -9"},
      {"I #LT# K - 9", "I - K #LT# -9"},
  };
  const auto sums = [](const std::string& ofRows) {
    std::string ofStatements = ofRows;
    std::ranges::replace(ofStatements, 'K', 'J');
    return test::calculate(
        "SETS: M/1..40/: X; ENDSETS\rSUBMODEL LEAST: [COST] MIN = @SUM(M(I)|" + ofRows +
            ": X(I)); @FOR(M(I)|" + ofRows + ": X(I) >= I); X(40) >= 100; ENDSUBMODEL\r",
        "@SET('TERSEO', 2); @FOR(M(J)|J #EQ# 1 #OR# J #EQ# 7 #OR# J #EQ# 30: K = J; @SOLVE(LEAST); "
        "@WRITE(COST, ',', @SUM(M(I)|" +
            ofStatements + ": I), ';'));");
  };
  for (const auto& c : cases) EXPECT_EQ(sums(c.condition), sums(c.unrestricted)) << c.condition;
  EXPECT_EQ(sums("I #LE# K"), "1,1;28,28;465,465;");
}

// What stands in the body isn't the loop's condition, and a set that has a part of another's members numbers
// them anew. An index plus nothing is the same number, but doesn't tell which members pass.
TEST(RestrictedLoops, VisitAllMembersThatTheirOwnConditionsDoNotRuleOut) {
  const std::regex compared(R"(\b[IJ]\b(?= #))");
  for (const std::string statements : {
           "@FOR(M(I): @IFC(I #LE# 2: @WRITE('low '); @ELSE @WRITE('high ')); @WRITE(I, ','));",
           "@FOR(M(I): @WHILE(I #EQ# 2 #AND# N #LT# 3: N = N + 1); @WRITE(N));",
           "@FOR(P(I, J): @IFC(J #EQ# 1: @WRITE('first ')); @WRITE(I, ',', J, ';'));",
           "@FOR(P(I, J)|I #EQ# 2: @IFC(J #EQ# 1: @WRITE('first ')); @WRITE(I, ',', J, ';'));",
           "@FOR(G(I)|I #GE# 10: @WRITE(I, ','));",
           "@FOR(G(I)|I #LE# 10 #AND# 3 #LT# I: @WRITE(I, ','));",
           "@FOR(G(I)|I #EQ# 38: @WRITE(I, ','));",
           "@FOR(S(I)|I #GT# 30 #OR# I #EQ# 2: @WRITE(I, ','));",
           "@FOR(S(I)|I #GT# 30: @WRITE(I, ','));",
       }) {
    const auto printed = [](const std::string& text) {
      return test::calculate(
          "SETS: M/1..40/; P(M,M)|&1 + &2 #LT# 9; G(M)|&1 #GT# 5 #AND# &1 #NE# 9; "
          "S(M)/39, 2, 38, 4, 37, 6, 36, 8, 35, 10, 34, 12, 33, 14, 32, 16, 31, 18/; ENDSETS\r",
          "N = 0; " + text);
    };
    const std::string expected = printed(std::regex_replace(statements, compared, "($& + 0)"));
    EXPECT_NE(expected, "") << statements;
    EXPECT_EQ(printed(statements), expected) << statements;
  }
}

// What a condition has to say of a member counts, also where another part of it rules that member out.
TEST(RestrictedLoops, FailAndWarnInLargeSetsAsInSmallOnes) {
  for (const std::string condition :
       {"I #GT# 1 #AND# A(I - 1) #GT# 0", "I #GT# 1 #AND# 1/(I - 1) #GT# 0", "I #GT# 1 #AND# L(I, I) #GT# 0",
        "I #GT# 1 #AND# @LOG(I - 1) #GT# 0", "I #GT# 40 #AND# WITHOUT_VALUES(I) #GT# 0"}) {
    const auto outcome = [&](const std::string& members) {
      return test::calculate("SETS: M/1.." + members + "/: A, WITHOUT_VALUES; P(M,M)|&1 #GT# 1: L; ENDSETS\r",
                             "@FOR(M: A = 1); @FOR(P: L = 1); @WRITE(@SUM(M(I)|" + condition + ": 1));");
    };
    EXPECT_EQ(outcome("40"), outcome("5")) << condition;
    EXPECT_GT(outcome("40").size(), 1) << condition;
  }
}

TEST(RestrictedLoops, HeedDataThatTheirBodiesChange) {
  EXPECT_EQ(test::calculate("SETS: M/1..40/; ENDSETS\r",
                            "N = 3; @FOR(M(I)|I #LE# N: @WRITE(I, ','); N = @IF(I #EQ# 3, 5, N));"),
            "1,2,3,4,5,");
}

TEST(RestrictedLoops, RepeatIndicesOfTheLoopsAround) {
  const struct {
    const char* statements;
    const char* printed;
  } cases[] = {
      {"@FOR(N(K)|K #LE# 3: @WRITE(@SUM(L(K, J): J), ',', @SUM(L(J, K): J), ';'));", "27,27;19,19;19,19;"},
      {"@FOR(D(K, M)|K + M #GT# 12: @WRITE(@SUM(C(M, J, K)|J #LT# 3: 100*M + 10*J + K), ','));",
       "1442,1244,1444,"},
      {"@FOR(D(K, M)|K #EQ# 3: @WRITE(@SUM(L(K, M): 1)));", "1101101"},
  };
  for (const auto& c : cases) EXPECT_EQ(run(c.statements), c.printed) << c.statements;
}

TEST(RestrictedLoops, HeedMembersThatJoin) {
  const std::string fill = "@FOR(D(I, J)|I #NE# J: @INSERT(E, I, J));";
  const struct {
    const char* statements;
    const char* printed;
  } cases[] = {
      {"@FOR(N(K)|K #LE# 2: @WRITE(@SUM(E(K, J): J), ','); @INSERT(E, K, K); @WRITE(@SUM(E(K, J): J), ','));",
       "27,28,26,28,"},
      {"@FOR(N(K)|K #EQ# 2: @FOR(E(K, J): @WRITE(J); @IFC(J #EQ# 4: @INSERT(E, 2, 2))));", "1345672"},
  };
  for (const auto& c : cases) EXPECT_EQ(run(fill + c.statements), c.printed) << c.statements;
}

}  // namespace
