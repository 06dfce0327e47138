#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// A double of the solver library, minus infinity when it has none.
double information(KSTTYPE& ks, int item) {
  double value = 0;
  return NBgetInfo(ks.objects->solverModel, item, &value) == 0 ? value : ks.run.minusInfinity;
}

double bestBound(KSTTYPE& ks) {
  switch (ks.solver.type) {
    case SOLVER_GLOBAL:
      return information(ks, NB_INFO_GLOBAL_BOUND);
    case SOLVER_BRANCHING:
    case SOLVER_BRANCH_PRICE:
      return information(ks, NB_INFO_MIP_BOUND);
    default:
      return ks.run.minusInfinity;
  }
}

double infeasibility(KSTTYPE& ks) {
  if (!isDiscrete(ks)) return information(ks, NB_INFO_INFEASIBILITY);
  const double rows = information(ks, NB_INFO_MIP_ROW_INFEASIBILITY);
  const double integers = information(ks, NB_INFO_MIP_INT_INFEASIBILITY);
  return rows == ks.run.minusInfinity || integers == ks.run.minusInfinity ? ks.run.minusInfinity
                                                                          : rows + integers;
}

}  // namespace

int librarySolutionStatus(KSTTYPE& ks, int& status) {
  const int item = ks.solver.type == SOLVER_GLOBAL ? NB_INFO_GLOBAL_STATUS
                   : isDiscrete(ks)                ? NB_INFO_MIP_STATUS
                                                   : NB_INFO_STATUS;
  const int code = NBgetInfo(ks.objects->solverModel, item, &status);
  if (code != 0) status = NB_STATUS_UNKNOWN;
  return code;
}

int fetchSolveStatus(KSTTYPE& ks) {
  int status = NB_STATUS_FEASIBLE;  // of a model without rows and columns
  if (ks.generated.rows != 0 || ks.generated.columns != 0) {
    if (const int code = librarySolutionStatus(ks, status)) return code;
    const bool continuous = ks.solver.type == SOLVER_MULTISTART || ks.solver.type == SOLVER_CONTINUOUS;
    if (status == NB_STATUS_UNKNOWN && ks.generated.nonlinearRows > 0 && !isDiscrete(ks) && continuous)
      status = NB_STATUS_LOCAL_INFEASIBLE;
    if (status == NB_STATUS_UNLOADED || status == NB_STATUS_LOADED) status = NB_STATUS_UNKNOWN;
    if (status == NB_STATUS_BASIC_OPTIMAL || status == NB_STATUS_NEAR_OPTIMAL) status = NB_STATUS_OPTIMAL;
    if (ks.rows.objectiveRow == 0 && (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL))
      status = NB_STATUS_FEASIBLE;
  }
  ks.model.solutionStatus = ks.solver.integers[SolverProgress::Status] = status;
  return 0;
}

void fetchSolveInformation(KSTTYPE& ks) {
  SolverResults& s = ks.solver;
  if (fetchSolveStatus(ks) > 0) ks.model.solutionStatus = NB_STATUS_UNKNOWN;
  const bool branching = s.type == SOLVER_BRANCHING || s.type == SOLVER_BRANCH_PRICE;
  s.objective = information(ks, branching                 ? NB_INFO_MIP_OBJECTIVE
                                : s.type == SOLVER_GLOBAL ? NB_INFO_GLOBAL_OBJECTIVE
                                                          : NB_INFO_OBJECTIVE);
  s.bestBound = bestBound(ks);
  s.infeasibility = infeasibility(ks);
  s.iterations = s.integers[SolverProgress::Iterations];
  s.reals[SolverProgress::Infeasibility] = s.infeasibility;
  s.reals[SolverProgress::Objective] = s.objective;
  s.reals[SolverProgress::Bound] = s.bestBound;
  if (s.type != SOLVER_CONTINUOUS) s.reals[SolverProgress::Best] = s.objective;
  if (s.type == SOLVER_MULTISTART) {
    int step = 0;
    s.bestStart = NBgetInfo(ks.objects->solverModel, NB_INFO_BEST_START, &step) == 0 ? step + 1 : 0;
  }
  s.integers[SolverProgress::Final] = 1;
  s.integers[SolverProgress::Hold] = 0;
  postSolveStatus(ks);
  s.integers[SolverProgress::Final] = 0;
}

void forgetSolveInformation(KSTTYPE& ks) {
  SolverResults& s = ks.solver;
  s.objective = s.infeasibility = s.bestBound = ks.run.minusInfinity;
  s.iterations = s.bestStart = 0;
  for (int i = 0; i < 16; ++i)
    if (i < SolverProgress::Nonzeros || i > SolverProgress::NonlinearVariables) s.integers[i] = 0;
  s.integers[SolverProgress::Steps] = s.integers[SolverProgress::Active] = -1;
  for (double& value : s.reals) value = ks.run.minusInfinity;
  s.equivalent = {-1, -1, -1, -1, -1, -1, -1};
  s.reals[SolverProgress::LoadProgress] = 0;
}

void postSolveStatus(KSTTYPE& ks) {
  NWATSUPC(ks);
}

bool foundOptimum(KSTTYPE& ks) {
  const int status = ks.model.solutionStatus;
  return status == NB_STATUS_OPTIMAL || status == NB_STATUS_BASIC_OPTIMAL ||
         status == NB_STATUS_LOCAL_OPTIMAL || (status == NB_STATUS_FEASIBLE && ks.rows.objectiveRow == 0);
}

}  // namespace karst
