// Orders of rows and columns that show the structure of a model: close to a lower triangle, or in blocks.
#include <algorithm>
#include <climits>
#include <cmath>
#include <map>
#include <numeric>
#include <set>

#include "links/nimba/guarded_call.h"
#include "links/nimba/nonlinear.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {

namespace {

using Lists = std::vector<std::vector<int>>;

// The columns in each row, linear or not.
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
  if (model.nonlinear)
    for (const RowFunction& function : model.nonlinear->functions)
      if (function.row >= 0)
        rows[function.row].insert(rows[function.row].end(), function.columns.begin(), function.columns.end());
  for (std::vector<int>& row : rows) {
    std::sort(row.begin(), row.end());
    row.erase(std::unique(row.begin(), row.end()), row.end());
  }
  return rows;
}

Lists transposed(const Lists& rows, int columns) {
  Lists result(columns);
  for (size_t i = 0; i < rows.size(); ++i)
    for (int column : rows[i]) result[column].push_back(int(i));
  return result;
}

struct Order {
  std::vector<int> rows, columns;
};

// Places the row with the fewest columns that aren't placed yet, behind those columns. A matrix that can be
// brought into a triangle is.
Order triangularOrder(const Lists& rows, int columns) {
  const Lists rowsOf = transposed(rows, columns);
  std::vector<int> missing(rows.size());
  std::vector<bool> placed(columns);
  std::set<std::pair<int, int>> waiting;
  for (size_t i = 0; i < rows.size(); ++i) waiting.emplace(missing[i] = int(rows[i].size()), int(i));
  Order order;
  auto place = [&](int column) {
    placed[column] = true;
    order.columns.push_back(column);
    for (int row : rowsOf[column])
      if (auto entry = waiting.extract({missing[row]--, row})) {
        entry.value().first = missing[row];
        waiting.insert(std::move(entry));
      }
  };
  while (!waiting.empty()) {
    int row = waiting.begin()->second;
    waiting.erase(waiting.begin());
    for (int column : rows[row])
      if (!placed[column]) place(column);
    order.rows.push_back(row);
  }
  for (int column = 0; column < columns; ++column)
    if (!placed[column]) order.columns.push_back(column);
  return order;
}

// ---- Blocks. Block 0 holds what links the others.

// Sets of nodes that edges have joined.
class Groups {
 public:
  explicit Groups(int count) : parent_(count), size_(count, 1) {
    std::iota(parent_.begin(), parent_.end(), 0);
  }
  int find(int node) {
    while (parent_[node] != node) node = parent_[node] = parent_[parent_[node]];
    return node;
  }
  void join(int a, int b) {
    a = find(a), b = find(b);
    if (a == b) return;
    if (size_[a] < size_[b]) std::swap(a, b);
    parent_[b] = a;
    size_[a] += size_[b];
  }
  int size(int node) { return size_[find(node)]; }

 private:
  std::vector<int> parent_, size_;
};

// Joins the nodes of each edge, short edges first, as long as no group grows beyond `most`, and packs the
// groups into the wanted number of blocks, numbered from 1.
std::vector<int> packedBlocks(const Lists& edges, int nodes, int blocks, int most) {
  std::vector<int> order(edges.size());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(),
                   [&](int a, int b) { return edges[a].size() < edges[b].size(); });
  Groups groups(nodes);
  std::vector<int> roots;
  for (int edge : order) {
    roots.clear();
    for (int node : edges[edge]) roots.push_back(groups.find(node));
    std::sort(roots.begin(), roots.end());
    roots.erase(std::unique(roots.begin(), roots.end()), roots.end());
    long total = 0;
    for (int root : roots) total += groups.size(root);
    if (total <= most)
      for (int root : roots) groups.join(roots[0], root);
  }
  roots.clear();
  for (int node = 0; node < nodes; ++node)
    if (groups.find(node) == node) roots.push_back(node);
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
      if (shared[i] != 0) {
        shared[i] = 0;
        break;
      }
      shared[i] = block;
    }
  return shared;
}

// Divides the nodes so that few edges link the blocks and the blocks are of similar size.
std::vector<int> partition(const Lists& edges, int nodes, int blocks) {
  std::vector<int> best;
  double bestScore = INFINITY;
  for (double room : {1.0, 1.2, 1.5, 2.0, 3.0, double(blocks)}) {
    std::vector<int> found = packedBlocks(edges, nodes, blocks, int(std::ceil(room * nodes / blocks)));
    std::vector<int> edgeBlocks = sharedBlocks(edges, found), sizes(blocks + 1);
    for (int block : found) ++sizes[block];
    double links = std::count(edgeBlocks.begin(), edgeBlocks.end(), 0);
    auto [least, most] = std::minmax_element(sizes.begin() + 1, sizes.end());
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
    blockOf[i] = numbers.emplace(index, int(numbers.size()) + 1).first->second;
  }
  blocks = int(numbers.size());
  return blockOf;
}

enum BlockSearch { kLinkingRows = 1, kLinkingColumns = 2, kRowNames = 4, kGiven = 5 };

// Finds at least two blocks, or none: then the result has 0 blocks.
BlockStructure findBlocks(const NBmodel& model, const Lists& rows, int wanted) {
  const ModelData& data = model.data;
  const int method = intParameter(model, Parameter::BlockSearch);
  const Lists columns = transposed(rows, data.columns);
  BlockStructure found;
  int blocks = std::min({wanted, data.rows, data.columns});
  found.type = method;
  if (method == kGiven) {
    blocks = data.blocks.blocks - 1;
    found.rows = data.blocks.rows;
  } else if (method == kRowNames) {
    found.rows = blocksFromNames(data, blocks);
  } else if (blocks >= 2 && method == kLinkingColumns) {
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

// Block by block, what links them last.
std::vector<int> orderByBlock(const std::vector<int>& blockOf) {
  std::vector<int> order(blockOf.size());
  std::iota(order.begin(), order.end(), 0);
  auto rank = [&](int i) { return blockOf[i] == 0 ? INT_MAX : blockOf[i]; };
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return rank(a) < rank(b); });
  return order;
}

void give(const std::vector<int>& order, int* orderOut, int* positions) {
  for (size_t k = 0; k < order.size(); ++k) {
    if (orderOut) orderOut[k] = order[k];
    if (positions) positions[order[k]] = int(k);
  }
}

}  // namespace

}  // namespace karst::nimba

extern "C" {

int NBfindLtf(NBmodel* model, int* columnOrder, int* rowOrder, int* columnPositions, int* rowPositions) {
  using namespace karst::nimba;
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  return guardedCall([&]() -> int {
    Order order = triangularOrder(columnsOfRows(*model), model->data.columns);
    give(order.columns, columnOrder, columnPositions);
    give(order.rows, rowOrder, rowPositions);
    return NB_OK;
  });
}

int NBdisplayBlockStructure(NBmodel* model, int* blocks, int* columnOrder, int* rowOrder,
                            int* columnPositions, int* rowPositions) {
  using namespace karst::nimba;
  if (!model || !blocks) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  return guardedCall([&]() -> int {
    BlockStructure found = findBlocks(*model, columnsOfRows(*model), *blocks);
    if (found.blocks == 0) return NB_ERR_NO_DATA;
    give(orderByBlock(found.columns), columnOrder, columnPositions);
    give(orderByBlock(found.rows), rowOrder, rowPositions);
    model->data.blocks = std::move(found);
    return NB_OK;
  });
}
}
