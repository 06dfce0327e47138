#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

using Lists = std::vector<std::vector<int>>;

// What the parameter of that name says.
enum BlockSearch { kLinkingRows = 1, kLinkingColumns = 2, kRowNames = 4, kGiven = 5 };

// The columns in each row, linear or not.
Lists columnsOfRows(const NBmodel& model);

// The rows of each column.
Lists transposed(const Lists& rows, int columns);

// Divides rows and columns into blocks, in the way that the model's parameter names. Block 0 holds what links
// the others. Finds at least two blocks, or none: then the result has 0 blocks.
BlockStructure findBlocks(const NBmodel& model, int wanted);

// That structure and others like it: the block of each row. Which of them helps a search only the search can
// tell.
std::vector<std::vector<int>> waysToDivide(const NBmodel& model, const BlockStructure& found);

}  // namespace karst::nimba
