#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Symmetry breaking: finds blocks of columns that can be exchanged without changing the problem, such as bins
// of one size, colours, vehicles or machines of one kind. Of all their orders, which are worth the same, it
// leaves one, since a search would go through each. At least one optimal solution stays. False when there are
// no such blocks.
bool breakSymmetry(ModelData& data);

}  // namespace karst::nimba
