#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Tightens the bounds of a problem's columns by its linear rows; those of integer columns become integral.
// False when the problem is infeasible.
bool tightenBounds(ModelData& data, const std::vector<bool>& linearRows);

}  // namespace karst::nimba
