#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// How the solver library works on the model; the status window shows it.
enum SolverType : int {
  SOLVER_GLOBAL = 1,
  SOLVER_MULTISTART = 2,
  SOLVER_BRANCHING = 3,
  SOLVER_CONTINUOUS = 4,
  SOLVER_DEBUGGER = 5,
  SOLVER_BRANCH_PRICE = 7
};

/// Where a solve stands, as the host's status window takes it: places in SolverResults::integers and reals.
struct SolverProgress {
  enum Integer {
    Status,
    Final,  ///< 1: show it at once
    Type,
    Iterations,
    Steps,  ///< -1 = this solver has none
    HostInterrupt,
    Nonzeros,
    NonlinearNonzeros,
    NonlinearRows,
    NonlinearVariables,
    LoadPhase,
    Active,
    Hold,  ///< 1: don't refresh
    ModelClass = 14
  };
  enum Real { Infeasibility, Objective, Bound, Best, LoadProgress };
};

/// Sizes of a model as reports show them.
struct ModelSizes {
  int variables, nonlinearVariables, integers;
  int constraints, nonlinearConstraints;
  int nonzeros, nonlinearNonzeros;
};

/// What the last solve gave, and where it stands while it runs. Numbers that are not known are minus
/// infinity.
struct SolverResults {
  int integers[16];
  double reals[16];

  int type;  ///< a SolverType
  double objective;
  double infeasibility;
  double bestBound;
  int iterations;
  int bestStart;  ///< step of a multistart solve that found the solution; 0 = not known
  int valuesKnown;
  int dualsKnown;
  int convex;
  int scenarios;          ///< of a stochastic model
  ModelSizes equivalent;  ///< of its deterministic equivalent; -1 = not known yet

  int depth;           ///< SOLVER calls that are open: a calculation section solves while a solve runs
  int stopConcurrent;  ///< 1: the concurrent solvers shall stop
  int solvedInModel;   ///< solves and reports that the model's own statements have run
  /// 1 + the expressions outside of submodels that the model's @SOLVE has had; 0 = none has run.
  int solvedExpressions;
};

}  // namespace karst
