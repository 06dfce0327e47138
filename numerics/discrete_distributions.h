/*
 * Describes each discrete distribution as a struct of static functions over a parameter array, so
 * that templates can take the distribution as a type. `least` and `most` bound the possible
 * values, and may depend on the parameters. discreteInverse relies on them and on a cumulative
 * probability that does not fall: it doubles its way to an upper bound, then halves the interval.
 */
#pragma once

#include <cmath>

#include "numerics/parameter_rules.h"

// Distributions over whole numbers. `density` and `cumulative` are asked only for whole numbers from `least`
// to `most`; parameters have passed the rules and `valid`.
namespace karst::numerics {

struct Binomial {
  static constexpr ParameterRule RULES[] = {below(0, 0), below(1, 0), above(1, 1)};
  static bool valid(const double* p);
  static double least(const double*) { return 0; }
  static double most(const double* p) { return p[0]; }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

struct NegativeBinomial {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notAbove(1, 0), notBelow(1, 1)};
  static bool valid(const double* p);
  static double least(const double*) { return 0; }
  static double most(const double*) { return INFINITY; }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

struct Geometric {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), above(0, 1)};
  static bool valid(const double*) { return true; }
  static double least(const double*) { return 0; }
  // When success is certain no failure can come first, so 0 is the only value left.
  static double most(const double* p) { return p[0] == 1 ? 0 : INFINITY; }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

struct Poisson {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0)};
  static bool valid(const double*) { return true; }
  static double least(const double*) { return 0; }
  static double most(const double*) { return INFINITY; }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

struct Logarithmic {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notBelow(0, 1)};
  static bool valid(const double*) { return true; }
  static double least(const double*) { return 1; }
  static double most(const double*) { return INFINITY; }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

struct Hypergeometric {
  static constexpr ParameterRule RULES[] = {below(0, 1), below(1, 0), below(2, 1)};
  static bool valid(const double* p);
  // Draws beyond the p[0] - p[1] other items must come from the p[1] marked ones: with p = {10, 7,
  // 5} at least 5 - 3 = 2 do, and at most 5.
  static double least(const double* p) { return std::fmax(0, p[2] - (p[0] - p[1])); }
  static double most(const double* p) { return std::fmin(p[1], p[2]); }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

struct BetaBinomial {
  static constexpr ParameterRule RULES[] = {below(0, 0), below(1, 0), below(2, 0), below(3, 0),
                                            above(3, Other{0})};
  static bool valid(const double* p);
  static double least(const double*) { return 0; }
  static double most(const double* p) { return p[0]; }
  static double density(const double* p, double k);
  static double cumulative(const double* p, double k);
};

// Smallest whole number whose cumulative probability reaches u, but for the last digits; infinite when none
// does.
template <class D>
double discreteInverse(const double* p, double u) {
  // The slack lets a u that came from `cumulative` lead back to the same k, even if rounding put
  // the sum slightly below u.
  const auto reaches = [&](double k) { return D::cumulative(p, k) >= u * (1 - 1e-14); };
  double low = D::least(p);
  // With the slack above, a search for 1 could stop at a finite k although larger values are
  // possible.
  if (u == 1) return D::most(p);
  if (reaches(low)) return low;
  double high = low + 1;
  // From here on `low` does not reach u. With the answer 37 in a range up to 100, `high` doubles
  // to 64 and `low` stops at 32; the halving then tries 48, 40, 36, 38 and 37.
  for (; high < D::most(p) && !reaches(high); high *= 2) low = high;
  // Doubling may overshoot the largest value, where `cumulative` must not be asked.
  high = std::fmin(high, D::most(p));
  while (high - low > 1) {
    const double middle = std::floor(low + (high - low) / 2);
    // An infinite `high` also ends here, as the middle is then infinite too, and infinity is
    // returned.
    if (middle <= low || middle >= high) break;  // whole numbers this large have gaps
    (reaches(middle) ? high : low) = middle;
  }
  return high;
}

}  // namespace karst::numerics
