#pragma once

namespace karst {

/// What SOLVER is asked for; the numbers are those that hosts pass.
enum class SolverOperation : int {
  Solve = 0,  ///< compile, generate and solve what needs it, then report
  Formulation = 1,
  Prepare = 2,
  WriteMps = 3,
  Statistics = 4,
  Generate = 5,
  Picture = 6,
  WriteMpi = 7,
  SolveSubmodels = 8,  ///< from the model's own statements, as the next ones
  SubmodelFormulation = 9,
  SubmodelPicture = 10,
  WriteSubmodelsMpi = 11,
  Dual = 12,
  Vectorized = 14,
  SubmodelEquivalent = 15,
  DeterministicEquivalent = 16,
  SubmodelDual = 17,
  WriteSubmodelsMps = 18,
  Scenario = 19,
  SubmodelScenario = 20,
  SubmodelStatistics = 21,
  NonlinearRows = 22,
  TriangularPicture = 23,
  BlockPicture = 24,
  FixedVariables = 26,
  NextBest = 27
};

}  // namespace karst
