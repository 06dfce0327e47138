/*
 * Reduces a model's rows to those the solver needs and translates the multipliers back. Rows with
 * one free column become bounds, rows parallel to an earlier one tighten its limits, and rows with
 * no free column are dropped if they hold. Nonlinear rows and those that can't be merged without
 * contradiction stay. Each limit remembers the row it came from and the factor between the two,
 * which multipliersOf() needs to give every original row its dual.
 */
#include "links/nimba/nonlinear/distinct_rows.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "links/nimba/rows/matrix.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-10;

bool touches(double one, double other) {
  return isNear(one, other, ROUNDING);
}

// Whether there is a value between the limits; limits that differ by rounding only become an equation.
bool join(DistinctRows::Limit& lower, DistinctRows::Limit& upper) {
  // Makes the values exactly equal, since equations() and freeColumns() compare them without a
  // tolerance.
  if (touches(lower.value, upper.value)) lower.value = upper.value;
  return lower.value <= upper.value;
}

// A linear row in the columns that aren't fixed.
struct FreeRow {
  std::vector<LinearTerm> terms;
  double fixed = 0;  // what the other columns add
  double size = 0;   // of the largest of these summands
};

// Goes by the bounds in the model data, not by those tightened from rows, so a column that a row
// has fixed meanwhile still counts as free here.
FreeRow withoutFixedColumns(const ModelData& data, const std::vector<LinearTerm>& terms) {
  FreeRow row;
  for (const LinearTerm& term : terms)
    if (data.lower[term.column] < data.upper[term.column]) {
      row.terms.push_back(term);
    } else {
      const double value = term.coefficient * data.lower[term.column];
      row.fixed += value;
      // Large summands may cancel and leave only rounding errors, so the feasibility test needs
      // their size as well as their sum.
      row.size = std::max(row.size, std::abs(value));
    }
  return row;
}

// Equal for rows that are multiples of each other, but for rounding.
std::vector<std::pair<int, float>> directionOf(const FreeRow& row) {
  // For 2x + 4y and 3x + 6y alike this gives 1 for x and 2 for y. The cast to float drops the last
  // digits, so rows that only come close may also match; areParallel() then decides. There has to
  // be at least one term.
  std::vector<std::pair<int, float>> direction;
  for (const LinearTerm& term : row.terms)
    direction.emplace_back(term.column, static_cast<float>(term.coefficient / row.terms[0].coefficient));
  return direction;
}

bool areParallel(const FreeRow& one, const FreeRow& other, double factor) {
  return std::ranges::equal(one.terms, other.terms, [&](const LinearTerm& a, const LinearTerm& b) {
    return std::abs(a.coefficient - factor * b.coefficient) <= 1e-13 * std::abs(factor * b.coefficient);
  });
}

// Limits the first row as the other one does, which has this number, type and right-hand side. False where
// they aren't parallel, or no value satisfies both.
bool merge(DistinctRows::Row& first, const FreeRow& firstRow, const FreeRow& other, int row, char type,
           double rhs) {
  // If the first row is 2x + 4y <= 8 and the other -x - 2y >= -3, the factor is -0.5 and the limit
  // 6. The negative factor turns the lower limit into an upper one, giving 2x + 4y <= 6. Limits
  // refer to the whole first row, so its fixed part is added back.
  const double factor = other.terms[0].coefficient / firstRow.terms[0].coefficient;
  const double limit = (rhs - other.fixed) / factor + firstRow.fixed;
  // Works on a copy, so that a failed merge leaves the first row's limits untouched and the other
  // row can stand by itself.
  DistinctRows::Row joined = first;
  const bool isLower = type == 'E' || (type == 'G') == (factor > 0),
             isUpper = type == 'E' || (type == 'L') == (factor > 0);
  if (isLower && limit > joined.lower.value) joined.lower = {limit, row, factor};
  if (isUpper && limit < joined.upper.value) joined.upper = {limit, row, factor};
  if (!areParallel(other, firstRow, factor) || !join(joined.lower, joined.upper)) return false;
  first = joined;
  return true;
}

}  // namespace

DistinctRows::DistinctRows(const ModelData& data, const ProblemEvaluation& evaluation) : allRows_(data.rows) {
  for (int j = 0; j < data.columns; ++j) {
    lower.push_back({data.lower[j]});
    upper.push_back({data.upper[j]});
  }
  const std::vector<std::vector<LinearTerm>> terms = termsByRow(data);
  std::map<std::vector<std::pair<int, float>>, int> known;  // direction to place among `rows`
  // Whether the solver doesn't need the row beside the others and the columns' bounds.
  const auto isCovered = [&](int i) {
    // A nonlinear row is kept whatever its linear terms look like.
    if (!evaluation.linearRows()[i]) return false;
    const char type = data.rowType[i];
    const FreeRow row = withoutFixedColumns(data, terms[i]);
    const double rhs = data.rhs[i], left = rhs - row.fixed;
    if (row.terms.empty()) {  // an infeasible one stays, since the solver has to report it
      const double tolerance = ALLOWED * scaleOf(std::max(std::abs(rhs), row.size));
      // Here the free part is 0, so an L row holds if what is left isn't negative, a G row if it
      // isn't positive, an E row if both are true. With x fixed at 3, 2x <= 5 leaves -1 and the
      // row stays.
      return (type == 'G' || left >= -tolerance) && (type == 'L' || left <= tolerance);
    }
    if (row.terms.size() == 1) return boundColumn(i, type, row.terms[0], left);
    // The place is right only because a new direction makes the row uncovered, and the loop below
    // then appends it at once. A parallel row whose merge fails is appended too, but later rows
    // are still compared with the first.
    const auto [place, isNew] = known.try_emplace(directionOf(row), static_cast<int>(rows.size()));
    if (isNew) return false;
    Row& first = rows[place->second];
    return merge(first, withoutFixedColumns(data, terms[first.row]), row, i, type, rhs);
  };
  std::vector<char> kept(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    if (isCovered(i)) continue;
    const char type = data.rowType[i];
    rows.push_back(
        {i, {type == 'L' ? -NB_INFINITY : data.rhs[i], i}, {type == 'G' ? NB_INFINITY : data.rhs[i], i}});
    kept[i] = 1;
  }
  // Indices into the full Jacobian, in its order, of the entries that belong to kept rows.
  for (size_t k = 0; k < evaluation.jacobianPlaces().size(); ++k)
    if (kept[evaluation.jacobianPlaces()[k].row]) places.push_back(static_cast<int>(k));
}

bool DistinctRows::boundColumn(int row, char type, const LinearTerm& term, double rhs) {
  const auto [column, coefficient] = term;
  // A negative coefficient swaps the sides: -2x <= 6 becomes x >= -3. The right-hand side comes
  // without the fixed columns' share.
  const Limit limit{rhs / coefficient, row, coefficient};
  const bool isLower = type == 'E' || (type == 'G') == (coefficient > 0),
             isUpper = type == 'E' || (type == 'L') == (coefficient > 0);
  Limit low = lower[column], high = upper[column];
  // A limit that differs from the present bound by rounding only doesn't replace it, so the bound
  // keeps its origin and the dual goes there.
  if (isLower && limit.value > low.value && !touches(limit.value, low.value)) low = limit;
  if (isUpper && limit.value < high.value && !touches(limit.value, high.value)) high = limit;
  // Contradictory bounds aren't stored; the row stays in the model.
  if (!join(low, high)) return false;
  lower[column] = low;
  upper[column] = high;
  return true;
}

int DistinctRows::equations() const {
  return static_cast<int>(std::count_if(rows.begin(), rows.end(),
                                        [](const Row& row) { return row.lower.value == row.upper.value; }));
}

int DistinctRows::freeColumns() const {
  int count = 0;
  for (size_t j = 0; j < lower.size(); ++j) count += lower[j].value < upper[j].value;
  return count;
}

std::vector<double> DistinctRows::multipliersOf(ProblemEvaluation& evaluation,
                                                const std::vector<double>& values,
                                                const std::vector<double>& multipliers) const {
  std::vector<double> all(allRows_);
  for (size_t i = 0; i < rows.size() && i < multipliers.size(); ++i) {
    // A positive multiplier belongs to the upper limit, any other to the lower one. If that limit
    // came from a parallel row with factor -0.5, a multiplier of 3 becomes -6 there, and the first
    // row gets nothing from it.
    const Limit& limit = multipliers[i] > 0 ? rows[i].upper : rows[i].lower;
    all[limit.row] += multipliers[i] / limit.factor;
  }
  // A row that became the bound of a column gets its dual from that column's reduced cost.
  const auto isRow = [](const Limit& limit) { return limit.row >= 0; };
  if (std::none_of(lower.begin(), lower.end(), isRow) && std::none_of(upper.begin(), upper.end(), isRow))
    return all;
  std::vector<double> slopes(lower.size()), jacobian(evaluation.jacobianPlaces().size());
  if (values.size() != lower.size() || !evaluation.objectiveGradient(values.data(), slopes.data()) ||
      !evaluation.jacobian(values.data(), jacobian.data()))
    return all;
  // Gradient plus multipliers times Jacobian gives the reduced costs. Rows turned into bounds
  // still have zeros in the sum, so it has to be complete before the loop below fills them in.
  for (size_t k = 0; k < jacobian.size(); ++k)
    slopes[evaluation.jacobianPlaces()[k].column] += all[evaluation.jacobianPlaces()[k].row] * jacobian[k];
  for (size_t j = 0; j < lower.size(); ++j) {
    // At a minimum a positive reduced cost presses on the lower bound. Minimizing x under 2x >= 6
    // gives x = 3, slope 1 and factor 2, hence a dual of -0.5. Away from the bound the row keeps
    // its zero.
    const Limit& limit = slopes[j] > 0 ? lower[j] : upper[j];
    const double tolerance = 1e-4 * scaleOf(limit.value);
    if (isRow(limit) && std::abs(values[j] - limit.value) <= tolerance)
      all[limit.row] -= slopes[j] / limit.factor;
  }
  return all;
}

}  // namespace karst::nimba
