#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Blocks of columns that may change places without any row or cost noticing: bins of one size, colours,
// vehicles, machines of one kind.
struct AlikeBlocks {
  // A list for each kind of column, with its member in each block.
  std::vector<std::vector<int>> kinds;
};

std::vector<AlikeBlocks> findAlikeBlocks(const ModelData& data);

// Leaves one order of such blocks where all are worth the same: a search would look at each of them. At least
// one of the best solutions stays.
void orderAlikeBlocks(ModelData& data);

}  // namespace karst::nimba
