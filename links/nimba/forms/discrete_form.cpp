/*
 * Turns discrete decisions into binary columns and linear rows. writeOutDiscrete copies the
 * model's data, fills in open bounds where it can and appends columns and rows through an
 * Extension, which leaves only ordered sets; writeOutSets then replaces those whose members have
 * finite bounds, and writeOutDecisions runs the two in that order. The big-M coefficients are read
 * from column bounds, so bounds must be settled before such rows are written. splitSet and
 * writeRowsAsBounds stand apart: one branches on an ordered set, the other moves rows with a
 * single entry into bounds.
 */
#include "links/nimba/forms/discrete_form.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/forms/extension.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Limit on columns times values of an all-different set, and so on the binaries written for it:
// 2000 columns over 2000 values just pass.
constexpr double MOST_ASSIGNMENTS = 4e6;

bool hasFiniteBounds(const ModelData& data, int column) {
  return !isInfinite(data.lower[column]) && !isInfinite(data.upper[column]);
}

// The column is 0 unless one of the binaries, of which at most one is 1, is 1. Its bounds are finite.
void boundByBinaries(const ModelData& data, Extension& extension, int column,
                     const std::vector<int>& binaries) {
  // A column x between -2 and 5 with one binary b gets x - 5b <= 0 and x + 2b >= 0, so b = 0
  // forces x to 0. A side that doesn't reach beyond 0 needs no row, as the bound itself holds it.
  for (const bool upper : {true, false}) {
    const double bound = upper ? data.upper[column] : data.lower[column];
    if (upper ? bound <= 0 : bound >= 0) continue;
    std::vector<LinearTerm> terms{{column, 1}};
    for (const int binary : binaries) terms.push_back({binary, -bound});
    extension.addRow(upper ? 'L' : 'G', 0, std::move(terms));
  }
}

// A binary column that is 1 whenever the column differs from 0.
int indicatorOf(const ModelData& data, Extension& extension, int column) {
  if (isBinary(data, column)) return column;
  // The new binary may be 1 although the column is 0, so it only suits rows that limit a sum of
  // indicators from above.
  const int on = extension.addBinary();
  boundByBinaries(data, extension, column, {on});
  return on;
}

// Members of sets without bounds get those that follow from the rows; so do integer columns if there are
// solutions to exclude. A bound that exists stays: a tighter one would only add rounding errors.
void boundDecisions(const NBmodel& model, ModelData& data) {
  std::vector<char> needed(data.columns);
  for (const SpecialSet& set : data.sets)
    for (const int column : set.columns) needed[column] = 1;
  for (int j = 0; j < data.columns && !model.excluded.empty(); ++j) needed[j] |= data.columnType[j] != 'C';
  // Tightening works on a copy because only infinite sides are taken over from it. It runs once at
  // most, and only if a needed bound is open; when it fails, the open bounds stay.
  ModelData narrow = data;
  const auto isOpen = [&](int j) { return needed[j] && !hasFiniteBounds(data, j); };
  for (int j = 0; j < data.columns; ++j) {
    if (!isOpen(j)) continue;
    if (!tightenByFunctions(model, narrow)) return;
    break;
  }
  for (int j = 0; j < data.columns; ++j) {
    if (!isOpen(j)) continue;
    if (isInfinite(data.lower[j])) data.lower[j] = narrow.lower[j];
    if (isInfinite(data.upper[j])) data.upper[j] = narrow.upper[j];
  }
}

// 0, or between its own bounds.
void writeSemiContinuous(ModelData& data, Extension& extension, const SemiContinuous& semi) {
  double& lower = data.lower[semi.column];
  double& upper = data.upper[semi.column];
  // A range of 2 to 10 leaves bounds of 0 to 10 here, and the rows x - 10 on <= 0 and x - 2 on >=
  // 0 then cut out what lies between 0 and 2. A range that contains 0 has no such gap and needs no
  // binary.
  lower = std::max(lower, std::min(semi.lower, 0.0));
  upper = std::min(upper, std::max(semi.upper, 0.0));
  if (semi.lower <= 0 && semi.upper >= 0) return;
  const int on = extension.addBinary();
  extension.addRow('L', 0, {{semi.column, 1}, {on, -semi.upper}});
  extension.addRow('G', 0, {{semi.column, 1}, {on, -semi.lower}});
}

void writeCardinality(ModelData& data, Extension& extension, const SpecialSet& set) {
  std::vector<LinearTerm> nonzero;
  double most = set.cardinality;
  for (const int column : set.columns) {
    if (hasFiniteBounds(data, column)) {
      nonzero.push_back({indicatorOf(data, extension, column), 1});
      continue;
    }
    // Without finite bounds there is no big M, so a set of type 1 lets only one of column and
    // `off` be nonzero. The member counts as 1 - off, and its constant 1 moves to the right side:
    // with a cardinality of 2 and one open member, a + b - off <= 1.
    const int off = extension.addBinary();
    data.sets.push_back({1, 0, {column, off}});
    nonzero.push_back({off, -1});
    --most;
  }
  extension.addRow('L', most, std::move(nonzero));
}

// One member is 1 and all others are 0.
void writeChoice(ModelData& data, Extension& extension, const SpecialSet& set) {
  std::vector<LinearTerm> sum;
  for (const int column : set.columns) {
    data.columnType[column] = 'B';
    // Rounding inward keeps what the old bounds allowed of 0 and 1: a lower bound of 0.3 becomes 1
    // and so fixes the member at 1.
    data.lower[column] = std::ceil(std::max(data.lower[column], 0.0));
    data.upper[column] = std::floor(std::min(data.upper[column], 1.0));
    sum.push_back({column, 1});
  }
  extension.addRow('E', 1, std::move(sum));
}

// Windows of one or two neighbours slide over the members; all members outside the chosen window are 0.
void writeOrderedSet(const ModelData& data, Extension& extension, const SpecialSet& set) {
  // Needs finite bounds for the members and more members than `width`; writeOutSets checks both.
  const int members = static_cast<int>(set.columns.size()), width = set.type;
  std::vector<LinearTerm> chosen;
  if (width == 1) {
    for (const int column : set.columns) chosen.push_back({indicatorOf(data, extension, column), 1});
  } else {
    // Four members of a type 2 set have the windows 0-1, 1-2 and 2-3. Member 1 may be nonzero if
    // either of the first two is chosen, member 0 only with the first.
    std::vector<std::vector<int>> covers(members);
    for (int first = 0; first + width <= members; ++first) {
      const int window = extension.addBinary();
      chosen.push_back({window, 1});
      for (int i = first; i < first + width; ++i) covers[i].push_back(window);
    }
    for (int i = 0; i < members; ++i) boundByBinaries(data, extension, set.columns[i], covers[i]);
  }
  extension.addRow('L', 1, std::move(chosen));
}

// Each column takes one of the values, and each value belongs to one column at most.
bool writeAllDifferent(const ModelData& data, Extension& extension, const AllDifferent& set) {
  // Computed in double, so that a wide range can't overflow. An empty range gives no takers, and
  // the columns then get the row 0 = 1, which makes the problem infeasible as it should be.
  const double values = static_cast<double>(set.upper) - set.lower + 1;
  if (values * static_cast<double>(set.columns.size()) > MOST_ASSIGNMENTS) return false;
  std::vector<std::vector<LinearTerm>> takers(std::max(values, 0.0));
  for (const int column : set.columns) {
    // `one` makes the column take exactly one value, `value` ties the column to it: over 0 to 2,
    // t1 + 2 t2 - x = 0. Values outside the column's bounds get no binary.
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
  // A value that only one column can take causes no conflict and needs no row.
  for (auto& taker : takers)
    if (taker.size() > 1) extension.addRow('L', 1, std::move(taker));
  return true;
}

// A binary column that is 1 only where an integer column is above (`sign` 1) or below (-1) a value.
int indicatorBeyond(ModelData& data, Extension& extension, int column, double value, int sign) {
  const double bound = sign > 0 ? data.lower[column] : data.upper[column];
  // For x between 0 and 10 and a value of 4, sign 1 has a reach of 5 and the row x - 5b >= 0, so b
  // = 1 asks for x >= 5. Sign -1 has a reach of 7 and x + 7b <= 10, which asks for x <= 3.
  const double reach = sign * (value - bound) + 1;  // from the other end to the next value beyond
  const int beyond = extension.addBinary();
  const char type = sign > 0 ? 'G' : 'L';
  if (!isInfinite(bound)) {
    extension.addRow(type, bound, {{column, 1}, {beyond, -sign * reach}});
    return beyond;
  }
  // Without a bound a slack column takes the place of the big M; it is 0 where the binary is 1.
  constexpr double mostMissing = 1e4;  // the next best solution is near
  // With a value of 4 and sign 1 the row is x + gap >= 5. While the binary is 0 the gap may fill
  // up to 10000, so x can go down to -9995. The finite limit is also what lets writeOutSets write
  // out the set added below.
  const int gap = extension.addColumn('C', 0, mostMissing);
  extension.addRow(type, value + sign, {{column, 1}, {gap, static_cast<double>(sign)}});
  data.sets.push_back({1, 0, {gap, beyond}});
  return beyond;
}

// At least one integer column differs from the solution.
void excludeSolution(const NBmodel& model, ModelData& data, Extension& extension,
                     const std::vector<double>& solution) {
  std::vector<LinearTerm> differences;
  double least = 1;
  // Runs over the model's own columns only; the binaries and gaps added behind them don't make a
  // solution different.
  for (int j = 0; j < model.data.columns; ++j) {
    if (model.data.columnType[j] == 'C') continue;
    const double value = std::round(solution[j]);
    // A column at 1 contributes 1 - x and one at 0 contributes x; the constants go to the right
    // side. Excluding (1, 0, 1) gives -x1 + x2 - x3 >= -1.
    if (data.lower[j] >= 0 && data.upper[j] <= 1) {
      differences.push_back({j, value == 1 ? -1.0 : 1.0});
      least -= value;
      continue;
    }
    for (const int sign : {-1, 1})
      if (sign > 0 ? value < data.upper[j] : value > data.lower[j])
        differences.push_back({indicatorBeyond(data, extension, j, value, sign), 1});
  }
  extension.addRow('G', least, std::move(differences));
}

}  // namespace

bool writeOutDiscrete(const NBmodel& model, ModelData& data) {
  // `data` must not be the model's own data, whose sets are still read after those of the copy are
  // cleared. When this gives false, the matrix lacks the new columns and rows, so `data` can't be
  // used.
  data = model.data;
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') {
      // The slack keeps rounding errors from cutting off an integer: a lower bound of 3.0000000001
      // becomes 3 instead of 4.
      data.lower[j] = std::ceil(data.lower[j] - 1e-9);
      data.upper[j] = std::floor(data.upper[j] + 1e-9);
    }
  boundDecisions(model, data);
  Extension extension(data);
  for (const SemiContinuous& semi : model.data.semiContinuous) writeSemiContinuous(data, extension, semi);
  // boundDecisions has read the sets by now. The loops below go over the model's sets, since
  // writeCardinality appends to these.
  data.sets.clear();
  // Choices come first: a member that also belongs to a cardinality set already has type 'B' and
  // bounds within 0 and 1 when indicatorOf looks at it.
  for (const SpecialSet& set : model.data.sets)
    if (set.type == 3) writeChoice(data, extension, set);
  for (const SpecialSet& set : model.data.sets) {
    if (set.type == 4) writeCardinality(data, extension, set);
    if (set.type < 3) data.sets.push_back(set);
  }
  for (const AllDifferent& set : model.data.allDifferent)
    if (!writeAllDifferent(data, extension, set)) return false;

  for (const std::vector<double>& solution : model.excluded)
    excludeSolution(model, data, extension, solution);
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
    // A set with no more members than may be nonzero restricts nothing and is dropped.
    if (static_cast<int>(set.columns.size()) <= set.type) continue;
    if (std::all_of(set.columns.begin(), set.columns.end(),
                    [&](int column) { return hasFiniteBounds(data, column); }))
      writeOrderedSet(data, extension, set);
    else
      data.sets.push_back(set);
  }
  extension.finish();
  return data.sets.empty();
}

int writeOutDecisions(const NBmodel& model, ModelData& data) {
  if (!writeOutDiscrete(model, data)) return NB_ERR_MEMORY;
  return writeOutSets(data) ? NB_OK : NB_ERR_SET_BOUND;
}

bool splitSet(const ModelData& data, const std::vector<double>& values, std::vector<ModelData>& parts) {
  const auto mayDiffer = [&](int column) {
    return values.empty() ? data.lower[column] < 0 || data.upper[column] > 0
                          : std::abs(values[column]) > 1e-7;
  };
  for (const SpecialSet& set : data.sets) {
    const int members = static_cast<int>(set.columns.size());
    int first = 0, last = members - 1;
    while (first < members && !mayDiffer(set.columns[first])) ++first;
    while (last > first && !mayDiffer(set.columns[last])) --last;
    // Nonzeros that span no more than `type` neighbours already satisfy the set.
    if (last - first < set.type) continue;
    // The nonzero members lie before the middle or behind it; those of type 2 may include it.
    const int middle = (first + last) / 2, behind = middle + 2 - set.type;
    for (const bool front : {true, false}) {
      ModelData part = data;
      bool possible = true;
      for (int i = front ? middle + 1 : 0; i < (front ? members : behind); ++i) {
        double &lower = part.lower[set.columns[i]], &upper = part.upper[set.columns[i]];
        // A part whose bounds rule out 0 for a cleared member is infeasible and left out, so true
        // may come with fewer than two new parts.
        possible &= lower <= 0 && upper >= 0;
        lower = upper = 0;
      }
      if (possible) parts.push_back(std::move(part));
    }
    return true;
  }
  return false;
}

bool writeRowsAsBounds(ModelData& data, double integerTolerance) {
  SparseMatrix& matrix = data.matrix;
  std::vector<int> terms(data.rows);
  // Stored zeros don't count as terms, so a row of zeros is treated as empty.
  for (size_t k = 0; k < matrix.row.size(); ++k) terms[matrix.row[k]] += matrix.value[k] != 0;
  const auto tolerance = [](double value) { return NEGLIGIBLE * scaleOf(value); };
  for (int i = 0; i < data.rows; ++i) {
    if (terms[i] > 0) continue;
    if (data.rowType[i] != 'G' && data.rhs[i] < -1e-7) return false;
    if (data.rowType[i] != 'L' && data.rhs[i] > 1e-7) return false;
  }
  for (int j = 0; j < data.columns; ++j) {
    double &lower = data.lower[j], &upper = data.upper[j];
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      const int row = matrix.row[k];
      if (terms[row] != 1 || matrix.value[k] == 0) continue;
      const double bound = data.rhs[row] / matrix.value[k];
      // Rounding may violate the row by its tolerance only: 1e9 * X >= 35 asks for an X of 1.
      const double reach =
          std::min(integerTolerance, 1e-5 * scaleOf(data.rhs[row]) / std::abs(matrix.value[k]));
      // Dividing by a negative coefficient turns the row round: -2x <= 6 gives the lower bound -3.
      // An equation sets both sides.
      const bool falling = matrix.value[k] < 0, isInteger = data.columnType[j] != 'C';
      if (data.rowType[row] != (falling ? 'L' : 'G'))
        upper = std::min(upper, isInteger ? std::floor(bound + reach) : bound);
      if (data.rowType[row] != (falling ? 'G' : 'L'))
        lower = std::max(lower, isInteger ? std::ceil(bound - reach) : bound);
    }
    if (data.columnType[j] != 'C') {
      if (!isInfinite(lower)) lower = std::ceil(lower - integerTolerance);
      if (!isInfinite(upper)) upper = std::floor(upper + integerTolerance);
    }
    // Bounds that cross by no more than rounding count as equal and meet at the upper one.
    if (lower > upper + tolerance(upper)) return false;
    lower = std::min(lower, upper);
  }

  std::vector<bool> isKept(data.rows);
  for (int i = 0; i < data.rows; ++i) isKept[i] = terms[i] >= 2;
  keepRows(data, isKept);
  return true;
}

}  // namespace karst::nimba
