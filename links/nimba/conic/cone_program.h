#pragma once

#include <vector>

#include "links/nimba/conic/scaled_cones.h"
#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Minimises x'Px / 2 + cost x, where rhs - matrix x lies in cones that follow one another down the rows.
struct ConeProgram {
  struct Block {
    ConeKind kind;
    int size;  // as ScaledCone::create takes it
  };

  int columns = 0, rows = 0;
  std::vector<double> cost, rhs;
  SparseMatrix matrix;
  std::vector<QuadraticTerm> quadratic;  // of the objective: P, one triangle
  std::vector<Block> cones;
  int sense = 1;  // times this, and with this constant, the objective is shown to people
  double constant = 0;
};

enum class ConeOutcome {
  Optimal,
  Feasible,  // and close to the optimum, but rounding kept the method from getting there
  Infeasible,
  Unbounded,  // if anything is feasible
  Failed,     // or stopped by the watch
};

struct ConePoint {
  ConeOutcome outcome = ConeOutcome::Failed;
  int iterations = 0;
  double bound = 0;  // no feasible point has a lower objective, but for rounding
  std::vector<double> values, slacks, duals;
};

// The caller holds the lock for SharedState::NonlinearAlgebra. Shows its progress in `now`, and stops after
// `mostIterations`, the user's limit.
ConePoint solveConeProgram(const ConeProgram& program, RunWatch& watch, Progress& now, int mostIterations);

}  // namespace karst::nimba
