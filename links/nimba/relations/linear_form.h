#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// A constant and terms, by variable and without zeros.
struct LinearForm {
  double constant = 0;
  std::vector<LinearTerm> terms;

  bool isConstant() const { return terms.empty(); }
  bool isVariable() const { return constant == 0 && terms.size() == 1 && terms[0].coefficient == 1; }
};

inline LinearForm variable(int index) {
  return {0, {{index, 1}}};
}
LinearForm sum(const LinearForm& a, double factor, const LinearForm& b);
LinearForm scaled(double factor, const LinearForm& a);

// A sum of many parts, whose terms are sorted once: `sum` copies all that is there already.
struct LongSum {
  double constant = 0;
  std::vector<LinearTerm> terms = {};
  double size = std::abs(constant);  // of the constants in it

  void add(double factor, const LinearForm& part);
  LinearForm total();
};

Interval rangeOf(const LinearForm& a, const Box& box);

}  // namespace karst::nimba
