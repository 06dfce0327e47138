/*
 * Judges a point by its objective, slacks, violations and reduced costs, and can shift one that
 * slightly misses its rows. describeValues evaluates the rows and hands them to measureViolations;
 * describePoint builds on both, since it needs the slacks to decide which duals count.
 * moveIntoRows tries a step on a copy and describes that copy in the same way. Where evaluation
 * fails, the describing functions return false and may leave the solution partly overwritten.
 */
#include "links/nimba/point_evaluation.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// The change that each row needs to be satisfied, and their sum.
double missingChanges(const ModelData& data, const std::vector<double>& rows, std::vector<double>& changes) {
  double sum = 0;
  changes.assign(data.rows, 0);
  for (int i = 0; i < data.rows; ++i) {
    const double slack = data.rhs[i] - rows[i];
    // The slack is also the change needed, with its sign: a 'G' row with limit 5 and value 3 gets
    // 2, an 'L' row with limit 5 and value 7 gets -2. No tolerance applies.
    if (data.rowType[i] == 'E' || (data.rowType[i] == 'L') == (slack < 0)) changes[i] = slack;
    sum += std::abs(changes[i]);
  }
  return sum;
}

}  // namespace

void measureViolations(const ModelData& data, const std::vector<double>& rows, Solution& solution) {
  const std::vector<double>& x = solution.primal;
  solution.infeasibility = solution.relativeInfeasibility = 0;
  const auto addViolation = [&](double violation, double size) {
    if (violation <= 0) return;
    solution.infeasibility += violation;
    solution.relativeInfeasibility = std::max(solution.relativeInfeasibility, violation / size);
  };
  std::vector<double> sizes(data.rows);  // of the largest term in a row
  for (int i = 0; i < data.rows; ++i) sizes[i] = scaleOf(data.rhs[i]);
  for (int j = 0; j < data.columns; ++j) {
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      // A row's violation is measured against its largest term, since large terms that cancel out
      // leave rounding errors of their own size, however small the limit is.
      double& size = sizes[data.matrix.row[k]];
      size = std::max(size, std::abs(data.matrix.value[k] * x[j]));
    }
    const double size = scaleOf(x[j]);
    if (!isInfinite(data.lower[j])) addViolation(data.lower[j] - x[j], size);
    if (!isInfinite(data.upper[j])) addViolation(x[j] - data.upper[j], size);
  }
  solution.slack.resize(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    double& slack = solution.slack[i];
    slack = data.rhs[i] - rows[i];
    // Taken from the raw slack, before negligible ones become 0 below; the absolute sum sees only
    // what remains.
    solution.relativeInfeasibility =
        std::max(solution.relativeInfeasibility, violationOf(data.rowType[i], -slack) / sizes[i]);
    if (std::abs(slack) < NEGLIGIBLE * scaleOf(data.rhs[i])) slack = 0;
    addViolation(violationOf(data.rowType[i], -slack), sizes[i]);
  }
}

bool describeValues(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution) {
  const double* x = solution.primal.data();
  std::vector<double> rows(data.rows);
  if (!evaluation.objective(x, solution.objective) || !evaluation.rows(x, rows.data())) return false;
  solution.objectiveError = evaluation.objectiveError(x);
  evaluation.objectiveAsWritten(x, solution.objective, solution.objectiveError);
  // The evaluation works in terms of minimising. With sense -1, a value of -7 and a constant of 2,
  // the model's objective is 9.
  solution.objective = data.sense * solution.objective + data.constant;
  measureViolations(data, rows, solution);
  solution.dual.assign(data.rows, 0);
  solution.reducedCost.assign(data.columns, 0);
  return true;
}

bool describePoint(const ModelData& data, ProblemEvaluation& evaluation,
                   const std::vector<double>& multipliers, Solution& solution) {
  const double* x = solution.primal.data();
  std::vector<double> slopes(data.columns), jacobian(evaluation.jacobianPlaces().size());
  if (!describeValues(data, evaluation, solution) || !evaluation.objectiveGradient(x, slopes.data()) ||
      !evaluation.jacobian(x, jacobian.data()))
    return false;
  for (int i = 0; i < data.rows; ++i) {
    // The interior-point method leaves small multipliers on rows that aren't binding, and large ones where a
    // slope is infinite.
    const double distance = std::abs(solution.slack[i]) / scaleOf(data.rhs[i]);
    // Rows beyond the end of the multipliers get 0.
    const double dual = i < static_cast<int>(multipliers.size()) ? -data.sense * multipliers[i] : 0;
    // At a distance of 0.01 even a dual of 3 is dropped; at 1e-5 it stays, but one of 1e-6 goes.
    // Equations keep theirs, as they always bind.
    const bool isNegligible =
        data.rowType[i] != 'E' && distance >= 1e-6 && (std::abs(dual) < 1e-5 || distance > 1e-3);
    solution.dual[i] = isNegligible ? 0 : dual;
  }
  for (int j = 0; j < data.columns; ++j) solution.reducedCost[j] = data.sense * slopes[j];
  // Uses the duals as cleaned above, so a row that was found not to bind doesn't distort the
  // reduced costs.
  for (size_t k = 0; k < jacobian.size(); ++k)
    solution.reducedCost[evaluation.jacobianPlaces()[k].column] -=
        solution.dual[evaluation.jacobianPlaces()[k].row] * jacobian[k];
  for (int j = 0; j < data.columns; ++j) {
    const double tolerance = REACHED * scaleOf(x[j]);
    const bool between = x[j] > data.lower[j] + tolerance && x[j] < data.upper[j] - tolerance;
    // Between its bounds a column's reduced cost is 0 at an optimum, so small remainders are
    // dropped. Larger ones stay visible.
    if (between && std::abs(solution.reducedCost[j]) < 1e-5) solution.reducedCost[j] = 0;
  }
  return true;
}

bool describePoint(NBmodel& model, const ModelData& data, Solution& solution) {
  ProblemEvaluation evaluation(model, data);
  // Copied before describeValues sets the duals to 0. describePoint applies the same factor again,
  // so the signs come out as they were.
  std::vector<double> multipliers = solution.dual;
  for (double& multiplier : multipliers) multiplier *= -data.sense;
  const bool defined = multipliers.empty() ? describeValues(data, evaluation, solution)
                                           : describePoint(data, evaluation, multipliers, solution);
  // Without duals at the start, the zeros from describeValues would pass for real ones.
  if (multipliers.empty()) {
    solution.dual.clear();
    solution.reducedCost.clear();
  }
  return defined;
}

void moveIntoRows(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution) {
  constexpr double notable = 1e-6, smallest = 1e-9;  // gains from violations
  constexpr double left = 0.1;  // where rows only touch their limits, a step doesn't satisfy them
  Solution moved = solution;
  std::vector<double>& x = moved.primal;
  std::vector<double> rows(data.rows), changes, slopes(data.columns),
      jacobian(evaluation.jacobianPlaces().size());
  // Each early return leaves the solution untouched; only the last line replaces it.
  if (!evaluation.rows(x.data(), rows.data())) return;
  const double missing = missingChanges(data, rows, changes);
  if (missing == 0 || !evaluation.objectiveGradient(x.data(), slopes.data()) ||
      !evaluation.jacobian(x.data(), jacobian.data()))
    return;
  struct Move {
    int column = -1;
    double length = 0, cost = NB_INFINITY;
  };
  std::vector<Move> moves(data.rows);
  for (size_t k = 0; k < jacobian.size(); ++k) {
    const auto [row, column] = evaluation.jacobianPlaces()[k];
    // Only continuous columns move, as a step would take others off their whole values.
    if (changes[row] == 0 || jacobian[k] == 0 || data.columnType[column] != 'C') continue;
    // A row that lacks 2, with a slope of 4, moves the column by 0.5; at an objective slope of 3
    // that costs 1.5. Costs may be negative, and the lowest wins.
    const double length = changes[row] / jacobian[k], cost = slopes[column] * length;
    if (cost < moves[row].cost) moves[row] = {column, length, cost};
  }
  double expected = 0;
  for (const Move& move : moves)
    if (move.column >= 0) {
      // Rows that chose the same column add up their steps, and bounds may cut them short. So the
      // rows are evaluated again below.
      expected += move.cost;
      x[move.column] =
          std::clamp(x[move.column] + move.length, data.lower[move.column], data.upper[move.column]);
    }
  if (!evaluation.rows(x.data(), rows.data()) || missingChanges(data, rows, changes) > left * missing ||
      !describeValues(data, evaluation, moved))
    return;
  const double loss = data.sense * (moved.objective - solution.objective);
  // A loss of more than twice what the slopes foretold means that they don't describe the
  // objective here, and the point stays.
  const bool isJump = loss > 2 * expected;
  // The moved point replaces the old one only if its objective is notably worse, so if the
  // violation had paid: at an objective of 1000, by more than about 0.001.
  if (!isJump && loss > smallest + notable * std::abs(solution.objective)) solution = std::move(moved);
}

}  // namespace karst::nimba
