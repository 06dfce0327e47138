#pragma once

#include "links/nimba/rows/row_terms.h"

namespace karst::nimba {

// A linear function of columns, each of which it has once.
struct LinearExpression {
  std::vector<LinearTerm> terms;
  double constant = 0;
};

// a + factor * b, without terms that only rounding errors leave over.
LinearExpression sum(const LinearExpression& a, double factor, const LinearExpression& b);

// The line times a factor with which all its numbers are whole.
LinearExpression inWholeNumbers(LinearExpression line, double factor);

// 1 - a, for a switch.
LinearExpression opposite(const LinearExpression& a);

}  // namespace karst::nimba
