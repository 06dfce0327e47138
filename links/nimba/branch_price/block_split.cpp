/*
 * Finds the independent parts of a matrix once the linking rows are taken out. Columns that meet
 * in a given row outside block 0 are joined into groups, rows are then assigned to the group that
 * has all their columns, and each group with such a row becomes a block. Rows that fit no single
 * group are added to the linking rows.
 */
#include "links/nimba/branch_price/block_split.h"

#include "links/nimba/rows/groups.h"

namespace karst::nimba {

BlockSplit splitByRows(const ModelData& data, const std::vector<int>& blockOfRow) {
  constexpr int none = -1, several = -2;
  const int given = static_cast<int>(blockOfRow.size());
  const auto links = [&](int row) { return row < given && blockOfRow[row] == 0; };
  Groups groups(data.columns);
  std::vector<int> columnOfRow(data.rows, none);
  const auto forEachEntry = [&](auto visit) {
    for (int j = 0; j < data.columns; ++j)
      for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
        if (data.matrix.value[k] != 0) visit(data.matrix.row[k], j);
  };
  forEachEntry([&](int row, int column) {
    if (row >= given || links(row)) return;
    // Joining each column with the first one of its row is enough to connect them all.
    if (columnOfRow[row] == none)
      columnOfRow[row] = column;
    else
      groups.join(column, columnOfRow[row]);
  });
  // Further rows mustn't join what the given ones keep apart.
  std::vector<int> groupOfRow(data.rows, none);
  // Needs a pass of its own, because groups are final only after all joins.
  forEachEntry([&](int row, int column) {
    const int group = groups.find(column);
    groupOfRow[row] = groupOfRow[row] == none || groupOfRow[row] == group ? group : several;
  });

  BlockSplit split;
  std::vector<int> blockOfGroup(data.columns, none);
  for (int i = 0; i < data.rows; ++i) {
    // Both markers are negative, so rows without nonzero entries link, too.
    if (links(i) || groupOfRow[i] < 0) {
      split.linkingRows.push_back(i);
      continue;
    }
    int& block = blockOfGroup[groupOfRow[i]];
    if (block == none) {
      block = static_cast<int>(split.blocks.size());
      split.blocks.emplace_back();
    }
    split.blocks[block].rows.push_back(i);
  }
  for (int j = 0; j < data.columns; ++j) {
    const int block = blockOfGroup[groups.find(j)];
    (block == none ? split.otherColumns : split.blocks[block].columns).push_back(j);
  }
  return split;
}

}  // namespace karst::nimba
