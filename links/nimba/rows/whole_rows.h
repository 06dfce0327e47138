#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Rows in which only integer columns occur reach multiples of one number only: their right-hand sides become
// such multiples. Gives false where an equation can't have one.
bool tightenWholeRows(ModelData& data);

// Whether limits and linear rows leave a point, as far as that can be seen at once.
bool mayHavePoint(const NBmodel& model, ModelData data);

// Costs of integer columns that are whole multiples of something only allow objectives that are, too: 0 when
// there is no such step.
double objectiveStep(const ModelData& data);

inline bool isBinary(const ModelData& data, int column) {
  return data.columnType[column] != 'C' && data.lower[column] >= 0 && data.upper[column] <= 1;
}

// Whether the values of the integer columns are whole, but for what solvers leave.
bool isWhole(const ModelData& data, const std::vector<double>& values);

}  // namespace karst::nimba
