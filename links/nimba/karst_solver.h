// A solver of your own for KARST.
//
// Build a shared library that exports karstSolve, and name it in KARST:
//
//   g++ -shared -fPIC -o my_solver.so my_solver.cpp
//   SET XSOLVR 1 /home/me/my_solver.so
//
// The number, 1 to 6, is yours: it reaches karstSolve as `solver`, so one library can hold several. SET
// XSOLVR 0 goes back to KARST's own solvers. Linear and quadratic models go to the library, with integer
// columns or without; sets of variables and semicontinuous ones arrive as binary columns and rows. What is
// nonlinear, and cones and semidefinite matrices, KARST solves itself.
//
// The library runs in a process of its own. Where it crashes the solve has failed and KARST goes on; nothing
// that it keeps in memory is there the next time. What it prints is lost: a log is a file that karstSolve
// opens.
#ifndef KARST_SOLVER_H
#define KARST_SOLVER_H

#ifdef __cplusplus
extern "C" {
#endif

// Bounds of this size and beyond are infinite.
#define KARST_INFINITY 1e30

// Rows and columns count from 0. Minimise (or maximise)
//
//   constant + sum of cost * x + the objective's quadratic terms
//
// where each row, its linear terms and its quadratic ones, stands to its right-hand side as its type says.
typedef struct KarstProblem {
  int solver;
  int rows, columns;
  int sense;  // 1 minimise, -1 maximise
  double constant;
  const double* cost;      // per column
  const double* lower;     // per column
  const double* upper;     // per column
  const char* columnType;  // per column: C continuous, I integer, B binary
  const double* rhs;       // per row
  const char* rowType;     // per row: L at most, E equal, G at least

  // Linear terms, column by column: those of column j stand from start[j] up to start[j + 1].
  const int* start;
  const int* row;
  const double* coefficient;

  // Quadratic terms: coefficient * x[column1] * x[column2] in a row; row -1 is the objective.
  int quadraticTerms;
  const int* quadraticRow;
  const int* quadraticColumn1;
  const int* quadraticColumn2;
  const double* quadraticCoefficient;

  double relativeGap;  // an integer solution this close to the bound is good enough
  double seconds;      // the time that is left, KARST_INFINITY without a limit
  // Ask now and then: when it says anything but 0, return the best solution so far.
  int (*shallStop)(const struct KarstProblem* problem);
  void* host;  // KARST's own
} KarstProblem;

enum {
  KARST_OPTIMAL = 1,
  KARST_FEASIBLE = 2,  // a solution, maybe not the best one
  KARST_INFEASIBLE = 3,
  KARST_UNBOUNDED = 4,
  KARST_INFEASIBLE_OR_UNBOUNDED = 5,
  KARST_NO_ANSWER = 6
};

// The arrays are there and hold zeros. KARST checks the values against the rows before it believes them.
typedef struct KarstSolution {
  int status;
  double* values;        // per column
  double bound;          // no solution is better; only for KARST_FEASIBLE, 0 at first
  int hasPrices;         // set it to 1 when you fill the following two
  double* duals;         // per row: change of the objective for one more unit of the right-hand side
  double* reducedCosts;  // per column: change of the objective for one more unit of the column
} KarstSolution;

// Yours. Returns 0, or another number when it has failed.
__attribute__((visibility("default"))) int karstSolve(const KarstProblem* problem, KarstSolution* solution);

#ifdef __cplusplus
}
#endif

#endif
