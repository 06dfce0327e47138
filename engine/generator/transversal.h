#pragma once

#include <functional>
#include <span>
#include <vector>

namespace karst {

/// Rows and the columns that occur in them: row r has columns[start[r] .. start[r] + length[r] - 1], all from
/// 0.
struct RowPattern {
  std::span<const int> columns;
  std::span<const int> start;
  std::span<const int> length;
};

/// Maximum matching: pairs as many rows as possible with a column of their own that occurs in them and that
/// `eligible` admits. Returns for each column its row, -1 when it has none; empty when `interrupted`, asked
/// once a row, says so.
std::vector<int> maximumMatching(const RowPattern& pattern, int columnCount,
                                 const std::function<bool(int row, int column)>& eligible,
                                 const std::function<bool()>& interrupted);

/// Topological order of the nodes of a graph: each comes after those that it needs; nodes that need each
/// other (strongly connected components) stand together. Node k needs needed[begin[k] .. begin[k + 1] - 1].
std::vector<int> topologicalOrder(std::span<const int> begin, std::span<const int> needed);

}  // namespace karst
