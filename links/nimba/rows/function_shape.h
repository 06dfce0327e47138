#pragma once

#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

// Whether `sign` times a row's function is convex wherever it is defined between the columns' bounds, as far
// as the rules for sums and compositions prove it.
bool isConvexFunction(const RowFunction& function, const ModelData& data, double sign);

}  // namespace karst::nimba
