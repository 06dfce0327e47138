/*
 * Adds and rescales linear functions of columns; sum() does the merging of terms, and opposite()
 * is built on it.
 */
#include "links/nimba/forms/linear_expression.h"

#include <map>

namespace karst::nimba {

LinearExpression sum(const LinearExpression& a, double factor, const LinearExpression& b) {
  const auto add = [factor](double& total, double value) {
    const double more = factor * value;
    total = settledSum(total + more, std::abs(total) + std::abs(more));
  };
  // The map merges terms by column, so the result has them in ascending order of columns.
  std::map<int, double> terms;
  for (const LinearTerm& term : a.terms) terms[term.column] = term.coefficient;
  for (const LinearTerm& term : b.terms) add(terms[term.column], term.coefficient);
  LinearExpression result{{}, a.constant};
  add(result.constant, b.constant);
  for (const auto& [column, coefficient] : terms)
    if (coefficient != 0) result.terms.push_back({column, coefficient});
  return result;
}

LinearExpression inWholeNumbers(LinearExpression line, double factor) {
  line.constant = std::round(factor * line.constant);
  for (LinearTerm& term : line.terms) term.coefficient = std::round(factor * term.coefficient);
  return line;
}

LinearExpression opposite(const LinearExpression& a) {
  // The left operand has no terms: for x - 2 the result is 3 - x.
  return sum({{}, 1}, -1, a);
}

}  // namespace karst::nimba
