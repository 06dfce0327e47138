#pragma once

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// Computes objective, slacks and violation at solution.primal, and reduced costs if solution.dual holds
// duals. False where they aren't defined.
bool describePoint(NBmodel& model, const ModelData& data, Solution& solution);

// The same with a solver's multipliers, from which the duals come, with the signs of nimba.h. False also
// where a slope is infinite.
bool describePoint(const ModelData& data, ProblemEvaluation& evaluation,
                   const std::vector<double>& multipliers, Solution& solution);

// The worst value that the objective may have within its rounding error, in terms of minimising: so rounding
// alone makes no solution better than another.
inline double sureObjective(const ModelData& data, const Solution& solution) {
  return data.sense * solution.objective + solution.objectiveError;
}

// Computes slacks and violation from the values of the rows.
void measureViolations(const ModelData& data, const std::vector<double>& rows, Solution& solution);

// Computes objective, slacks and violation at the point; duals are all 0. False where that isn't possible.
bool describeValues(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution);

// At huge values, and in small units, a violation within the tolerance may improve the objective notably.
// Then a Newton step moves the point to where the rows hold, each by the column that does it at the least
// cost.
void moveIntoRows(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution);

}  // namespace karst::nimba
