/*
 * Finds the pairs of columns for which a function's second derivatives can differ from 0, and
 * plans the passes that compute them. PairFinder collects the pairs of each summand from its
 * nodes; they are merged into one sorted list for the function. Only when that list is final does
 * chooseDirections() divide each summand's pairs among few columns, since its entries name places
 * in the list. Beyond MOST_PAIRS the function is marked as having no second derivatives.
 */
#include <algorithm>
#include <cstdint>
#include <map>

#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

constexpr size_t MOST_PAIRS = 4'000'000;  // of one function

// Finds where a summand's second derivatives can differ from 0: columns that meet in a product or a function.
class PairFinder {
 public:
  explicit PairFinder(const RowFunction& function) : function_(function), columnsOf_(function.nodes.size()) {}

  // False when there are too many.
  bool find(const Summand& summand, std::vector<ColumnPair>& pairs) {
    // One finder serves all summands of a function and reuses its vectors, so the keys of the last
    // summand must go first.
    keys_.clear();
    for (int i = summand.firstNode; i < summand.endNode; ++i)
      if (!visit(i)) return false;
    sortUnique(keys_);
    pairs.clear();
    for (const std::uint64_t key : keys_)
      pairs.push_back({static_cast<int>(key >> 32), static_cast<int>(key)});
    return true;
  }

 private:
  // Collects the columns below a node from those of its arguments, so the arguments must have been
  // visited before it. Pairs from inside the arguments are in `keys_` by then, and only those that
  // the node itself brings about are added.
  bool visit(int index) {
    const ExpressionNode& node = function_.nodes[index];
    std::vector<int>& columns = columnsOf_[index];
    columns.clear();
    if (node.kind == ExpressionNode::Column) columns.push_back(node.column);
    for (int i = 0; i < node.terms; ++i) columns.push_back(function_.terms[node.firstTerm + i].column);
    const auto argument = [&](int i) -> const std::vector<int>& {
      return columnsOf_[function_.arguments[node.firstArgument + i].node];
    };
    for (int i = 0; i < node.arguments; ++i)
      columns.insert(columns.end(), argument(i).begin(), argument(i).end());
    sortUnique(columns);
    switch (node.kind) {
      case ExpressionNode::Product:
        // The factors' own curvature was noted at their nodes; the product adds only pairs with
        // one column from each side.
        return pairUp(argument(0), argument(1));
      case ExpressionNode::Function:
        // These pass on one of their arguments and add no curvature of their own.
        if (node.function->scalarCode == ScalarCode::MIN || node.function->scalarCode == ScalarCode::MAX)
          return true;
        // A quotient is linear in its numerator: x / y needs the pairs of y with x and with
        // itself, but not x with x.
        if (node.function->scalarCode == ScalarCode::DIVIDE) return pairUp(argument(1), columns);
        return pairUp(columns, columns);
      case ExpressionNode::User:
        return pairUp(columns, columns);
      default:
        return true;
    }
  }

  // The larger column goes into the upper half of the key, so both orders of a pair give the same
  // key, and keys sort by larger column first.
  bool pairUp(const std::vector<int>& left, const std::vector<int>& right) {
    // Pairing n columns with themselves gives n * n keys for about half as many pairs, hence twice
    // the limit before duplicates are removed.
    if (keys_.size() + left.size() * right.size() > 2 * MOST_PAIRS) return false;
    for (const int a : left)
      for (const int b : right)
        keys_.push_back(static_cast<std::uint64_t>(std::max(a, b)) << 32 |
                        static_cast<unsigned>(std::min(a, b)));
    return true;
  }

  const RowFunction& function_;
  std::vector<std::vector<int>> columnsOf_;
  std::vector<std::uint64_t> keys_;
};

// Chooses few columns that cover all pairs, the busier one of each: one pass through the summand serves all
// pairs of one column.
void chooseDirections(const std::vector<ColumnPair>& pairs, const std::vector<int>& places,
                      std::vector<Direction>& directions) {
  std::map<int, size_t> degree;
  for (const auto [a, b] : pairs) {
    ++degree[a];
    // Only a column's own pass gives its second derivative with itself.
    degree[b] += a == b ? pairs.size() : 1;
  }
  std::map<int, Direction> found;
  for (size_t i = 0; i < pairs.size(); ++i) {
    const auto [a, b] = pairs[i];
    // For the pairs (1,0), (2,0) and (2,2), the degrees of columns 0, 1 and 2 are 2, 1 and 5.
    // Column 0 takes the first pair and column 2 the others, so two passes do.
    const int column = degree[a] > degree[b] ? a : b;
    found[column].column = column;
    found[column].entries.push_back({column == a ? b : a, places[i]});
  }
  for (auto& [column, direction] : found) directions.push_back(std::move(direction));
}

}  // namespace

void findSecondDerivatives(RowFunction& function) {
  PairFinder finder(function);
  std::vector<std::vector<ColumnPair>> pairsOf(function.summands.size());
  size_t total = 0;
  for (size_t i = 0; i < function.summands.size(); ++i) {
    // The total counts a pair once for each summand that has it, so it can exceed the number of
    // pairs left after merging.
    if (!finder.find(function.summands[i], pairsOf[i]) || (total += pairsOf[i].size()) > MOST_PAIRS) {
      // `pairs` may already hold those of earlier summands here, unsorted, so this flag has to be
      // looked at before them.
      function.secondDerivatives = false;
      return;
    }
    function.pairs.insert(function.pairs.end(), pairsOf[i].begin(), pairsOf[i].end());
  }
  const auto before = [](const ColumnPair& a, const ColumnPair& b) {
    return a.first != b.first ? a.first < b.first : a.second < b.second;
  };
  std::sort(function.pairs.begin(), function.pairs.end(), before);
  function.pairs.erase(std::unique(function.pairs.begin(), function.pairs.end(),
                                   [](const ColumnPair& a, const ColumnPair& b) {
                                     return a.first == b.first && a.second == b.second;
                                   }),
                       function.pairs.end());
  // A second loop, because sorting and removing duplicates above still moves the pairs. Each pair
  // of a summand is in the list, so lower_bound() finds it exactly.
  for (size_t i = 0; i < function.summands.size(); ++i) {
    Summand& summand = function.summands[i];
    std::vector<int> places;
    for (const ColumnPair& pair : pairsOf[i])
      places.push_back(
          static_cast<int>(std::lower_bound(function.pairs.begin(), function.pairs.end(), pair, before) -
                           function.pairs.begin()));
    summand.firstDirection = static_cast<int>(function.directions.size());
    chooseDirections(pairsOf[i], places, function.directions);
    summand.endDirection = static_cast<int>(function.directions.size());
  }
}

}  // namespace karst::nimba
