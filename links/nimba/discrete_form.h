#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// The problem with its semicontinuous columns, cardinality and all-different sets and excluded solutions
// written as further binary columns and rows, behind the model's own. Only ordered sets of type 1 and 2 are
// left; a set of type 3 becomes one of type 1 whose members sum up to 1. Gives false when an all-different
// set spans too many values to be written out.
bool writeOutDiscrete(const NBmodel& model, ModelData& data);

}  // namespace karst::nimba
