/*
 * Checks the order of a problem's relations and computes the auxiliary variables from the columns
 * in one pass over them. completeValues() reads arguments that earlier relations have already
 * written to the same vector, so it depends on the order that isWellFormed() checks.
 * columnBounds() gives the box of the columns alone, and logarithmicMean() takes its value and
 * slopes from the library of scalar functions.
 */
#include "links/nimba/relations/relations.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/rows/careful_sum.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {

Box columnBounds(const ModelData& data) {
  const auto between = [](double lower, double upper) {
    return Interval{isInfinite(lower) ? -UNLIMITED : lower, isInfinite(upper) ? UNLIMITED : upper};
  };
  Box box;
  for (int j = 0; j < data.columns; ++j) box.push_back(between(data.lower[j], data.upper[j]));
  // Limits of 2 and 5 become 0 to 5 here before they narrow the column's own range, since one
  // interval can't show the gap between 0 and 2.
  for (const SemiContinuous& semi : data.semiContinuous)
    box[semi.column] =
        common(box[semi.column], between(std::min(semi.lower, 0.0), std::max(semi.upper, 0.0)));
  for (const AllDifferent& set : data.allDifferent)
    for (const int column : set.columns) box[column] = common(box[column], between(set.lower, set.upper));
  return box;
}

bool Relations::isWellFormed() const {
  if (isIntegral.size() != box.size() || columns > variables()) return false;
  const auto areKnown = [&](const std::vector<LinearTerm>& terms) {
    return std::ranges::all_of(terms, [&](const LinearTerm& term) {
      return term.column >= 0 && term.column < variables() && std::isfinite(term.coefficient);
    });
  };
  // A variable without a relation is a column, or the value of a function that nobody understands.
  std::vector<bool> comesLater(box.size());
  for (const Relation& relation : relations) {
    // Results lie behind the columns: otherwise completeValues() would overwrite a column that it
    // was given.
    if (relation.result < columns || relation.result >= variables()) return false;
    comesLater[relation.result] = true;
  }
  for (const Relation& relation : relations) {
    const auto isThere = [&](int variable) { return variable < variables() && !comesLater[variable]; };
    if (!areKnown(relation.terms) || !std::ranges::all_of(relation.terms, isThere, &LinearTerm::column))
      return false;
    for (const int argument : {relation.first, relation.second, relation.third})
      if (argument >= 0 && !isThere(argument)) return false;
    if (relation.kind == Relation::Univariate &&
        (relation.function < 0 || static_cast<size_t>(relation.function) >= functions.size()))
      return false;
    // Cleared only after the arguments were checked, so a relation that takes its own result fails
    // too.
    comesLater[relation.result] = false;
  }
  return areKnown(objective) &&
         std::ranges::all_of(rows, [&](const BoundedRow& row) { return areKnown(row.terms); });
}

double logarithmicMean(double a, double b, double* slopes) {
  const NumericFunction& function = *findByScalarCode(ScalarCode::EP_LMTD);
  const double arguments[] = {a, b};
  const NumericResult mean = function.value(arguments, 2);
  const bool isDefined = mean.ok() && (!slopes || differentiate(function, arguments, 2, slopes, nullptr));
  return isDefined ? mean.value : std::nan("");
}

bool completeValues(const Relations& form, std::vector<double>& values) {
  // The columns come first and are kept. A variable without a relation keeps what the caller gave,
  // or is 0 if it is new here.
  values.resize(form.variables());
  for (const Relation& relation : form.relations) {
    const double first = relation.first < 0 ? 0 : values[relation.first],
                 second = relation.second < 0 ? 0 : values[relation.second];
    double& result = values[relation.result];
    switch (relation.kind) {
      case Relation::Sum: {
        result = relation.constant;
        // Sign and Zero compare with 0 exactly, so a remainder matters: 0.1 + 0.2 - 0.3 leaves
        // about 5.6e-17, and the size 0.6 tells how little that is.
        double size = std::abs(result);
        for (const LinearTerm& term : relation.terms) {
          const double value = term.coefficient * values[term.column];
          result += value;
          size += std::abs(value);
        }
        result = settledSum(result, size);  // comparisons forgive rounding errors
        break;
      }
      case Relation::Univariate:
        result = form.functions[relation.function].value(first);
        break;
      case Relation::Product:
        result = first * second;
        break;
      case Relation::Quotient:
        result = first / second;
        break;
      case Relation::LogMean:
        result = logarithmicMean(first, second);
        break;
      case Relation::Largest:
        result = std::max(first, second);
        break;
      case Relation::Smallest:
        result = std::min(first, second);
        break;
      case Relation::Choice:
        // Both sides have been computed by now. The one that isn't taken may hold the 0 that
        // replaces a missing value.
        result = first != 0 ? second : values[relation.third];
        break;
      case Relation::Integral:
        result = wholeBelow(first);
        break;
      case Relation::Sign:
        result = first >= 0;
        break;
      case Relation::Zero:
        result = first == 0;
        break;
    }
    if (!std::isfinite(result)) {
      if (!relation.optional) return false;
      // Keeps a NaN or an infinity out of the relations behind this one, which read the same
      // vector.
      result = 0;
    }
  }
  return true;
}

}  // namespace karst::nimba
