/*
 * Sends a value, its gradient and its second derivatives through a formula in one pass.
 * Jet::variable starts an argument with slope 1 by itself, and a bare number becomes a constant
 * with no slopes. An operator or function works out its own partial derivatives at the current
 * values and hands them to chain(), which combines them with the derivatives of its operands. The
 * using-declarations put the double versions beside these, so that overloading picks the right one
 * in a template. Domains aren't tested: outside them the derivatives become whatever the
 * arithmetic gives, NaN included.
 */
#pragma once

#include <algorithm>
#include <cmath>

// Forward automatic differentiation: a number that carries its first and second derivatives by N variables. A
// formula written for any number type gives its value with double and its exact derivatives with Jet<N>.
namespace karst::numerics {

using std::acos, std::acosh, std::asin, std::asinh, std::atan, std::atan2, std::atanh, std::cos, std::cosh,
    std::erfc, std::exp, std::expm1, std::fabs, std::log, std::log1p, std::pow, std::sin, std::sinh,
    std::sqrt, std::tan, std::tanh;

template <int N>
struct Jet {
  // Only i >= j is stored, at i * (i + 1) / 2 + j: for N = 3 the 6 places are 00, 10, 11, 20, 21,
  // 22.
  static constexpr int PAIRS = N * (N + 1) / 2;

  double value = 0;
  double first[N] = {};
  double second[PAIRS] = {};  // packed lower triangle

  Jet() = default;
  // Left implicit so that formulas can return or assign plain numbers.
  Jet(double constant) : value(constant) {}

  // `index` must lie in 0 to N - 1, as it isn't checked.
  static Jet variable(double at, int index) {
    Jet x(at);
    x.first[index] = 1;
    return x;
  }
};

// Lets a formula branch on the value alone, in the same words for double and Jet.
inline double plain(double x) {
  return x;
}
template <int N>
double plain(const Jet<N>& x) {
  return x.value;
}

// An argument that does not vary must not spoil the rest when its own derivative is infinite.
inline double scaled(double slope, double by) {
  // In plain arithmetic 0 times infinity is NaN. The root of a constant 0 has df = 0.5 / 0, and
  // times a slope of 0 that has to stay 0.
  return slope == 0 || by == 0 ? 0 : slope * by;
}

// f(x) from the value of f and its derivatives at x.
template <int N>
Jet<N> chain(const Jet<N>& x, double f, double df, double ddf) {
  Jet<N> r(f);
  for (int i = 0, k = 0; i < N; i++) {
    r.first[i] = scaled(df, x.first[i]);
    // k moves through the packed triangle in step with i and j. The second derivative is f' * x_ij
    // + f'' * x_i * x_j.
    for (int j = 0; j <= i; j++, k++)
      r.second[k] = scaled(df, x.second[k]) + scaled(ddf, scaled(x.first[i], x.first[j]));
  }
  return r;
}
// f(a, b) from the value of f and its partial derivatives.
template <int N>
Jet<N> chain(const Jet<N>& a, const Jet<N>& b, double f, double fa, double fb, double faa, double fab,
             double fbb) {
  Jet<N> r(f);
  for (int i = 0, k = 0; i < N; i++) {
    r.first[i] = scaled(fa, a.first[i]) + scaled(fb, b.first[i]);
    // The mixed partial counts both ways round. For x * x at 3, with both operands the same
    // variable, fab = 1 gives 1 * (1 + 1) = 2, and the slope is 3 + 3 = 6.
    for (int j = 0; j <= i; j++, k++)
      r.second[k] = scaled(fa, a.second[k]) + scaled(fb, b.second[k]) +
                    scaled(faa, scaled(a.first[i], a.first[j])) +
                    scaled(fbb, scaled(b.first[i], b.first[j])) +
                    scaled(fab, scaled(a.first[i], b.first[j]) + scaled(b.first[i], a.first[j]));
  }
  return r;
}

template <int N>
Jet<N> operator+(const Jet<N>& a, const Jet<N>& b) {
  return chain(a, b, a.value + b.value, 1, 1, 0, 0, 0);
}
template <int N>
Jet<N> operator-(const Jet<N>& a, const Jet<N>& b) {
  return chain(a, b, a.value - b.value, 1, -1, 0, 0, 0);
}
template <int N>
Jet<N> operator-(const Jet<N>& a) {
  return chain(a, -a.value, -1, 0);
}
template <int N>
Jet<N> operator*(const Jet<N>& a, const Jet<N>& b) {
  return chain(a, b, a.value * b.value, b.value, a.value, 0, 1, 0);
}
template <int N>
Jet<N> operator/(const Jet<N>& a, const Jet<N>& b) {
  // The partials are built from q and s: 6 / 2 has q = 3 and s = 0.5, so the slope by b is -1.5
  // and the second one 2 * 3 * 0.25 = 1.5.
  const double q = a.value / b.value, s = 1 / b.value;
  return chain(a, b, q, s, -q * s, 0, -s * s, 2 * q * s * s);
}
// Template deduction doesn't try the conversion from double, so mixed operands need these
// overloads, which lift the number to a constant Jet.
template <int N>
Jet<N> operator+(const Jet<N>& a, double b) {
  return a + Jet<N>(b);
}
template <int N>
Jet<N> operator+(double a, const Jet<N>& b) {
  return Jet<N>(a) + b;
}
template <int N>
Jet<N> operator-(const Jet<N>& a, double b) {
  return a - Jet<N>(b);
}
template <int N>
Jet<N> operator-(double a, const Jet<N>& b) {
  return Jet<N>(a) - b;
}
template <int N>
Jet<N> operator*(const Jet<N>& a, double b) {
  return a * Jet<N>(b);
}
template <int N>
Jet<N> operator*(double a, const Jet<N>& b) {
  return Jet<N>(a) * b;
}
template <int N>
Jet<N> operator/(const Jet<N>& a, double b) {
  return a / Jet<N>(b);
}
template <int N>
Jet<N> operator/(double a, const Jet<N>& b) {
  return Jet<N>(a) / b;
}

template <int N>
Jet<N> exp(const Jet<N>& x) {
  const double e = std::exp(x.value);
  return chain(x, e, e, e);
}
template <int N>
Jet<N> expm1(const Jet<N>& x) {
  const double e = std::exp(x.value);
  // The value comes from expm1, which keeps its digits near 0 where e - 1 would lose them; the
  // slopes are those of exp.
  return chain(x, std::expm1(x.value), e, e);
}
template <int N>
Jet<N> log(const Jet<N>& x) {
  const double s = 1 / x.value;
  return chain(x, std::log(x.value), s, -s * s);
}
template <int N>
Jet<N> log1p(const Jet<N>& x) {
  const double s = 1 / (1 + x.value);
  return chain(x, std::log1p(x.value), s, -s * s);
}
template <int N>
Jet<N> sqrt(const Jet<N>& x) {
  const double r = std::sqrt(x.value);
  // At 4 this gives 2, 0.25 and -0.03125. At 0 both slopes are infinite, and scaled() keeps them
  // away from constants.
  return chain(x, r, 0.5 / r, -0.25 / r / x.value);
}
template <int N>
Jet<N> fabs(const Jet<N>& x) {
  // At 0 the slope is taken as 1, that of the right side.
  return chain(x, std::fabs(x.value), x.value < 0 ? -1 : 1, 0);
}
template <int N>
Jet<N> sin(const Jet<N>& x) {
  const double s = std::sin(x.value);
  return chain(x, s, std::cos(x.value), -s);
}
template <int N>
Jet<N> cos(const Jet<N>& x) {
  const double c = std::cos(x.value);
  return chain(x, c, -std::sin(x.value), -c);
}
template <int N>
Jet<N> tan(const Jet<N>& x) {
  // The slope is 1 + t * t, which needs no second trigonometric call.
  const double t = std::tan(x.value), d = 1 + t * t;
  return chain(x, t, d, 2 * t * d);
}
template <int N>
Jet<N> asin(const Jet<N>& x) {
  // The product keeps its digits near 1 and -1, where 1 - x * x would lose them. At the ends
  // themselves d is infinite.
  const double s = (1 - x.value) * (1 + x.value), d = 1 / std::sqrt(s);
  return chain(x, std::asin(x.value), d, x.value * d / s);
}
template <int N>
Jet<N> acos(const Jet<N>& x) {
  const double s = (1 - x.value) * (1 + x.value), d = 1 / std::sqrt(s);
  return chain(x, std::acos(x.value), -d, -x.value * d / s);
}
template <int N>
Jet<N> atan(const Jet<N>& x) {
  const double d = 1 / (1 + x.value * x.value);
  return chain(x, std::atan(x.value), d, -2 * x.value * d * d);
}
template <int N>
Jet<N> atan2(const Jet<N>& y, const Jet<N>& x) {
  // Works with the cosine and sine of the angle, so that no square of a large coordinate
  // overflows. The operands go to chain() as y, then x: at y = 2, x = 0 the slopes are 0 by y and
  // -0.5 by x. At the origin they are NaN.
  const double r = std::hypot(x.value, y.value), c = x.value / r, s = y.value / r;
  return chain(y, x, std::atan2(y.value, x.value), c / r, -s / r, -2 * s * c / r / r, (s * s - c * c) / r / r,
               2 * s * c / r / r);
}
template <int N>
Jet<N> sinh(const Jet<N>& x) {
  const double s = std::sinh(x.value);
  return chain(x, s, std::cosh(x.value), s);
}
template <int N>
Jet<N> cosh(const Jet<N>& x) {
  const double c = std::cosh(x.value);
  return chain(x, c, std::sinh(x.value), c);
}
template <int N>
Jet<N> tanh(const Jet<N>& x) {
  // Far from 0, t rounds to 1 and 1 - t * t would be 0 too early; 1 / cosh still has its digits.
  const double t = std::tanh(x.value), c = 1 / std::cosh(x.value);
  return chain(x, t, c * c, -2 * t * c * c);
}
template <int N>
Jet<N> asinh(const Jet<N>& x) {
  // This is the root of 1 + x * x without the overflow of the square.
  const double r = std::hypot(1, x.value);
  return chain(x, std::asinh(x.value), 1 / r, -x.value / r / r / r);
}
template <int N>
Jet<N> acosh(const Jet<N>& x) {
  // Two roots instead of one of x * x - 1: below -1 that would be a plain number, while this gives
  // NaN as it should for acosh.
  const double r = std::sqrt(x.value - 1) * std::sqrt(x.value + 1);
  return chain(x, std::acosh(x.value), 1 / r, -x.value / r / r / r);
}
template <int N>
Jet<N> atanh(const Jet<N>& x) {
  const double d = 1 / ((1 - x.value) * (1 + x.value));
  return chain(x, std::atanh(x.value), d, 2 * x.value * d * d);
}
template <int N>
Jet<N> erfc(const Jet<N>& x) {
  const double d = -2 / std::sqrt(M_PI) * std::exp(-x.value * x.value);
  // Far out d is 0; scaled() then gives 0 even for an infinite x.
  return chain(x, std::erfc(x.value), d, scaled(d, -2 * x.value));
}

// First and second derivative of the log of the gamma function.
double digamma(double x);
double trigamma(double x);

// log of the gamma function for x > 0; the platform's own lgamma writes a global sign.
inline double logGamma(double x) {
  // The sign is needed for the call alone: gamma is positive for x > 0.
  int sign;
  return lgamma_r(x, &sign);
}
template <int N>
Jet<N> logGamma(const Jet<N>& x) {
  return chain(x, logGamma(x.value), digamma(x.value), trigamma(x.value));
}

// With a base of 0 or less only whole exponents have a value, so the exponent has no slope there.
template <int N>
Jet<N> pow(const Jet<N>& a, const Jet<N>& b) {
  const double x = a.value, n = b.value;
  const auto isZero = [](double derivative) { return derivative == 0; };
  // An exponent without any derivatives is a constant, so the logarithm of the base isn't needed.
  const bool isFixed =
      std::all_of(b.first, b.first + N, isZero) && std::all_of(b.second, b.second + Jet<N>::PAIRS, isZero);
  // Squares skip the calls of std::pow: at 3 the results are 9, 6 and 2.
  if (isFixed && n == 2) return chain(a, x * x, 2 * x, 2);
  const double f = std::pow(x, n);
  // At x = 0 the power n - 1 is infinite for n = 0, and 0 times that would be NaN. The next line
  // guards n = 0 and n = 1 for the same reason.
  const double fx = n == 0 ? 0 : n * std::pow(x, n - 1);
  const double fxx = n == 0 || n == 1 ? 0 : n * (n - 1) * std::pow(x, n - 2);
  if (x <= 0 || isFixed) return chain(a, f, fx, fxx);
  const double l = std::log(x);
  // At 2^3 the slopes are 12 by the base and 8 * ln 2, about 5.55, by the exponent; the mixed one
  // is 4 * (1 + 3 * ln 2), about 12.3. The division by x is sound because x is above 0 here.
  return chain(a, b, f, fx, f * l, fxx, f / x * (1 + n * l), f * l * l);
}

}  // namespace karst::numerics
