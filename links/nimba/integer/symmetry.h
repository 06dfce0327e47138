#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Finds blocks of columns that may change places without any row or cost noticing, such as bins of one size,
// colours, vehicles or machines of one kind. Of all their orders, which are worth the same, it leaves one: a
// search would look at each of them. At least one of the best solutions stays. False when there are none.
bool orderAlikeBlocks(ModelData& data);

}  // namespace karst::nimba
