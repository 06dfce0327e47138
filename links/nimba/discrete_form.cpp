/*
 * Turns discrete conditions into plain binary columns and linear rows, so that solvers need to
 * know fewer kinds of them. Both rewriting functions work on a ModelData through an Extension,
 * which appends columns at once, gathers rows, and merges them into the matrix in finish. Until
 * then the matrix doesn't fit the column and row counts, and if a function gives false, it never
 * does, so that data can't be used. The last function goes the other way: it takes the values of a
 * solution and narrows bounds until the decisions in it are fixed.
 */
#include "links/nimba/discrete_form.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/row_terms.h"

namespace karst::nimba {
namespace {

// Limit for values times columns of one all-different set, as each pair may need its own binary
// column.
constexpr double kMostAssignments = 4e6;

// Adds columns and rows behind those of a problem; the matrix is rebuilt once at the end.
class Extension {
 public:
  // The counts are taken before anything is added, because finish needs them to tell old columns
  // and rows from new ones.
  explicit Extension(ModelData& data) : data_(data), columnsBefore_(data.columns), rowsBefore_(data.rows) {}

  // Gives the number of the new column. The vectors may move in memory as they grow, so a
  // reference to a bound must not be used after this call.
  int addBinary() {
    data_.columnType.push_back('B');
    data_.lower.push_back(0);
    data_.upper.push_back(1);
    data_.cost.push_back(0);
    return data_.columns++;
  }

  void addRow(char type, double rhs, std::vector<LinearTerm> terms) {
    data_.rowType.push_back(type);
    data_.rhs.push_back(rhs);
    rows_.push_back(std::move(terms));
    ++data_.rows;
  }

  // The matrix is stored by columns, so new rows can't just be put at its end: each column they
  // touch needs more room. To be called once, after the last column and row.
  void finish() {
    SparseMatrix& matrix = data_.matrix;
    // First count the new entries per column, then sum up the starts. A column with 2 old entries
    // and 1 new one gets 3 places.
    std::vector<int> added(data_.columns);
    for (const auto& row : rows_)
      for (const LinearTerm& term : row) ++added[term.column];
    SparseMatrix wider;
    wider.start.assign(data_.columns + 1, 0);
    for (int j = 0; j < data_.columns; ++j)
      wider.start[j + 1] =
          wider.start[j] + added[j] + (j < columnsBefore_ ? matrix.start[j + 1] - matrix.start[j] : 0);
    wider.row.resize(wider.start.back());
    wider.value.resize(wider.start.back());
    // The next free place in each column. Old entries are placed first and the new rows in their
    // order, so new entries stand behind the old ones in each column.
    std::vector<int> next(wider.start.begin(), wider.start.end() - 1);
    const auto place = [&](int column, int row, double value) {
      wider.row[next[column]] = row;
      wider.value[next[column]++] = value;
    };
    for (int j = 0; j < columnsBefore_; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) place(j, matrix.row[k], matrix.value[k]);
    for (size_t i = 0; i < rows_.size(); ++i)
      for (const LinearTerm& term : rows_[i])
        place(term.column, rowsBefore_ + static_cast<int>(i), term.coefficient);
    matrix = std::move(wider);
  }

 private:
  ModelData& data_;
  int columnsBefore_, rowsBefore_;
  std::vector<std::vector<LinearTerm>> rows_;
};

// While the new binary column is 1, the old column is 0. Bounds do it where they are finite, an ordered set
// of the two elsewhere.
int addZeroSwitch(ModelData& data, Extension& extension, int column) {
  // Copies, not references, since addBinary lets these vectors grow.
  const double lower = data.lower[column], upper = data.upper[column];
  const int off = extension.addBinary();
  if (isInfinite(lower) || isInfinite(upper)) {
    // Without a finite bound there is no coefficient that would switch the column off. In a set of
    // type 1 at most one member differs from 0, so off = 1 forces the column to 0.
    data.sets.push_back({1, 0, {column, off}});
    return off;
  }
  // With bounds -2 and 5 the rows are x + 5 off <= 5 and x - 2 off >= -2: off = 1 leaves only x =
  // 0, and off = 0 leaves the bounds as they were. A side whose bound is already 0 needs no row.
  if (upper > 0) extension.addRow('L', upper, {{column, 1}, {off, upper}});
  if (lower < 0) extension.addRow('G', lower, {{column, 1}, {off, lower}});
  return off;
}

// 0, or between its own bounds.
void writeSemiContinuous(ModelData& data, Extension& extension, const SemiContinuous& semi) {
  double& lower = data.lower[semi.column];
  double& upper = data.upper[semi.column];
  // The bounds must let 0 in, even if the range doesn't. A range of 2 to 10 in a column from 0 to
  // 100 gives bounds 0 and 10.
  lower = std::max(lower, std::min(semi.lower, 0.0));
  upper = std::min(upper, std::max(semi.upper, 0.0));
  // A range that contains 0 has no gap, so the bounds say it all.
  if (semi.lower <= 0 && semi.upper >= 0) return;
  const int on = extension.addBinary();
  // For the range 2 to 10: x <= 10 on and x >= 2 on. So on = 0 forces x to 0, and on = 1 puts it
  // into the range.
  extension.addRow('L', 0, {{semi.column, 1}, {on, -semi.upper}});
  extension.addRow('G', 0, {{semi.column, 1}, {on, -semi.lower}});
}

// At most set.cardinality members may differ from 0. Of 5 members with cardinality 2, at least 3
// switches must be 1.
void writeCardinality(ModelData& data, Extension& extension, const SpecialSet& set) {
  std::vector<LinearTerm> offs;
  for (const int column : set.columns) offs.push_back({addZeroSwitch(data, extension, column), 1});
  // Taken before the call below, where offs is moved away in the same argument list.
  const double count = static_cast<double>(offs.size());
  extension.addRow('G', count - set.cardinality, std::move(offs));
}

// Each column takes one of the values, and each value belongs to one column at most.
bool writeAllDifferent(const ModelData& data, Extension& extension, const AllDifferent& set) {
  // Computed as double, because the difference of two int limits may not fit into an int.
  const double values = static_cast<double>(set.upper) - set.lower + 1;
  if (values * static_cast<double>(set.columns.size()) > kMostAssignments) return false;
  std::vector<std::vector<LinearTerm>> takers(std::max(values, 0.0));
  for (const int column : set.columns) {
    // The row one says that exactly one value is taken, and the row value ties the column to it.
    // For values 1 to 3 and a column bounded by 2 and 9, they are t2 + t3 = 1 and 2 t2 + 3 t3 - x
    // = 0. If no value fits the bounds, one stays empty and can't reach 1, so the problem is
    // rightly infeasible.
    std::vector<LinearTerm> one, value{{column, -1}};
    for (size_t k = 0; k < takers.size(); ++k) {
      const double number = set.lower + static_cast<double>(k);
      if (number < data.lower[column] || number > data.upper[column]) continue;
      const int taken = extension.addBinary();
      one.push_back({taken, 1});
      if (number != 0) value.push_back({taken, number});
      takers[k].push_back({taken, 1});
    }
    extension.addRow('E', 1, std::move(one));
    extension.addRow('E', 0, std::move(value));
  }
  // A value that at most one column can take needs no row.
  for (auto& taker : takers)
    if (taker.size() > 1) extension.addRow('L', 1, std::move(taker));
  return true;
}

}  // namespace

bool writeOutDiscrete(const NBmodel& model, ModelData& data) {
  data = model.data;
  Extension extension(data);
  // Semicontinuous columns come first, since they tighten bounds that the steps below read: a
  // limit that becomes finite here lets addZeroSwitch use rows instead of a set.
  for (const SemiContinuous& semi : model.data.semiContinuous) writeSemiContinuous(data, extension, semi);
  // The sets are read from the model and written anew, as addZeroSwitch may add sets of its own
  // while the loop runs.
  data.sets.clear();
  for (const SpecialSet& set : model.data.sets) {
    if (set.type == 4) {
      writeCardinality(data, extension, set);
      continue;
    }
    data.sets.push_back(set);
    if (set.type != 3) continue;
    data.sets.back().type = 1;
    std::vector<LinearTerm> sum;
    for (const int column : set.columns) sum.push_back({column, 1});
    extension.addRow('E', 1, std::move(sum));
  }
  for (const AllDifferent& set : model.data.allDifferent)
    if (!writeAllDifferent(data, extension, set)) return false;

  // At least one binary must differ from each excluded solution.
  for (const std::vector<int>& ones : model.excluded) {
    std::vector<LinearTerm> differences;
    // ones must list 'B' columns in ascending order, as it is walked along with j. For binaries 0
    // to 2 and ones {0, 2}, the row is -x0 + x1 - x2 >= -1: the excluded point gives -2, and any
    // single change gives at least -1.
    auto next = ones.begin();
    for (int j = 0; j < model.data.columns; ++j) {
      const bool isOne = next != ones.end() && *next == j;
      if (isOne) ++next;
      if (model.data.columnType[j] == 'B') differences.push_back({j, isOne ? -1.0 : 1.0});
    }
    extension.addRow('G', 1 - static_cast<double>(ones.size()), std::move(differences));
  }
  data.semiContinuous.clear();
  data.allDifferent.clear();
  extension.finish();
  return true;
}

bool writeOutSets(ModelData& data) {
  const std::vector<SpecialSet> sets = std::move(data.sets);
  data.sets.clear();
  Extension extension(data);
  for (const SpecialSet& set : sets) {
    // Windows of one or two neighbours slide over the members; all members outside the chosen window are 0.
    const int members = static_cast<int>(set.columns.size());
    // A set of type 2 with 4 members has the windows {0, 1}, {1, 2} and {2, 3}. The minimum keeps
    // a window from being wider than a set with a single member.
    const int width = std::min<int>(set.type, members), windows = members - width + 1;
    std::vector<std::vector<LinearTerm>> covers(members);
    std::vector<LinearTerm> chosen;
    for (int w = 0; w < windows; ++w) {
      chosen.push_back({extension.addBinary(), 1});
      for (int i = w; i < w + width; ++i) covers[i].push_back(chosen.back());
    }
    extension.addRow('L', 1, std::move(chosen));
    for (int i = 0; i < members; ++i) {
      const int column = set.columns[i];
      // Checked first, as addZeroSwitch would otherwise answer with a new ordered set, which is
      // just what has to go.
      if (isInfinite(data.lower[column]) || isInfinite(data.upper[column])) return false;
      covers[i].push_back({addZeroSwitch(data, extension, column), 1});
      // Each member is covered by the chosen window or switched off. If no window is chosen, all
      // members are 0.
      extension.addRow('G', 1, std::move(covers[i]));
    }
  }
  extension.finish();
  return true;
}

ModelData fixDecisions(const ModelData& data, const std::vector<double>& values) {
  ModelData fixed = data;
  const auto fix = [&](int column, double value) { fixed.lower[column] = fixed.upper[column] = value; };
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') fix(j, std::round(values[j]));
  // Solvers leave traces where a switch turned a column off.
  const auto isOff = [&](int column) { return std::abs(values[column]) < 1e-5; };
  for (const SpecialSet& set : data.sets)
    for (const int column : set.columns)
      if (isOff(column)) fix(column, 0);
  for (const SemiContinuous& semi : data.semiContinuous)
    if (isOff(semi.column)) {
      fix(semi.column, 0);
    } else {
      fixed.lower[semi.column] = std::max(data.lower[semi.column], semi.lower);
      fixed.upper[semi.column] = std::min(data.upper[semi.column], semi.upper);
    }
  return fixed;
}

}  // namespace karst::nimba
