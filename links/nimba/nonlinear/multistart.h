#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// A start point behind the first one, spread over all that the bounds allow. Numbers begin at 0. Unbounded
// columns get values near their finite bound, or around 0, from small to large.
std::vector<double> multistartPoint(const ModelData& data, int number);

}  // namespace karst::nimba
