/*
 * Takes a solution and tries to replace it by a more exact one, in four separate steps that don't
 * call each other. They share one scheme: build a changed candidate, have its figures computed
 * again for the problem as given, and overwrite the solution only if the candidate passes the
 * step's own tests, chiefly that it doesn't miss the rows by notably more. On any other way out
 * the solution stays as it was.
 */
#include "links/nimba/nonlinear/optimum_finish.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "links/nimba/lapack.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/nonlinear/interior_point.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/search_library.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// The shortest Newton step to the rows that are binding or violated at the point; nothing where it can't be
// computed.
std::optional<std::vector<double>> stepToRows(const ModelData& data, ProblemEvaluation& evaluation,
                                              const std::vector<double>& point) {
  // Relative size below which dgelsy takes directions of the matrix as dependent, so that nearly
  // parallel rows don't lead to huge steps.
  constexpr double negligible = 1e-8;
  const std::vector<Position>& places = evaluation.jacobianPlaces();
  std::vector<double> values(data.rows), slopes(places.size());
  if (!evaluation.rows(point.data(), values.data()) || !evaluation.jacobian(point.data(), slopes.data()))
    return {};
  std::vector<int> lineOf(data.rows, -1);
  // dgelsy reads the right-hand sides from this array and writes the step into it, so it needs
  // room for the longer of the two.
  std::vector<double> step(std::max(data.rows, data.columns));
  int lines = 0;
  for (int i = 0; i < data.rows; ++i) {
    const double slack = data.rhs[i] - values[i];
    // An L or G row that holds is left out, even with slack 0; rows of other types enter with
    // whatever slack they have.
    if (data.rowType[i] == 'L' ? slack >= 0 : data.rowType[i] == 'G' && slack <= 0) continue;
    step[lines] = slack;
    lineOf[i] = lines++;
  }
  if (lines == 0) return step;
  // Stored column by column, as LAPACK expects. Columns that are fixed or not of type C keep zeros
  // here, so the shortest solution doesn't move them.
  std::vector<double> matrix(static_cast<size_t>(lines) * data.columns);
  for (size_t k = 0; k < places.size(); ++k) {
    const auto [row, j] = places[k];
    if (lineOf[row] >= 0 && data.columnType[j] == 'C' && data.lower[j] < data.upper[j])
      matrix[static_cast<size_t>(j) * lines + lineOf[row]] = slopes[k];
  }
  const int one = 1, size = static_cast<int>(step.size());
  std::vector<int> order(data.columns);
  int rank = 0;
  if (withWork([&](double* work, const int* workSize, int* info) {
        dgelsy_(&lines, &data.columns, &one, matrix.data(), &lines, step.data(), &size, order.data(),
                &negligible, &rank, work, workSize, info);
      }))
    return {};
  return step;
}

}  // namespace

// Repeats the step of stepToRows until it is negligible. At a row that only touches its limit,
// Newton's method merely halves the distance: for X^2 <= 0 at 0.001 the slack is -1e-6 and the
// slope 0.002, which gives a step of -0.0005. That is why so many steps are allowed.
void moveToTangentPoint(NBmodel& model, Solution& solution) {
  constexpr double notable = 1e-6, near = 1e-10;
  constexpr int mostRows = 100, mostSteps = 60;
  const ModelData& data = model.data;
  if (solution.primal.empty() || data.rows > mostRows || (!model.nonlinear && data.quadratic.empty())) return;
  ProblemEvaluation evaluation(model, data);
  Solution moved;
  moved.primal = solution.primal;
  std::vector<double>& x = moved.primal;
  double length = NB_INFINITY;  // of a step, relative to the size of the values
  for (int step = 0; step < mostSteps && length > near; ++step) {
    const std::optional<std::vector<double>> newtonStep = stepToRows(data, evaluation, x);
    if (!newtonStep) return;
    length = 0;
    for (int j = 0; j < data.columns; ++j) {
      length = std::max(length, std::abs((*newtonStep)[j]) / scaleOf(x[j]));
      x[j] = std::clamp(x[j] + (*newtonStep)[j], data.lower[j], data.upper[j]);
    }
    // At an ordinary solution the first step is tiny already; only a long one hints at a row that
    // touches its limit.
    if (step == 0 && length < notable) return;
  }
  // The comparison is negated so that an infeasibility of NaN is rejected too.
  if (!describeValues(data, evaluation, moved) || !(moved.infeasibility <= solution.infeasibility)) return;
  // On the other side of a jump the point would be another solution.
  double expected = 0;
  std::vector<double> gradient(data.columns);
  if (!evaluation.objectiveGradient(solution.primal.data(), gradient.data())) return;
  for (int j = 0; j < data.columns; ++j) expected += std::abs(gradient[j] * (x[j] - solution.primal[j]));
  // To first order the objective can't change by more than `expected`; twice that leaves room for
  // curvature.
  if (std::abs(moved.objective - solution.objective) > 2 * expected + REACHED * scaleOf(solution.objective))
    return;
  solution.primal = std::move(moved.primal);
  solution.slack = std::move(moved.slack);
  solution.objective = moved.objective;
  solution.objectiveError = moved.objectiveError;
  // In terms of minimising, the bound must not lie above the objective: when maximising, a bound
  // of 10 with a new objective of 12 becomes 12.
  solution.bound = data.sense * std::min(data.sense * solution.bound, data.sense * moved.objective);
  solution.infeasibility = moved.infeasibility;
  solution.relativeInfeasibility = moved.relativeInfeasibility;
}

void moveOntoBounds(const ModelData& data, ProblemEvaluation& evaluation,
                    const std::vector<double>& multipliers, Solution& solution) {
  Solution moved = solution;
  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (!isInfinite(bound) && isNear(moved.primal[j], bound, ALLOWED)) moved.primal[j] = bound;
  if (moved.primal == solution.primal) return;
  // Fails where a slope is infinite. describeValues still gives objective and slacks there but
  // clears the prices, so those of the old point are put back.
  if (!describePoint(data, evaluation, multipliers, moved)) {
    if (!describeValues(data, evaluation, moved)) return;
    moved.dual = solution.dual;
    moved.reducedCost = solution.reducedCost;
  }
  if (moved.infeasibility <= solution.infeasibility + 1e-8) solution = std::move(moved);
}

void solveWithActiveSet(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                        Solution& solution) {
  ModelData exact = data;
  // Being close to the limit isn't enough, the price must also be clearly larger than the
  // distance. At distance 1e-6 a dual of 0.5 binds, one of 5e-6 doesn't.
  const auto binds = [](double distance, double dual, double size) {
    return std::abs(distance) < 1e-4 * (1 + std::abs(size)) && std::abs(dual) > 10 * std::abs(distance);
  };
  bool anyBinds = false;
  for (int j = 0; j < data.columns; ++j)
    for (const double bound : {data.lower[j], data.upper[j]})
      if (data.lower[j] < data.upper[j] && !isInfinite(bound) &&
          binds(solution.primal[j] - bound, solution.reducedCost[j], bound)) {
        exact.lower[j] = exact.upper[j] = bound;
        anyBinds = true;
      }
  for (int i = 0; i < data.rows; ++i)
    if (data.rowType[i] != 'E' && binds(solution.slack[i], solution.dual[i], data.rhs[i])) {
      exact.rowType[i] = 'E';
      anyBinds = true;
    }
  // Without active constraints it only gives more digits where the objective is flat, which takes too long
  // for large problems.
  constexpr int worthDigits = 1000;
  if (!anyBinds && data.rows + data.columns > worthDigits) return;
  const RunResult run = searchLibrary().runInterior(model, exact, evaluation, watch, solution.primal, 50,
                                                    1e-12, BarrierUpdate::Last);
  Solution polished = solution;
  polished.primal = run.values;
  // Measured against the given problem and not against `exact`, whose equations and fixed columns
  // are only a guess at what is active.
  if (run.values.empty() || !describePoint(data, evaluation, run.multipliers, polished)) return;
  const double size = 1 + std::abs(solution.objective);
  // A wrong guess shows in another point or other prices. With an objective of 99 the size is 100:
  // the objective may then differ by 0.001 and a dual by 0.1.
  bool same = polished.infeasibility <= std::max(solution.infeasibility, 1e-9) &&
              std::abs(polished.objective - solution.objective) <= 1e-5 * size;
  for (int i = 0; i < data.rows; ++i) same &= std::abs(polished.dual[i] - solution.dual[i]) <= 1e-3 * size;
  for (int j = 0; j < data.columns; ++j)
    same &= std::abs(polished.reducedCost[j] - solution.reducedCost[j]) <= 1e-3 * size;
  if (same) solution = std::move(polished);
}

void reoptimizeLinearColumns(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation,
                             RunWatch& watch, Solution& solution) {
  std::vector<char> isNonlinear(data.columns);
  for (const int column : nonlinearColumns(model)) isNonlinear[column] = 1;
  bool anyBetweenBounds = false;
  for (int j = 0; j < data.columns; ++j) {
    const double value = solution.primal[j], tolerance = REACHED * scaleOf(value);
    anyBetweenBounds |=
        !isNonlinear[j] && value > data.lower[j] + tolerance && value < data.upper[j] - tolerance;
  }
  if (!anyBetweenBounds) return;
  std::optional<ModelData> linearised = tangentProblem(data, evaluation, solution);
  if (!linearised) return;
  // Tangents are only right near the solution, so the columns with curvature are held and just the
  // others may move.
  for (int j = 0; j < data.columns; ++j)
    if (isNonlinear[j]) linearised->lower[j] = linearised->upper[j] = solution.primal[j];
  // The solution's own small violations are allowed.
  for (int i = 0; i < data.rows; ++i) {
    // A violated L row has negative slack: -1e-9 raises its limit by 1e-9. Otherwise rounding
    // alone could make the linear program infeasible.
    if (data.rowType[i] == 'L') linearised->rhs[i] -= std::min(solution.slack[i], 0.0);
    if (data.rowType[i] == 'G') linearised->rhs[i] -= std::max(solution.slack[i], 0.0);
  }
  Solution optimum;
  std::vector<unsigned char> basis;
  if (solveLinear(model, *linearised, NB_METHOD_FREE, watch, optimum, basis) != NB_OK ||
      optimum.status != NB_STATUS_OPTIMAL)
    return;
  Solution moved = solution;
  bool isMoved = false;
  for (int j = 0; j < data.columns; ++j) {
    if (isNonlinear[j]) continue;
    moved.primal[j] = optimum.primal[j];
    isMoved |= !isNear(solution.primal[j], moved.primal[j], REACHED);
  }
  // describePoint expects a solver's multipliers and derives the duals from them, so the sign is
  // turned back first: flipped when minimising, kept when maximising.
  std::vector<double> multipliers = solution.dual;
  for (double& multiplier : multipliers) multiplier *= -data.sense;
  if (!isMoved || !describePoint(data, evaluation, multipliers, moved)) return;
  const double size = scaleOf(solution.objective);
  // The point has to hold up with the real functions as well: neither infeasibility nor objective
  // may get worse by more than rounding.
  if (moved.infeasibility <= solution.infeasibility + 1e-9 &&
      data.sense * (moved.objective - solution.objective) <= 1e-9 * size)
    solution = std::move(moved);
}

}  // namespace karst::nimba
