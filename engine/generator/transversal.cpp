#include "engine/generator/transversal.h"

#include <algorithm>

namespace karst {

// Depth-first search with look-ahead for a maximum transversal (Duff, ACM Algorithm 575).
std::vector<int> maximumMatching(const RowPattern& pattern, int columnCount,
                                 const std::function<bool(int, int)>& eligible,
                                 const std::function<bool()>& interrupted) {
  const int rows = static_cast<int>(pattern.start.size());
  std::vector<int> rowOf(columnCount, -1);
  std::vector<int> lastPass(columnCount, -1);  // the pass that last went through a column
  std::vector<int> cameFrom(rows, -1);         // the row from which the search reached a row
  std::vector<int> freeScan(rows, 0);          // entries of a row already known to be paired
  std::vector<int> depthScan(rows, 0);         // entries of a row already tried in this pass
  const auto columnAt = [&](int row, int entry) { return pattern.columns[pattern.start[row] + entry]; };

  int pairs = 0;
  const int limit = std::min(rows, columnCount);
  for (int root = 0; root < rows && pairs < limit; ++root) {
    if (interrupted()) return {};
    int row = root;
    cameFrom[row] = -1;
    depthScan[row] = 0;
    int found = -1;
    while (row != -1) {
      // A paired column stays paired, so each entry is looked at once for a free column.
      for (int& entry = freeScan[row]; entry < pattern.length[row] && found == -1; ++entry) {
        const int column = columnAt(row, entry);
        if (rowOf[column] == -1 && eligible(row, column)) found = column;
      }
      if (found != -1) break;
      // Go on to the row that holds one of this row's columns; back when there is none left.
      bool moved = false;
      while (row != -1 && !moved) {
        for (int& entry = depthScan[row]; entry < pattern.length[row] && !moved;) {
          const int column = columnAt(row, entry++);
          if (lastPass[column] == root || rowOf[column] == -1 || !eligible(row, column)) continue;
          lastPass[column] = root;
          const int next = rowOf[column];
          cameFrom[next] = row;
          depthScan[next] = 0;
          row = next;
          moved = true;
          break;
        }
        if (!moved) row = cameFrom[row];
      }
    }
    if (found == -1) continue;
    // Augments the matching: each row on the path takes the column through which the search left it.
    rowOf[found] = row;
    for (row = cameFrom[row]; row != -1; row = cameFrom[row]) rowOf[columnAt(row, depthScan[row] - 1)] = row;
    ++pairs;
  }
  return rowOf;
}

// Strongly connected components (Tarjan), without recursion: a chain of a million equations is one path.
std::vector<int> topologicalOrder(std::span<const int> begin, std::span<const int> needed) {
  const int nodes = static_cast<int>(begin.size()) - 1;
  std::vector<int> order, number(nodes, 0), low(nodes, 0), next(begin.begin(), begin.end() - 1), path, open;
  std::vector<char> isOpen(nodes, 0);
  order.reserve(nodes);
  int count = 0;
  const auto enter = [&](int node) {
    number[node] = low[node] = ++count;
    isOpen[node] = 1;
    path.push_back(node);
    open.push_back(node);
  };
  for (int root = 0; root < nodes; ++root) {
    if (number[root] != 0) continue;
    enter(root);
    while (!path.empty()) {
      const int node = path.back();
      if (next[node] < begin[node + 1]) {
        const int other = needed[next[node]++];
        if (number[other] == 0)
          enter(other);
        else if (isOpen[other])
          low[node] = std::min(low[node], low[other]);
        continue;
      }
      path.pop_back();
      if (!path.empty()) low[path.back()] = std::min(low[path.back()], low[node]);
      if (low[node] != number[node]) continue;
      int member;
      do {
        member = open.back();
        open.pop_back();
        isOpen[member] = 0;
        order.push_back(member);
      } while (member != node);
    }
  }
  return order;
}

}  // namespace karst
