/*
 * Copies the problem, drops its quadratic terms and puts the derivatives at the point in place of
 * the matrix and the costs.
 */
#include "links/nimba/rows/tangent_problem.h"

#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

std::optional<ModelData> tangentProblem(const ModelData& data, ProblemEvaluation& evaluation,
                                        const Solution& point) {
  const std::vector<Position>& places = evaluation.jacobianPlaces();
  const double* x = point.primal.data();
  std::vector<double> slopes(places.size()), costs(data.columns);
  if (!evaluation.jacobian(x, slopes.data()) || !evaluation.objectiveGradient(x, costs.data())) return {};
  ModelData tangent = data;
  tangent.quadratic.clear();
  for (int j = 0; j < tangent.columns; ++j) tangent.cost[j] = tangent.sense * costs[j];
  // The limit becomes slack plus slopes times x, so the point keeps its slack: for x * x <= 10 at
  // 3, slack 1 and slope 6 give 6x <= 19.
  for (int i = 0; i < tangent.rows; ++i) tangent.rhs[i] = point.slack[i];
  for (size_t k = 0; k < places.size(); ++k) tangent.rhs[places[k].row] += slopes[k] * x[places[k].column];
  tangent.matrix = columnWise(tangent.columns, [&](auto take) {
    for (size_t k = 0; k < places.size(); ++k) take(places[k].row, places[k].column, slopes[k]);
  });
  return tangent;
}

}  // namespace karst::nimba
