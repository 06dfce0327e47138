#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Rounds the right-hand sides of rows with integer columns only to multiples of their coefficients' greatest
// common divisor. False when an equation has no integer solution.
bool tightenIntegerRows(ModelData& data);

// False when limits and linear rows show at once that there is no feasible point.
bool mayHavePoint(const NBmodel& model, ModelData data);

// If only integer columns have costs, the objective is a multiple of the costs' greatest common divisor,
// which this gives; else 0.
double objectiveStep(const ModelData& data);

inline bool isBinary(const ModelData& data, int column) {
  return data.columnType[column] != 'C' && data.lower[column] >= 0 && data.upper[column] <= 1;
}

// Whether the integer columns have integral values, within the tolerance of solvers.
bool isIntegral(const ModelData& data, const std::vector<double>& values);

void roundIntegers(const ModelData& data, std::vector<double>& values);

// The continuous problem that is left when all integer columns are fixed, with them the members of sets at 0
// and the side of its gap on which a semicontinuous column lies.
ModelData fixIntegers(const ModelData& data, const std::vector<double>& values);

// Moves the terms of fixed integer columns to the right-hand sides: a solver that keeps them may move such a
// column within its tolerance.
void substituteFixedIntegers(ModelData& data);

}  // namespace karst::nimba
