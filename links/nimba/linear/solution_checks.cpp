/*
 * Measures how far a finished linear solution is from feasible and optimal, and spots problems
 * that no values can satisfy. The functions share no state and change neither argument. Three of
 * them read a solution whose vectors must already match the data's rows and columns; the last
 * needs the data alone.
 */
#include "links/nimba/linear/solution_checks.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/tolerances.h"

namespace karst::nimba {

double dualInfeasibility(const ModelData& data, const Solution& solution) {
  double worst = 0;
  for (int j = 0; j < data.columns; ++j) {
    // Times `sense`, a positive reduced cost means that lowering the value improves the objective.
    // That counts only where the value has room above its lower bound, and the reverse at the
    // upper one.
    const double reducedCost = data.sense * solution.reducedCost[j], value = solution.primal[j];
    const double tolerance = 1e-6 * (1 + std::abs(value));
    if (value > data.lower[j] + tolerance) worst = std::max(worst, reducedCost);
    if (value < data.upper[j] - tolerance) worst = std::max(worst, -reducedCost);
  }
  return worst;
}

double possibleGain(const ModelData& data, const Solution& solution) {
  // Stands in for infinite room, so that the sum stays finite: a reduced cost of 0.01 on a column
  // without lower bound adds at least 10.
  double longestMove = 1000;
  for (const double value : solution.primal) longestMove = std::max(longestMove, std::abs(value));
  const auto gain = [longestMove](double dual, double slack) {
    constexpr double rounding = 1e-13;
    return dual > rounding && slack > 0 ? dual * std::min(slack, longestMove) : 0;
  };
  double sum = 0;
  for (int j = 0; j < data.columns; ++j) {
    const double reducedCost = data.sense * solution.reducedCost[j], value = solution.primal[j];
    sum += gain(reducedCost, value - data.lower[j]) + gain(-reducedCost, data.upper[j] - value);
  }
  for (int i = 0; i < data.rows; ++i) {
    const double dual = data.sense * solution.dual[i];
    // Only a dual of the wrong sign for the row's type adds something; 'E' rows allow both signs.
    if (data.rowType[i] == 'L') sum += gain(dual, longestMove);
    if (data.rowType[i] == 'G') sum += gain(-dual, longestMove);
  }
  return sum;
}

double largestViolation(const ModelData& data, const Solution& solution) {
  std::vector<double> size(data.rows);
  for (int i = 0; i < data.rows; ++i) size[i] = std::abs(data.rhs[i]);
  double largest = 0;
  const auto count = [&largest](double violation, double scale) {
    if (violation > 0) largest = std::max(largest, violation / scale);
  };
  for (int j = 0; j < data.columns; ++j) {
    const double value = solution.primal[j];
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      // A row's scale is its largest term or right-hand side: missing 100 by 1 beside a term of
      // 1e6 counts as 1e-6.
      double& scale = size[data.matrix.row[k]];
      scale = std::max(scale, std::abs(data.matrix.value[k] * value));
    }
    count(std::max(data.lower[j] - value, value - data.upper[j]), scaleOf(value));
  }
  for (int i = 0; i < data.rows; ++i) {
    if (data.rowType[i] != 'G') count(-solution.slack[i], size[i]);
    if (data.rowType[i] != 'L') count(solution.slack[i], size[i]);
  }
  return largest;
}

bool isTriviallyInfeasible(const ModelData& data, double tolerance) {
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] - data.upper[j] > tolerance * (1 + std::abs(data.upper[j])) ||
        data.lower[j] >= NB_INFINITY || data.upper[j] <= -NB_INFINITY)
      return true;
  std::vector<char> filled(data.rows);
  for (const int row : data.matrix.row) filled[row] = 1;
  // Without entries the activity is 0, so a 'G' row with right-hand side 1 can't hold.
  for (int i = 0; i < data.rows; ++i) {
    // An empty row's side may be the rounding error of a sum.
    const double most = filled[i] ? NB_INFINITY : tolerance;
    if ((data.rowType[i] != 'L' && data.rhs[i] >= most) || (data.rowType[i] != 'G' && data.rhs[i] <= -most))
      return true;
  }
  return false;
}

}  // namespace karst::nimba
