#include "links/nimba/forms/form.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "links/nimba/linear/linear.h"
#include "links/nimba/nonlinear/point_figures.h"

namespace karst::nimba {

bool Form::load(bool fromCode) {
  const NBcallback callback = std::exchange(model.callback, nullptr);  // no news of this load
  std::vector<std::vector<double>> excluded = std::move(model.excluded);
  const bool isLoaded = finishLoad(model, fromCode) == NB_OK;
  model.callback = callback;
  model.excluded = std::move(excluded);
  return isLoaded && hasUsableCoefficients(model.data);
}

void settleEquations(NBmodel& model, const std::vector<int>& equations, Solution& point) {
  constexpr int mostPasses = 20;
  const ModelData& data = model.data;
  std::vector<LinearTerm> defined(data.rows, {-1, 0});  // by row
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1] && data.columnType[j] == 'C'; ++k)
      defined[data.matrix.row[k]] = {j, data.matrix.value[k]};
  bool moved = true;
  for (int pass = 0; moved && pass < mostPasses; ++pass) {
    moved = false;
    for (const int row : equations) {
      const auto [column, coefficient] = defined[row];
      if (column < 0 || point.slack[row] == 0) continue;
      double& value = point.primal[column];
      const double settled =
          std::clamp(value + point.slack[row] / coefficient, data.lower[column], data.upper[column]);
      moved |= std::abs(settled - value) > 1e-9 * std::max(1.0, std::abs(value));
      value = settled;
    }
    if (!describePoint(model, data, point)) return;
  }
}

}  // namespace karst::nimba
