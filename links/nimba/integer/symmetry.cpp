#include "links/nimba/integer/symmetry.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <map>
#include <set>
#include <tuple>

#include "links/nimba/forms/extension.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/groups.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

// Blocks that can be exchanged: for each class of columns, its member in each block.
struct SymmetricBlocks {
  std::vector<std::vector<int>> colours;
};

using Hash = std::uint64_t;

Hash mixed(Hash one, Hash other) {
  Hash x = one * 0x9E3779B97F4A7C15ull + other;
  x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9ull;
  x = (x ^ x >> 27) * 0x94D049BB133111EBull;
  return x ^ x >> 31;
}

Hash hashOf(double value) {
  return std::bit_cast<Hash>(value + 0.0);  // -0 is 0
}

// Numbers for equal hashes, from 0; gives how many there are.
int number(const std::vector<Hash>& hashes, std::vector<int>& numbers) {
  std::vector<Hash> sorted(hashes);
  sortUnique(sorted);
  numbers.resize(hashes.size());
  for (size_t i = 0; i < hashes.size(); ++i)
    numbers[i] = static_cast<int>(std::lower_bound(sorted.begin(), sorted.end(), hashes[i]) - sorted.begin());
  return static_cast<int>(sorted.size());
}

// Colour refinement: two columns are of one class (colour) if they stand in rows of the same classes, and two
// rows if they hold columns of the same classes, each in the same way.
class ColourRefinement {
 public:
  explicit ColourRefinement(const ModelData& data)
      : data_(data), rows_(termsByRow(data)), columnHash_(data.columns), rowHash_(data.rows) {
    for (int j = 0; j < data.columns; ++j) {
      Hash hash = mixed(hashOf(data.cost[j]), data.columnType[j] == 'C');
      for (const double value : {data.lower[j], data.upper[j]}) hash = mixed(hash, hashOf(value));
      columnHash_[j] = data.priorities.empty() || j >= static_cast<int>(data.priorities.size())
                           ? hash
                           : mixed(hash, data.priorities[j]);
    }
    for (int i = 0; i < data.rows; ++i) rowHash_[i] = mixed(hashOf(data.rhs[i]), data.rowType[i]);
    refine();
    constexpr int mostSteps = 50;
    for (int step = 0; step < mostSteps && individualizeLinkingRows(); ++step) refine();
  }

  const std::vector<std::vector<LinearTerm>>& rows() const { return rows_; }
  int colourOf(int column) const { return colour_[column]; }
  bool isSingle(int column) const { return members_[colour_[column]] == 1; }

  // How many columns of one class the row holds with the same coefficient, at most.
  int mostAlike(int row) const {
    std::map<std::pair<int, double>, int> counts;
    int most = 0;
    for (const LinearTerm& term : rows_[row])
      if (!isSingle(term.column)) most = std::max(most, ++counts[{colour_[term.column], term.coefficient}]);
    return most;
  }

 private:
  void refine() {
    constexpr size_t mostWork = 100'000'000;
    for (int known = 0; work_ < mostWork; work_ += data_.matrix.value.size()) {
      std::vector<Hash> next(rowHash_);
      for (int i = 0; i < data_.rows; ++i)
        for (const LinearTerm& term : rows_[i])
          next[i] += mixed(columnHash_[term.column], hashOf(term.coefficient));
      for (int i = 0; i < data_.rows; ++i) rowHash_[i] = mixed(next[i], 1);
      next = columnHash_;
      for (int i = 0; i < data_.rows; ++i)
        for (const LinearTerm& term : rows_[i])
          next[term.column] += mixed(rowHash_[i], hashOf(term.coefficient));
      for (int j = 0; j < data_.columns; ++j) columnHash_[j] = mixed(next[j], 2);
      const int found = number(columnHash_, colour_);
      if (found == known || found == data_.columns) break;
      known = found;
    }
    members_.assign(data_.columns, 0);
    for (const int colour : colour_) ++members_[colour];
  }

  // Rows of one class with several columns of one class link the symmetric blocks; each gets a class of its
  // own, so that it stays fixed under the symmetry.
  bool individualizeLinkingRows() {
    std::vector<int> rowColour;
    std::vector<int> members(number(rowHash_, rowColour)), alike(members.size());
    for (const int colour : rowColour) ++members[colour];
    for (int i = 0; i < data_.rows; ++i)
      if (members[rowColour[i]] > 1 && alike[rowColour[i]] == 0) alike[rowColour[i]] = mostAlike(i);
    const auto most = std::max_element(alike.begin(), alike.end());
    if (most == alike.end() || *most < 2) return false;
    for (int i = 0; i < data_.rows; ++i)
      if (alike[rowColour[i]] == *most) rowHash_[i] = mixed(rowHash_[i], i + 3);
    return true;
  }

  const ModelData& data_;
  std::vector<std::vector<LinearTerm>> rows_;
  std::vector<Hash> columnHash_, rowHash_;
  std::vector<int> colour_, members_;
  size_t work_ = 0;
};

// What symmetric rows have in common: type, right-hand side, and terms by class; columns that are alone in
// their class stand for themselves.
using RowSignature = std::tuple<char, double, std::vector<std::pair<int, double>>>;

// Symmetry breaking: leaves one order of the blocks, by further rows and bounds.
class BlockOrder {
 public:
  BlockOrder(ModelData& data, const std::vector<std::vector<LinearTerm>>& rows, const SymmetricBlocks& blocks)
      : data_(data), rows_(rows), blocks_(blocks), extension_(data) {
    const size_t given = data.matrix.value.size();
    std::vector<size_t> chosen;  // classes of which one block at most has a member at 1
    for (size_t colour = 0; colour < blocks.colours.size(); ++colour)
      if (isChosenOnce(blocks.colours[colour])) chosen.push_back(colour);
    if (chosen.size() > 1)
      orderByFirstMember(chosen, given);
    else
      orderByValues();
    extension_.finish();
  }

 private:
  bool isChosenOnce(std::vector<int> members) const {
    if (!isBinary(data_, members[0])) return false;
    std::sort(members.begin(), members.end());
    const SparseMatrix& matrix = data_.matrix;
    for (int k = matrix.start[members[0]]; k < matrix.start[members[0] + 1]; ++k) {
      const int row = matrix.row[k];
      const double rhs = data_.rhs[row];
      if (data_.rowType[row] == 'G' || rhs <= 0 || matrix.value[k] <= rhs / 2) continue;
      size_t held = 0;
      bool isNegative = false;
      for (const LinearTerm& term : rows_[row]) {
        held += std::binary_search(members.begin(), members.end(), term.column);
        isNegative |= term.coefficient < 0 || data_.lower[term.column] < 0;
      }
      if (held == members.size() && !isNegative) return true;
    }
    return false;
  }

  // Classes that exclude each other from a block come first: that leaves the fewest possibilities.
  std::vector<size_t> byConflicts(std::vector<size_t> colours) const {
    std::map<int, size_t> colourOf;
    for (const size_t colour : colours) colourOf[blocks_.colours[colour][0]] = colour;
    std::map<size_t, std::set<size_t>> conflicts;
    std::map<size_t, double> weight;
    std::set<int> seen;
    const SparseMatrix& matrix = data_.matrix;
    for (const auto& [column, colour] : colourOf)
      for (int k = matrix.start[column]; k < matrix.start[column + 1]; ++k)
        if (seen.insert(matrix.row[k]).second && data_.rowType[matrix.row[k]] == 'L')
          readConflicts(matrix.row[k], colourOf, conflicts, weight);
    const auto isBefore = [&](size_t a, size_t b) {
      return std::tuple(conflicts[a].size(), weight[a]) > std::tuple(conflicts[b].size(), weight[b]);
    };
    std::stable_sort(colours.begin(), colours.end(), isBefore);
    std::vector<size_t> together;
    for (const size_t colour : colours)
      if (std::all_of(together.begin(), together.end(),
                      [&](size_t other) { return conflicts[colour].contains(other); }))
        together.push_back(colour);
    std::stable_partition(colours.begin(), colours.end(), [&](size_t colour) {
      return std::find(together.begin(), together.end(), colour) != together.end();
    });
    return colours;
  }

  void readConflicts(int row, const std::map<int, size_t>& colourOf,
                     std::map<size_t, std::set<size_t>>& conflicts, std::map<size_t, double>& weight) const {
    double least = 0, largest = 0;
    std::vector<std::pair<double, size_t>> sizes;
    for (const LinearTerm& term : rows_[row]) {
      const double bound = term.coefficient > 0 ? data_.lower[term.column] : data_.upper[term.column];
      least += isInfinite(bound) ? -NB_INFINITY : term.coefficient * bound;
      largest = std::max(largest, std::abs(term.coefficient));
      if (const auto colour = colourOf.find(term.column); colour != colourOf.end() && term.coefficient > 0)
        sizes.emplace_back(term.coefficient, colour->second);
    }
    const double capacity = data_.rhs[row] - least;
    std::sort(sizes.rbegin(), sizes.rend());
    for (size_t i = 0; i < sizes.size(); ++i) {
      weight[sizes[i].second] += sizes[i].first / largest;
      for (size_t j = 0; j < i && sizes[i].first + sizes[j].first > capacity + 1e-6; ++j) {
        conflicts[sizes[i].second].insert(sizes[j].second);
        conflicts[sizes[j].second].insert(sizes[i].second);
      }
    }
  }

  // Orders the blocks by the first class that each holds. So the first class lies in the first block, the
  // second in one of the first two, and a class opens a block only when an earlier one lies in that before.
  void orderByFirstMember(std::vector<size_t> chosen, size_t mostTerms) {
    chosen = byConflicts(std::move(chosen));
    const size_t count = blocks_.colours[0].size();
    size_t terms = 0;
    for (size_t i = 0; i < chosen.size(); ++i)
      for (size_t block = 1; block < count; ++block) {
        const int column = blocks_.colours[chosen[i]][block];
        if (block > i) {
          data_.upper[column] = 0;
          continue;
        }
        terms += i + 2 - block;
        if (terms > mostTerms) continue;
        std::vector<LinearTerm> row{{column, 1}};
        for (size_t before = block - 1; before < i; ++before)
          row.push_back({blocks_.colours[chosen[before]][block - 1], -1});
        extension_.addRow('L', 0, std::move(row));
      }
  }

  // Orders the blocks lexicographically: the integer values of each, read as digits of one number, are at
  // most those of the block before.
  void orderByValues() {
    ModelData tightened = data_;
    if (!tightenBounds(tightened, std::vector<bool>(tightened.rows, true))) return;
    const auto valuesOf = [&](size_t colour) {
      const int column = blocks_.colours[colour][0];
      return tightened.columnType[column] == 'C' ? NB_INFINITY
                                                 : tightened.upper[column] - tightened.lower[column] + 1;
    };
    std::vector<size_t> digits;
    for (size_t colour = 0; colour < blocks_.colours.size(); ++colour)
      if (valuesOf(colour) > 1 && valuesOf(colour) < MOST_VALUES) digits.push_back(colour);
    std::stable_sort(digits.begin(), digits.end(),
                     [&](size_t a, size_t b) { return valuesOf(a) < valuesOf(b); });
    double values = 1;
    size_t used = 0;
    while (used < digits.size() && values * valuesOf(digits[used]) < MOST_VALUES)
      values *= valuesOf(digits[used++]);
    if (used == 0) return;
    for (size_t block = 1; block < blocks_.colours[0].size(); ++block) {
      double digitValue = 1;
      std::vector<LinearTerm> row;
      for (size_t i = used; i-- > 0;) {
        row.push_back({blocks_.colours[digits[i]][block], digitValue});
        row.push_back({blocks_.colours[digits[i]][block - 1], -digitValue});
        digitValue *= valuesOf(digits[i]);
      }
      extension_.addRow('L', 0, std::move(row));
    }
  }

  static constexpr double MOST_VALUES = 10;  // larger coefficients hide from the solver what a branch gains

  ModelData& data_;
  const std::vector<std::vector<LinearTerm>>& rows_;
  const SymmetricBlocks& blocks_;
  Extension extension_;
};

// Blocks are connected by the rows that don't hold several columns of one class.
std::vector<SymmetricBlocks> blocksOf(const ModelData& data, const ColourRefinement& colours) {
  const std::vector<std::vector<LinearTerm>>& rows = colours.rows();
  Groups groups(data.columns);
  std::vector<bool> isLink(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    isLink[i] = colours.mostAlike(i) > 1;
    int first = -1;
    for (const LinearTerm& term : rows[i]) {
      if (isLink[i] || colours.isSingle(term.column)) continue;
      if (first < 0) first = term.column;
      groups.join(first, term.column);
    }
  }
  std::map<int, std::map<int, int>> found;  // block, class: column
  std::set<int> ambiguous;                  // blocks with several columns of a class
  for (int j = 0; j < data.columns; ++j)
    if (!colours.isSingle(j) && !found[groups.find(j)].emplace(colours.colourOf(j), j).second)
      ambiguous.insert(groups.find(j));

  // By block: its coefficients in linking rows, and its own rows.
  std::map<int, std::vector<RowSignature>> signatures;
  for (int i = 0; i < data.rows; ++i) {
    std::vector<std::pair<int, double>> terms;
    int block = -1;
    for (const LinearTerm& term : rows[i]) {
      const bool isSingle = colours.isSingle(term.column);
      if (!isSingle) block = groups.find(term.column);
      const std::pair<int, double> seen(isSingle ? -1 - term.column : colours.colourOf(term.column),
                                        term.coefficient);
      if (!isLink[i])
        terms.push_back(seen);
      else if (!isSingle)
        signatures[block].emplace_back('=', i, std::vector{seen});
    }
    if (isLink[i] || block < 0) continue;
    std::sort(terms.begin(), terms.end());
    signatures[block].emplace_back(data.rowType[i], data.rhs[i], std::move(terms));
  }
  using BlockSignature = std::pair<std::vector<int>, std::vector<RowSignature>>;
  std::map<BlockSignature, std::vector<int>> alike;
  for (const auto& [block, columns] : found) {
    if (ambiguous.contains(block)) continue;
    std::vector<int> held;
    for (const auto& [colour, column] : columns) held.push_back(colour);
    std::vector<RowSignature>& signature = signatures[block];
    std::sort(signature.begin(), signature.end());
    alike[{std::move(held), std::move(signature)}].push_back(block);
  }
  std::vector<SymmetricBlocks> result;
  for (auto& [shared, members] : alike) {
    if (members.size() < 2 || shared.first.size() < 2) continue;  // the solver handles alike single columns
    std::sort(members.begin(), members.end(),
              [&](int a, int b) { return found[a][shared.first[0]] < found[b][shared.first[0]]; });
    SymmetricBlocks& blocks = result.emplace_back();
    for (const int colour : shared.first) {
      std::vector<int>& columns = blocks.colours.emplace_back();
      for (const int block : members) columns.push_back(found[block][colour]);
    }
  }
  return result;
}

}  // namespace

bool breakSymmetry(ModelData& data) {
  const ColourRefinement colours(data);
  const std::vector<SymmetricBlocks> found = blocksOf(data, colours);
  for (const SymmetricBlocks& blocks : found) BlockOrder(data, colours.rows(), blocks);
  return !found.empty();
}

}  // namespace karst::nimba
