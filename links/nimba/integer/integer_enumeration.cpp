/*
 * Solves a problem by trying the integer points between its tightened bounds and keeping the best
 * one that satisfies the rows. Both entry points prepare a copy of the data in the same order:
 * tighten the bounds, fix unused continuous columns, then test that no free continuous column
 * remains and that the points are few enough. The loop then steps through the points with advance,
 * passes over those that sets or excluded solutions rule out, and has solutionAt evaluate the
 * rest. The return value of enumerateIntegers tells whether enumeration applied; how it ended is
 * in the status of `solution` and the reason of the watch.
 */
#include "links/nimba/integer/integer_enumeration.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/incumbent.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// A double, like the product that is compared with it, which can outgrow the integer types or be
// infinite.
constexpr double MOST_POINTS = 100'000;

// Moves to the next integer assignment between the bounds; false behind the last one.
bool advance(const ModelData& region, const std::vector<int>& decisions, std::vector<double>& values) {
  // Counts like an odometer whose first column turns fastest: with bounds 0..1 and 0..2, the point
  // (1, 0) is followed by (0, 1).
  for (const int column : decisions) {
    if (++values[column] <= region.upper[column]) return true;
    values[column] = region.lower[column];
  }
  return false;
}

// Continuous columns that occur nowhere, such as attributes that a model doesn't use, are fixed at the value
// nearest to 0, so that they needn't be solved for.
void fixUnused(const NBmodel& model, ModelData& region) {
  std::vector<char> used(region.columns);
  const auto use = [&](const std::vector<int>& columns) {
    for (const int column : columns) used[column] = 1;
  };
  for (int j = 0; j < region.columns; ++j)
    used[j] = region.cost[j] != 0 || region.matrix.start[j] < region.matrix.start[j + 1];
  for (const QuadraticTerm& term : region.quadratic) used[term.column1] = used[term.column2] = 1;
  for (const RowFunction& function : rowFunctions(model)) use(function.columns);
  for (const SpecialSet& set : region.sets) use(set.columns);
  for (const Cone& cone : region.cones) use(cone.columns);
  for (const SemidefiniteMatrix& matrix : region.matrices)
    for (const SemidefiniteMatrix::Element& element : matrix.elements) used[element.column] = 1;
  // Crossed bounds are left alone, since std::clamp needs lower <= upper. Bounds of -5..-2 give
  // -2, and free columns give 0.
  for (int j = 0; j < region.columns; ++j)
    if (!used[j] && region.columnType[j] == 'C' && region.lower[j] <= region.upper[j])
      region.lower[j] = region.upper[j] = std::clamp(0.0, region.lower[j], region.upper[j]);
}

// A fixed continuous column doesn't count, as its one value can simply be part of each point.
bool isContinuous(const ModelData& region, int column) {
  return region.columnType[column] == 'C' && region.lower[column] < region.upper[column];
}

// Three binaries and a column with bounds 0..9 give 2 * 2 * 2 * 10 = 80 points.
double combinationsOf(const ModelData& region) {
  double combinations = 1;
  for (int j = 0; j < region.columns; ++j)
    if (region.columnType[j] != 'C') combinations *= region.upper[j] - region.lower[j] + 1;
  return combinations;
}

// Most points violate a row, which is quickly seen.
Solution solutionAt(const ModelData& data, ProblemEvaluation& evaluation, const std::vector<double>& values) {
  Solution solution;
  std::vector<double> rows(data.rows);
  if (!evaluation.rows(values.data(), rows.data())) {
    solution.status = NB_STATUS_NUMERIC_ERROR;
    solution.errorRow = evaluation.errorRow();
    return solution;
  }
  solution.status = NB_STATUS_INFEASIBLE;
  for (int i = 0; i < data.rows; ++i) {
    // An 'L' row with the value 12 and a right-hand side of 10 has a slack of -2 and fails. A type
    // other than 'L' and 'G' is tested on both sides.
    const double room = ALLOWED * scaleOf(data.rhs[i]), slack = data.rhs[i] - rows[i];
    if ((data.rowType[i] != 'G' && slack < -room) || (data.rowType[i] != 'L' && slack > room))
      return solution;
  }
  if (!evaluation.objective(values.data(), solution.objective)) return solution;
  // Turns the minimised value back into the model's sense.
  solution.objective = data.sense * solution.objective + data.constant;
  solution.primal = values;
  solution.status = NB_STATUS_OPTIMAL;
  return solution;
}

}  // namespace

bool canEnumerateIntegers(NBmodel& model) {
  ModelData region = model.data;
  // Contradictory bounds count as enumerable, because enumerateIntegers answers them with
  // "infeasible" without trying a point.
  if (!tightenByFunctions(model, region)) return true;
  fixUnused(model, region);
  for (int j = 0; j < region.columns; ++j)
    if (isContinuous(region, j)) return false;
  return combinationsOf(region) <= MOST_POINTS;
}

bool enumerateIntegers(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution) {
  ProblemEvaluation evaluation(model, data);
  ModelData region = data;
  if (!tightenByFunctions(model, region)) {
    solution.status = NB_STATUS_INFEASIBLE;
    return true;
  }
  // Where rows, or solutions given out before, exclude some values, points without a function value are
  // merely infeasible, and no error.
  bool defined = region.lower != data.lower || region.upper != data.upper || !model.excluded.empty();
  fixUnused(model, region);
  std::vector<int> decisions;
  for (int j = 0; j < data.columns; ++j) {
    if (isContinuous(region, j)) return false;
    if (data.columnType[j] != 'C') decisions.push_back(j);
  }
  // Negated so that a product that isn't a number, as from 0 times infinity, is turned down too.
  if (!(combinationsOf(region) <= MOST_POINTS)) return false;

  // The continuous columns have their final values here already, since their bounds are equal by
  // now.
  std::vector<double> values = region.lower;
  Solution best;
  int errorRow = -2;
  int tried = 0;
  do {
    // In a do loop, `continue` goes to the condition, so the step to the next point still takes
    // place.
    if (!keepsSets(data, values) || isExcluded(model, values)) {
      defined = true;
      continue;
    }
    Solution found = solutionAt(data, evaluation, values);
    defined |= found.status != NB_STATUS_NUMERIC_ERROR;
    // Read at the end only if `defined` stayed false, that is if each point failed with a numeric
    // error; the row of the last one stands for them.
    errorRow = found.errorRow;
    ++tried;
    if (isBetter(data, found, best)) {
      best = std::move(found);
      // describePoint gets a copy, so that `best` stays in terms of `data` for the comparisons to
      // come.
      if (Solution shown = best; describePoint(model, model.data, shown))
        showIncumbent(model, watch, std::move(shown));
    }
  } while (!watch.shallStop() && advance(region, decisions, values));
  solution.nodes = tried;

  // After an early stop the best point is merely feasible, and without one the status stays as it
  // was.
  const bool finished = watch.reason() == NB_OK;
  if (!best.primal.empty()) {
    solution.primal = std::move(best.primal);
    solution.status = finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
  } else if (finished) {
    solution.status = defined ? NB_STATUS_INFEASIBLE : NB_STATUS_NUMERIC_ERROR;
    if (!defined) solution.errorRow = errorRow;
  }
  return true;
}

}  // namespace karst::nimba
