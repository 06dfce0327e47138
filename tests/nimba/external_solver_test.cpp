/*
 * Hands a small integer model to solvers loaded from a shared library and checks their answers and
 * their failures. Each test starts from the model that SetUp loads; solveWith registers the
 * library under a number, selects that number and solves.
 */
#include "test_model.h"

using namespace nimba_test;

namespace {

constexpr int TIME_LIMIT = 5300, OUTSIDE_SOLVER = 1044;

class ExternalSolver : public testing::Test {
 protected:
  void SetUp() override {
    const Expr x = model_.column(0, 9, 'I'), y = model_.column(0, 9, 'I');
    model_.maximise(3 * x + 2 * y - x * y + 1);
    model_.row(2 * x + y, 'L', 10.5);
    ASSERT_EQ(model_.load(), 0);
  }
  int solveWith(int solver) {
    EXPECT_EQ(NBsetXSolverLibrary(env_.env, solver, LATTICE_SOLVER), 0);
    EXPECT_EQ(NBsetModelIntParameter(model_.handle, OUTSIDE_SOLVER, solver), 0);
    return NBsolveMIP(model_.handle, &status_);
  }

  // The model is built from the environment, so it is declared after it and destroyed before it.
  const Env env_;
  Model model_{env_};
  int status_ = 0;
};

TEST_F(ExternalSolver, TakesTheModelAndItsAnswerCounts) {
  EXPECT_EQ(solveWith(1), 0);
  EXPECT_EQ(status_, NB_STATUS_OPTIMAL);
  // At (0, 9) the objective is 18 + 1 = 19 and the row leaves 10.5 - 9 = 1.5. The set added below
  // already holds there, so the value stays.
  EXPECT_NEAR(model_.objectiveValue(), 19, 1e-9);
  expectNear(model_.primal(), {0, 9});
  expectNear(model_.slacks(), {1.5});

  // Of two that exclude each other, one is 0.
  const char type = 1;
  const int starts[] = {0, 2}, columns[] = {0, 1};
  ASSERT_EQ(NBloadSETSData(model_.handle, 1, &type, nullptr, starts, columns), 0);
  EXPECT_EQ(solveWith(1), 0);
  EXPECT_NEAR(model_.objectiveValue(), 19, 1e-9);
}

TEST_F(ExternalSolver, FaultsStayOutside) {
  EXPECT_EQ(solveWith(2), NB_ERR_SOLVER) << "it crashes";
  EXPECT_EQ(solveWith(3), NB_ERR_SOLVER) << "its point breaks a row";
  NBsetModelIntParameter(model_.handle, TIME_LIMIT, 1);
  EXPECT_EQ(solveWith(4), NB_ERR_TIME_LIMIT);
  // Solver 4 stays selected after this failed registration, so the solve below has to report the
  // same error.
  EXPECT_EQ(NBsetXSolverLibrary(env_.env, 4, "/nowhere/solver.so"), NB_ERR_XSOLVER);
  char reason[512];
  NBgetErrorMessage(env_.env, NB_ERR_XSOLVER, reason);
  EXPECT_NE(std::string(reason).find("/nowhere/solver.so: cannot open"), std::string::npos) << reason;
  EXPECT_EQ(NBsolveMIP(model_.handle, &status_), NB_ERR_XSOLVER) << "no other solver steps in";
}

}  // namespace
