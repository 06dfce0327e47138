/*
 * Runs chart statements against a host that writes down each call, and compares the record with
 * the expected text. The function chart() puts the statement behind a fixed small model and
 * returns the calls followed by what was printed, or by the number of the message. The tables go
 * through series of values, faulty statements, curves computed by procedures and charts requested
 * by name; the tests at the end let the host or the procedure fail.
 */
#include <gtest/gtest.h>

#include "tests/engine/recording_charts.h"
#include "tests/engine/test_host.h"

// Chart statements of calculation sections: what the host is told to draw.

using namespace karst;

namespace {

/// The host's calls, then what was printed or the number of the message.
std::string chart(const std::string& statement, const std::string& refused = "") {
  // L has no value for WALL, which reaches the host as nan. P and Q run through the tasks of ANN,
  // then those of BOB. SQUARE serves a curve with Y and a surface with Z; BROKEN fails where X
  // isn't positive.
  const std::string sets =
      "SETS:\rS /M1 M2/: A, B, C, D, E;\rR /ANN BOB/;\rT /DIG WALL ROOF/: L;\rRT(R,T): P, Q;\r"
      "SS(S,S): F;\rRTT(R,T,T): G, H;\rENDSETS\r"
      "DATA:\rA = 1 2;\rL = 7, , 9;\rB = 3 4;\rC = 5 6;\rD = 1 2;\rE = 2 1;\rP = 1 2 3 4 5 6;\rQ = 11 12 13 "
      "14 15 16;\rF "
      "= 1 2 3 4;\r"
      "RTT, G, H = ANN DIG WALL 1 2  BOB WALL ROOF 3 5;\rENDDATA\r"
      "PROCEDURE SQUARE:\rY = X * X;\rZ = X * W;\rENDPROCEDURE\r"
      "PROCEDURE BROKEN:\rY = @LOG(X);\rENDPROCEDURE\r";
  test::RecordingCharts charts;
  // The name of the call that the host turns down; empty for none.
  charts.refused = refused;
  const std::string printed = test::calculate(sets, statement, {}, &charts);
  // A message begins with its number in brackets; its text after the first slash is dropped.
  return charts.calls + (printed.starts_with('[') ? printed.substr(0, printed.find('/')) : printed);
}

// In the calls, DATA holds the values of the objects one after another and OBJECTS the number of
// objects, then for each value the object it belongs to. GROUPS holds the bounds of the series: 0
// 3 4 puts objects 1 to 3 into the first series and object 4 into the second.
struct Drawing {
  const char *statement, *calls;
};

class ChartStatements : public testing::TestWithParam<Drawing> {};

TEST_P(ChartStatements, TellTheHostWhatToDraw) {
  EXPECT_EQ(chart(GetParam().statement), GetParam().calls) << GetParam().statement;
}

// Some kinds rearrange their values. SPACETIME splits RTT into places: G is 1 3, the first places
// DIG WALL are 1 2, H is 2 5, the second places WALL ROOF are 2 3, and ones fill the fifth object.
// GANTT sends rows of running number, task, P and Q: 4 1 4 14 is BOB's DIG. Stacked bars go task
// by task, so P becomes 1 4 2 5 3 6. A negative number of bins becomes 0.
constexpr Drawing SERIES[] = {
    {"@CHARTBAR('T','X','Y','L1',A,'L2',B);",
     "CREATE/TITLE T/X X/Y Y/TYPE BAR/DATA 1 2 3 4/OBJECTS 2: 1 1 2 2/GROUPS 0 1 2/LEGENDS 2: L1;L2;/"
     "LABELS 2: M1;M2;/SHOW/"},
    {"@CHARTLINE(A);",
     "CREATE/X/Y/Z/TYPE LINE/DATA 1 2/OBJECTS 1: 1 1/GROUPS 0 1/LEGENDS 1: A;/LABELS 2: M1;M2;/SHOW/"},
    {"@CHARTLINE(L);",
     "CREATE/X/Y/Z/TYPE LINE/DATA 7 nan 9/OBJECTS 1: 1 1 1/GROUPS 0 1/LEGENDS 1: L;/LABELS 3: DIG;WALL;ROOF;/"
     "SHOW/"},
    {"@CHARTPIE('none',,A);",
     "CREATE/TITLE/TYPE PIE/DATA 1 2/OBJECTS 1: 1 1/GROUPS 0 1/LEGENDS 1: A;/LABELS 2: M1;M2;/SHOW/"},
    {"@CHARTHISTO('T',,'Y','L',-5,A);",
     "CREATE/TITLE T/Y Y/TYPE HISTO/BINS 0/DATA 1 2/OBJECTS 1: 1 1/GROUPS 0 1/LEGENDS 1: L;/SHOW/"},
    {"@CHARTSCATTER(A,B);",
     "CREATE/X/Y/Z/TYPE SCATTER/X X/Y Y/DATA 1 2 3 4/OBJECTS 2: 1 1 2 2/GROUPS 0 2/LEGENDS 1: A,B;/SHOW/"},
    {"@CHARTBUBBLE('T','X','Y','L',A,B,C,'M',A);",
     "CREATE/TITLE T/X X/Y Y/TYPE BUBBLE/DATA 1 2 3 4 5 6 1 2/OBJECTS 4: 1 1 2 2 3 3 4 4/GROUPS 0 3 4/"
     "LEGENDS 2: L;M;/SHOW/"},
    {"@CHARTSURFACE('T','X','Y','Z','L',A,B,C);",
     "CREATE/TITLE T/X X/Y Y/TYPE SURFACE/Z Z/X A/Y B/Z C/DATA 1 2 3 4 5 6/OBJECTS 3: 1 1 2 2 3 3/GROUPS 0 3/"
     "LEGENDS 1: L;/SHOW/"},
    {"@CHARTTORNADO(2.5,A,B);",
     "CREATE/X/Y/Z/TYPE TORNADO/BASE 2.5/DATA 1 2 3 4/OBJECTS 2: 1 1 2 2/GROUPS 0 2/LEGENDS 2: High;Low;/"
     "LABELS 2: M1;M2;/SHOW/"},
    {"@CHARTNETARC('T','X','Y','L',F,F,F,F);",
     "CREATE/TITLE T/X X/Y Y/TYPE NETARC/DATA 1 2 3 4 1 2 3 4 1 2 3 4 1 2 3 4 1 1 1 1/"
     "OBJECTS 5: 1 1 1 1 2 2 2 2 3 3 3 3 4 4 4 4 5 5 5 5/GROUPS 0 5/LEGENDS 1: L;/"
     "LABELS 8: M1;M1;M2;M2;M1;M2;M1;M2;/SHOW/"},
    {"@CHARTNETNODE('T','X','Y','L',A,B,D,E,D,'M',A,B,P,P);",
     "CREATE/TITLE T/X X/Y Y/TYPE NETNODE/"
     "DATA 1 2 3 4 1 2 2 1 1 2 1 2 3 4 1 2 3 4 5 6 1 2 3 4 5 6 1 1 1 1 1 1/"
     "OBJECTS 10: 1 1 2 2 3 3 4 4 5 5 6 6 7 7 8 8 8 8 8 8 9 9 9 9 9 9 10 10 10 10 10 10/GROUPS 0 5 10/"
     "LEGENDS 2: L;M;/LABELS 4: M1;M2;M1;M2;/SHOW/"},
    {"@CHARTSPACETIME('T','X','Y','L',RTT,G,H);",
     "CREATE/TITLE T/X X/Y Y/TYPE SPACETIME/DATA 1 3 1 2 2 5 2 3 1 1/OBJECTS 5: 1 1 2 2 3 3 4 4 5 5/GROUPS 0 "
     "5/"
     "LEGENDS 1: L;/PLACES 3: DIG;WALL;ROOF;/SHOW/"},
    {"@CHARTGANTT(P,Q);",
     "CREATE/TYPE GANTT/TASKS 3/DATA 1 1 1 11 2 2 2 12 3 3 3 13 4 1 4 14 5 2 5 15 6 3 6 16/"
     "OBJECTS 2: 1 1 1 1 1 1 1 1 1 1 1 1 2 2 2 2 2 2 2 2 2 2 2 2/LABELS 3: DIG;WALL;ROOF;/LEGENDS 2: "
     "ANN;BOB;/"
     "SHOW/"},
    {"@CHARTSHBAR('T',,'Y',P);",
     "CREATE/TYPE STBAR/TITLE T/X/Y Y/DIR 1/DATA 1 4 2 5 3 6/OBJECTS 2: 1 2 1 2 1 2/GROUPS 0 1 2/"
     "LEGENDS 2: ANN;BOB;/LABELS 3: DIG;WALL;ROOF;/SHOW/"},
    {"@CHARTSVBAR(A);",
     "CREATE/TYPE STBAR/DIR 0/DATA 1 2/OBJECTS 2: 1 2/GROUPS 0 1 2/LEGENDS 2: M1;M2;/LABELS 2: "
     "M1;M2;/SHOW/"}};
INSTANTIATE_TEST_SUITE_P(OfSeries, ChartStatements, testing::ValuesIn(SERIES));

// A chart already begun has to be deleted before the message, here by its handle 7. The last
// statement lacks the result after the legend and is refused before a chart is created.
constexpr Drawing MISTAKES[] = {
    {"@CHARTBAR('T','X','Y','L1',A,'L2',B,7);", "CREATE/TITLE T/X X/Y Y/TYPE BAR/DELETE 7/[331]"},
    {"@CHARTBAR(A,B);", "CREATE/X/Y/Z/TYPE BAR/DELETE 7/[331]"},
    {"@CHARTPIE('T',A);", "CREATE/DELETE 7/[331]"},
    {"@CHARTCONTOUR(A,B,P);", "CREATE/X/Y/Z/TYPE CONTOUR/DELETE 7/[331]"},
    {"@CHARTGANTT(A,B);", "CREATE/TYPE GANTT/DELETE 7/[331]"},
    {"@CHARTPCURVE('T',,,SQUARE,X,0,1,'L');", "[331]"}};
INSTANTIATE_TEST_SUITE_P(WithMistakes, ChartStatements, testing::ValuesIn(MISTAKES));

// The ranges are chosen so that the points lie 1 apart. The curve has 1000 of them: X adds up to
// 499500 and its squares to 332833500, together 333333000. The surface has 400 by 400 points with
// three values each. The printed 56 shows that X and Y have their old values again, although the
// procedure changed both.
constexpr Drawing PROCEDURES[] = {
    {"X = 5; Y = 6; W = 1; @CHARTPCURVE('T',,,SQUARE,X,0,999,'L',Y); @WRITE(X, Y);",
     "CREATE/TYPE CURVE/TITLE T/X X/Y Y/DATA 2000 from 0 to 998001, sum 333333000/"
     "OBJECTS 2: 2000 from 1 to 2, sum 3000/GROUPS 0 2/LEGENDS 1: L;/SHOW/56"},
    {"@CHARTPSURFACE('T',,,,SQUARE,X,0,399,W,0,399,'L',Z);",
     "CREATE/TYPE SURFACE/TITLE T/X X/Y Y/Z Z/DATA 480000 from 0 to 159201, sum 6431880000/"
     "OBJECTS 3: 480000 from 1 to 3, sum 960000/GROUPS 0 3/LEGENDS 1: L;/SHOW/"}};
INSTANTIATE_TEST_SUITE_P(OfProcedures, ChartStatements, testing::ValuesIn(PROCEDURES));

// Without a name the chart is asked for with a star. The bins are capped, 3e10 becoming
// 2147483640, and an unknown kind such as PIE2 ends in a deletion by handle 8.
constexpr Drawing REQUESTS[] = {
    {"@CHART();", "CREATE/NAMES */BINS 0/DISPLAY/DELETE 8/"},
    {"@CHART('A B','PIE','none',S,'Units',3e10);",
     "CREATE/NAMES A B/TYPE PIE/HEADER/LEGEND 2: S/LABELS 3: Units/BINS 2147483640/DISPLAY/DELETE 8/"},
    {"@CHART(A,'PIE2');", "CREATE/NAMES A/TYPE PIE2/DELETE 8/[330]"}};
INSTANTIATE_TEST_SUITE_P(OfNamedValues, ChartStatements, testing::ValuesIn(REQUESTS));

TEST(ChartStatementsOf, AHostThatRefuses) {
  // Even a refused CREATE is followed by a deletion.
  EXPECT_EQ(chart("@CHARTLINE(A);", "CREATE"), "CREATE/DELETE 7/[329]");
  EXPECT_EQ(chart("@CHARTLINE(A);", "GROUPS"),
            "CREATE/X/Y/Z/TYPE LINE/DATA 1 2/OBJECTS 1: 1 1/GROUPS 0 1/DELETE 7/[329]");
  EXPECT_EQ(chart("@CHART(A);", "DISPLAY"), "CREATE/NAMES A/BINS 0/DISPLAY/DELETE 8/[329]");
}

TEST(ChartStatementsAre, RefusedWhereTheHostHasNoCharts) {
  EXPECT_TRUE(test::calculate("", "@WRITE('drawn'); @CHART();").starts_with("[332]"));
}

/// A procedure that fails shows its own message, and the variables are as before.
TEST(ChartStatementsOf, AProcedureThatFails) {
  // The range begins at -1, where the logarithm has no real value. The chart must be deleted, and
  // the message must be another one than 225.
  const std::string calls = chart("X = 5; @CHARTPCURVE('T',,,BROKEN,X,-1,1,'L',Y);");
  EXPECT_TRUE(calls.find("DELETE 7/[") != calls.npos && !calls.ends_with("[225]")) << calls;
}

}  // namespace
