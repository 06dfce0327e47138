#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// The problem with its semicontinuous columns, cardinality and all-different sets and excluded solutions
// written as further binary columns and rows, behind the model's own. Only ordered sets of type 1 and 2 are
// left; a set of type 3 becomes one of type 1 whose members sum up to 1. Gives false when an all-different
// set spans too many values to be written out.
bool writeOutDiscrete(const NBmodel& model, ModelData& data);

// Writes the ordered sets that writeOutDiscrete left as binary columns and rows too, for solvers that don't
// know them. False when a member has an infinite bound.
bool writeOutSets(ModelData& data);

// The continuous problem in which all that was decided stays as it is: integer columns, members of sets at 0,
// and on which side of its gap a semicontinuous column lies.
ModelData fixDecisions(const ModelData& data, const std::vector<double>& values);

}  // namespace karst::nimba
