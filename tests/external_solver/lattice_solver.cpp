// A solver as a user may write one: it tries every whole point between the bounds. Solver 2 crashes, solver 3
// returns an impossible point as the optimum, and solver 4 never ends by itself.
#include <cmath>
#include <cstdlib>
#include <vector>

#include "links/nimba/karst_solver.h"

namespace {

// The value of a row, or of the objective.
double activity(const KarstProblem& problem, int row, const std::vector<double>& x) {
  // Row -1 stands for the objective, which alone has a constant and linear costs; its quadratic
  // terms are those marked with row -1.
  double sum = row < 0 ? problem.constant : 0;
  for (int j = 0; j < problem.columns; ++j) {
    if (row < 0) sum += problem.cost[j] * x[j];
    for (int k = problem.start[j]; k < problem.start[j + 1]; ++k)
      if (problem.row[k] == row) sum += problem.coefficient[k] * x[j];
  }
  for (int k = 0; k < problem.quadraticTerms; ++k)
    if (problem.quadraticRow[k] == row)
      sum +=
          problem.quadraticCoefficient[k] * x[problem.quadraticColumn1[k]] * x[problem.quadraticColumn2[k]];
  return sum;
}

bool holds(const KarstProblem& problem, const std::vector<double>& x) {
  for (int i = 0; i < problem.rows; ++i) {
    const double over = activity(problem, i, x) - problem.rhs[i];
    // Whatever isn't 'G' has an upper limit and whatever isn't 'L' a lower one, so any other type
    // is an equation within 1e-9.
    if ((problem.rowType[i] != 'G' && over > 1e-9) || (problem.rowType[i] != 'L' && over < -1e-9))
      return false;
  }
  return true;
}

}  // namespace

int karstSolve(const KarstProblem* problem, KarstSolution* solution) {
  if (problem->solver == 2) std::abort();
  // Once shallStop agrees, solver 4 goes on to the normal search.
  while (problem->solver == 4 && !problem->shallStop(problem)) {
  }
  std::vector<double> x(problem->columns);
  for (int j = 0; j < problem->columns; ++j) {
    // Too many points to try: the caller gets 1 and the solution is left untouched.
    if (problem->upper[j] - problem->lower[j] > 100) return 1;
    x[j] = problem->solver == 3 ? problem->upper[j] : problem->lower[j];
  }
  solution->status = problem->solver == 3 ? KARST_OPTIMAL : KARST_INFEASIBLE;
  if (problem->solver == 3) {
    for (int j = 0; j < problem->columns; ++j) solution->values[j] = x[j];
    return 0;
  }
  double best = INFINITY;
  for (bool more = true; more;) {
    // The sense as a factor lets one test for a smaller value serve both directions; of equal
    // points the first is kept.
    const double value = problem->sense * activity(*problem, -1, x);
    if (value < best && holds(*problem, x)) {
      best = value;
      solution->status = KARST_OPTIMAL;
      for (int j = 0; j < problem->columns; ++j) solution->values[j] = x[j];
    }
    int next = 0;
    // Counts with the first column turning fastest: two columns from 0 to 1 give (0,0), (1,0),
    // (0,1), (1,1). When every column has wrapped round, next equals columns and the search ends.
    for (; next < problem->columns && x[next] >= problem->upper[next]; ++next) x[next] = problem->lower[next];
    more = next < problem->columns;
    if (more) x[next] += 1;
  }
  return 0;
}
