#include "links/nimba/nonlinear/unbounded_objective.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/point_evaluation.h"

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
    const double before = data.sense * point.objective - point.objectiveError;
    move(point.primal);
    if (!holds()) return false;
    const double gain = before - sureObjective(data, point);
    if (!(gain > least)) return false;
    least = std::max(least, steady * gain);
  }
  return true;
}

}  // namespace

bool improvesAtHugeValues(NBmodel& model, const ModelData& data, const Solution& solution) {
  constexpr int steps = 10;
  constexpr double stretch = 1e9;
  double largest = 0;
  for (const double value : solution.primal) largest = std::max(largest, std::abs(value));
  // A column that grows like a root of the others is smaller than they are, and may stay as it is.
  for (const double share : {1e-6, 1e-3}) {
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
  for (const int j : nonlinearColumns(model))
    for (const double limit : {data.lower[j], data.upper[j]}) {
      const double value = solution.primal[j], tolerance = near * std::max(1.0, std::abs(limit));
      if (data.lower[j] == data.upper[j] || !(std::abs(value - limit) <= tolerance)) continue;
      Solution from = solution;
      double distance = limit == data.lower[j] ? tolerance : -tolerance;
      from.primal[j] = limit + distance;
      if (keepsImproving(model, data, std::move(from), steps,
                         [&](std::vector<double>& point) { point[j] = limit + (distance /= 10); }))
        return true;
    }
  return false;
}

}  // namespace karst::nimba
