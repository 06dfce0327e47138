/*
 * Gives nonlinear models finite bounds where columns have none, so that integer enumeration or a
 * big-M form can take them. Both builders get a box from boundsOf, copy it into a form's open
 * bounds with takeLimits and keep the form only if hasLimits accepts it. limitedForm uses what the
 * model and a known objective imply, while trialForm fills the remaining gaps with guesses, so its
 * best solution needn't be the model's.
 */
#include "links/nimba/forms/limited_form.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/forms/big_m_form.h"
#include "links/nimba/forms/dual_fixing.h"
#include "links/nimba/integer/integer_enumeration.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

bool mayNeedLimits(const NBmodel& model) {
  return model.nonlinear && (isDiscrete(model.data) || hasPiecewiseLinearTerms(model));
}

bool hasLimits(NBmodel& model) {
  return (isDiscrete(model.data) && canEnumerateIntegers(model)) || bigMForm(model, 0, true);
}

// What rows and functions leave to the columns where the objective, to be minimised, isn't above `cutoff`.
std::optional<Box> boundsOf(const NBmodel& model, double cutoff) {
  constexpr int passes = 1000;
  const Relations relations = relationsOf(model, model.data);
  Box box = relations.box;
  // False means that nothing satisfies the rows and the cutoff, so there is no box to give.
  if (!BoundPropagator(relations).tighten(box, cutoff, passes)) return {};
  limitByDominance(model, relations, box);
  // Drops the variables that relations added behind the columns.
  box.resize(model.data.columns);
  return box;
}

// Gives each column without a limit that of the box. True if any has one there.
bool takeLimits(const Box& box, ModelData& data) {
  bool isChanged = false;
  for (int j = 0; j < data.columns; ++j) {
    // The room keeps rounding in the propagation from cutting off solutions right at a limit.
    const auto room = [](double limit) { return CLEARLY * scaleOf(limit); };
    const auto [low, high] = box[j];
    const bool isLow = isInfinite(data.lower[j]) && !isInfinite(low),
               isHigh = isInfinite(data.upper[j]) && !isInfinite(high);
    if (isLow) data.lower[j] = low - room(low);
    if (isHigh) data.upper[j] = high + room(high);
    isChanged |= isLow || isHigh;
  }
  return isChanged;
}

}  // namespace

std::optional<LimitedForm> limitedForm(const NBmodel& model, std::optional<double> objective) {
  if (!mayNeedLimits(model)) return {};
  double cutoff = UNLIMITED;
  if (objective) {
    // Brings the objective to the minimised scale without its constant: a sense of -1, an
    // objective of 50 and a constant of 10 give -40. The room added next keeps points that are
    // just as good.
    cutoff = model.data.sense * (*objective - model.data.constant);
    cutoff += REACHED * scaleOf(cutoff);
  }
  const std::optional<Box> box = boundsOf(model, cutoff);
  LimitedForm form(model);
  if (!box || !takeLimits(*box, form.model.data) || !hasLimits(form.model)) return {};
  return form;
}

std::optional<LimitedForm> trialForm(const NBmodel& model, double size) {
  constexpr double least = 1000, ofRightSides = 10;
  if (!mayNeedLimits(model)) return {};
  std::optional<Box> box = boundsOf(model, UNLIMITED);
  if (!box) return {};
  double limit = least;
  // With 250 as the largest right side the limit is 2500, and a size of 2 makes it 5000. A column
  // from 300 upwards then ends at 5300, and a free one runs from -5000 to 5000.
  for (const double rhs : model.data.rhs) limit = std::max(limit, ofRightSides * std::abs(rhs));
  limit *= size;
  for (auto& [low, high] : *box) {
    if (std::isinf(high)) high = std::max(low, 0.0) + limit;
    if (std::isinf(low)) low = std::min(high, 0.0) - limit;
  }
  LimitedForm form(model);
  if (!takeLimits(*box, form.model.data) || !hasLimits(form.model)) return {};
  return form;
}

bool LimitedForm::postsolve(NBmodel& given) {
  const int status = model.solution.status;
  if (model.solution.primal.empty() || status == NB_STATUS_UNBOUNDED || status == NB_STATUS_LOCAL_INFEASIBLE)
    return false;
  // Limits change bounds but no column numbers, so the solution is taken over as it is.
  given.solution = model.solution;
  given.progress = model.progress;
  return true;
}

}  // namespace karst::nimba
