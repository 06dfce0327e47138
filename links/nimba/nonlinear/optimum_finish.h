#pragma once

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/run_watch.h"

// Polishes an optimum of the interior-point method, so that it is as exact as one of the simplex method.
namespace karst::nimba {

// The interior-point method stops slightly off the bounds: moves such values onto them if the rows allow it.
// Where a slope is infinite there, the duals stay as they are.
void moveOntoBounds(const ModelData& data, ProblemEvaluation& evaluation,
                    const std::vector<double>& multipliers, Solution& solution);

// The interior-point method stops slightly off the active constraints. Solves once more with these as
// equations, for exact values, and keeps the result if it is the same solution.
void solveWithActiveSet(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                        Solution& solution);

// The interior-point method leaves columns without cost somewhere between their limits. Solves the linear
// program for the columns that occur linearly only, so that they get values at limits, as in a linear model.
void reoptimizeLinearColumns(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation,
                             RunWatch& watch, Solution& solution);

// A row that only touches its limit, as X^2 <= 0, is within tolerance far from the only feasible point; moves
// the solution there, even if the objective gets worse.
void moveToTangentPoint(NBmodel& model, Solution& solution);

}  // namespace karst::nimba
