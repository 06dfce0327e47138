/*
 * Uses the integrality of columns to tighten rows, to show that a model has no solution, and to
 * derive a continuous problem from a solution. tightenIntegerRows finds for each row a step that
 * divides its integer part, rounds or checks the right-hand side against it, and then lets
 * haveIntegerSolution look at the equations together. mayHavePoint runs this on a copy whose
 * nonlinear rows are emptied, and objectiveStep applies the same idea to the costs. False from
 * these checks means infeasible; true only means that nothing was found against the model.
 */
#include "links/nimba/rows/integer_rows.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "fast_paths/fast_paths.h"
#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Coefficients are integer when they are counted in one of these fractions. Each divides the next, so that
// what is integer in one is so in all that follow.
constexpr int FRACTIONS[] = {1, 2, 4, 8, 40, 200, 1000, 10000};
// As a row's fraction this takes the row out: later passes skip its terms and its step stays 0.
constexpr size_t NONE = std::size(FRACTIONS);
// Even times the largest fraction, such a coefficient fits a long long and is exact in a double.
constexpr double LARGEST = 1e9;

bool isAlmostInteger(double value) {
  return isNear(value, std::round(value), 1e-12);
}

// A limit this close to a multiple may be meant to be one.
bool isClose(double limit, double multiple) {
  return std::abs(limit - multiple) <= std::max(1e-6, 1e-9 * std::abs(limit));
}

// Whether the integer equations have a common integer solution, which each alone may have: with unbounded
// columns, branch and bound might not terminate. `multiplier` makes a row's coefficients integer; 0 where
// nothing does. The right-hand sides have to be a sum of multiples of the columns (Hermite normal form).
bool haveIntegerSolution(const ModelData& data, const std::vector<int>& multiplier) {
  // Beyond these sizes the answer is true, which stands for undecided.
  constexpr size_t mostLines = 200;
  constexpr double largest = 1e15;
  std::vector<int> place(data.rows, -1);
  std::vector<long long> rhs;
  for (int i = 0; i < data.rows; ++i)
    if (data.rowType[i] == 'E' && multiplier[i] != 0 && std::abs(data.rhs[i]) * multiplier[i] < largest) {
      place[i] = static_cast<int>(rhs.size());
      rhs.push_back(std::llround(data.rhs[i] * multiplier[i]));
    }
  std::vector<std::vector<long long>> columns;
  bool isUnbounded = false;
  for (int j = 0; j < data.columns; ++j) {
    if (rhs.size() > mostLines || columns.size() > mostLines) return true;
    std::vector<long long> column(rhs.size());
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      if (const int row = data.matrix.row[k]; place[row] >= 0 && data.columnType[j] != 'C')
        column[place[row]] = std::llround(data.matrix.value[k] * multiplier[row]);
    // Continuous columns were not entered, so they drop out here too.
    if (std::ranges::all_of(column, [](long long entry) { return entry == 0; })) continue;
    columns.push_back(std::move(column));
    isUnbounded |= isInfinite(data.lower[j]) || isInfinite(data.upper[j]);
  }
  // If every column that counts has finite bounds, this starts as false, the elimination is
  // skipped and the answer is true.
  bool isCountable = isUnbounded;  // until numbers grow too large
  const auto subtract = [&](std::vector<long long>& from, long long times,
                            const std::vector<long long>& one) {
    for (size_t i = 0; i < from.size() && isCountable; ++i) {
      // Tried in floating point first, so that the integer arithmetic can't overflow.
      const double product = static_cast<double>(times) * static_cast<double>(one[i]);
      isCountable = std::abs(static_cast<double>(from[i]) - product) < largest && std::abs(product) < largest;
      if (isCountable) from[i] -= times * one[i];
    }
  };
  for (size_t i = 0; i < rhs.size() && isCountable; ++i) {
    // Euclid's algorithm, until only the first column has an entry in this row.
    for (size_t k = 1; k < columns.size(); ++k)
      while (isCountable && columns[k][i] != 0) {
        // The first column keeps the remainder and the swap puts the smaller entry second. Entries
        // 6 and 4 become 4 and 2, then 2 and 0, which leaves the greatest common divisor in front.
        subtract(columns[0], columns[0][i] / columns[k][i], columns[k]);
        std::swap(columns[0], columns[k]);
      }
    if (!isCountable) return true;
    const long long pivot = columns.empty() ? 0 : columns[0][i];
    // For x + y = 0 and x - y = 1 the first row leaves the column (0, 2). The second then needs 1
    // to be a multiple of 2, so there is no solution, though each equation alone has one.
    if (pivot == 0 ? rhs[i] != 0 : rhs[i] % pivot != 0) return false;
    if (pivot == 0) continue;
    subtract(rhs, rhs[i] / pivot, columns[0]);
    // The other columns have 0 in this row, so the multiple of this one is settled and later rows
    // must do without it.
    columns.erase(columns.begin());
  }
  return true;
}

}  // namespace

bool tightenIntegerRows(ModelData& data) {
  const SparseMatrix& matrix = data.matrix;
  std::vector<size_t> fraction(data.rows);
  std::vector<double> least(data.rows), most(data.rows);  // what continuous columns add
  const auto forEachTerm = [&](auto visit) {
    for (int j = 0; j < data.columns; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        if (matrix.value[k] != 0 && fraction[matrix.row[k]] != NONE) visit(matrix.row[k], j, matrix.value[k]);
  };
  // The first pass has to finish before steps are computed, since any later term may still raise
  // the row's fraction or rule the row out.
  forEachTerm([&](int row, int column, double coefficient) {
    size_t& i = fraction[row];
    const double lower = data.lower[column], upper = data.upper[column];
    if (data.columnType[column] == 'C') {
      // A continuous column is tolerated only in an equation and with finite bounds, where its
      // share has a known range.
      if (data.rowType[row] != 'E' || isInfinite(lower) || isInfinite(upper)) i = NONE;
      least[row] += coefficient * (coefficient > 0 ? lower : upper);
      most[row] += coefficient * (coefficient > 0 ? upper : lower);
      return;
    }
    if (std::abs(coefficient) > LARGEST) i = NONE;
    while (i != NONE && !isAlmostInteger(coefficient * FRACTIONS[i])) ++i;
  });
  // Starting from 0 works because gcd(0, n) is n. 1.5x + 4.5y counts 3 and 9 halves, so the step
  // is 3 and the unit 1.5.
  std::vector<long long> step(data.rows);
  forEachTerm([&](int row, int column, double coefficient) {
    if (data.columnType[column] != 'C')
      step[row] = std::gcd(step[row], std::llround(coefficient * FRACTIONS[fraction[row]]));
  });
  std::vector<int> multiplier(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    if (step[i] == 0) continue;
    const double unit = static_cast<double>(step[i]) / FRACTIONS[fraction[i]], steps = data.rhs[i] / unit;
    if (std::abs(steps) > LARGEST) continue;
    if (least[i] != most[i]) {
      // The integer part must lie between rhs - most and rhs - least, and this is the largest
      // multiple not above that range. In 3x + s = 10 with s in [0, 0.5] it is 9, below 9.5, so
      // nothing fits.
      const double multiple = unit * std::floor((data.rhs[i] - least[i]) / unit + 1e-6);
      if (multiple < data.rhs[i] - most[i] && !isClose(data.rhs[i] - most[i], multiple)) return false;
      continue;
    }
    const double rhs = data.rhs[i] - least[i];
    if (isClose(rhs, unit * std::round(rhs / unit))) {
      // haveIntegerSolution works with the full right-hand side, so rows with a fixed continuous
      // share are left out.
      if (least[i] == 0) multiplier[i] = FRACTIONS[fraction[i]];
      continue;
    }
    if (data.rowType[i] == 'E') return false;
    // Only equations can have a continuous share, so `steps` needs no correction. With unit 1.5, a
    // limit of at most 10 becomes 6 * 1.5 = 9.
    data.rhs[i] = unit * (data.rowType[i] == 'L' ? std::floor(steps) : std::ceil(steps));
  }
  return haveIntegerSolution(data, multiplier);
}

// Takes the data by value, as it overwrites matrix entries and right-hand sides.
bool mayHavePoint(const NBmodel& model, ModelData data) {
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j]) return false;
  const std::vector<bool> isLinear = linearRows(model, data);
  // With its entries at 0 a nonlinear row gets no step and is never judged by its linear terms
  // alone.
  for (size_t k = 0; k < data.matrix.row.size(); ++k)
    if (!isLinear[data.matrix.row[k]]) data.matrix.value[k] = 0;
  return tightenIntegerRows(data);
}

double objectiveStep(const ModelData& data) {
  if (!enabled(FastPath::ObjectiveStep)) return 0;
  const auto isInteger = [&](int column) { return data.columnType[column] != 'C'; };
  // The first scale that makes all costs integer decides. Costs 0.5 and 0.75 need 100, count 50
  // and 75, and give a step of 0.25. Without costs the step is 0.
  for (const double scale : {1.0, 10.0, 100.0, 1000.0}) {
    long long step = 0;
    bool isIntegral = true;
    const auto add = [&](double coefficient, bool ofIntegers) {
      if (!isIntegral || coefficient == 0) return;
      const double scaled = coefficient * scale;
      // A cost that would round to 0 is refused, as leaving it out would make the step wrong.
      isIntegral =
          ofIntegers && std::abs(scaled) <= LARGEST && isAlmostInteger(scaled) && std::round(scaled) != 0;
      if (isIntegral) step = std::gcd(step, std::llround(scaled));
    };
    for (int j = 0; j < data.columns; ++j) add(data.cost[j], isInteger(j));
    for (const QuadraticTerm& term : data.quadratic)
      if (term.row < 0)
        add(term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient,
            isInteger(term.column1) && isInteger(term.column2));
    if (isIntegral) return static_cast<double>(step) / scale;
  }
  return 0;
}

bool isIntegral(const ModelData& data, const std::vector<double>& values) {
  for (size_t j = 0; j < values.size(); ++j)
    if (data.columnType[j] != 'C' && !isNearInteger(values[j], 1e-4)) return false;
  return true;
}

void roundIntegers(const ModelData& data, std::vector<double>& values) {
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') values[j] = std::round(values[j]);
}

// The rounded integers are pinned first; sets and semicontinuous columns are then settled by the
// original values, not the rounded ones.
ModelData fixIntegers(const ModelData& data, const std::vector<double>& values) {
  ModelData fixed = data;
  const auto fix = [&](int column, double value) { fixed.lower[column] = fixed.upper[column] = value; };
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') fix(j, std::round(values[j]));
  // Where a binary turns a column off, solvers leave values that differ slightly from 0.
  const auto isOff = [&](int column) { return std::abs(values[column]) < 1e-5; };
  for (const SpecialSet& set : data.sets)
    for (const int column : set.columns)
      if (isOff(column))
        fix(column, 0);
      else if (set.type == 3)
        fix(column, 1);
  for (const SemiContinuous& semi : data.semiContinuous)
    if (isOff(semi.column)) {
      fix(semi.column, 0);
    } else {
      // Once the column is on, it has to stay within its own limits, intersected with the bounds
      // it already has.
      fixed.lower[semi.column] = std::max(fixed.lower[semi.column], semi.lower);
      fixed.upper[semi.column] = std::min(fixed.upper[semi.column], semi.upper);
    }
  return fixed;
}

void substituteFixedIntegers(ModelData& data) {
  for (int j = 0; j < data.columns; ++j) {
    if (data.columnType[j] == 'C' || data.lower[j] != data.upper[j]) continue;
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      double& side = data.rhs[data.matrix.row[k]];
      const double used = data.matrix.value[k] * data.lower[j];
      // The sizes of both numbers go along, because the difference alone doesn't show how much was
      // cancelled.
      side = settledSum(side - used, std::abs(side) + std::abs(used));
      // The entry stays in place with value 0, so a second call changes nothing more.
      data.matrix.value[k] = 0;
    }
  }
}

}  // namespace karst::nimba
