#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Big-M form: the problem with its semicontinuous columns, cardinality and all-different sets and excluded
// solutions written as further binary columns and rows, behind the model's own. Only ordered sets of type 1
// and 2 are left. Gives false when an all-different set spans too many values to be written out.
bool writeOutDiscrete(const NBmodel& model, ModelData& data);

// Writes the ordered sets that writeOutDiscrete left as binary columns and rows too, for solvers that don't
// know them. Gives false when some are left, because a member has an infinite bound.
bool writeOutSets(ModelData& data);

// Both, for solvers that know integer columns only. Gives 0 or the code of what can't be written out.
int writeOutDecisions(const NBmodel& model, ModelData& data);

// Branches on an ordered set that `values` violates, or without values on one that the bounds don't decide:
// adds two subproblems to `parts`, in each of which part of the set's members is 0. False when there is none.
bool splitSet(const ModelData& data, const std::vector<double>& values, std::vector<ModelData>& parts);

// Rows with a single column become bounds, empty rows go. Gives false when that shows a contradiction.
bool writeRowsAsBounds(ModelData& data, double integerTolerance);

}  // namespace karst::nimba
