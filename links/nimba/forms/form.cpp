/*
 * Carries a reformulated model through loading and its points back to the given model. Equations
 * that the form relaxed are restored by moving the columns that they define, for incumbents as
 * well as in moveOntoEquations itself.
 */
#include "links/nimba/forms/form.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "links/nimba/linear/linear.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {

bool Form::load(bool fromCode) {
  // The host doesn't hear about this load.
  const NBcallback callback = std::exchange(model.callback, nullptr);
  std::vector<std::vector<double>> excluded = std::move(model.excluded);
  const bool isLoaded = finishLoad(model, fromCode) == NB_OK;
  model.callback = callback;
  model.excluded = std::move(excluded);
  return isLoaded && hasUsableCoefficients(model.data);
}

void Form::showIncumbentsOf(NBmodel& given) {
  if (relaxed.empty()) return;
  // The function holds references to this form and the given model, so both must stay in place
  // while it may be called. Columns behind the given model's own keep their values.
  model.toHost = [this, &given](std::vector<double>& values) {
    Solution point;
    point.primal.assign(values.begin(), values.begin() + given.data.columns);
    moveOntoEquations(given, relaxed, point);
    std::copy(point.primal.begin(), point.primal.end(), values.begin());
    if (given.toHost) given.toHost(values);
  };
}

void dropText(ModelData& data) {
  data.names = {};
  data.property.clear();
  data.blocks = {};
  // Added columns get NaN as their start and 0 as their priority; empty vectors stay empty.
  if (!data.start.empty()) data.start.resize(data.columns, std::nan(""));
  if (!data.priorities.empty()) data.priorities.resize(data.columns);
}

bool moveOntoEquations(NBmodel& model, const std::vector<Definition>& definitions, Solution& point) {
  constexpr int mostPasses = 20;
  const ModelData& data = model.data;
  bool hasMoved = true;
  for (int pass = 0; hasMoved && pass < mostPasses; ++pass) {
    if (!describePoint(model, data, point)) return false;
    hasMoved = false;
    for (const auto& [row, term] : definitions) {
      double& value = point.primal[term.column];
      // With a slack of 3 and a coefficient of 1.5 the value rises by 2. Slacks are only renewed
      // by the next describePoint, so a chain of definitions takes several passes.
      const double defined = std::clamp(value + point.slack[row] / term.coefficient, data.lower[term.column],
                                        data.upper[term.column]);
      hasMoved |= !isNear(defined, value, NEGLIGIBLE);
      value = defined;
    }
  }
  return describePoint(model, data, point);
}

}  // namespace karst::nimba
