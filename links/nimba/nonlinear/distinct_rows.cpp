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
  if (touches(lower.value, upper.value)) lower.value = upper.value;
  return lower.value <= upper.value;
}

}  // namespace

DistinctRows::DistinctRows(const ModelData& data, const ProblemEvaluation& evaluation) : allRows_(data.rows) {
  for (int j = 0; j < data.columns; ++j) {
    lower.push_back({data.lower[j]});
    upper.push_back({data.upper[j]});
  }
  const std::vector<std::vector<LinearTerm>> terms = termsByRow(data);
  std::map<std::vector<std::pair<int, double>>, int> known;  // direction to place among `rows`
  for (int i = 0; i < data.rows; ++i) {
    const char type = data.rowType[i];
    const double rhs = data.rhs[i];
    Row row{i, {type == 'L' ? -NB_INFINITY : rhs, i}, {type == 'G' ? NB_INFINITY : rhs, i}};
    if (!evaluation.linearRows()[i]) {
      rows.push_back(row);
      continue;
    }
    // Fixed columns go to the right-hand side.
    double still = 0, size = std::abs(rhs);
    std::vector<LinearTerm> moving;
    for (const LinearTerm& term : terms[i])
      if (data.lower[term.column] < data.upper[term.column]) {
        moving.push_back(term);
      } else {
        still += term.coefficient * data.lower[term.column];
        size = std::max(size, std::abs(term.coefficient * data.lower[term.column]));
      }
    const double left = rhs - still, tolerance = 1e-7 * std::max(1.0, size);
    if (moving.empty()) {
      if ((type == 'G' || left >= -tolerance) && (type == 'L' || left <= tolerance)) continue;
      rows.push_back(row);  // infeasible, which the solver has to report
      continue;
    }
    if (moving.size() == 1) {
      const auto [column, coefficient] = moving[0];
      const Limit before[] = {lower[column], upper[column]};
      boundColumn(i, type, column, coefficient, left);
      if (join(lower[column], upper[column])) continue;
      lower[column] = before[0];
      upper[column] = before[1];
      rows.push_back(row);
      continue;
    }
    std::vector<std::pair<int, double>> direction;
    for (const LinearTerm& term : moving) {
      const double share = term.coefficient / moving[0].coefficient;
      direction.emplace_back(term.column, static_cast<float>(share));
    }
    const auto [place, isNew] = known.try_emplace(direction, static_cast<int>(rows.size()));
    if (isNew) {
      rows.push_back(row);
      continue;
    }
    Row& first = rows[place->second];
    const std::vector<LinearTerm>& firstTerms = terms[first.row];
    const auto same = std::find_if(firstTerms.begin(), firstTerms.end(),
                                   [&](const LinearTerm& term) { return term.column == moving[0].column; });
    const double factor = moving[0].coefficient / same->coefficient;
    double firstStill = 0;
    bool parallel = true;
    for (const LinearTerm& term : firstTerms)
      if (data.lower[term.column] == data.upper[term.column])
        firstStill += term.coefficient * data.lower[term.column];
    size_t next = 0;
    for (const LinearTerm& term : firstTerms)
      if (data.lower[term.column] < data.upper[term.column])
        parallel &= std::abs(moving[next++].coefficient - factor * term.coefficient) <=
                    1e-13 * std::abs(factor * term.coefficient);
    const double limit = left / factor + firstStill;
    Row joined = first;
    if ((type != 'L') == (factor > 0) || type == 'E')
      if (limit > joined.lower.value) joined.lower = {limit, i, factor};
    if ((type != 'G') == (factor > 0) || type == 'E')
      if (limit < joined.upper.value) joined.upper = {limit, i, factor};
    if (parallel && join(joined.lower, joined.upper))
      first = joined;
    else
      rows.push_back(row);
  }

  std::vector<char> kept(data.rows);
  for (const Row& row : rows) kept[row.row] = 1;
  for (size_t k = 0; k < evaluation.jacobianPlaces().size(); ++k)
    if (kept[evaluation.jacobianPlaces()[k].row]) places.push_back(static_cast<int>(k));
}

void DistinctRows::boundColumn(int row, char type, int column, double coefficient, double rhs) {
  const Limit limit{rhs / coefficient, row, coefficient};
  const bool isLower = type == 'E' || (type == 'G') == (coefficient > 0),
             isUpper = type == 'E' || (type == 'L') == (coefficient > 0);
  if (isLower && limit.value > lower[column].value && !touches(limit.value, lower[column].value))
    lower[column] = limit;
  if (isUpper && limit.value < upper[column].value && !touches(limit.value, upper[column].value))
    upper[column] = limit;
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
  for (size_t k = 0; k < jacobian.size(); ++k)
    slopes[evaluation.jacobianPlaces()[k].column] += all[evaluation.jacobianPlaces()[k].row] * jacobian[k];
  for (size_t j = 0; j < lower.size(); ++j) {
    const Limit& limit = slopes[j] > 0 ? lower[j] : upper[j];
    const double tolerance = 1e-4 * scaleOf(limit.value);
    if (isRow(limit) && std::abs(values[j] - limit.value) <= tolerance)
      all[limit.row] -= slopes[j] / limit.factor;
  }
  return all;
}

}  // namespace karst::nimba
