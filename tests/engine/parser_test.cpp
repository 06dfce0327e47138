/*
 * Compiles short model texts and checks what comes out: the words of the generated code, the
 * number of the message for a mistake, or the data stored in variables and sets. The fixture puts
 * a text into the reader's buffer as if it had been read and then compiles one statement after the
 * other. Most tests compare a readable listing of the code, in which jumps show the operation they
 * lead to. Sets, attributes and variables appear there as numbers, in the order in which the text
 * introduces them.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "engine/compiler/compiler.h"
#include "engine/compiler/instruction_list.h"
#include "engine/kernel/option.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

// Holds one engine per test. A test may compile several texts with it, as each compilation starts
// from a cleared workspace.
class Statements : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;

  /// Compiles a text up to its end or the first mistake; 0 or the number of the message.
  int compile(const std::vector<std::string>& lines) {
    // Clears the names, variables and code of the text before; without it the counts and numbers
    // in the listings would run on.
    prepareWorkspace(ks);
    startReading(ks);
    std::string text;
    for (std::size_t i = 0; i < lines.size(); ++i) {
      const int number = static_cast<int>(i) + 1;
      // Each line is preceded by a mark: a zero byte, the four bytes of its line number as they
      // lie in memory, another zero byte and a blank.
      text += '\0';
      text.append(reinterpret_cast<const char*>(&number), 4);
      text += '\0';
      text += ' ' + lines[i];
    }
    // The copy has no terminating zero and does not look at the size of the buffer, so texts must
    // be short enough for it.
    text.copy(ks.reader.buffer, text.size());
    ks.reader.bufferLength = static_cast<int>(text.size());
    // Tells the reader that nothing follows the buffer, so the end of the text is found there.
    ks.reader.textEnded = 1;
    CompileUnit unit;
    int status = 0;
    while (status == 0 && unit.state != grammar::TextEnd) status = compileStatement(ks, unit);
    // Messages are numbered from 11: status 1 is message 11.
    return status == 0 ? 0 : status + 10;
  }

  // Returns a copy, so a result can be kept while the next text is compiled.
  std::vector<int> words() {
    const View<int> list = view(ks, ks.code.words);
    return {list.data(), list.data() + ks.code.words.count};
  }

  /// Names of the operations and their one-word operands, without line marks.
  std::string listing() {
    std::string text;
    const std::vector<int> list = words();
    for (const Instruction& i : Instructions(list, 1, static_cast<int>(list.size()))) {
      if (i.op == Op::LINEMARK) continue;
      text += (text.empty() ? "" : " ") + std::string(operationOf(i.op).name);
      // Targets are positions of words counted from 1, hence the -1. A jump may lead just behind
      // the last word, where no operation stands, and shows as "end".
      if (operationOf(i.op).operands == Operands::Jump)
        text += ">" + (i.target() > static_cast<int>(list.size())
                           ? "end"
                           : std::string(operationOf(list[i.target() - 1]).name));
      else if (operationOf(i.op).operands == Operands::Number)
        text += " " + std::to_string(static_cast<int>(i.number()));
      else
        for (int operand : i.operands) text += " " + std::to_string(operand);
    }
    return text;
  }
};

// Numbers take two words, the lower half first: 0 and 1074266112 (hex 40080000) are the double 3.
// The words -16 1 and -16 2 mark the lines. The right side is subtracted from the left, so X+Y<=4
// becomes X + Y - 4 with ENDROW 1 for <=, while MAX ends with ENDROW 2.
TEST_F(Statements, ScalarModelCompilesToTheseWords) {
  ASSERT_EQ(compile({"MAX=3*X+2*Y;", "X+Y<=4;", "END"}), 0);
  EXPECT_EQ(words(),
            (std::vector<int>{-1, -16, 1,   1, 0, 1074266112, 2, 1, 33, 1, 0, 1073741824, 2,  2, 33, 31, 0,
                              2,  -1,  -16, 2, 2, 1,          2, 2, 31, 1, 0, 1074790400, 32, 0, 1}));
}

// Declarations that the statements of a test are about: a set S of 3 members with an attribute X, and L over
// S x S.
const char* const SETS = "SETS: S/A,B,C/: X, Y; L(S,S): W; ENDSETS";

// GETNEXT takes the next member and jumps to POPSET when none is left; the GOTO at the end of the
// body leads back to it. A condition adds IFGOTO, which goes straight to the next member if the
// condition fails. An attribute without an index, like the last X of the second text, uses the
// index of the loop.
TEST_F(Statements, LoopsJumpToTheirMembers) {
  ASSERT_EQ(compile({"SETS: S/A,B,C/: X; ENDSETS", "@FOR(S(I): X(I) <= 1);", "END"}), 0);
  EXPECT_EQ(listing(),
            "BEGFOR SETUP 1 GETNEXT>POPSET BEGROW BEGSUBSCR PUSHX 1 ENDSUBSCR PUSHS 1 1 PUSHN 1 SUB ENDROW 1 "
            "GOTO>GETNEXT POPSET ENDFOR");

  ASSERT_EQ(compile({SETS, "@SUM(S(I) | X(I) #GT# 0: X) <= 9;", "END"}), 0);
  EXPECT_EQ(
      listing(),
      "BEGROW PUSHZ 1 SETUP 1 GETNEXT>POPSET BEGCND BEGSUBSCR PUSHX 1 ENDSUBSCR PUSHS 1 1 PUSHN 0 CMPGT "
      "ENDCND "
      "IFGOTO>GETNEXT BEGSUBSCR PUSHX 1 ENDSUBSCR PUSHS 1 1 ADD GOTO>GETNEXT POPSET NOP ) 44 PUSHN 9 SUB "
      "ENDROW 1");
}

// The same mistake can have different messages, depending on what came before: the second
// semicolon in @SUM(S: X; Z) gives 15 at the start of a row but 12 after "1 <=". Names declared
// twice share 37, whether they belong to sets or rows, and a wrong number of arguments gives 23.
TEST_F(Statements, MistakesHaveTheirMessages) {
  const struct {
    const char* text;
    int message;
  } cases[] = {
      {"X + Y <= 4 X <= 3;", 11},
      {"X = (1 + 2;", 12},
      {"X + Y;", 15},
      {"X = 1 = 2;", 22},
      {"SETS: S/A/: X; ENDSETS @SUM(S: X; Z) <= 5;", 15},
      {"SETS: S/A/: X; ENDSETS 1 <= @SUM(S: X; Z) <= 5;", 12},
      {"SETS: S/A/: X; ENDSETS CALC: @FOR(S: X = 1; ENDCALC", 12},
      {"Z = @POW(X);", 23},
      {"Z = @DUAL(X);", 83},
      {"Z = @PI(3);", 23},
      {"Z = 3);", 207},
      {"SETS: S/A,B/: X; T(S,S)/A/; ENDSETS", 40},
      {"SETS: S/A,B/; S/C/; ENDSETS", 37},
      {"SETS: S/A,B/; T(S)/C/; ENDSETS", 39},
      {"SETS: S/A,B,C/: X; ENDSETS DATA: X = 1 2; ENDDATA", 29},
      {"SETS: S/A,B,C/: X; ENDSETS DATA: X = 1 2 3; X = 1 2 3; ENDDATA", 214},
      {"SETS: S: X; ENDSETS DATA: X = ; X = 3; ENDDATA", 29},
      {"SETS: S/A/: X; ENDSETS CALC: @WRITE(@SUM(S: @WRITE(2))); ENDCALC", 11},
      {"SETS: S/A/: X; ENDSETS MIN = @MAX(S: @GIN(X));", 11},
      {"SETS: S/A,B,C/: X; ENDSETS X <= 3;", 21},
      {"SETS: S/A,B,C/: X; ENDSETS @FOR(S(I): X(I));", 15},
      {"SETS: S/A,B,C/: X; ENDSETS @FOR(S(I,J): X(I) <= 3);", 26},
      {"SETS: S/A,B,C/: X; ENDSETS @FOR(T(I): X(I) <= 3);", 24},
      {"X <= 3 [R];", 11},
      {"[R] X <= 3; [R] Y <= 3;", 37},
      {"@GIN(X) <= 3;", 22},
      {"@GIN(X) + 3;", 11},
      {"CALC: @WRITE(X) + 2; ENDCALC", 11},
      {"CALC: @RELEASE(X) = X; ENDCALC", 11},
      {"@IFC(X: Y = 1;);", 244},
      {"CALC: @BREAK; ENDCALC", 260},
      {"CALC: @IFC(X, Y: Z = 1;); ENDCALC", 23},
      {"CALC: @WHILE(X); ENDCALC", 44},
      {"CALC: X = @TEXT('F') + 1; ENDCALC", 11},
      {"CALC: @TEXT('F') = UNKNOWN; ENDCALC", 35},
      {"Y = 1; @TEXT('F') = X;", 281},
      {"SETS: S/A/; ENDSETS DATA: @OLE('F', 'A', 'B') = @WRITEFOR(S(I): I); ENDDATA", 33},
      {"SETS: S/A/; ENDSETS DATA: @ODBC('F', 'T', 'A') = @WRITEFOR(S(I): I, I); ENDDATA", 45},
      {"SETS: S/A/; ENDSETS CALC: @OLE('F', 'A', 'B') = @WRITEFOR(S(I): I); ENDCALC", 33},
      {"SETS: S/A/; ENDSETS CALC: @ODBC('F', 'T', 'A') = @WRITEFOR(S(I): I); ENDCALC", 84},
      {"CALC: X <= 3; ENDCALC", 225},
      {"CALC: @IFC(X: Y = 1; ENDCALC", 245},
      {"SUBMODEL S: X <= 3; ENDSUBMODEL SUBMODEL S: ENDSUBMODEL", 248},
  };
  for (const auto& c : cases) EXPECT_EQ(compile({c.text, "END"}), c.message) << c.text;
}

// Tries functions with one, two and no arguments in 13 places, which makes 39 texts. The places
// differ in what the parser expects there, for instance the start of a row, a condition of a set
// or an argument of another function.
TEST_F(Statements, FunctionsStandWhereverAValueMay) {
  const struct {
    std::string before, behind;
  } places[] = {
      {"", " <= X;"},
      {"MODEL: ", " <= X;"},
      {"[R] ", " <= X;"},
      {"MIN = ", ";"},
      {"X = -", ";"},
      {"X = 2 * ", ";"},
      {"X = @EXP(", ");"},
      {"X = @MOD(1, ", ");"},
      {"SETS: S/A/; ENDSETS @FOR(S: ", " <= X);"},
      {"SETS: S/A/; ENDSETS X = @SUM(S(I) | ", ": 1);"},
      {"SETS: S/A/; T(S) | ", "; ENDSETS"},
      {"CALC: @SET('TIMLIM', ", "); ENDCALC"},
      {"CALC: @IFC(1: X = 1; @ELSE X = ", "); ENDCALC"},
  };
  for (const std::string function : {"@EXP(1)", "@PSMSTCDF(1.5, 1)", "@STMNOW()"})
    for (const auto& [before, behind] : places)
      EXPECT_EQ(compile({before + function + behind, "END"}), 0) << before << function << behind;
}

// The depth of brackets ends at 192. Loops have two limits: 32 nested loops over S, with one index
// each, give message 18, while 25 loops over L need 50 indexes and give 17 although they are
// fewer.
TEST_F(Statements, NestingHasItsLimits) {
  const auto repeated = [](int n, const std::string& text) {
    std::string all;
    while (n-- > 0) all += text;
    return all;
  };
  EXPECT_EQ(compile({"X = " + repeated(192, "(") + "1" + repeated(192, ")") + ";", "END"}), 0);
  EXPECT_EQ(compile({"X = " + repeated(193, "(") + "1" + repeated(193, ")") + ";", "END"}), 14);
  EXPECT_EQ(compile({SETS, repeated(32, "@FOR(S: ") + "X(1) = 1" + repeated(32, ")") + ";", "END"}), 18);
  EXPECT_EQ(compile({SETS, repeated(25, "@FOR(L: ") + "X(1) = 1" + repeated(25, ")") + ";", "END"}), 17);
  EXPECT_EQ(
      compile({"CALC: " + repeated(64, "@IFC(1: ") + "X = 1" + repeated(64, ";)") + "; ENDCALC", "END"}),
      241);
}

// TITLE, MODEL, END, DATA and MAX are keywords only as whole words. Small letters are equal to
// capitals, so titles is the variable TITLES and max starts the objective, which leaves five
// variables. After a real TITLE the text up to the semicolon is skipped, and only X is counted.
TEST_F(Statements, NamesMayBeginLikeKeywords) {
  ASSERT_EQ(compile({"TITLES = 1; MODEL1 = 2; ENDX = 3; DATAX = 4; MAXI = 5; max = titles;", "END"}), 0);
  EXPECT_EQ(ks.vars.scalarCount, 5);
  EXPECT_EQ(compile({"TITLE A plan; X = 1;", "END"}), 0);
  EXPECT_EQ(ks.vars.scalarCount, 1);
}

TEST_F(Statements, IndexNamesOfEnclosingLoopsTieTheInnerLoop) {
  const std::vector<std::string> text = {SETS, "@FOR(S(I): @SUM(L(I,J): W(I,J)) <= 1);", "END"};
  integerOption(ks, opt::LOOPOP) = 0;
  ASSERT_EQ(compile(text), 0);
  EXPECT_EQ(
      listing(),
      "BEGFOR SETUP 1 GETNEXT>POPSET BEGROW PUSHZ 1 SETUP 2 GETNEXT>POPSET BEGCND PUSHX 1 PUSHX 2 CMPEQ "
      "ENDCND "
      "IFGOTO>GETNEXT BEGSUBSCR PUSHX 2 PUSHX 3 ENDSUBSCR PUSHS 1 2 ADD GOTO>GETNEXT POPSET NOP ) 44 PUSHN 1 "
      "SUB ENDROW 1 GOTO>GETNEXT POPSET ENDFOR");
  integerOption(ks, opt::LOOPOP) = 1;
  ASSERT_EQ(compile(text), 0);
  EXPECT_EQ(
      listing(),
      "BEGFOR SETUP 1 GETNEXT>POPSET BEGROW PUSHZ 1 SETUP 1 GETNEXT>POPSET BEGCND STOPGEN PUSHX 1 PUSHX 2 "
      "BEGINGEN IN 2 ENDCND IFGOTO>GETNEXT BEGSUBSCR PUSHX 1 PUSHX 2 ENDSUBSCR PUSHS 1 2 ADD GOTO>GETNEXT "
      "POPSET NOP ) 44 PUSHN 1 SUB ENDROW 1 GOTO>GETNEXT POPSET ENDFOR");
}

// A has only 2 of the 400 possible pairs. Going through its members takes 20 * 2 = 40 steps and
// trying each J would take 20 * 20 = 400, so the code must stay the same with LOOPOP = 1.
TEST_F(Statements, TiedLoopsOverSparseSetsNeverTryOutAllTuples) {
  const std::vector<std::string> text = {"SETS: N/1..20/; A(N,N)/1 2, 3 4/: F; ENDSETS",
                                         "@FOR(N(I): @SUM(A(I,J): F(I,J)) <= 1);", "END"};
  integerOption(ks, opt::LOOPOP) = 0;
  ASSERT_EQ(compile(text), 0);
  const std::string asWritten = listing();
  integerOption(ks, opt::LOOPOP) = 1;
  ASSERT_EQ(compile(text), 0);
  EXPECT_EQ(listing(), asWritten);
}

// @BREAK becomes a GOTO behind the loop. The GOTO after it belongs to @IFC and skips the @ELSE
// part, leading to the GOTO that returns to the condition of @WHILE. Texts are stored as their
// length and then four characters per word, the first in the lowest byte: TERSEO is 6, 1397900628
// for TERS and 20293 for EO.
TEST_F(Statements, CalculationSectionsBranchAndRepeat) {
  ASSERT_EQ(compile({"CALC: I = 0;", "@WHILE(I #LT# 3: I = I + 1; @IFC(I #EQ# 2: @BREAK; @ELSE K = I;););",
                     "@SOLVE(); @SET('TERSEO', 1); @WRITE('A', I); ENDCALC", "END"}),
            0);
  EXPECT_EQ(
      listing(),
      "BEGROW PUSHV 1 PUSHN 0 SUB ENDROW 0 BEGCND PUSHV 1 PUSHN 3 CMPLT ENDCND IFGOTO>LINEMARK "
      "BEGROW PUSHV 1 PUSHV 1 PUSHN 1 ADD SUB ENDROW 0 BEGCND PUSHV 1 PUSHN 2 CMPEQ ENDCND IFGOTO>PUSHV "
      "GOTO>LINEMARK GOTO>GOTO PUSHV 2 PUSHV 1 SUB ENDROW 0 GOTO>BEGCND SOLVE 0 BEGROW PUSH STR 6 1397900628 "
      "20293 PUSHN 1 SET 2 ENDROW 4 BEGROW PUSH STR 1 65 PUSHV 1 WRITE 2");
}

// An omitted target keeps its place through PUSHDEFARG and is counted: X(2), , K gives READLN
// three targets. In @RANK the minus before X is kept as a negative word behind the attribute's
// number, so Y is 2 4 and -X is 1 -4.
TEST_F(Statements, TransfersNameWhatTheyReadAndWrite) {
  const struct {
    const char* text;
    const char* listing;
  } cases[] = {
      {"X, K = @READLN('A');", "PSHATREF 1 PUSHV 1 PUSH STR 1 65 READLN 0 2 1"},
      {"X(2), , K = @READLN();",
       "BEGSUBSCR PUSHN 2 ENDSUBSCR PUSHS 1 1 PUSHDEFARG PUSHV 1 PUSHDEFARG READLN 0 3 1"},
      {"X = @RANK(Y, -X);", "PSHATREF 1 RANK 2 2 4 1 -4"},
      {"S = 1..K;", "PSHSTREF 1 ITERATESET 1 1 49 1 75"},
      {"@TEXT('F') = X, @DUAL(Y);", "PUSH STR 1 70 TEXT 1 1 2 1 4 2 5"},
      {"@TEXT('F') = @WRITE(1);", "PUSH STR 1 70 TEXT 1 1 0 PUSHN 1 WRITE 1 BEGROW"},
      {"@OLE('F','R') = @SPMEAN(K);", "PUSH STR 1 70 PUSH STR 1 82 OLE 1 2 0 PUSHV 1 SPMEAN WRITE 1 BEGROW"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(compile({SETS, "CALC:", c.text, "ENDCALC", "END"}), 0) << c.text;
    EXPECT_EQ(listing(), std::string("BEGROW ") + c.listing);
  }
}

TEST_F(Statements, DataGoStraightIntoTheVariables) {
  // Looks up an element through its set: the slot depends on the set, the place of the attribute
  // among those of the set, counted from 1, and the member.
  const auto values = [&](int attribute, int members) {
    std::vector<double> found;
    const int set = at(ks, ks.sets.attributeOwner, attribute);
    for (int m = 1; m <= members; ++m)
      found.push_back(at(ks, ks.vars.variableValue,
                         elementSlot(ks, set, attribute - at(ks, ks.sets.firstAttribute, set) + 1, m)));
    return found;
  };
  using Values = std::vector<double>;
  // Values of several attributes come member by member, so X gets 1, 2, -3 and Y gets 10, 20, 30.
  // A single value, as for W, fills all 9 members.
  ASSERT_EQ(compile({SETS, "DATA: X, Y = 1 10 2 20 -3 30; W = 7; ENDDATA", "END"}), 0);
  EXPECT_EQ(values(1, 3), (Values{1, 2, -3}));
  EXPECT_EQ(values(2, 3), (Values{10, 20, 30}));
  EXPECT_EQ(values(3, 9), Values(9, 7));

  // S gets its members from the data, each followed by its X; a member's name may begin with a
  // digit. T has no members yet, so the three values of Z give it three.
  ASSERT_EQ(
      compile({"SETS: S: X; T: Z; L(S,T): W; ENDSETS", "DATA: S, X = 1A 1 B 2; Z = 5 6 7; ENDDATA", "END"}),
      0);
  EXPECT_EQ(values(1, 2), (Values{1, 2}));
  EXPECT_EQ(values(2, 3), (Values{5, 6, 7}));

  // Each member of S is followed by its W for P and Q, so the data form a table with one row for
  // each member of S.
  ASSERT_EQ(compile({"SETS: S; T/P,Q/; L(S,T): W; ENDSETS", "DATA: S, W = A 1 2 B 3 4; ENDDATA", "END"}), 0);
  EXPECT_EQ(values(1, 4), (Values{1, 2, 3, 4}));
}

// The sets are numbered 1 to 5 as declared. The range FRI..MON runs over the end of the week and
// has 4 members.
TEST_F(Statements, DerivedMembersAndConditions) {
  ASSERT_EQ(
      compile({"SETS: S/A,B,C/; T(S,S)/A,B C,A/: X; U(S,S) | &1 #LT# &2: Y; R/1..4/; M/FRI..MON/; ENDSETS",
               "END"}),
      0);
  EXPECT_EQ(memberCount(ks, 2), 2);
  EXPECT_EQ(memberCount(ks, 4), 4);
  EXPECT_EQ(memberCount(ks, 5), 4);
  // Declarations leave nothing in the main code; the condition of U is kept in a list of its own.
  EXPECT_TRUE(words().empty());
  const int first = at(ks, ks.sets.firstConditionWord, 3);
  // The start for set 4 is also the end for set 3, so the condition &1 #LT# &2 takes five words.
  EXPECT_EQ(at(ks, ks.sets.firstConditionWord, 4) - first, 5);
  EXPECT_EQ(at(ks, ks.sets.conditionWords, first), static_cast<int>(Op::PUSH_ATX));
}

}  // namespace
