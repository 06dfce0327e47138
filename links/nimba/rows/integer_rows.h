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
bool isWhole(const ModelData& data, const std::vector<double>& values);

void roundIntegers(const ModelData& data, std::vector<double>& values);

}  // namespace karst::nimba
