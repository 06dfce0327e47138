#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Narrows the bounds of a problem's columns to what all its rows leave open, linear ones and others; those of
// integer columns are whole numbers then. False when nothing is left. No solution that the solvers would
// accept is cut off.
bool narrowByFunctions(const NBmodel& model, ModelData& data);

// Narrows the bounds to where all functions have a value, as far as that can be told column by column.
void keepDefined(const NBmodel& model, ModelData& data);

// What no objective value between the columns' bounds can be better than; infinite when that isn't known.
double objectiveLimit(const NBmodel& model, const ModelData& data);

// Whether limits and rows leave some column without an end, or the objective may have a pole between them:
// else it has an end, large as it may get.
bool hasOpenEnd(const NBmodel& model, ModelData data);

}  // namespace karst::nimba
