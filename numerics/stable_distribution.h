#pragma once

#include "numerics/parameter_rules.h"

namespace karst::numerics {

// Symmetric stable distribution with characteristic function exp(-|t|^a): a = 1 is Cauchy's, a = 2 a normal
// one.
struct SymmetricStable {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0)};
  static bool valid(const double* p) { return p[0] >= 0.01 && p[0] <= 2; }
  static double density(const double* p, double x);
  static double cumulative(const double* p, double x);
  static double inverse(const double* p, double u);
};

}  // namespace karst::numerics
