/*
 * Checks what analyzeRows makes of compiled models: rows with their variables and loop members,
 * bounds, declared sets of variables and error statuses. compile() puts a model straight into the
 * reader's buffer, compiles it statement by statement and builds its sets; analyze() then goes
 * over the whole instruction list and returns the findings. Results are read partly from these
 * findings and partly from the workspace `ks`, which keeps values from pass to pass. A test must
 * compile before it analyzes.
 */
#include <gtest/gtest.h>

#include "engine/compiler/compiler.h"
#include "engine/executor/executor.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class RowAnalysisTest : public testing::Test {
 protected:
  // Prepares the workspace anew, so one test can compile several models in turn. The text must fit
  // the reader's buffer, since copy() is told only the text's length. A failed ASSERT leaves this
  // method, not the calling test.
  void compile(const std::string& model) {
    prepareWorkspace(ks);
    startReading(ks);
    // The length 7 keeps the zero characters, at which a plain C string would end: a line marker
    // of six characters and a space.
    std::string text("\0\1\0\0\0\0 ", 7);
    text += model + " END";
    text.copy(ks.reader.buffer, text.size());
    ks.reader.bufferLength = static_cast<int>(text.size());
    ks.reader.textEnded = 1;
    CompileUnit unit;
    while (unit.state != grammar::TextEnd) ASSERT_EQ(compileStatement(ks, unit), 0);
    // Rows over sets need the members, so the sets are built once all statements are compiled.
    for (int set = 1; set <= ks.sets.setNames.names.count; ++set) ASSERT_EQ(buildSet(ks, set), 0);
  }

  RowFindings analyze(int pass = 1) {
    RowFindings findings;
    analyzeRows(ks, 1, ks.code.words.count, pass, marks, findings);
    return findings;
  }

  test::Engine engine;
  // Refers into `engine`, which must stay declared before it.
  KSTTYPE& ks = engine.ks;
  // Handed to every analysis of a test, while the findings start empty each time.
  VariableMarks marks;
};

// The variables of all rows stand in one list, and variablesEnd holds where each row's part ends:
// row 1 has the first two entries, 1 and 2, row 2 the third. X occurs twice in the objective but
// is listed once.
TEST_F(RowAnalysisTest, ReportsRowsWithTheirVariables) {
  compile("MAX = 3*X + 2*Y + X; Y <= 4;");
  const RowFindings f = analyze();
  EXPECT_EQ(f.status, 0);
  EXPECT_EQ(f.kind, (std::vector{2, 1}));
  EXPECT_EQ(f.variables, (std::vector{1, 2, 2}));
  EXPECT_EQ(f.variablesEnd, (std::vector{2, 3}));
  EXPECT_EQ(f.objective, 1);
  EXPECT_FALSE(f.unfinished);
}

// T's condition leaves only the pair (A,B), so there are three rows. The last has no name, hence
// 0, and its X(J) is the X(B) already listed from the sum.
TEST_F(RowAnalysisTest, NamedRowsKnowTheSetsOfTheirLoops) {
  compile(
      "SETS: S/A,B/: X; T(S,S)|&1 #LT# &2: Y; ENDSETS"
      "@FOR(S(I): [CAP] X(I) <= 3); @FOR(T(I,J): Y(I,J) + @SUM(S(K): X(K)) >= X(J));");
  const RowFindings f = analyze();
  EXPECT_EQ(f.rowName, (std::vector{1, 1, 0}));
  EXPECT_EQ(f.frame, (std::vector{1, 1, 1, 2, 1, 2}));  // set, member; set, member; members of T's tuple
  EXPECT_EQ(f.frameEnd, (std::vector{2, 4, 6}));
  const int x = at(ks, ks.sets.firstElementSlot, 1), y = at(ks, ks.sets.firstElementSlot, 2);
  EXPECT_EQ(f.variables, (std::vector{x, x + 1, y, x, x + 1}));
}

// Pass by pass, the rows that new values of variables make possible, each of them once.
TEST_F(RowAnalysisTest, RowsWaitForTheVariablesOfTheirConditions) {
  compile(
      "SETS: S/A,B,C,D/: N, X; ENDSETS"
      "@FOR(S(I) | N(I) #GT# 0: [R] X(I) <= @SUM(S(J) | J #LE# N(1): X(J)));");
  const int n = at(ks, ks.sets.firstElementSlot, 1);
  // Each member has two neighbouring slots, N before X: N of member 4 is at n + 6. Pass 0 is for
  // values that are there before the first analysis.
  const auto give = [&](int member, double value, int pass) {
    const int slot = n + 2 * (member - 1);
    at(ks, ks.vars.variableValue, slot) = value;
    at(ks, ks.vars.fixingStep, slot) = pass;
    at(ks, ks.vars.variableStatus, slot) = pass == 0 ? 5 : 4;
  };
  // The frame of an [R] row is a set and a member, so every second entry is a member.
  const auto members = [&](int pass) {
    const RowFindings f = analyze(pass);
    std::vector<int> result;
    for (std::size_t k = 1; k < f.frame.size(); k += 2) result.push_back(f.frame[k]);
    return std::pair(result, f.unfinished);
  };
  // Member 4 meets its condition from the start, but its row comes only in pass 3: the loop waits
  // at the first undecided member, first 2, then 3. N(3) = 0 gives no row, and pass 4 finds
  // nothing new.
  give(1, 2, 0);
  give(4, 1, 0);
  EXPECT_EQ(members(1), std::pair(std::vector{1}, true));
  give(2, 1, 1);
  EXPECT_EQ(members(2), std::pair(std::vector{2}, true));
  give(3, 0, 2);
  EXPECT_EQ(members(3), std::pair(std::vector{4}, false));
  EXPECT_EQ(members(4), std::pair(std::vector<int>{}, false));
}

// While Y has no value, both statements wait: X keeps an infinite upper bound and isn't
// semicontinuous yet. With Y = 5 the limits are 5 and 35, and 5 remains.
TEST_F(RowAnalysisTest, BoundsWaitForTheirValues) {
  compile("@BND(1, X, Y); @SEMIC(2, X, 7*Y);");
  const auto boundOf = [&](int pass) {
    const RowFindings f = analyze(pass);
    EXPECT_EQ(f.error.integers[1].value_or(0), f.unfinished ? -1 : 0);
    return std::pair(at(ks, ks.vars.upperBound, 1), ks.generated.declared.semicontinuous.count);
  };
  EXPECT_EQ(boundOf(1), std::pair(ks.run.infinity, 0));
  EXPECT_EQ(boundOf(2), std::pair(ks.run.infinity, 0));
  at(ks, ks.vars.variableValue, 2) = 5;
  at(ks, ks.vars.fixingStep, 2) = 2;
  at(ks, ks.vars.variableStatus, 2) = 4;
  // Pass 4 repeats the analysis and must not declare X semicontinuous a second time.
  for (const int pass : {3, 4}) EXPECT_EQ(boundOf(pass), std::pair(5.0, 1));
}

// Labels are kept in capitals with a comma for the space, so 'c' and 'C' are one set, which gets X
// from one statement and its limit 2 from the other. The fourth set member is X, after the three
// Z.
TEST_F(RowAnalysisTest, SetsOfVariablesHaveLabels) {
  compile(
      "SETS: S/A,B,C/: Z; ENDSETS @FOR(S(I): @SOS2('my set', Z(I))); @CARD('c', X); @CARD('C', 2);"
      "@ALLDIFF('d', X); @PRIORITY(Y, -3);");
  EXPECT_EQ(analyze().status, 0);
  const Declarations& d = ks.generated.declared;
  EXPECT_EQ(nameAt(ks, ks.compiler.variableSets, 1), "MY,SET");
  EXPECT_EQ(std::pair(at(ks, d.setTypes, 1), at(ks, d.setLimits, 1)), std::pair(2, -1));
  EXPECT_EQ(std::pair(at(ks, d.setTypes, 2), at(ks, d.setLimits, 2)), std::pair(4, 2));
  EXPECT_EQ(std::pair(d.setMembers.count, at(ks, d.setOfMember, 4)), std::pair(4, 2));
  EXPECT_EQ(std::pair(at(ks, d.differentMembers, 1), at(ks, ks.vars.isInteger, 1)), std::pair(1, 1));
  EXPECT_EQ(std::pair(at(ks, ks.vars.priorities, 1), ks.generated.negativePriority), std::pair(0, -1));
}

// Bounds fail alone (5 above 1) or together (1 to 5 and 6 to 8 don't meet). A label can't serve
// two types of set, even in another case, nor be a variable's name.
TEST_F(RowAnalysisTest, ImproperDeclarationsEndTheRun) {
  struct {
    const char* model;
    int status;
  } const cases[] = {
      {"@BND(5, X, 1);", 12},  {"@BND(1, X, 5); @BND(6, X, 8);", 12}, {"@SOS1('a', X); @SOS2('A', Y);", 36},
      {"@CARD('c', 2.5);", 8}, {"@CARD('c', 3); @CARD('c', 4);", 8},  {"@SOS1('X', X);", 85},
      {"@GIN(3);", 8},
  };
  for (const auto& c : cases) {
    compile(c.model);
    EXPECT_EQ(analyze().status, c.status) << c.model;
  }
}

// Division by zero counts only where it is sure to happen: not in the branch that @IF leaves out,
// nor with a variable as divisor. Likewise A(4) is outside three members, while A(X) is no error
// yet.
TEST_F(RowAnalysisTest, ErrorsAmongConstantsEndTheRun) {
  struct {
    const char* model;
    int status;
  } const cases[] = {
      {"X + 1/0 <= 3;", 5},
      {"X + @IF(1, 2, 1/0) <= 3;", 0},
      {"X + 1/Y <= 3;", 0},
      {"MAX = X; MIN = Y;", 15},
      {"SETS: S/A,B,C/: A; ENDSETS A(4) <= 1;", 2},
      {"SETS: S/A,B,C/: A; ENDSETS A(X) <= 1;", 0},
  };
  for (const auto& c : cases) {
    compile(c.model);
    const RowFindings f = analyze();
    EXPECT_EQ(f.status, c.status) << c.model;
    // An analysis that failed or still waits must have no rows.
    EXPECT_EQ(f.count() > 0, c.status == 0 && !f.unfinished) << c.model;
  }
}

}  // namespace
