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

// The values as reports display them: a value that differs from a limit or a short decimal by less than
// anybody sees there becomes that number.
std::vector<double> asDisplayed(const ModelData& data, std::vector<double> values);

// Computes slacks and violation from the values of the rows.
void measureViolations(const ModelData& data, const std::vector<double>& rows, Solution& solution);

// Computes objective, slacks and violation at the point; duals are all 0. False where that isn't possible.
bool describeValues(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution);

// The interior-point method stops slightly off the bounds: moves such values onto them if the rows allow it.
// Where a slope is infinite there, the duals stay as they are.
void moveOntoBounds(const ModelData& data, ProblemEvaluation& evaluation,
                    const std::vector<double>& multipliers, Solution& solution);

// At huge values, and in small units, a violation within the tolerance may improve the objective notably.
// Then a Newton step moves the point to where the rows hold, each by the column that does it at the least
// cost.
void moveIntoRows(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution);

}  // namespace karst::nimba
