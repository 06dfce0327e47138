/*
 * Runs whole models through the solver and the debugger, then checks the printed window text and
 * the state left in ks. Building the fixture's engine clears the shared test::host, so settings
 * such as patience have to be made inside the test body. A model must be loaded before it is
 * solved or debugged, and output gathers in one window until the host is reset.
 */
#include "engine/solver/solver.h"

#include <gtest/gtest.h>

#include "engine/commands/commands.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class Solver : public testing::Test {
 protected:
  // This body runs before the members are destroyed, so the solver environment goes while engine
  // still holds ks.
  ~Solver() override { deleteSolverEnvironment(ks); }

  void solve(const std::string& model) {
    loadModelText(ks, model);
    runSolver(ks, SolverOperation::Solve);
  }
  bool printed(std::string_view text) const { return test::host.window.find(text) != std::string::npos; }

  test::Engine engine;
  KSTTYPE& ks = engine.ks;
};

/// Splitting sums into halves keeps branch and bound busy for hours, but it has solutions at once.
std::string endlessModel() {
  std::string text = "MIN = M;\r\n";
  unsigned number = 7;
  for (int row = 1; row <= 6; ++row) {
    std::string sum;
    int total = 0;
    for (int column = 1; column <= 50; ++column) {
      // Unsigned arithmetic wraps, so the weights are the same on each run: with 32 bits, 7
      // becomes 3429651764, whose upper half 52332 gives the weight 32.
      number = number * 1103515245 + 12345;
      const int weight = static_cast<int>(number >> 16) % 100;
      total += weight;
      sum += (column == 1 ? "" : " + ") + std::to_string(weight) + "*X" + std::to_string(column);
      if (column % 10 == 0) sum += "\r\n";
    }
    // With every X at 0, P at half the total already satisfies the row.
    text += sum + " + P" + std::to_string(row) + " - N" + std::to_string(row) + " = " +
            std::to_string(total / 2) + ";\r\n";
  }
  text += "M >= P1 + N1 + P2 + N2 + P3 + N3 + P4 + N4 + P5 + N5 + P6 + N6;\r\n";
  for (int column = 1; column <= 50; ++column) text += "@BIN(X" + std::to_string(column) + ");\r\n";
  return text;
}

TEST_F(Solver, StopsForTheUserAndKeepsWhatItHas) {
  test::host.patience = 12;
  solve(endlessModel());
  EXPECT_TRUE(printed("A user interrupt occurred.")) << test::host.window;
  EXPECT_TRUE(printed("  Feasible solution found.")) << test::host.window;
  EXPECT_EQ(ks.solver.valuesKnown, 1);
  EXPECT_EQ(ks.solver.dualsKnown, 1);
  EXPECT_EQ(ks.executor.interrupt, 0);

  test::host = {};
  solve("MAX = X; X <= 3;");
  EXPECT_TRUE(printed("  Global optimal solution found.")) << "the next run goes on";
}

/// As a linear model with binaries. Without that form, which sanitizer runs leave out too, it takes minutes.
TEST_F(Solver, DebugExplainsModelsWithJumps) {
  // F gives at most 12 of the 47, so B + 3*C + 2*D must reach 35, which costs at least 35*5/3,
  // about 58, in the first row. A floor of 40 needs less than 41, so the model has no solution.
  loadModelText(
      ks,
      "[Q] @FLOOR(A + 4*B + 5*C + 5*D + 3*E) = 40; [S] B + 3*C + 2*D + F = 47;\r\n"
      "@BND(0, A, 8); @BND(0, B, 9); @BND(0, C, 9); @BND(0, D, 12); @BND(0, E, 12); @BND(0, F, 12);");
  debugModel(ks);
  for (const char* bound : {"A >=  0;", "E >=  0;", "F <=  12;", "C <=  9;", "D <=  12;"})
    EXPECT_TRUE(printed(bound)) << bound << test::host.window;
}

TEST_F(Solver, LeavesOptionsAsTheyWere) {
  // This entry must be the only one left after the run, while the options set inside the CALC
  // section must be back at 0 and 2.
  keepLibraryParameter(ks, 1029, false, 0);
  integerOption(ks, opt::TIMLIM) = 1;
  solve(
      "SUBMODEL S: MAX = X; X <= 3; ENDSUBMODEL\r\n"
      "CALC: @SET('TERSEO', 2); @SET('SUBOUT', 0); @SOLVE(S); ENDCALC");
  EXPECT_EQ(integerOption(ks, opt::TIMLIM), 1);
  EXPECT_EQ(integerOption(ks, opt::TERSEO), 0);
  EXPECT_EQ(integerOption(ks, opt::SUBOUT), 2);
  EXPECT_EQ(ks.solverSettings.count, 1);
  EXPECT_EQ(ks.solver.depth, 0);
}

}  // namespace
