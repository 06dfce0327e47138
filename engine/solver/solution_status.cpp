#include "engine/solver/solver.h"

namespace karst {

int statusOfSolve(const KSTTYPE& ks) {
  switch (ks.model.solutionStatus) {
    case 1:  // global optimum
      return 0;
    case 3:  // infeasible
      return 1;
    case 4:  // unbounded
      return 2;
    case 5:  // feasible
      return 4;
    case 6:  // infeasible or unbounded
      return 5;
    case 8:  // local optimum
      return 6;
    case 9:  // locally infeasible
      return 7;
    case 10:  // feasible, stopped at the cutoff
      return 8;
    case 11:  // numerical error
      return 9;
    default:
      return 3;
  }
}

}  // namespace karst
