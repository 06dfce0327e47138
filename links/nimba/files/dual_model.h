#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// The dual of a linear program. Its columns are the rows, then those bounds that are more than a sign, column
// by column; its rows are the columns.
ModelData dualOf(const ModelData& primal);

}  // namespace karst::nimba
