#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

struct Block {
  std::vector<int> rows, columns;
};

// A problem whose blocks share nothing but the linking rows.
struct BlockSplit {
  std::vector<int> linkingRows;
  std::vector<int> otherColumns;  // in linking rows only, or nowhere
  std::vector<Block> blocks;
};

// Rows in block 0 link the others, which are split into as many blocks as possible, whatever their numbers
// are. Rows that `blockOfRow` doesn't reach join the block whose columns they have.
BlockSplit splitByRows(const ModelData& data, const std::vector<int>& blockOfRow);

}  // namespace karst::nimba
