#include "links/nimba/integer/integer.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "fast_paths/fast_paths.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/k_best.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/orders/subtour_cuts.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/node_limit.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Rounds the integer columns. Where that violates rows, since a binary near 0 let a large value through
// (trickle flow), the continuous columns are solved for once more.
void takeRounded(NBmodel& model, Solution& solution) {
  const std::vector<double> found = solution.primal;
  roundIntegers(model.data, solution.primal);
  completeLinearSolution(model.data, solution);
  if (solution.infeasibility > 1e-6) {
    solution.primal = found;
    solveForFreeColumns(model, fixIntegers(model.data, found), solution.primal);
    completeLinearSolution(model.data, solution);
  }
  solution.reducedCost.clear();  // NBgetDualMIPsolution computes them on demand
}

// Warm start: a solution with the start values of the integer columns; false when they are incomplete or
// infeasible.
bool solveFromStart(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& known) {
  const std::vector<double>& start = model.data.start;
  if (start.empty() || data.columns != model.data.columns || !data.sets.empty()) return false;
  for (int j = 0; j < data.columns; ++j) {
    if (data.columnType[j] == 'C') continue;
    const double value = std::round(start[j]);
    if (!(value >= data.lower[j] && value <= data.upper[j])) return false;
  }
  std::vector<unsigned char> basis;
  return solveLinear(model, fixIntegers(data, start), NB_METHOD_FREE, watch, known, basis) == NB_OK &&
         known.status == NB_STATUS_OPTIMAL;
}

// The objective as the solver minimises it.
double valueOf(const ModelData& data, const std::vector<double>& values) {
  return data.sense * std::inner_product(values.begin(), values.end(), data.cost.begin(), 0.0);
}

double below(double value, double gap) {
  return value - gap * scaleOf(value);
}

// The cutoff that an incumbent of this value sets: any better solution is below it.
double cutoffFor(const ModelData& data, double value) {
  constexpr double rounding = 1e-3;
  return std::min(below(value, 1e-9), value - (1 - rounding) * objectiveStep(data));
}

// The integer column at fault if a row is violated once the integers are rounded: of those that aren't fixed,
// the one with the largest coefficient there. -1 if there is none.
int trickleFlowColumn(const ModelData& data, const std::vector<double>& values) {
  const SparseMatrix& matrix = data.matrix;
  std::vector<double> slack(data.rhs);
  for (int j = 0; j < data.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      slack[matrix.row[k]] -=
          matrix.value[k] * (data.columnType[j] == 'C' ? values[j] : std::round(values[j]));
  int worst = -1;
  double most = 1e-5;
  for (int i = 0; i < data.rows; ++i) {
    const double violation = violationOf(data.rowType[i], -slack[i]);
    if (violation <= most * scaleOf(data.rhs[i])) continue;
    most = violation / scaleOf(data.rhs[i]);
    worst = i;
  }
  int column = -1;
  double largest = 0;
  for (int j = 0; j < data.columns && worst >= 0; ++j) {
    if (data.columnType[j] == 'C' || data.lower[j] == data.upper[j]) continue;
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      if (matrix.row[k] != worst || std::abs(matrix.value[k]) <= largest) continue;
      largest = std::abs(matrix.value[k]);
      column = j;
    }
  }
  return column;
}

// Solves the whole problem: in one piece, or in several where ordered sets have unbounded members or trickle
// flow has to be repaired.
class Search {
 public:
  // `isSmall` prefers plain branch and bound, which gives up where the model is hard.
  Search(NBmodel& model, RunWatch& watch, bool isSmall, Solution& solution)
      : model_(model), watch_(watch), isSmall_(isSmall), solution_(solution) {}

  int run() {
    std::vector<ModelData> parts(1);
    if (!writeOutDiscrete(model_, parts[0])) return NB_ERR_MEMORY;
    writeOutSets(parts[0]);
    cutoff_ = userCutoff(model_);
    if (Solution known; solveFromStart(model_, parts[0], watch_, known))
      if (const double value = valueOf(parts[0], known.primal); value < cutoff_) {
        best_ = std::move(known.primal);
        cutoff_ = cutoffFor(parts[0], value);
        if (!isSmall_) showSolution(model_, watch_, best_);
      }
    return solveParts(std::move(parts));
  }

 private:
  int solveParts(std::vector<ModelData> parts) {
    int stopped = NB_OK;
    while (!parts.empty() && stopped == NB_OK && !unbounded_) {
      ModelData part = std::move(parts.back());
      parts.pop_back();
      stopped = solvePart(part, parts);
      isWhole_ = false;
    }
    describeBest(stopped == NB_OK);
    return stopped;
  }

  // Gives the code of what stopped it. Adds the subproblems that remain to `parts`.
  int solvePart(ModelData& part, std::vector<ModelData>& parts) {
    if (!writeRowsAsBounds(part, realParameter(model_, Parameter::IntegerTolerance))) return NB_OK;
    if (!tightenIntegerRows(part)) return NB_OK;
    // The LP relaxation first: it tells whether the problem is infeasible or may be unbounded.
    Solution relaxed;
    std::vector<unsigned char> basis;
    const int stopped = solveLinear(model_, part, NB_METHOD_FREE, watch_, relaxed, basis);
    const bool isOptimal = stopped == NB_OK && relaxed.status == NB_STATUS_OPTIMAL;
    if (isOptimal && !isSmall_) addSubtourCuts(model_, part, relaxed, basis, watch_);
    model_.progress.iterations = solution_.simplexIterations += relaxed.simplexIterations;
    if (stopped != NB_OK || relaxed.status == NB_STATUS_INFEASIBLE) return stopped;
    if (isOptimal && part.sense * (relaxed.objective - part.constant) >= cutoff_) return NB_OK;
    const bool unbounded = relaxed.status == NB_STATUS_UNBOUNDED;
    if (unbounded) {
      if (splitSet(part, {}, parts)) return NB_OK;
      std::fill(part.cost.begin(), part.cost.end(), 0.0);  // any integer feasible point proves it unbounded
    }

    // The relaxation's bound, until the search has a better one. That of a subproblem says nothing about the
    // whole.
    if (isWhole_) bound_ = isOptimal ? relaxed.objective : -part.sense * NB_INFINITY;
    model_.progress.bound = bound_;
    const double cutoff = unbounded ? NB_INFINITY : cutoff_;
    SolutionTaker take;
    if (!isWhole_)
      take = [&](const std::vector<double>& found) {
        if (part.sets.empty()) showSolution(model_, watch_, found);
      };
    TreeResult tree = isSmall_ ? searchSmall(model_, part, basis, cutoff, watch_)
                               : searchLibrary().searchTree(model_, part, cutoff, watch_, take);
    solution_.simplexIterations = tree.simplexIterations;
    solution_.nodes += tree.nodes;
    if (isWhole_) bound_ = tree.bound;
    if (tree.closeEnough) leftOpen_ = std::min(leftOpen_, model_.data.sense * tree.bound);
    if (tree.finished && !unbounded) repairTrickleFlow(part, tree.best, parts);
    if (!tree.best.empty() && !splitSet(part, tree.best, parts)) {
      unbounded_ = unbounded;
      best_ = std::move(tree.best);
      const bool isNews = !part.sets.empty() || splits_ > 0 || (isSmall_ && tree.finished);
      if (isNews && !unbounded) {
        showSolution(model_, watch_, best_);
        cutoff_ = std::min(cutoff_, cutoffFor(part, valueOf(part, best_)));
      }
    }
    if (watch_.reason() != NB_OK) return watch_.reason();
    if (tree.finished) return NB_OK;
    return watch_.secondsLeft() <= 0.01 ? NB_ERR_TIME_LIMIT : NB_ERR_SOLVER;
  }

  // Repairs trickle flow (with X <= 1e10*OPEN, OPEN = 3.5e-9 counts as 0 and still lets X be 35): solves
  // again with the integers rounded and, if that is worse, branches on the column at fault.
  void repairTrickleFlow(const ModelData& part, std::vector<double>& found, std::vector<ModelData>& parts) {
    constexpr int mostSplits = 200;
    const int column = found.empty() || splits_ == mostSplits ? -1 : trickleFlowColumn(part, found);
    if (column < 0) return;
    ModelData fixed = fixIntegers(part, found);
    substituteFixedIntegers(fixed);
    Solution exact;
    std::vector<unsigned char> basis;
    const bool holds = writeRowsAsBounds(fixed, 0) &&
                       solveLinear(model_, fixed, NB_METHOD_FREE, watch_, exact, basis) == NB_OK &&
                       exact.status == NB_STATUS_OPTIMAL;
    if (watch_.reason() != NB_OK) return;
    const double value = holds ? valueOf(part, exact.primal) : NB_INFINITY;
    const double decision = std::round(found[column]), hoped = valueOf(part, found);
    found.clear();
    if (value < cutoff_) found = std::move(exact.primal);
    if (holds && below(value, 1e-5) <= hoped) return;

    ++splits_;
    const auto add = [&](double lower, double upper) {
      if (lower > upper) return;
      parts.push_back(part);
      parts.back().lower[column] = lower;
      parts.back().upper[column] = upper;
      substituteFixedIntegers(parts.back());
    };
    add(part.lower[column], decision - 1);
    add(decision + 1, part.upper[column]);
    add(decision, decision);
  }

  void describeBest(bool finished) {
    if (best_.empty()) {
      if (finished) solution_.status = NB_STATUS_INFEASIBLE;
      return;
    }
    solution_.primal.assign(best_.begin(), best_.begin() + model_.data.columns);
    for (int j = 0; j < model_.data.columns; ++j)
      if (model_.data.columnType[j] != 'C')
        solution_.integerInfeasibility =
            std::max(solution_.integerInfeasibility, std::abs(best_[j] - std::round(best_[j])));
    takeRounded(model_, solution_);
    solution_.status = unbounded_ ? NB_STATUS_UNBOUNDED : finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution_.bound =
        finished ? model_.data.sense * std::min(model_.data.sense * solution_.objective, leftOpen_) : bound_;
  }

  NBmodel& model_;
  RunWatch& watch_;
  const bool isSmall_;
  Solution& solution_;
  std::vector<double> best_;
  double cutoff_ = NB_INFINITY;
  double bound_ = -model_.data.sense * NB_INFINITY;  // until something proves one
  double leftOpen_ = NB_INFINITY;                    // minimised: bound of what was left within the gap
  bool isWhole_ = true;                              // what is being solved, not a subproblem
  bool unbounded_ = false;
  int splits_ = 0;
};

}  // namespace

int solveInteger(NBmodel& model, RunWatch& watch, Solution& solution) {
  const Solution none{{.solved = true, .integer = true}};
  if (enabled(FastPath::SmallSearch) && isSmall(model)) {
    solution = none;
    const int code = Search(model, watch, true, solution).run();
    if (code != NB_ERR_SOLVER) return code;
  }
  solution = none;
  const int code = runSearchProcess(model, watch, SharedState::None, solution,
                                    [&] { return Search(model, watch, false, solution).run(); });
  return code == NB_ERR_SOLVER && !solution.primal.empty() ? int{NB_OK} : code;
}

void showSolution(NBmodel& model, RunWatch& watch, std::vector<double> values) {
  Solution solution;
  solution.primal = std::move(values);
  solution.primal.resize(model.data.columns);
  roundIntegers(model.data, solution.primal);
  completeLinearSolution(model.data, solution);
  solution.simplexIterations = model.progress.iterations;
  showIncumbent(model, watch, std::move(solution));
}

int computeFixedDuals(NBmodel& model, RunWatch& watch, Solution& solution) {
  Solution priced;
  std::vector<unsigned char> basis;
  const ModelData fixed = fixIntegers(model.data, solution.primal);
  if (const int code = solveLinear(model, fixed, NB_METHOD_FREE, watch, priced, basis)) return code;
  if (priced.status != NB_STATUS_OPTIMAL) return NB_ERR_NO_SOLUTION;
  solution.dual = std::move(priced.dual);
  solution.reducedCost = std::move(priced.reducedCost);
  return NB_OK;
}

}  // namespace karst::nimba
