/*
 * Checks how calculation sections exchange data with text files and with the host's memory, and
 * what a workbook range is called when its name is left out. The function run() puts the
 * statements behind a fixed group of sets and returns what they print or the number of the
 * message. Tests of one file share the path in PATH, so what one call writes can be read by the
 * next or by contents().
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/engine/test_host.h"
#include "tests/own_folder.h"

// Text files and the host's memory in calculation sections.

using namespace karst;

namespace {

const std::string PATH = ownFolder() + "data.txt";

std::string contents() {
  std::ifstream file(PATH);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// What the statements print, or the number of the message that ends them. FILE stands for the data file.
std::string run(std::string statements, const std::string& data = "") {
  // Without data the file stays as the last call left it, which the writing tests rely on.
  if (!data.empty()) std::ofstream(PATH) << data;
  // The search starts again from the front after each replacement, so the path itself must not
  // contain FILE.
  for (std::size_t at; (at = statements.find("FILE")) != statements.npos;)
    statements.replace(at, 4, "'" + PATH + "'");
  // N and R have no members yet and get them from the data. D follows from R and C, while L takes
  // the pairs it is given.
  const std::string sets =
      "SETS:\rP /A B/: X, Y;\rN: U, V;\rS /1..3/: T;\rC /C1 C2/;\rR;\rD(R,C): M;\rL(P,P);\rENDSETS\r";
  const std::string printed = test::calculate(sets, statements);
  // Warnings come first; what the statements printed follows the last double slash.
  if (printed.starts_with("/  Warning")) return printed.substr(printed.rfind("//") + 2);
  return printed.starts_with('[') ? printed.substr(0, printed.find('/')) : printed;
}

struct Reading {
  const char *data, *statements, *printed;
};

TEST(TextFiles, AreReadValueByValue) {
  // Several attributes take turns: 1 10 2 20 gives X 1 and 2, Y 10 and 20. A remark runs from ! to
  // the next semicolon, even across lines, and a sign may stand apart from its number. Three
  // values for U create members 1 to 3 of N. A blank in a quoted name becomes an underscore.
  const Reading cases[] = {
      {"1 2 3 4", "T = @TEXT(FILE); @WRITEFOR(S(I): T(I), ',');", "1,2,3,"},  // more than the model needs
      {"1,2\t3\r\n", "T = @TEXT(FILE); @WRITEFOR(S(I): T(I), ',');", "1,2,3,"},
      {"- 1.5e1 +2 ! two;\n! none\n ; .5", "T = @TEXT(FILE); @WRITEFOR(S(I): T(I), ',');", "-15,2,0.5,"},
      {"1 10\n2 20", "X, Y = @TEXT(FILE); @WRITEFOR(P(I): X(I), ',', Y(I), ',');", "1,10,2,20,"},
      {"5 6 7", "U = @TEXT(FILE); @WRITEFOR(N(I): N(I), '=', U(I), ',');", "1=5,2=6,3=7,"},
      {"'New York' 1\n2b,2", "N, V = @TEXT(FILE); @WRITEFOR(N(I): N(I), '=', V(I), ',');",
       "NEW_YORK=1,2B=2,"},
      {"A B,,B A", "L = @TEXT(FILE); @WRITEFOR(L(I,J): P(I), P(J), ',');", "AB,BA,"},
      {"X 1 2\nY 3 4", "R, M = @TEXT(FILE); @WRITEFOR(D(I,J): R(I), C(J), M(I,J), ',');",
       "XC11,XC22,YC13,YC24,"},
      {"7 8", "A, B = @TEXT(FILE); @WRITE(A, B);", "78"},
  };
  for (const Reading& c : cases) EXPECT_EQ(run(c.statements, c.data), c.printed) << c.data;
}

TEST(TextFiles, AreReadPieceByPiece) {
  // READLN takes lines, 2.7 counting as 2, and READRM takes what comes before the given word in
  // either case. The next read goes on from there, also when the file isn't named again. The word
  // must stand alone: WEEKEND and ENDIVE are names, and E N D isn't END.
  const Reading cases[] = {
      {"1\n2\n3\n4", "X = @READLN(FILE, 2.7); Y = @READLN(, 2); @WRITE(X(1), X(2), Y(1), Y(2));", "1234"},
      {"1 2 9\n3 4", "X = @READLN(FILE); Y = @READLN(FILE); @WRITE(X(1), X(2), Y(1), Y(2));", "1234"},
      {"1, 2, END, 3, 4, END", "X = @READRM(FILE,'end'); Y = @READRM(FILE,'end'); @WRITE(X(2), Y(1), Y(2));",
       "234"},
      {"1 2 E N D,END 3\n4\nend", "X = @READRM(FILE,'end'); Y = @READRM(,'end'); @WRITE(X(2), Y(1), Y(2));",
       "234"},
      {"WEEKEND ENDIVE END X", "N = @READRM(FILE,'end'); @WRITEFOR(N(I): N(I), ',');", "WEEKEND,ENDIVE,"},
      {"1 2 3 END 4 5 END", "X = @READRM(FILE,'END');", "[29]"},
  };
  for (const Reading& c : cases) EXPECT_EQ(run(c.statements, c.data), c.printed) << c.data;
}

TEST(TextFiles, ThatDontFitAreRefused) {
  // Three values can't be shared out between U and V, and the row of Y lacks one for M. P already
  // has its members, Q isn't one of them, and X and T belong to different sets. An open quote, a
  // word among numbers and an empty place between commas are refused too.
  const Reading cases[] = {
      {"1 2", "T = @TEXT(FILE);", "[29]"},
      {"1 2 3\n4", "T = @TEXT(FILE);", "[29]"},
      {"1 2 3\n4 5", "T = @TEXT(FILE);", "[59]"},
      {"1,,2 3", "T = @TEXT(FILE);", "[57]"},
      {"1 two 3", "T = @TEXT(FILE);", "[57]"},
      {"1 2 3", "U, V = @TEXT(FILE);", "[156]"},
      {"'A 1", "N, U = @TEXT(FILE);", "[57]"},
      {"A 1", "P, X = @TEXT(FILE);", "[154]"},
      {"A Q", "L = @TEXT(FILE);", "[159]"},
      {"1 2 3 4 5", "X, T = @TEXT(FILE);", "[16]"},
      {"1 2 3", "X, Z = @TEXT(FILE);", "[16]"},
      {"1", "X = @TEXT('no such file');", "[55]"},
      {"1", "X = @TEXT();", "[55]"},
      {"1", "X = @READLN(FILE, 1, 2);", "[375]"},
      {"X 1 2\nY 3", "R, M = @TEXT(FILE);", "[156]"},
  };
  for (const Reading& c : cases) EXPECT_EQ(run(c.statements, c.data), c.printed) << c.statements << c.data;
}

TEST(TextFiles, AreWrittenWholeOrNotAtAll) {
  // The first statement replaces the old text, the one with 'a' appends to it.
  run("@TEXT(FILE) = @WRITE('X=', 3.5, @NEWLINE(1)); @TEXT(FILE,'a') = @WRITEFOR(P(I): P(I), ';');", "old");
  EXPECT_EQ(contents(), "X=3.5\nA;B;");
  run("X(1) = 1; X(2) = -0.25; @TEXT(FILE) = P, X;");
  EXPECT_EQ(contents(), " A        1.000000\n B      -0.2500000\n");
  // X has two members and T three, so they can't stand side by side. The file must still hold the
  // text of the run before, as the last check shows.
  EXPECT_EQ(run("@FOR(P: X = 1); @FOR(S: T = 1); @TEXT(FILE) = X, T;"), "[166]");
  // This device reports a full disk on each write.
  EXPECT_EQ(run("@FOR(P: X = 1); @TEXT('/dev/full') = X;"), "[195]");
  EXPECT_EQ(run("@FOR(P: X = 1); @TEXT('/no such folder/file') = X;"), "[7]");
  EXPECT_EQ(contents(), " A        1.000000\n B      -0.2500000\n");
}

TEST(TextFiles, TakeTables) {
  // The flag for appending works in capitals too.
  run("@FOR(P: X = 2); @TEXT(FILE) = @TABLE(X); @TEXT(FILE, 'A') = @TABLE(P);");
  EXPECT_EQ(contents(), "   A  2.000000\n   B  2.000000\n   A X\n   B X\n");
}

TEST(TextFiles, AreReadBackInTheSameRun) {
  // The first read has taken 1 2 and stands before 3 4 when the file is written anew. The second
  // must start over with the new text, one value to a line, instead of going on in the old one.
  EXPECT_EQ(run("X = @READLN(FILE); @TEXT(FILE) = X; Y = @READLN(FILE,2); @WRITE(Y(1), Y(2));", "1 2\n3 4"),
            "12");
}

TEST(Workbooks, ARangeLeftOutIsCalledLikeTheSet) {
  const std::string workbook = TESTS "/spreadsheet/calc.xlsx";
  const std::string printed =
      test::calculate("SETS: P/A/; Q/B/; PAIR(P, Q)/@OLE('" + workbook + "', 'CITY', '')/; ENDSETS\r", "");
  // The empty range name is replaced by the name of the set, PAIR, which the workbook doesn't
  // have; so the message shows which name was looked for.
  EXPECT_TRUE(printed.starts_with("[53]/  Unable to locate range name: PAIR/")) << printed;
}

TEST(HostMemory, GivesAndTakesArrays) {
  const auto arrays = [](const std::string& statements) {
    std::string printed = run(statements);
    // What the host received follows what was printed, so a row can expect both a message and an
    // array.
    return printed + test::host.sent;
  };
  // One address for two attributes mixes their values, 1 3 2 4; an address for each keeps them
  // apart. Reading from one address takes turns in the same way. When the second address is
  // refused, the first array has already been sent. Names are sent with a line end after each.
  const Reading cases[] = {
      {"", "X(1) = 1; X(2) = 2; Y(1) = 3; Y(2) = 4; @POINTER(3) = X, Y;", "3: 1 3 2 4;"},
      {"", "X(1) = 1; X(2) = 2; Y(1) = 3; Y(2) = 4; @POINTER(3, 4) = X, Y;", "3: 1 2;4: 3 4;"},
      {"", "@POINTER(5) = P;", "5: A\nB\n;"},
      {"", "X, Y = @POINTER(1); @WRITE(X(1), X(2), Y(1), Y(2));", "1324"},
      {"", "X = @POINTER(1); @WRITE(X(1), X(2));", "12"},
      {"", "X(1) = 1; X(2) = 1; @POINTER(3, 99) = X, X;", "[107]3: 1 1;"},  // the second one is refused
      {"", "@FOR(P: X = 1); @POINTER(2.5) = X;", "[107]"},
      {"", "@FOR(P: X = 1); @POINTER(1, 2) = X, X, X;", "[144]"},
      {"", "@FOR(P: X = 1); @POINTER(1) = P, X;", "[283]"},
      {"", "X = @POINTER(0);", "[144]"},
      {"", "X = @POINTER(98);", "[163]"},
      {"", "X, Z = @POINTER(1);", "[143]"},
  };
  for (const Reading& c : cases) EXPECT_EQ(arrays(c.statements), c.printed) << c.statements;
}

TEST(HostMemory, NamesTheMembersOfSets) {
  struct Case {
    std::vector<std::string> names;
    const char *sections, *printed;
  };
  const std::string show = "@WRITEFOR(S(I): S(I), ',');";
  // Empty names are skipped, and two dots between A and C fill in B. Three names don't make up
  // pairs for a set over P and P. An address has to be a whole number.
  const Case cases[] = {
      {{"New York", "", "New Jersey"}, "SETS:\rS /@POINTER(1)/: X;\rENDSETS\r", "NEW_YORK,NEW_JERSEY,"},
      {{"A", "..", "C"}, "SETS:\rS /@POINTER(1)/: X;\rENDSETS\r", "A,B,C,"},
      {{"A", "B"}, "SETS:\rS: X;\rENDSETS\rDATA:\rS = @POINTER(1);\rENDDATA\r", "A,B,"},
      {{"A", "B", "A"}, "SETS:\rP /A B/;\rS(P,P) /@POINTER(1)/;\rENDSETS\r", "[163]"},
      {{}, "SETS:\rS /@POINTER(1)/: X;\rENDSETS\r", "[284]"},
      {{"A"}, "SETS:\rS /@POINTER(1.5)/: X;\rENDSETS\r", "[144]"},
  };
  for (const Case& c : cases) {
    const std::string printed = test::calculate(c.sections, show, c.names);
    EXPECT_EQ(printed.substr(0, printed.find('/')), c.printed) << c.sections;
  }
}

}  // namespace
