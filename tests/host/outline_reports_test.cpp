/*
 * Solves one small model with a derived set and compares three host reports on it, character by
 * character: lists by outline mode, the attribute table and the set table. The fixture loads and
 * solves before each test. Each report passes through report(), which puts the line numbers of the
 * heads behind the printed text, so one string comparison covers both results.
 */
#include "tests/host/host_test.h"

// The reports that a host asks for by the names of its outline.

namespace {

class OutlineReports : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    // NORTH and SOUTH both ship to SOUTH, so each capacity binds and SHIP is 7 and 8.5; X costs 4
    // and stops at its row, 1.
    load(
        "SETS: PLANT /NORTH, SOUTH/: CAP; ROUTE( PLANT, PLANT) /NORTH,SOUTH SOUTH,SOUTH/: SHIP, COST; "
        "ENDSETS\r\n"
        "DATA: CAP = 7, 8.5; COST = 2, 1e-12; ENDDATA\r\n"
        "[BEST] MAX = @SUM( ROUTE: SHIP) - 4 * X;\r\n"
        "@FOR( PLANT( I): [ROOM] @SUM( ROUTE( I, J): SHIP( I, J)) <= CAP( I));\r\n"
        "X >= 1; [SET] FIXED = 3; @FREE( X);\r\n");
    const int solve = 0;
    run(solve);
  }

  /// The lines, and behind them where heads stand.
  template <class Write>
  std::string report(Write write) {
    // On the way in count is the room in lines, on the way back the number of heads.
    int lines[20], count = 20;
    std::string text = written([&] { write(lines, &count); });
    for (int i = 0; i < count; ++i) text += std::to_string(lines[i]) + " ";
    return text;
  }
  std::string list(int mode, const char* name = "") {
    const int start = 1;
    return report([&](int* lines, int* count) {
      SETLISTREPORT(pool.data(), state, &mode, &start, lines, count, name, 1);
    });
  }
};

TEST_F(OutlineReports, ListObjects) {
  enum { Set = 1, SetValues, Attribute, Row = 5, RowDetails, Variable = 7, AllSets = 10, AllVariables = 17 };
  EXPECT_EQ(list(SetValues, "ROUTE( I, J)"),
            " ROUTE                  SHIP            COST\n"
            " NORTH SOUTH        7.000000        2.000000\n"
            " SOUTH SOUTH        8.500000        0.000000\n"
            " \n1 ");
  EXPECT_EQ(list(AllSets), " PLANT\n NORTH\n SOUTH\n \n ROUTE\n NORTH SOUTH\n SOUTH SOUTH\n \n1 5 ");
  EXPECT_EQ(list(Attribute, "SHIP"),
            " VARIABLE                     PRIMAL\n"
            " SHIP( NORTH, SOUTH)        7.000000\n"
            " SHIP( SOUTH, SOUTH)        8.500000\n1 ");
  EXPECT_EQ(list(RowDetails, "SET"),
            " ROW           SLACK            DUAL TYPE CLASS\n"
            " SET        0.000000        0.000000 =    F\n \n1 ");
  // Row 1 is the objective and 2 and 3 are ROOM, so X >= 1, which has no name, answers to 4.
  EXPECT_EQ(list(Row, "4"), " ROW           SLACK\n 4          0.000000\n \n1 ");
  EXPECT_EQ(list(Row, "1"), "");  // the objective has a name
  EXPECT_EQ(list(Variable, "SHIP"), "");
  const std::string all = list(AllVariables);
  EXPECT_NE(
      all.find(" X                          1.0000000        0.0000000        -INFINITY        +INFINITY C "
               "   L\n"),
      std::string::npos)
      << all;
  // This list keeps the 1e-12 that the set list above shows as 0.000000.
  EXPECT_NE(all.find(" COST( SOUTH, SOUTH)   0.10000000E-11 "), std::string::npos) << all;
}

TEST_F(OutlineReports, LayOutTables) {
  const auto attribute = [&](const char* name) {
    return report(
        [&](int* lines, int* count) { ATTRTABLEREPORT(pool.data(), state, name, 1, count, lines); });
  };
  const auto sets = [&](const char* name) {
    return report([&](int* lines, int* count) { SETTABLEREPORT(pool.data(), state, name, 1, count, lines); });
  };
  EXPECT_EQ(attribute("SHIP"),
            " SHIP:\n"
            "             NORTH     SOUTH\n"
            "   NORTH            7.000000\n"
            "   SOUTH            8.500000\n1 ");
  EXPECT_EQ(sets("SETS:"),
            " \n PLANT:\n   NORTH X\n   SOUTH X\n"
            " \n ROUTE:\n          NORTH  SOUTH\n   NORTH             X\n   SOUTH             X\n2 6 ");
  sets("SHIP");
  EXPECT_EQ(typingHost.messages.back(), 142);
}

}  // namespace
