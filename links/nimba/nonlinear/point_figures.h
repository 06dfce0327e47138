#pragma once

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// Computes objective, slacks and infeasibility at solution.primal, and reduced costs if solution.dual holds
// prices. False where they aren't defined.
bool describePoint(NBmodel& model, const ModelData& data, Solution& solution);

// The same with a solver's multipliers, from which the duals come, with the signs of nimba.h. False where a
// slope has no end, too.
bool describePoint(const ModelData& data, ProblemEvaluation& evaluation,
                   const std::vector<double>& multipliers, Solution& solution);

// What the objective is worth at least, whatever rounding did to it, in terms of minimising. An objective
// that is smaller than its rounding error neither wins nor proves anything.
inline double sureObjective(const ModelData& data, const Solution& solution) {
  return data.sense * solution.objective + solution.objectiveError;
}

// The values as readers see them: nobody sees a hair's breadth in a report, so what lies that close to a
// limit or a short number is meant to be it.
std::vector<double> asRead(const ModelData& data, std::vector<double> values);

// Slacks and what the point misses, from what its rows add up to.
void measureMisses(const ModelData& data, const std::vector<double>& rows, Solution& solution);

// The point's own figures: objective, slacks and what it misses; prices are all 0. False where it can't be
// computed.
bool describeValues(const ModelData& data, ProblemEvaluation& evaluation, Solution& solution);

// The interior method stops a hair's breadth from the bounds: puts such values onto them if the rows allow
// it. A slope without end there leaves the prices as they are.
void moveOntoBounds(const ModelData& data, ProblemEvaluation& evaluation,
                    const std::vector<double>& multipliers, Solution& solution);

}  // namespace karst::nimba
