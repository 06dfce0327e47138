/*
 * Looks up the function of a row and cuts chosen summands out of a function as a smaller one with
 * its own numbering. Nodes are renumbered while they are copied, columns only afterwards, when the
 * sorted list of those in use is complete.
 */
#include <algorithm>

#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

// The binary search needs the functions sorted by row. Null if the row has none.
const RowFunction* functionOf(const Nonlinear& nonlinear, int row) {
  const auto found =
      std::lower_bound(nonlinear.functions.begin(), nonlinear.functions.end(), row,
                       [](const RowFunction& function, int wanted) { return function.row < wanted; });
  return found != nonlinear.functions.end() && found->row == row ? &*found : nullptr;
}

RowFunction partOf(const RowFunction& whole, std::span<const Summand> summands) {
  RowFunction part;
  part.row = whole.row;
  std::vector<int>& columns = part.columns;
  for (const Summand& summand : summands) {
    // Nodes 7 to 9 copied behind 3 others get the shift -4 and become 3 to 5.
    const int shift = static_cast<int>(part.nodes.size()) - summand.firstNode;
    for (int i = summand.firstNode; i < summand.endNode; ++i) {
      ExpressionNode node = whole.nodes[i];
      if (node.kind == ExpressionNode::Column) columns.push_back(node.column);
      const auto terms = whole.terms.begin() + node.firstTerm;
      const auto arguments = whole.arguments.begin() + node.firstArgument;
      node.firstTerm = static_cast<int>(part.terms.size());
      node.firstArgument = static_cast<int>(part.arguments.size());
      for (auto term = terms; term != terms + node.terms; ++term) {
        columns.push_back(term->column);
        part.terms.push_back(*term);
      }
      for (auto argument = arguments; argument != arguments + node.arguments; ++argument)
        part.arguments.push_back({argument->node + shift, argument->coefficient});
      part.nodes.push_back(node);
    }
    // The range of directions stays empty, and the linear terms of the whole aren't copied.
    part.summands.push_back({summand.coefficient, summand.firstNode + shift, summand.endNode + shift, 0, 0});
  }
  sortUnique(columns);
  const auto renumber = [&](int& column) {
    column = static_cast<int>(std::lower_bound(columns.begin(), columns.end(), column) - columns.begin());
  };
  for (ExpressionNode& node : part.nodes)
    if (node.kind == ExpressionNode::Column) renumber(node.column);
  for (LinearTerm& term : part.terms) renumber(term.column);
  // Must come last: until here the list holds the old numbers that renumber searches for.
  for (int& column : columns) column = whole.columns[column];
  return part;
}

}  // namespace karst::nimba
