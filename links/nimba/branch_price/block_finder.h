#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

using Lists = std::vector<std::vector<int>>;

// Values of the parameter of that name.
enum BlockSearch { LINKING_ROWS = 1, LINKING_COLUMNS = 2, ROW_NAMES = 4, GIVEN = 5 };

// The columns in each row, linear or not.
Lists columnsOfRows(const NBmodel& model);

// The rows of each column.
Lists transposed(const Lists& rows, int columns);

// Partitions rows and columns into blocks by the method that the model's parameter names. Block 0 holds what
// links the others. Finds at least two blocks, or none: then the result has 0 blocks.
BlockStructure findBlocks(const NBmodel& model, int wanted);

}  // namespace karst::nimba
