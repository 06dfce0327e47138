#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Computes dual values and reduced costs of an optimum, in the model as it was given: those of the linear
// program that touches it there, its decisions fixed and its kinks kept. Where many are right, these are the
// smallest: what one unit more or less brings, on the side that is feasible. Duals that the solution has stay
// if no others are right. False, and nothing is changed, where the point is no optimum of that program.
bool computeDuals(NBmodel& model, Solution& solution);

}  // namespace karst::nimba
