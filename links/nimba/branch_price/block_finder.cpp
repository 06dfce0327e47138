/*
 * Divides the rows and columns of a model into blocks that only block 0 links. The block numbers
 * of the rows are given, read from the row names or found by partitioning a hypergraph whose edges
 * are the lists of rows or columns. The partitioning tries several limits on the size of joined
 * groups and keeps the result with the best score. Once one side has its blocks, those of the
 * other side follow from what its members share.
 */
#include "links/nimba/branch_price/block_finder.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/groups.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

Lists columnsOfRows(const NBmodel& model) {
  const ModelData& data = model.data;
  Lists rows(data.rows);
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      rows[data.matrix.row[k]].push_back(j);
  for (const QuadraticTerm& term : data.quadratic) {
    if (term.row < 0) continue;
    rows[term.row].push_back(term.column1);
    rows[term.row].push_back(term.column2);
  }
  for (const RowFunction& function : rowFunctions(model))
    if (function.row >= 0)
      rows[function.row].insert(rows[function.row].end(), function.columns.begin(), function.columns.end());
  // The matrix, a quadratic term and a function can all name the same column, which must count
  // once.
  for (std::vector<int>& row : rows) {
    sortUnique(row);
  }
  return rows;
}

// Rows are visited in order, so each resulting list is ascending.
Lists transposed(const Lists& rows, int columns) {
  Lists result(columns);
  for (size_t i = 0; i < rows.size(); ++i)
    for (int column : rows[i]) result[column].push_back(int(i));
  return result;
}

namespace {

// Joins the nodes of each edge, short ones first, as long as no group grows beyond `most`, and packs the
// groups into the wanted number of blocks, numbered from 1.
std::vector<int> packedBlocks(const Lists& edges, int nodes, int blocks, int most) {
  std::vector<int> order(edges.size());
  std::iota(order.begin(), order.end(), 0);
  // Short edges go first since they use up little of the size limit. Edges of equal length keep
  // their order, which makes the result repeatable.
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return edges[a].size() < edges[b].size(); });
  Groups groups(nodes);
  std::vector<int> roots;
  for (int edge : order) {
    roots.clear();
    for (int node : edges[edge]) roots.push_back(groups.find(node));
    // Several nodes of an edge may be in one group already, whose size must be added only once.
    // With a limit of 4, an edge that touches groups of 2, 2 and 1 nodes joins nothing, as the
    // total is 5.
    sortUnique(roots);
    long total = 0;
    for (int root : roots) total += groups.size(root);
    if (total <= most)
      for (int root : roots) groups.join(roots[0], root);
  }
  roots.clear();
  for (int node = 0; node < nodes; ++node)
    if (groups.find(node) == node) roots.push_back(node);
  // The largest groups are placed first, each in the block with the least load. Sizes 5, 4, 3 and
  // 3 fill two blocks with 8 and 7 nodes.
  std::stable_sort(roots.begin(), roots.end(), [&](int a, int b) { return groups.size(a) > groups.size(b); });
  std::set<std::pair<long, int>> loads;
  for (int block = 1; block <= blocks; ++block) loads.emplace(0, block);
  std::vector<int> blockOf(nodes);
  for (int root : roots) {
    auto [load, block] = *loads.begin();
    loads.erase(loads.begin());
    loads.emplace(load + groups.size(root), block);
    blockOf[root] = block;
  }
  // Works in place because a root is its own group's root and keeps its number.
  for (int node = 0; node < nodes; ++node) blockOf[node] = blockOf[groups.find(node)];
  return blockOf;
}

// The block that all members of a list share, 0 if they differ or there are none. Members in block 0 don't
// count.
std::vector<int> sharedBlocks(const Lists& lists, const std::vector<int>& blockOf) {
  std::vector<int> shared(lists.size());
  for (size_t i = 0; i < lists.size(); ++i)
    for (int member : lists[i]) {
      int block = blockOf[member];
      if (block == 0 || block == shared[i]) continue;
      // Without the break, a later member could set a block again: 1, 2, 2 would end as 2 instead
      // of 0.
      if (shared[i] != 0) {
        shared[i] = 0;
        break;
      }
      shared[i] = block;
    }
  return shared;
}

// Hypergraph partitioning: few edges shall link the blocks, and the blocks be of similar size.
std::vector<int> partition(const Lists& edges, int nodes, int blocks) {
  std::vector<int> best;
  double bestScore = INFINITY;
  // The slack is the factor by which a group may exceed the average block: 100 nodes in 3 blocks
  // with slack 1.5 allow 50. The last value allows a group of all nodes.
  for (double slack : {1.0, 1.2, 1.5, 2.0, 3.0, double(blocks)}) {
    std::vector<int> found = packedBlocks(edges, nodes, blocks, int(std::ceil(slack * nodes / blocks)));
    std::vector<int> edgeBlocks = sharedBlocks(edges, found), sizes(blocks + 1);
    for (int block : found) ++sizes[block];
    double links = std::count(edgeBlocks.begin(), edgeBlocks.end(), 0);
    auto [least, most] = std::minmax_element(sizes.begin() + 1, sizes.end());
    // Adds the share of linking edges and half the relative difference in size. If 10 of 100 edges
    // link blocks of 30 and 20 nodes, that is 0.1 + 0.5 * 10 / 50 = 0.2. On a tie the smaller
    // slack stays, and a result with an empty block is refused.
    double score = links / edges.size() + 0.5 * (*most - *least) / nodes;
    if (*least == 0 || score >= bestScore) continue;
    bestScore = score;
    best = std::move(found);
  }
  return best;
}

// The first index in a row's name tells its block: CAP(P1,3) and BAL(P1) stand together. Rows without one
// link.
std::vector<int> blocksFromNames(const ModelData& data, int& blocks) {
  std::map<std::string, int> numbers;
  std::vector<int> blockOf(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    std::string name = rowName(data, i);
    size_t open = name.find('(');
    if (open == name.npos) continue;
    std::string index = name.substr(open + 1, name.find_first_of(",)", open) - open - 1);
    // An index that is known already keeps its number, as emplace doesn't overwrite; new ones are
    // numbered from 1 in order of appearance.
    blockOf[i] = numbers.emplace(index, int(numbers.size()) + 1).first->second;
  }
  blocks = int(numbers.size());
  return blockOf;
}

}  // namespace

BlockStructure findBlocks(const NBmodel& model, int wanted) {
  const ModelData& data = model.data;
  const int method = intParameter(model, Parameter::BlockSearch);
  const Lists rows = columnsOfRows(model);
  const Lists columns = transposed(rows, data.columns);
  BlockStructure found;
  int blocks = std::min({wanted, data.rows, data.columns});
  found.type = method;
  if (method == GIVEN) {
    // The given count includes block 0, as does the one that is returned.
    blocks = data.blocks.blocks - 1;
    found.rows = data.blocks.rows;
  } else if (method == ROW_NAMES) {
    found.rows = blocksFromNames(data, blocks);
  } else if (blocks >= 2 && method == LINKING_COLUMNS) {
    // Here the rows are nodes and the columns are edges, so a column whose rows lie in different
    // blocks becomes a linking one. The next branch swaps the roles.
    found.rows = partition(columns, data.rows, blocks);
  } else if (blocks >= 2) {
    found.columns = partition(rows, data.columns, blocks);
    if (!found.columns.empty()) found.rows = sharedBlocks(rows, found.columns);
  }
  if (blocks < 2 || found.rows.empty()) return {};
  // A column that occurs in linking rows only stays where the search has put it.
  std::vector<int> byRows = sharedBlocks(columns, found.rows);
  if (found.columns.empty()) found.columns = std::move(byRows);
  bool linksOnly = std::all_of(found.rows.begin(), found.rows.end(), [](int block) { return block == 0; });
  found.blocks = linksOnly ? 0 : blocks + 1;
  return found;
}

}  // namespace karst::nimba
