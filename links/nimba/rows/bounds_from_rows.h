#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Narrows the bounds of a problem's columns to what its linear rows leave open; those of integer columns are
// whole numbers then. False when nothing is left.
bool narrowBounds(ModelData& data, const std::vector<bool>& linearRows);

}  // namespace karst::nimba
