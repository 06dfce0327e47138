/*
 * Collects several solutions of one model, best first, and makes a chosen one current again.
 * solveForSeveral solves, stores a snapshot in the pool and asks for the next best until enough
 * are found or a solve brings no optimum. currentSolution and makeCurrent are the two halves of a
 * snapshot: what the first reads, the second has to write back. solveNextBest uses the same pair,
 * without the pool, to return to the last solution when there is no further one.
 */
#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/compiler/compiler.h"
#include "engine/datalinks/datalinks.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {

/// A solution with all that reports show of it.
struct StoredSolution {
  int status;
  int valuesKnown, dualsKnown;
  int steps, iterations;
  double objective, bestBound, infeasibility;
  std::vector<double> values, reducedCosts;  ///< of the variable slots
  std::vector<double> slacks, duals;         ///< of the rows
};

/// What the last run that looked for several solutions has found, the best one first.
struct SolutionPool {
  std::vector<StoredSolution> solutions;
};

namespace {

std::vector<double> copyOf(KSTTYPE& ks, Block<double> block, int count) {
  const double* const first = view(ks, block).data();
  return {first, first + count};
}

// Nothing checks the length: the block must hold at least as many elements as the snapshot.
void put(KSTTYPE& ks, const std::vector<double>& values, Block<double> block) {
  std::ranges::copy(values, view(ks, block).data());
}

// Gives an empty span when there is no pool, so callers need no test of their own. The span points
// into the pool and mustn't outlive it.
std::span<const StoredSolution> storedSolutions(const KSTTYPE& ks) {
  if (ks.objects->solutionPool == nullptr) return {};
  return ks.objects->solutionPool->solutions;
}

StoredSolution currentSolution(KSTTYPE& ks) {
  const SolverResults& s = ks.solver;
  const int slots = ks.vars.totalCount, rows = ks.rows.count;
  return {.status = ks.model.solutionStatus,
          .valuesKnown = s.valuesKnown,
          .dualsKnown = s.dualsKnown,
          .steps = s.integers[SolverProgress::Steps],
          .iterations = s.iterations,
          .objective = s.objective,
          .bestBound = s.bestBound,
          .infeasibility = s.infeasibility,
          .values = copyOf(ks, ks.vars.variableValue, slots),
          .reducedCosts = copyOf(ks, ks.vars.reducedCostValue, slots),
          .slacks = copyOf(ks, ks.rows.slackValue, rows),
          .duals = copyOf(ks, ks.rows.dualPrice, rows)};
}

void makeCurrent(KSTTYPE& ks, const StoredSolution& solution) {
  SolverResults& s = ks.solver;
  // A figure kept both as a result and as a progress field is written to both, so that the two
  // can't disagree.
  ks.model.solutionStatus = s.integers[SolverProgress::Status] = solution.status;
  s.valuesKnown = solution.valuesKnown;
  s.dualsKnown = solution.dualsKnown;
  s.integers[SolverProgress::Steps] = solution.steps;
  s.iterations = s.integers[SolverProgress::Iterations] = solution.iterations;
  s.objective = s.reals[SolverProgress::Objective] = solution.objective;
  s.bestBound = s.reals[SolverProgress::Bound] = solution.bestBound;
  s.infeasibility = s.reals[SolverProgress::Infeasibility] = solution.infeasibility;
  put(ks, solution.values, ks.vars.variableValue);
  put(ks, solution.reducedCosts, ks.vars.reducedCostValue);
  put(ks, solution.slacks, ks.rows.slackValue);
  put(ks, solution.duals, ks.rows.dualPrice);
}

/// Why the search for further solutions has ended, and what they are worth.
void writeEnd(KSTTYPE& ks, std::span<const StoredSolution> found, int lastStatus) {
  const bool complete = static_cast<int>(found.size()) == integerOption(ks, opt::KBESTS);
  // One solution followed by an infeasible solve isn't enough here. With KBESTS at 5 and an
  // objective row, three found and then infeasible gives "No feasible solution found.", but one
  // found gives "Optimal solution not found."
  const bool noneLeft =
      found.size() > 1 && (lastStatus == NB_STATUS_INFEASIBLE || lastStatus == NB_STATUS_LOCAL_INFEASIBLE);
  const std::string cause = complete                                ? "Solution limit reached."
                            : noneLeft || ks.rows.objectiveRow == 0 ? "No feasible solution found."
                                                                    : "Optimal solution not found.";
  if (integerOption(ks, opt::TERSEO) <= 1) {
    writeLine(ks, " K-Best termination cause: " + cause);
    writeBlank(ks);
  }
  const auto isLocal = [](const StoredSolution& s) { return s.status == NB_STATUS_LOCAL_OPTIMAL; };
  if (std::ranges::any_of(found, isLocal)) {
    writeLine(ks, " * Local optimal solutions found. The solution *");
    writeLine(ks, " * set may not be the true K-Best set.         *");
    writeBlank(ks);
  }
  showOutput();
}

}  // namespace

// Solutions are numbered from 1. A refused number leaves the current solution as it is.
int RESTOREMULTISOL(KSTTYPE& ks, int number) {
  constexpr int done = 0, noSuchSolution = 2;
  const std::span<const StoredSolution> solutions = storedSolutions(ks);
  if (number < 1 || number > static_cast<int>(solutions.size())) return noSuchSolution;
  // Gaps would count towards the total and could make a fitting snapshot look outdated.
  removeFreeSlots(ks);
  if (std::ssize(solutions[number - 1].values) != ks.vars.totalCount)
    return noSuchSolution;  // sets were built since
  makeCurrent(ks, solutions[number - 1]);
  return done;
}

int keptSolutions(const KSTTYPE& ks) {
  return static_cast<int>(storedSolutions(ks).size());
}

// The caller's array needs room for keptSolutions values, which arrive in pool order.
void GETMULTIMIPOBJVALS(const KSTTYPE& ks, double* values) {
  for (const StoredSolution& solution : storedSolutions(ks)) *values++ = solution.objective;
}

// Gives the variable's value in each stored solution, in pool order. For a name that isn't a
// variable, the array stays untouched. Slots count from 1 and the vectors from 0.
bool GETMULTIMIPTRADEOFFS(KSTTYPE& ks, std::string_view name, double* values) {
  int slot = 0;
  if (findSymbol(ks, name, slot) != Symbol::Variable) return false;
  for (const StoredSolution& solution : storedSolutions(ks)) *values++ = solution.values[slot - 1];
  return true;
}

bool hasBinaries(KSTTYPE& ks) {
  if (ks.stochastic.stageCount >= 0) return false;  // each scenario has values of its own
  int binaries = 0;
  // A failed query counts as having no binaries.
  return NBgetInfo(ks.objects->solverModel, NB_INFO_BINARIES, &binaries) == 0 && binaries > 0;
}

bool mayHaveNextBest(KSTTYPE& ks) {
  return hasBinaries(ks) && foundOptimum(ks);
}

void solveForSeveral(KSTTYPE& ks) {
  const std::size_t wanted = integerOption(ks, opt::KBESTS);
  const Restore duals(integerOption(ks, opt::DUALCO), 0);
  // Where found solutions are shown to the user anyway, a full report of each needs a trace level
  // of at least 1; otherwise 0 is enough.
  const bool reportsEach = ks.io.traceLevel >= (showsFoundSolutions() ? 1 : 0);

  solveLoadedModel(ks);
  // Without a first optimum no pool is made, and the run ends as a single solve would: a full
  // result if values are known, else just the summary.
  if (!foundOptimum(ks)) return ks.solver.valuesKnown != 0 ? showResult(ks, true) : writeResultSummary(ks);
  // The report is that of the solution which the user chooses afterwards.
  const Restore route(integerOption(ks, opt::OROUTE), 1);
  ks.objects->solutionPool = std::make_shared<SolutionPool>();
  std::vector<StoredSolution>& found = ks.objects->solutionPool->solutions;
  for (;;) {
    reportsEach ? showResult(ks, false, false) : writeResultSummary(ks);
    showOutput();
    found.push_back(currentSolution(ks));
    // Tested after storing, so the pool has at least one solution when front() is read below. With
    // 3 wanted, the solver runs three times: the first solve and two for a next best.
    if (found.size() == wanted) break;
    if (showsFoundSolutions())
      lockStatusText(ks, " Solving for next best " + std::to_string(found.size()) + "...");
    solveLoadedModel(ks, true);
    if (!foundOptimum(ks)) break;
  }
  // Comes before makeCurrent, which overwrites the status of the last solve that the cause is read
  // from.
  writeEnd(ks, found, ks.model.solutionStatus);
  makeCurrent(ks, found.front());
  release(ks, ks.model.generated);                      // the loaded model is without the solutions found
  if (!showsFoundSolutions()) runOutputOperations(ks);  // else the chosen one is written
  SELECTMULTIMIPSOLUTION(ks);
}

/// When there is none, the values stay and the status tells why the search has ended.
void solveNextBest(KSTTYPE& ks) {
  removeFreeSlots(ks);
  // Taken before the solve, which overwrites the values and the status.
  const StoredSolution last = currentSolution(ks);
  solveLoadedModel(ks, true);
  if (foundOptimum(ks)) return showResult(ks, false);
  int status = ks.model.solutionStatus;
  // An interrupted search doesn't show that no further solution exists, so the status says only
  // feasible and no summary is written.
  if (ks.executor.interrupt != 0)
    status = NB_STATUS_FEASIBLE;
  else
    writeResultSummary(ks);
  makeCurrent(ks, last);
  // makeCurrent has just put back the status of the old solution, so the reason for the end has to
  // be set after it.
  ks.model.solutionStatus = status;
}

void ENDRUN(KSTTYPE& ks) {
  // showResult writes the solution itself only when this option is 0.
  const Restore output(integerOption(ks, opt::TERSEO), 0);
  // Outputs are held back here and run on the next line, so that they follow the solution report;
  // showResult would run them before it.
  showResult(ks, false, false);
  runOutputOperations(ks);
  showOutput();
}

}  // namespace karst
