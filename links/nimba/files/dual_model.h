#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// The dual of a linear program. Its columns are the primal's rows, then the bounds other than 0, column by
// column; its rows are the primal's columns.
ModelData dualOf(const ModelData& primal);

}  // namespace karst::nimba
