/*
 * Brings the model's cutoff and gap parameters into the minimised terms that branch and bound
 * compares.
 */
#include "links/nimba/runs/node_limit.h"

#include "links/nimba/parameters.h"

namespace karst::nimba {

double userCutoff(const NBmodel& model) {
  if (intParameter(model, Parameter::UseMipHurdle) == 0) return NB_INFINITY;
  // With sense -1, a hurdle of 110 and a constant of 10 give -1 * (110 - 10) = -100.
  return model.data.sense * (realParameter(model, Parameter::MipHurdle) - model.data.constant);
}

NodeLimit::NodeLimit(const NBmodel& model, const RunWatch& watch, double rounding, double step)
    : watch_(watch),
      constant_(model.data.sense * model.data.constant),
      absolute_(realParameter(model, Parameter::MipAbsoluteGap)),
      relative_(realParameter(model, Parameter::MipRelativeGap)),
      late_(realParameter(model, Parameter::MipRelativeAfter)),
      rounding_(rounding),
      step_(step) {}

}  // namespace karst::nimba
