/*
 * Does the arithmetic of sparse linear forms: adds, scales and bounds them. Terms stand in rising
 * order of column, each column once and without zeros, and `sum` merges its two arguments on that
 * basis. A long sum takes terms in whatever order they come and restores the rule only in its
 * total.
 */
#include "links/nimba/relations/linear_form.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>

#include "links/nimba/rows/careful_sum.h"

namespace karst::nimba {

namespace {

[[maybe_unused]] bool isSorted(const LinearForm& form) {
  // With less_equal, equal neighbours fail as well, so a column may occur only once.
  return std::ranges::is_sorted(form.terms, std::less_equal(), &LinearTerm::column);
}

}  // namespace

LinearForm sum(const LinearForm& a, double factor, const LinearForm& b) {
  assert(isSorted(a) && isSorted(b));
  if (factor == 0) return a;
  LinearForm result{a.constant + factor * b.constant, {}};
  auto i = a.terms.begin();
  auto j = b.terms.begin();
  while (i != a.terms.end() || j != b.terms.end()) {
    if (j == b.terms.end() || (i != a.terms.end() && i->column < j->column)) {
      result.terms.push_back(*i++);
    } else if (i == a.terms.end() || j->column < i->column) {
      result.terms.push_back({j->column, factor * j->coefficient});
      ++j;
    } else {
      const double coefficient = i->coefficient + factor * j->coefficient;
      // 2y and -2 * y give exactly 0, and the term goes.
      if (coefficient != 0) result.terms.push_back({i->column, coefficient});
      ++i;
      ++j;
    }
  }
  return result;
}

void LongSum::add(double factor, const LinearForm& part) {
  constant += factor * part.constant;
  size += std::abs(factor * part.constant);
  for (const LinearTerm& term : part.terms) terms.push_back({term.column, factor * term.coefficient});
}

LinearForm LongSum::total() {
  std::stable_sort(terms.begin(), terms.end(),
                   [](const LinearTerm& a, const LinearTerm& b) { return a.column < b.column; });
  LinearForm result{settledSum(constant, size), {}};
  for (size_t i = 0; i < terms.size();) {
    const int column = terms[i].column;
    double coefficient = 0, sizes = 0;
    // Equal columns are neighbours now. The sizes tell how much was added before anything
    // cancelled, against which a small remainder is judged.
    for (; i < terms.size() && terms[i].column == column; ++i) {
      coefficient += terms[i].coefficient;
      sizes += std::abs(terms[i].coefficient);
    }
    coefficient = settledSum(coefficient, sizes);
    if (coefficient != 0) result.terms.push_back({column, coefficient});
  }
  return result;
}

LinearForm scaled(double factor, const LinearForm& a) {
  return factor == 0 ? LinearForm{} : sum({}, factor, a);
}

Interval rangeOf(const LinearForm& a, const Box& box) {
  Interval range{a.constant, a.constant};
  // As each column occurs once, the ranges of the terms add up to what the form can reach in the
  // box, rounding aside.
  for (const LinearTerm& term : a.terms) range = range + term.coefficient * box[term.column];
  return range;
}

}  // namespace karst::nimba
