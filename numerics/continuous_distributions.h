/*
 * Computes densities, cumulative probabilities and inverses through structs without state, whose
 * static functions take the parameters as an array p. The templates also run on a Jet, which
 * carries derivatives along; branches compare plain() values. For the distributions built on
 * Boost, with(p) makes the object that density, cumulative and inverse work on, while logDensity
 * takes p itself. The formulas don't check p, so RULES, and valid() where there is one, have to be
 * applied beforehand.
 */
#pragma once

#include <boost/math/distributions/beta.hpp>
#include <boost/math/distributions/chi_squared.hpp>
#include <boost/math/distributions/fisher_f.hpp>
#include <boost/math/distributions/gamma.hpp>
#include <boost/math/distributions/students_t.hpp>
#include <boost/math/special_functions/erf.hpp>
#include <limits>

#include "numerics/jet.h"
#include "numerics/parameter_rules.h"
#include "numerics/tail_inverse.h"

// Each distribution: its rules for parameters, density, cumulative probability and inverse. The first group
// has closed forms, written for any number type; the second (`Special`) takes values from the special
// functions and gives only the logarithm of the density, up to a constant factor of rounding, for
// derivatives. Unimodal ones tell their mode, and the inflection points of a density without jumps.
namespace karst::numerics {

namespace policies = boost::math::policies;
using Quiet = policies::policy<
    policies::domain_error<policies::ignore_error>, policies::pole_error<policies::ignore_error>,
    policies::overflow_error<policies::ignore_error>, policies::evaluation_error<policies::ignore_error>,
    policies::rounding_error<policies::ignore_error>,
    policies::indeterminate_result_error<policies::ignore_error>>;

// As the first of two Points it says that there are no inflection points to give; as a mode, that
// there is no single peak.
constexpr double UNDEFINED = std::numeric_limits<double>::quiet_NaN();

inline double standardNormalInverse(double p) {
  return -M_SQRT2 * boost::math::erfc_inv(2 * p, Quiet());
}
template <int N>
Jet<N> standardNormalInverse(const Jet<N>& p) {
  // The slope of the inverse is one over the density at z, and the second derivative is z times
  // the slope squared. p = 0.5 gives z = 0, a slope of 2.507 and a second derivative of 0.
  const double z = standardNormalInverse(p.value), slope = std::sqrt(2 * M_PI) * std::exp(z * z / 2);
  return chain(p, z, slope, z * slope * slope);
}

using Points = std::pair<double, double>;

inline Points around(double middle, double distance) {
  return {middle - distance, middle + distance};
}

// p holds the mean and the standard deviation.
struct Normal {
  static constexpr ParameterRule RULES[] = {notAbove(1, 0)};
  static double mode(const double* p) { return p[0]; }
  static Points inflections(const double* p) { return around(p[0], p[1]); }
  template <class T>
  static T density(const T* p, const T& x) {
    const T z = (x - p[0]) / p[1];
    return exp(-(z * z) / 2.0) / p[1] * (M_2_SQRTPI * M_SQRT1_2 / 2);
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    // erfc gives the lower tail directly; taking 1 minus the upper tail would lose a tiny result
    // to rounding.
    return 0.5 * erfc((p[0] - x) / p[1] * M_SQRT1_2);
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return p[0] + p[1] * standardNormalInverse(u);
  }
};

// p holds the mean and standard deviation of log(x), so most of the work is passed on to Normal.
struct Lognormal {
  static constexpr ParameterRule RULES[] = {notAbove(1, 0)};
  static double mode(const double* p) { return std::exp(p[0] - p[1] * p[1]); }
  static Points inflections(const double* p) {
    // Both points are found as logarithms: p = {0, 1} gives -1.5 - 1.118 and -1.5 + 1.118, that is
    // x = 0.073 and x = 0.683.
    const auto [low, high] = around(p[0] - 1.5 * p[1] * p[1], p[1] / 2 * std::sqrt(p[1] * p[1] + 4));
    return {std::exp(low), std::exp(high)};
  }
  template <class T>
  static T density(const T* p, const T& x) {
    // The division by x comes from the change of variable; x at or below 0 leaves before its
    // logarithm is taken.
    return plain(x) <= 0 ? T(0.0) : T(Normal::density(p, T(log(x))) / x);
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    return plain(x) <= 0 ? T(0.0) : Normal::cumulative(p, T(log(x)));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return exp(Normal::inverse(p, u));
  }
};

struct Cauchy {
  static constexpr ParameterRule RULES[] = {notAbove(1, 0)};
  static double mode(const double* p) { return p[0]; }
  static Points inflections(const double* p) { return around(p[0], p[1] / std::sqrt(3)); }
  template <class T>
  static T density(const T* p, const T& x) {
    const T z = (x - p[0]) / p[1];
    return M_1_PI / (p[1] * (1.0 + z * z));
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    // The angle grows from 0 far below p[0] through pi/2 at p[0] to pi far above it, so a small
    // lower tail isn't the difference of two larger numbers.
    return atan2(T(1.0), T((p[0] - x) / p[1])) * M_1_PI;
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    // Both halves measure from their own end, which keeps a small tail precise: u = 0.25 gives
    // p[0] - p[1] and u = 0.75 gives p[0] + p[1].
    return plain(u) < 0.5 ? T(p[0] - p[1] / tan(M_PI * u)) : T(p[0] + p[1] / tan(M_PI * (1.0 - u)));
  }
};

// p holds the centre and the scale. The density has a kink at the centre and curves the same way
// on both sides, so it has no inflection points.
struct Laplace {
  static constexpr ParameterRule RULES[] = {notAbove(1, 0)};
  static double mode(const double* p) { return p[0]; }
  template <class T>
  static T density(const T* p, const T& x) {
    return 0.5 * exp(-fabs((x - p[0]) / p[1])) / p[1];
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    const T z = (x - p[0]) / p[1];
    return plain(z) < 0 ? T(0.5 * exp(z)) : T(1.0 - 0.5 * exp(-z));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return plain(u) < 0.5 ? T(p[0] + p[1] * log(2.0 * u)) : T(p[0] - p[1] * log(2.0 * (1.0 - u)));
  }
};

struct Logistic {
  static constexpr ParameterRule RULES[] = {notAbove(1, 0)};
  static double mode(const double* p) { return p[0]; }
  static Points inflections(const double* p) { return around(p[0], p[1] * std::log(2 + std::sqrt(3))); }
  template <class T>
  static T density(const T* p, const T& x) {
    // The density is symmetric, so the exponent can be the negative distance on both sides. e then
    // stays at most 1 and can't overflow.
    const T e = exp(-fabs((x - p[0]) / p[1]));
    return e / ((1.0 + e) * (1.0 + e)) / p[1];
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    const T z = (x - p[0]) / p[1], e = exp(-fabs(z));
    return (plain(z) < 0 ? e : T(1.0)) / (1.0 + e);
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    // Near the median u / (1 - u) is close to 1 and its plain logarithm would lose digits, so
    // log1p takes the quotient less 1. u = 0.5 gives p[0] exactly.
    const bool middle = plain(u) > 0.25 && plain(u) < 0.75;
    return p[0] + p[1] * (middle ? T(log1p((2.0 * u - 1.0) / (1.0 - u))) : T(log(u / (1.0 - u))));
  }
};

// The distribution of a largest value.
struct Gumbel {
  static constexpr ParameterRule RULES[] = {notAbove(1, 0)};
  static double mode(const double* p) { return p[0]; }
  static Points inflections(const double* p) { return around(p[0], p[1] * std::log((3 + std::sqrt(5)) / 2)); }
  template <class T>
  static T density(const T* p, const T& x) {
    const T z = (x - p[0]) / p[1];
    return exp(-z - exp(-z)) / p[1];
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    return exp(-exp((p[0] - x) / p[1]));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    // u = exp(-1), about 0.368, gives the mode p[0].
    return p[0] - p[1] * log(-log(u));
  }
};

// p[0] is the rate, so the mean is 1 / p[0]. expm1 and log1p keep the digits of probabilities
// close to 0, which a subtraction from 1 would cancel.
struct Exponential {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0)};
  static double mode(const double*) { return 0; }
  template <class T>
  static T density(const T* p, const T& x) {
    return plain(x) < 0 ? T(0.0) : T(p[0] * exp(-p[0] * x));
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    return plain(x) < 0 ? T(0.0) : T(-expm1(-p[0] * x));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return -log1p(-u) / p[0];
  }
};

struct Weibull {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notAbove(1, 0)};
  static double mode(const double* p) { return p[0] <= 1 ? 0 : p[1] * std::pow((p[0] - 1) / p[0], 1 / p[0]); }
  static Points inflections(const double* p) {
    const double k = p[0];
    if (!(k > 1)) return {UNDEFINED, 0};
    // Here z / (2 * k) is x / p[1] to the power k. For k below 2 the lower z is negative, such as
    // 1.5 - 1.803 for k = 1.5, and the clamp puts that point at 0.
    const auto at = [&](double z) { return p[1] * std::pow(std::max(z, 0.0) / (2 * k), 1 / k); };
    const auto [low, high] = around(3 * (k - 1), std::sqrt((k - 1) * (5 * k - 1)));
    return {at(low), at(high)};
  }
  template <class T>
  static T density(const T* p, const T& x) {
    if (plain(x) < 0 || (plain(x) == 0 && plain(p[0]) > 1)) return 0.0;
    // With shape 1 this is the exponential density, which is 1 / p[1] at x = 0, where the general
    // formula would divide by 0.
    if (plain(p[0]) == 1) return exp(-x / p[1]) / p[1];
    const T power = pow(T(x / p[1]), p[0]);
    return p[0] / x * power * exp(-power);
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    return plain(x) <= 0 ? T(0.0) : T(-expm1(-pow(T(x / p[1]), p[0])));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return p[1] * pow(T(-log1p(-u)), T(1.0 / p[0]));
  }
};

// p[0] is the shape and p[1] the smallest value, where the density peaks. The log1p terms are
// log(x / p[1]), written so that an x just above the minimum keeps its digits.
struct Pareto {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notAbove(1, 0)};
  static double mode(const double* p) { return p[1]; }
  template <class T>
  static T density(const T* p, const T& x) {
    return plain(x) < plain(p[1]) ? T(0.0) : T(p[0] / x * exp(-p[0] * log1p((x - p[1]) / p[1])));
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    return plain(x) < plain(p[1]) ? T(0.0) : T(-expm1(-p[0] * log1p((x - p[1]) / p[1])));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return p[1] * exp(-log1p(-u) / p[0]);
  }
};

struct Uniform {
  static constexpr ParameterRule RULES[] = {below(1, Other{0}), point(above(2, Other{1})),
                                            undefinedPoint(below(2, Other{0}))};
  static double mode(const double* p) { return (p[0] + p[1]) / 2; }
  template <class T>
  static T density(const T* p, const T& x) {
    if (plain(p[0]) == plain(p[1])) return UNDEFINED;
    return plain(x) < plain(p[0]) || plain(x) > plain(p[1]) ? T(0.0) : T(1.0 / (p[1] - p[0]));
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    // With both ends equal, an x at that point counts as reached, and the division by a width of 0
    // isn't made.
    if (plain(x) >= plain(p[1])) return 1.0;
    return plain(x) <= plain(p[0]) ? T(0.0) : T((x - p[0]) / (p[1] - p[0]));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    return p[0] + u * (p[1] - p[0]);
  }
};

// The parameters come in the order low, high, mode. The mode may coincide with an end, and the
// order of the tests keeps a side of length 0 from being divided by.
struct Triangular {
  static constexpr ParameterRule RULES[] = {point(below(3, Other{0})), below(2, Other{0}), below(1, Other{2}),
                                            point(above(3, Other{1}))};
  static double mode(const double* p) { return p[2]; }
  static Points inflections(const double* p) { return {p[0], p[1]}; }
  template <class T>
  static T density(const T* p, const T& x) {
    const T &low = p[0], &high = p[1], &mode = p[2];
    if (plain(low) == plain(high)) return UNDEFINED;
    if (plain(x) < plain(low) || plain(x) > plain(high)) return 0.0;
    const T top = 2.0 / (high - low);
    // Once the peak is answered, x lies strictly beside the mode, so the side it falls on has a
    // length above 0.
    if (plain(x) == plain(mode)) return top;
    return plain(x) < plain(mode) ? T(top * ((x - low) / (mode - low)))
                                  : T(top * ((high - x) / (high - mode)));
  }
  template <class T>
  static T cumulative(const T* p, const T& x) {
    const T &low = p[0], &high = p[1], &mode = p[2];
    if (plain(x) >= plain(high)) return 1.0;
    if (plain(x) <= plain(low)) return 0.0;
    return plain(x) <= plain(mode) ? T((x - low) / (high - low) * ((x - low) / (mode - low)))
                                   : T(1.0 - (high - x) / (high - low) * ((high - x) / (high - mode)));
  }
  template <class T>
  static T inverse(const T* p, const T& u) {
    const T &low = p[0], &high = p[1], &mode = p[2];
    // The square root has an infinite slope at 0, so both ends return before it is taken.
    if (plain(low) == plain(high) || plain(u) == 0) return low;
    if (plain(u) == 1) return high;
    // rise is the cumulative probability at the mode and picks the side. For low 0, high 4 and
    // mode 1 it is 0.25, and u = 2/3 gives 4 - 4 * sqrt(1/3 * 3/4) = 2.
    const T width = high - low, rise = (mode - low) / width;
    return plain(u) <= plain(rise) ? T(low + width * sqrt(u * rise))
                                   : T(high - width * sqrt((1.0 - u) * ((high - mode) / width)));
  }
};

// The incomplete beta function takes ever longer to converge with larger parameters.
constexpr double LARGEST_BETA_SHAPE = 1e12;

template <class Boost>
struct Special {
  static double density(const Boost& d, double x) { return boost::math::pdf(d, x); }
  static double cumulative(const Boost& d, double x) { return boost::math::cdf(d, x); }
  static double inverse(const Boost& d, double u) {
    // Solves for the smaller tail, since probabilities near 1 have few digits left to tell points
    // apart: u = 0.999 looks for an upper tail of 0.001. The flag is true for the rising function
    // and false for the falling one.
    if (u < 0.5) return pointOfTail([&](double x) { return boost::math::cdf(d, x); }, u, true);
    return pointOfTail([&](double x) { return boost::math::cdf(boost::math::complement(d, x)); }, 1 - u,
                       false);
  }
};

struct Beta : Special<boost::math::beta_distribution<double, Quiet>> {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notAbove(1, 0)};
  static double mode(const double* p) {
    if (p[0] <= 1 && p[1] <= 1) return UNDEFINED;  // U-shaped, or flat
    // If just one shape is above 1, the peak sits at the end belonging to the other; shapes 3 and
    // 2 peak at 2/3.
    return p[0] <= 1 ? 0 : p[1] <= 1 ? 1 : (p[0] - 1) / (p[0] + p[1] - 2);
  }
  static constexpr double LEAST = 0, MOST = 1;
  static bool valid(const double* p) { return p[0] <= LARGEST_BETA_SHAPE && p[1] <= LARGEST_BETA_SHAPE; }
  static auto with(const double* p) { return boost::math::beta_distribution<double, Quiet>(p[0], p[1]); }
  template <class T>
  static T logDensity(const T* p, const T& x) {
    return (p[0] - 1.0) * log(x) + (p[1] - 1.0) * log(1.0 - x) + logGamma(T(p[0] + p[1])) - logGamma(p[0]) -
           logGamma(p[1]);
  }
};

struct Gamma : Special<boost::math::gamma_distribution<double, Quiet>> {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notAbove(1, 0)};
  static double mode(const double* p) { return std::max(p[0] - 1, 0.0) * p[1]; }
  static Points inflections(const double* p) {
    const double top = p[0] - 1;
    if (!(top > 0)) return {UNDEFINED, 0};  // it begins with a jump
    // In units of the scale, the points lie sqrt(shape - 1) to either side of the mode: 2 and 6
    // for shape 5. Below shape 2 the lower one would be negative and is held at 0.
    return {p[1] * std::max(top - std::sqrt(top), 0.0), p[1] * (top + std::sqrt(top))};
  }
  static constexpr double LEAST = 0, MOST = std::numeric_limits<double>::infinity();
  static auto with(const double* p) { return boost::math::gamma_distribution<double, Quiet>(p[0], p[1]); }
  template <class T>
  static T logDensity(const T* p, const T& x) {
    return (p[0] - 1.0) * log(x) - x / p[1] - logGamma(p[0]) - p[0] * log(p[1]);
  }
};

// This is the gamma distribution with shape p[0] / 2 and scale 2, and borrows its formulas. p[0] =
// 10 has its mode at 8 and inflection points at 4 and 12.
struct ChiSquare : Special<boost::math::chi_squared_distribution<double, Quiet>> {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0)};
  static double mode(const double* p) { return std::max(p[0] - 2, 0.0); }
  static Points inflections(const double* p) {
    const double gamma[] = {p[0] / 2, 2};
    return Gamma::inflections(gamma);
  }
  static constexpr double LEAST = 0, MOST = std::numeric_limits<double>::infinity();
  static auto with(const double* p) { return boost::math::chi_squared_distribution<double, Quiet>(p[0]); }
  template <class T>
  static T logDensity(const T* p, const T& x) {
    const T gamma[] = {p[0] / 2.0, 2.0};
    return Gamma::logDensity(gamma, x);
  }
};

struct StudentT : Special<boost::math::students_t_distribution<double, Quiet>> {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0)};
  static double mode(const double*) { return 0; }
  static Points inflections(const double* p) { return around(0, std::sqrt(p[0] / (p[0] + 2))); }
  static constexpr double MOST = std::numeric_limits<double>::infinity(), LEAST = -MOST;
  static auto with(const double* p) { return boost::math::students_t_distribution<double, Quiet>(p[0]); }
  // Replaces the inverse of Special to use the symmetry around 0. A u below 0.5 is handed on as
  // the tail itself, so a tiny one isn't rounded away by going through 1 - u.
  template <class Boost>
  static double inverse(const Boost& d, double u) {
    return u < 0.5 ? -inverse(d, 1 - u, u) : inverse(d, u, 1 - u);
  }
  template <class Boost>
  static double inverse(const Boost& d, double u, double tail) {
    return tail == 0.5
               ? 0
               : pointOfTail([&](double x) { return boost::math::cdf(boost::math::complement(d, x)); }, tail,
                             false);
  }
  template <class T>
  static T logDensity(const T* p, const T& x) {
    const T half = (p[0] + 1.0) / 2.0;
    // log1p keeps a small x * x / p[0], which would be lost in a sum with 1.
    return logGamma(half) - logGamma(T(p[0] / 2.0)) - 0.5 * log(p[0] * M_PI) - half * log1p(x * x / p[0]);
  }
};

struct FisherF : Special<boost::math::fisher_f_distribution<double, Quiet>> {
  static constexpr ParameterRule RULES[] = {notAbove(0, 0), notAbove(1, 0)};
  // Comes to 0 for p[0] up to 2; p = {6, 4} gives 4/6 * 4/6 = 0.444.
  static double mode(const double* p) { return std::max(p[0] - 2, 0.0) / p[0] * p[1] / (p[1] + 2); }
  static constexpr double LEAST = 0, MOST = std::numeric_limits<double>::infinity();
  static bool valid(const double* p) { return p[0] <= LARGEST_BETA_SHAPE && p[1] <= LARGEST_BETA_SHAPE; }
  static auto with(const double* p) { return boost::math::fisher_f_distribution<double, Quiet>(p[0], p[1]); }
  template <class T>
  static T logDensity(const T* p, const T& x) {
    const T a = p[0] / 2.0, b = p[1] / 2.0;
    // Adding logarithms avoids the overflow that the powers and gamma functions would meet with
    // large degrees of freedom.
    return a * log(p[0]) + b * log(p[1]) + (a - 1.0) * log(x) - (a + b) * log(p[1] + p[0] * x) +
           logGamma(T(a + b)) - logGamma(a) - logGamma(b);
  }
};

}  // namespace karst::numerics
