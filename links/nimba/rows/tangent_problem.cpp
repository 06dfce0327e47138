#include "links/nimba/rows/tangent_problem.h"

#include <numeric>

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
  for (int i = 0; i < tangent.rows; ++i) tangent.rhs[i] = point.slack[i];
  SparseMatrix& matrix = tangent.matrix;
  matrix.start.assign(tangent.columns + 1, 0);
  for (size_t k = 0; k < places.size(); ++k) {
    ++matrix.start[places[k].column + 1];
    tangent.rhs[places[k].row] += slopes[k] * x[places[k].column];
  }
  std::partial_sum(matrix.start.begin(), matrix.start.end(), matrix.start.begin());
  matrix.row.resize(places.size());
  matrix.value.resize(places.size());
  std::vector<int> next(matrix.start.begin(), matrix.start.end() - 1);
  for (size_t k = 0; k < places.size(); ++k) {
    matrix.row[next[places[k].column]] = places[k].row;
    matrix.value[next[places[k].column]++] = slopes[k];
  }
  return tangent;
}

}  // namespace karst::nimba
