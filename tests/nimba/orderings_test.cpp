/*
 * Loads small models from LP text and checks what the solver derives from their shape: a
 * triangular order of rows and columns, a split into blocks, and a dual model. Each test has its
 * own hand-made model, and the expected arrays count rows and columns from 0 in the order of the
 * text.
 */
#include "tests/nimba/lp_model.h"

namespace {

class Orderings : public LpModel {};

TEST_F(Orderings, TrianglesAreFound) {
  load(R"(Minimize
 a + b + c + d
Subject To
 r4: a + b + c + d >= 1
 r2: b + d >= 1
 r1: b >= 1
 r3: a + b + d >= 1
End
)");
  int columns[4], rows[4], columnAt[4], rowAt[4];
  // Taken as r1, r2, r3, r4 (indices 2, 1, 3, 0), the rows bring in b, d, a, c one at a time, so
  // nothing stands above the diagonal.
  ASSERT_EQ(0, NBfindLtf(model_, columns, rows, columnAt, rowAt));
  EXPECT_EQ((std::vector{1, 3, 0, 2}), std::vector(columns, columns + 4));
  EXPECT_EQ((std::vector{2, 1, 3, 0}), std::vector(rows, rows + 4));
  for (int k = 0; k < 4; ++k) {
    EXPECT_EQ(k, columnAt[columns[k]]);
    EXPECT_EQ(k, rowAt[rows[k]]);
  }
}

TEST_F(Orderings, BlocksAndWhatLinksThem) {
  load(R"(Minimize
 a1 + b1 + a2 + b2 + c1 + c2
Subject To
 CAP(1): a1 + b1 >= 1
 LINK: a1 + a2 + b2 >= 1
 CAP(2): a2 + b2 >= 1
 BAL(1): b1 + c1 >= 1
 BAL(2): b2 - c2 >= 1
End
)");
  for (int method : {1, 2, 4}) {
    SCOPED_TRACE(method);
    ASSERT_EQ(0, NBsetModelIntParameter(model_, 8016, method));
    int wanted = 2, found = 0, blocks[5], columnBlocks[6], order[5], positions[6];
    ASSERT_EQ(0, NBdisplayBlockStructure(model_, &wanted, nullptr, order, positions, nullptr));
    ASSERT_EQ(0, NBgetBlockStructure(model_, &found, blocks, columnBlocks, nullptr));
    // One more than the two asked for, since what links the blocks has a number of its own, 0.
    EXPECT_EQ(3, found);
    EXPECT_EQ(blocks[0], blocks[3]);  // CAP(1) and BAL(1)
    EXPECT_EQ(blocks[2], blocks[4]);
    EXPECT_NE(blocks[0], blocks[2]);
    if (method == 2) continue;  // there, columns link
    EXPECT_EQ(0, blocks[1]);
    EXPECT_EQ(1, order[4]);
  }
  // A single row over all columns leaves nothing to split into two.
  load("Minimize\n x\nSubject To\n all: x + y + z >= 1\nEnd\n");
  int wanted = 2;
  EXPECT_NE(0, NBdisplayBlockStructure(model_, &wanted, nullptr, nullptr, nullptr, nullptr));
}

TEST_F(Orderings, DualModelHasTheSameOptimum) {
  for (const char* sense :
       {"Minimize\n cost: 3 x + 2 y - z + 5 w + 7\n", "Maximize\n cost: - 3 x - 2 y + z - 5 w + 7\n"}) {
    load((sense + std::string(R"(Subject To
 need: x + 2 y + w >= 4
 most: x - y + z <= 9
 tie: x + z + w = 6
Bounds
 1 <= x <= 8
 y free
 z <= 3
 -4 <= w <= 0
End
)"))
             .c_str());
    int status, error;
    double objective, dualObjective;
    // Both senses have the optimum 7: at x = 7, y = 1, z = 3, w = -4 the terms cancel (21 + 2 - 3
    // - 20) and the constant remains.
    ASSERT_EQ(0, NBoptimize(model_, 0, &status));
    ASSERT_EQ(0, NBgetObjective(model_, &objective));
    NBmodel* dual = NBcreateModel(env_, &error);
    ASSERT_EQ(0, NBgetDualModel(model_, dual));
    ASSERT_EQ(0, NBoptimize(dual, 0, &status));
    ASSERT_EQ(0, NBgetObjective(dual, &dualObjective));
    EXPECT_NEAR(objective, dualObjective, 1e-9);
    std::vector<double> duals(3), values(20);
    ASSERT_EQ(0, NBgetDualSolution(model_, duals.data()));
    ASSERT_EQ(0, NBgetPrimalSolution(dual, values.data()));
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(duals[i], values[i], 1e-9);
    char name[256];
    ASSERT_EQ(0, NBgetVariableNamej(dual, 2, name));
    EXPECT_STREQ("tie", name);
    ASSERT_EQ(0, NBgetConstraintNamei(dual, 1, name));
    EXPECT_STREQ("y", name);
  }
}

}  // namespace
