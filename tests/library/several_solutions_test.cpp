/*
 * Asks the solver for the K best solutions of binary models and reads them back by rank. solve()
 * creates the environment, loads the text and sets KBESTS before the solver runs; the solutions
 * then stay in the engine for the GETMULTI calls and RESTOREMULTISOL until another solve.
 */
#include <gtest/gtest.h>

#include "engine/commands/commands.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "tests/library/library_host.h"

using namespace karst;

namespace {

class SeveralSolutions : public testing::Test {
 protected:
  void solve(const char* model, int wanted) {
    createSolverEnvironment(ks);
    loadModelText(ks, model);
    integerOption(ks, opt::KBESTS) = wanted;
    printed = engine.printed([&] { runSolver(ks, SolverOperation::Solve); });
  }
  std::vector<double> objectives(int count) {
    // Places that the engine doesn't fill keep their -1, which shows how many solutions there are.
    std::vector<double> values(count, -1);
    GETMULTIMIPOBJVALS(ks, values.data());
    return values;
  }

  LibraryEngine engine;
  KSTTYPE& ks = engine.ks;
  std::string printed;
};

constexpr const char* KNAPSACK =
    "MAX = 5*A + 4*B + 3*C;\r\n2*A + 3*B + C <= 5;\r\n@BIN(A); @BIN(B); @BIN(C);\r\n";

TEST_F(SeveralSolutions, StayUntilTheNextSolve) {
  solve(KNAPSACK, 3);
  // A and B give 9, A and C 8, B and C 7; all three together would need 6 where 5 is the limit.
  EXPECT_EQ(objectives(4), (std::vector<double>{9, 8, 7, -1}));
  std::vector<double> b(3);
  EXPECT_TRUE(GETMULTIMIPTRADEOFFS(ks, "B", b.data()));
  EXPECT_EQ(b, (std::vector<double>{1, 0, 1}));
  EXPECT_FALSE(GETMULTIMIPTRADEOFFS(ks, "D", b.data()));

  EXPECT_EQ(ks.solver.objective, 9);
  // Ranks run from 1 to 3 here, and 2 refuses the others.
  EXPECT_EQ(RESTOREMULTISOL(ks, 0), 2);
  EXPECT_EQ(RESTOREMULTISOL(ks, 4), 2);
  EXPECT_EQ(RESTOREMULTISOL(ks, 2), 0);
  const std::string report = engine.printed([&] { ENDRUN(ks); });
  EXPECT_NE(report.find("Objective value:                              8.0"), std::string::npos) << report;
  EXPECT_NE(report.find("C        1.000000"), std::string::npos) << report;

  integerOption(ks, opt::KBESTS) = 1;
  engine.printed([&] { runSolver(ks, SolverOperation::Solve); });
  // With one solution wanted, the earlier three are gone, and not even rank 1 can be restored.
  EXPECT_EQ(RESTOREMULTISOL(ks, 1), 2);
}

TEST_F(SeveralSolutions, AreLeftWhenTheSearchStops) {
  integerOption(ks, opt::ITRLIM) = 50;  // enough for some of them
  solve(
      "MAX = 5*A + 4*B + 3*C + 7*D + 6*E + 9*F + 8*G + 2*H;\r\n"
      "2*A + 3*B + C + 4*D + 3*E + 5*F + 6*G + H <= 12;\r\n"
      "3*A + B + 2*C + 2*D + 4*E + 3*F + 3*G + 2*H <= 10;\r\n"
      "@BIN(A); @BIN(B); @BIN(C); @BIN(D); @BIN(E); @BIN(F); @BIN(G); @BIN(H);\r\n",
      40);
  EXPECT_NE(printed.find("iteration limit"), std::string::npos) << printed;
  EXPECT_NE(printed.find(" K-Best termination cause: Optimal solution not found."), std::string::npos);
  // A, C, D and F: 5 + 3 + 7 + 9, which uses up both limits, 12 and 10.
  EXPECT_EQ(objectives(40).front(), 24);
  EXPECT_EQ(objectives(40).back(), -1);
  EXPECT_EQ(statusOfSolve(ks), 0);
  EXPECT_EQ(ks.solver.objective, 24);
  EXPECT_EQ(ks.solver.valuesKnown, 1);
}

}  // namespace
