/*
 * Looks for signs that an objective has no limit, by moving a feasible point again and again and
 * watching what the moves gain. improvesAtHugeValues multiplies large values; improvesAtPole
 * shrinks a column's distance to a limit, while LinearEquations tells which other columns must
 * move along. Both hand their moves to keepsImproving, which applies the same rule to them. A
 * positive answer is numerical evidence from a few steps, not a proof.
 */
#include "links/nimba/nonlinear/unbounded_objective.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/point_evaluation.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Whether each of several moves from a feasible point improves the objective, and hardly less than any
// before.
template <class Move>
bool keepsImproving(NBmodel& model, const ModelData& data, Solution point, int steps, Move move) {
  constexpr double feasible = 1e-6, steady = 0.9;
  ProblemEvaluation evaluation(model, data);
  const auto holds = [&] {
    if (!describeValues(data, evaluation, point) || !(point.relativeInfeasibility <= feasible)) return false;
    moveIntoRows(data, evaluation, point);
    return true;
  };
  if (!holds()) return false;
  double least = 0;
  for (int step = 0; step < steps; ++step) {
    // The rounding error counts against the gain on both sides, so that noise in a huge objective
    // can't pass for progress.
    const double before = data.sense * point.objective - point.objectiveError;
    move(point.primal);
    if (!holds()) return false;
    const double gain = before - sureObjective(data, point);
    // After a gain of 10 the next one must exceed 9. With moves by a factor of 10 a logarithm
    // passes, as it gains about 2.3 each time; 1/x falling towards 0 gains ten times less each
    // time and fails. NaN fails too.
    if (!(gain > least)) return false;
    least = std::max(least, steady * gain);
  }
  return true;
}

// Tells what must move together so that linear equations go on to hold.
class LinearEquations {
 public:
  LinearEquations(const NBmodel& model, const ModelData& data)
      : data_(data), isLinear_(linearRows(model, data)), rows_(transposed(data.matrix, data.rows)) {}

  // What each column does while one moves by 1 or -1. All have room for `length` of that, if they can.
  std::vector<double> directionOf(int first, double step, const std::vector<double>& point,
                                  double length) const {
    std::vector<double> direction(data_.columns);
    direction[first] = step;
    std::vector<int> moved{first};
    // The list grows while it is walked, hence the index. A column that joins gets its own rows
    // checked later, as its move may upset further equations.
    for (size_t i = 0; i < moved.size(); ++i)
      for (int k = data_.matrix.start[moved[i]]; k < data_.matrix.start[moved[i] + 1]; ++k) {
        const int row = data_.matrix.row[k];
        if (!isLinear_[row] || data_.rowType[row] != 'E') continue;
        if (const int other = balance(row, point, length, direction); other >= 0) moved.push_back(other);
      }
    return direction;
  }

 private:
  // The column with the most room makes up for those that move already.
  int balance(int row, const std::vector<double>& point, double length,
              std::vector<double>& direction) const {
    constexpr double rounding = 1e-12;
    double missing = 0, most = length, move = 0;
    for (int k = rows_.start[row]; k < rows_.start[row + 1]; ++k)
      missing -= rows_.value[k] * direction[rows_.row[k]];
    if (std::abs(missing) <= rounding) return -1;
    int best = -1;
    for (int k = rows_.start[row]; k < rows_.start[row + 1]; ++k) {
      const int column = rows_.row[k];
      // Columns that move already keep their step, so none is chosen twice and the walk in
      // directionOf ends.
      if (data_.columnType[column] != 'C' || direction[column] != 0 || rows_.value[k] == 0) continue;
      // For x + 2y = 5 with x moving by 1, -1 is missing and y gets the step -0.5; its room is
      // then measured down to the lower bound.
      const double step = missing / rows_.value[k], room = step > 0 ? data_.upper[column] - point[column]
                                                                    : point[column] - data_.lower[column];
      if (room < most * std::abs(step)) continue;
      most = room / std::abs(step);
      move = step;
      best = column;
    }
    // Without a suitable column the equation stays unbalanced, and it is left to the feasibility
    // check in keepsImproving to reject the move.
    if (best >= 0) direction[best] = move;
    return best;
  }

  const ModelData& data_;
  const std::vector<bool> isLinear_;
  // Transposed: `start` goes by row here, and the entries of `row` are column numbers.
  const SparseMatrix rows_;
};

}  // namespace

bool improvesAtHugeValues(NBmodel& model, const ModelData& data, const Solution& solution) {
  constexpr int steps = 10;
  constexpr double stretch = 1e9;
  double largest = 0;
  for (const double value : solution.primal) largest = std::max(largest, std::abs(value));
  // A column that grows like a root of the others is smaller than they are, and may stay as it is.
  for (const double share : {1e-6, 1e-3}) {
    // With a largest value of 1e8, a column at 1e4 is scaled in the first round and stays in the
    // second. Only columns without a bound on their side can grow.
    std::vector<int> huge;
    for (int j = 0; j < data.columns; ++j)
      if (const double value = solution.primal[j];
          std::abs(value) >= share * largest && isInfinite(value > 0 ? data.upper[j] : data.lower[j]))
        huge.push_back(j);
    if (keepsImproving(model, data, solution, steps, [&](std::vector<double>& point) {
          for (const int j : huge) point[j] *= stretch;
        }))
      return true;
  }
  return false;
}

bool improvesAtPole(NBmodel& model, const ModelData& data, const Solution& solution) {
  constexpr int steps = 8;
  constexpr double near = 1e-4;
  const LinearEquations equations(model, data);
  for (const int j : nonlinearColumns(model))
    for (const double limit : {data.lower[j], data.upper[j]}) {
      const double value = solution.primal[j], tolerance = near * scaleOf(limit);
      if (data.lower[j] == data.upper[j] || !(std::abs(value - limit) <= tolerance)) continue;
      const std::vector<double> direction =
          equations.directionOf(j, limit == data.lower[j] ? 1 : -1, solution.primal, tolerance);
      // `place` counts from the original point every time, so moves don't add up. With the value
      // 3e-5 from the limit and a tolerance of 1e-4, the column first moves 7e-5 away from the
      // limit; at distance 1e-5 it is 2e-5 closer than it was originally.
      double distance = tolerance;
      const auto place = [&](std::vector<double>& point) {
        for (int k = 0; k < data.columns; ++k)
          point[k] = solution.primal[k] + (distance - std::abs(value - limit)) * direction[k];
      };
      Solution from = solution;
      place(from.primal);
      if (keepsImproving(model, data, std::move(from), steps, [&](std::vector<double>& point) {
            distance /= 10;
            place(point);
          }))
        return true;
    }
  return false;
}

}  // namespace karst::nimba
