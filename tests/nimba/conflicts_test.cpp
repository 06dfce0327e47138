/*
 * Loads models from LP text, asks the solver which rows and bounds contradict each other, or which
 * columns let the objective grow without limit, and compares the answer with a set worked out
 * beforehand. The fixture turns an answer into one string, with the sufficient members before a
 * bar and the others after it. The search has to run before the NBget calls, which read its result
 * from the model.
 */
#include "tests/nimba/lp_model.h"

namespace {

class Conflicts : public LpModel {
 protected:
  // "R1 x>= | R2": sufficient members, then the others.
  std::string infeasibleSet(int level = 15) {
    EXPECT_EQ(0, NBfindIIS(model_, level));
    // The lists have room for 20 entries each, so the conflict of a model checked here may have at
    // most 20 rows and 20 bounds.
    int sufficientRows, rows, sufficientBounds, bounds, rowList[20], columnList[20], types[20];
    EXPECT_EQ(
        0, NBgetIIS(model_, &sufficientRows, &rows, rowList, &sufficientBounds, &bounds, columnList, types));
    std::string sufficient, others;
    char name[256];
    for (int k = 0; k < rows; ++k) {
      NBgetConstraintNamei(model_, rowList[k], name);
      (k < sufficientRows ? sufficient : others) += std::string(name) + " ";
    }
    for (int k = 0; k < bounds; ++k) {
      NBgetVariableNamej(model_, columnList[k], name);
      (k < sufficientBounds ? sufficient : others) += name + std::string(types[k] < 0 ? ">= " : "<= ");
    }
    return sufficient + "| " + others;
  }

  std::string unboundedSet() {
    EXPECT_EQ(0, NBfindIUS(model_, 15));
    int sufficient, columns, list[20];
    EXPECT_EQ(0, NBgetIUS(model_, &sufficient, &columns, list));
    std::string text;
    char name[256];
    // The loop goes one step past the last column, so that the bar is written even when each
    // column is sufficient: with 3 of 3 at k = 3.
    for (int k = 0; k <= columns; ++k) {
      if (k == sufficient) text += "| ";
      if (k == columns) break;
      NBgetVariableNamej(model_, list[k], name);
      text += std::string(name) + " ";
    }
    return text;
  }
};

TEST_F(Conflicts, OneConflictMakesAllMembersSufficient) {
  load(R"(Maximize
 x + y
Subject To
 idle: x + y + z <= 100
 low: x + y >= 10
 cap: x + 2 y <= 8
 tie: x - z = 0
Bounds
 z <= 50
End
)");
  // As y >= 0, cap gives x + y <= 8 - y <= 8, against the 10 of low. Level 1 names the same
  // members but calls none sufficient.
  EXPECT_EQ("low cap y>= | ", infeasibleSet());
  EXPECT_EQ("| low cap y>= ", infeasibleSet(1));
}

TEST_F(Conflicts, TwoConflictsShareOneSufficientRow) {
  load(R"(Minimize
 x + y
Subject To
 both: x + y >= 10
 c1: x + y <= 5
 c2: 2 x + 2 y <= 8
End
)");
  // c1 gives x + y <= 5 and c2 gives x + y <= 4, so each contradicts the first row alone. Dropping
  // c1 or c2 cures nothing, so neither is sufficient.
  std::string found = infeasibleSet();
  EXPECT_TRUE(found == "both | c1 " || found == "both | c2 ") << found;
}

TEST_F(Conflicts, BoundsAloneAndFeasibleModels) {
  load("Minimize\n x\nSubject To\n r: x + y <= 8\nBounds\n 5 <= x <= 4\nEnd\n");
  EXPECT_EQ("x>= x<= | ", infeasibleSet());
  load("Minimize\n x\nSubject To\n r: x + y <= 8\nEnd\n");
  EXPECT_EQ("| ", infeasibleSet());
  EXPECT_EQ("| ", unboundedSet());
  // The dual method alone calls this one infeasible.
  load(R"(Minimize
 a
Subject To
 r1: c + d - a - b <= 0
 r2: c >= 10
Bounds
 a free
 b free
 c free
 d free
End
)");
  // The model is feasible, for example with a = c = 10 and b = d = 0, but unbounded, as a can fall
  // while b rises.
  EXPECT_EQ("| ", infeasibleSet());
}

TEST_F(Conflicts, IntegralityAndCurves) {
  load(R"(Minimize
 x
Subject To
 odd: 2 x + z = 3
 idle: x + y + w <= 9
Bounds
 x <= 4
 z <= 0.5
Generals
 x y
End
)");
  // z = 3 - 2 x is 1 at x = 1 and -1 at x = 2, so whole x miss the range from 0 to 0.5 on both
  // sides and both limits of z are needed.
  EXPECT_EQ("odd z>= z<= | ", infeasibleSet());
  // The row contradicts the bound already without integrality, but no integer solution fits it at all.
  load("Minimize\n x\nSubject To\n odd: 6 x = 19\n idle: x >= 0\nBounds\n x <= 1\nGenerals\n x\nEnd\n");
  EXPECT_EQ("odd | ", infeasibleSet());
  load("Minimize\n x\nSubject To\n disc: [ x ^ 2 + y ^ 2 ] <= 1\n far: x + y >= 3\n idle: x - y <= 5\nEnd\n");
  EXPECT_EQ("disc far | ", infeasibleSet());
}

TEST_F(Conflicts, UnboundedColumns) {
  load(R"(Maximize
 x + y - z + w
Subject To
 c1: x - y <= 4
 c2: y - z <= 3
 c3: w <= 9
End
)");
  // With x = y = z = t both rows hold and the objective grows by t. x needs y to follow, y needs
  // z, and w stops at 9.
  EXPECT_EQ("x y z | ", unboundedSet());
  load("Minimize\n - x - y\nSubject To\n c: x + y >= 1\nEnd\n");
  std::string found = unboundedSet();
  EXPECT_TRUE(found == "| x " || found == "| y ") << found;
  load("Maximize\n y + [ 2 x ^ 2 ] / 2\nSubject To\n c: x - y <= 3\n d: z <= 9\nEnd\n");
  EXPECT_EQ("y | ", unboundedSet());
}

TEST_F(Conflicts, UnboundedColumnsBesideDecisions) {
  // In the first model z needs w, in the second it rises with y, as 4 y = 2 z - 9. In the third x
  // and y are each unbounded alone, so neither is sufficient.
  const struct {
    const char *lp, *columns;
  } cases[] = {
      {"Maximize\n y + z\nSubject To\n c: z - w <= 1\nBounds\n 2 <= y <= 5\nSemi-continuous\n y\nEnd\n",
       "z w | "},
      // x would let z grow as well, but not beside it.
      {"Maximize\n z\nSubject To\n c: 3 x + 4 y - 2 z = -9\nSOS\n s: S1:: x:1 z:2\nEnd\n", "z y | "},
      {"Maximize\n x + y\nSubject To\n c: x + y + w >= 1\nSOS\n s: S1:: x:1 y:2\nEnd\n", "| y "},
  };
  for (const auto& c : cases) {
    load(c.lp);
    EXPECT_EQ(c.columns, unboundedSet()) << c.lp;
  }
}

TEST_F(Conflicts, WhatHoldsWithoutWholeNumbersIsLookedForThere) {
  const int places = 20;
  std::string lp = "Minimize\n x1y1\nSubject To\n", budget = " budget:", names;
  for (int i = 1; i <= places; ++i) {
    std::string row = " a" + std::to_string(i) + ":", column = " b" + std::to_string(i) + ":";
    for (int j = 1; j <= places; ++j) {
      const std::string x = "x" + std::to_string(i) + "y" + std::to_string(j);
      row += " + " + x;
      column += " + x" + std::to_string(j) + "y" + std::to_string(i);
      // Costs start at 1, so 20 chosen cells within a budget of 20 must cost 1 each. For j = 5
      // that needs 17 i + 725 to be a multiple of 50, which first happens at i = 25, beyond the 20
      // places. Fractions don't help either.
      budget += " + " + std::to_string(1 + (i * 17 + j * j * 29) % 50) + " " + x;
      names += " " + x + "\n";
    }
    lp += row + " = 1\n" + column + " = 1\n";
  }
  load((lp + budget + " <= 20\nBinaries\n" + names + "End\n").c_str());
  ASSERT_EQ(0, NBfindIIS(model_, 15));
  int sufficientRows, rows;
  ASSERT_EQ(0, NBgetIIS(model_, &sufficientRows, &rows, nullptr, nullptr, nullptr, nullptr, nullptr));
  std::vector<int> list(rows);
  ASSERT_EQ(0, NBgetIIS(model_, nullptr, nullptr, list.data(), nullptr, nullptr, nullptr, nullptr));
  ASSERT_GE(sufficientRows, 1);
  // Rows count from 0: the a and b rows take 0 to 39 and budget is 40. Without it each assignment
  // would be feasible, so it must be sufficient.
  EXPECT_EQ(2 * places, list[sufficientRows - 1]);
}

TEST_F(Conflicts, LongChain) {
  // x1 >= 1, each next one at least 1 more, the last one too small: all links are needed.
  const int links = 300;
  std::string lp = "Minimize\n x0\nSubject To\n";
  for (int i = 1; i <= links; ++i)
    lp += " c" + std::to_string(i) + ": x" + std::to_string(i) + " - x" + std::to_string(i - 1) + " >= 1\n" +
          " d" + std::to_string(i) + ": x" + std::to_string(i) + " + x" + std::to_string(i - 1) +
          " <= 5000\n";
  load((lp + "Bounds\n x" + std::to_string(links) + " <= " + std::to_string(links - 1) + "\nEnd\n").c_str());
  ASSERT_EQ(0, NBfindIIS(model_, 15));
  int sufficientRows, rows, sufficientBounds, bounds;
  ASSERT_EQ(0,
            NBgetIIS(model_, &sufficientRows, &rows, nullptr, &sufficientBounds, &bounds, nullptr, nullptr));
  EXPECT_EQ(links, rows);
  EXPECT_EQ(links, sufficientRows);
  // The links add up to x300 >= x0 + 300, so the two bounds are x0 >= 0 and x300 <= 299.
  EXPECT_EQ(2, bounds);
}

TEST_F(Conflicts, FewRowsAmongManyColumns) {
  // Each of 60 suppliers can give 15 to 80 customers, who want 10 each; three of them are to give 50.
  const int suppliers = 60, customers = 80;
  std::string lp = "Minimize\n x1y1\nSubject To\n", bad = " bad:";
  for (int i = 1; i <= suppliers; ++i) {
    lp += " s" + std::to_string(i) + ":";
    for (int j = 1; j <= customers; ++j) {
      const std::string amount = " + x" + std::to_string(i) + "y" + std::to_string(j);
      lp += amount;
      // This sums exactly the columns of s1 to s3, which together allow 45 of the wanted 50, so no
      // bound is needed.
      if (i <= 3) bad += amount;
    }
    lp += " <= 15\n";
  }
  for (int j = 1; j <= customers; ++j) {
    lp += " c" + std::to_string(j) + ":";
    for (int i = 1; i <= suppliers; ++i) lp += " + x" + std::to_string(i) + "y" + std::to_string(j);
    lp += " >= 10\n";
  }
  load((lp + bad + " >= 50\nEnd\n").c_str());
  // The iterations of the whole search.
  ASSERT_EQ(0, NBsetModelDouParameter(model_, 1558, 1000));
  EXPECT_EQ("s1 s2 s3 bad | ", infeasibleSet());
}

}  // namespace
