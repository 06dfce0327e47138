#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Computes dual values and reduced costs of an optimum, in the original model: those of the problem
// linearised there, with integers fixed and kinks kept. Where duals aren't unique, these are the smallest:
// the change for one unit more or less, on the feasible side. Duals that the solution has already stay if
// they are right and unique. False, with nothing changed, where the point is no optimum of the linearised
// problem.
bool computeDuals(NBmodel& model, Solution& solution);

}  // namespace karst::nimba
