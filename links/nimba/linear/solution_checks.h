#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Checks of a linear program and its solution that need no solver.

// The largest reduced cost with a sign that an optimum can't have.
double dualInfeasibility(const ModelData& data, const Solution& solution);

// How much the objective may still improve where reduced costs or duals have a sign that an optimum can't
// have. Unbounded moves count as long as the largest value.
double possibleGain(const ModelData& data, const Solution& solution);

// The largest violation of a row or bound, relative to the largest number in it.
double largestViolation(const ModelData& data, const Solution& solution);

// Whether a single row or column has limits that no value satisfies.
bool isTriviallyInfeasible(const ModelData& data, double tolerance);

}  // namespace karst::nimba
