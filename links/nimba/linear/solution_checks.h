#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// What a linear program and the values found for it show without a solver.

// The largest reduced cost with a sign that an optimum can't have.
double dualInfeasibility(const ModelData& data, const Solution& solution);

// What the objective may still gain where a price has a sign that an optimum can't have. Moves without an end
// count as long as the largest value.
double possibleGain(const ModelData& data, const Solution& solution);

// By how much a row or bound is missed, beside the largest number that meets there.
double largestMiss(const ModelData& data, const Solution& solution);

// Limits of a single row or column that no value can keep.
bool contradictsAtOnce(const ModelData& data, double tolerance);

}  // namespace karst::nimba
