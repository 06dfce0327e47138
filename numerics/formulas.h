#pragma once

#include "numerics/classic_probability.h"
#include "numerics/jet.h"
#include "numerics/rounding.h"

// Formulas of the table, for any number type, so that their derivatives are exact.
namespace karst::numerics {

constexpr double LARGEST_VALUE = 1e307;
constexpr double LOG_INFINITY = 706.893623549172;
constexpr double TINY = 1e-30;

// The value from another source, the derivatives from x.
inline double withValue(double, double value) {
  return value;
}
template <int N>
Jet<N> withValue(Jet<N> x, double value) {
  x.value = value;
  return x;
}

// Whether a^b, a above 0, leaves the range 1e-307 to 1e307.
inline bool leavesRange(double a, double b) {
  if (!(std::fabs(b) > 1)) return false;
  const double v = a < 1 ? 1 / a : a, w = std::fabs(b) / LOG_INFINITY;
  return (v / 4 + 1) * w > 1 && std::log(v) * w > 1;
}

template <class T>
T power(const T& a, const T& b) {
  if (plain(a) != 0 && leavesRange(std::fabs(plain(a)), plain(b))) return 0.0;
  if constexpr (std::is_same_v<T, double>)
    if (b == 2) return a * a;  // the power of most models, many times faster
  return pow(a, b);
}

// A smooth function f(x) / x^0 whose closed form loses its digits near 0, from its Taylor coefficients there.
template <class T, class Coefficient, class Closed>
T smoothAtZero(const T& x, double radius, Coefficient coefficient, Closed closed) {
  double f = 0, df = 0, ddf = 0;
  const double at = plain(x);
  if (std::fabs(at) >= radius) {
    closed(at, f, df, ddf);
  } else {
    for (int k = 30; k >= 0; k--) {
      ddf = ddf * at + 2 * df;
      df = df * at + f;
      f = f * at + coefficient(k);
    }
  }
  if constexpr (std::is_same_v<T, double>)
    return f;
  else
    return chain(x, f, df, ddf);
}

inline double reciprocalFactorial(int n) {
  return 1 / std::tgamma(n + 1.0);
}

// (1 - e^-x) / x, log(1 + x) / x and sinh(x) / x.
template <class T>
T decayRatio(const T& x) {
  return smoothAtZero(
      x, 0.5, [](int k) { return (k % 2 ? -1 : 1) * reciprocalFactorial(k + 1); },
      [](double u, double& f, double& df, double& ddf) {
        f = -std::expm1(-u) / u;
        df = (std::exp(-u) - f) / u;
        ddf = (-std::exp(-u) - 2 * df) / u;
      });
}
template <class T>
T logRatio(const T& x) {
  return smoothAtZero(
      x, 0.2, [](int k) { return (k % 2 ? -1. : 1.) / (k + 1); },
      [](double r, double& f, double& df, double& ddf) {
        f = std::log1p(r) / r;
        df = (1 / (1 + r) - f) / r;
        ddf = (-1 / (1 + r) / (1 + r) - 2 * df) / r;
      });
}
template <class T>
T sinhRatio(const T& x) {
  return smoothAtZero(
      x, 0.5, [](int k) { return k % 2 ? 0 : reciprocalFactorial(k + 1); },
      [](double h, double& f, double& df, double& ddf) {
        f = std::sinh(h) / h;
        df = (std::cosh(h) - f) / h;
        ddf = (std::sinh(h) - 2 * df) / h;
      });
}

// Present value of n payments of 1 at interest r: (1 - (1 + r)^-n) / r.
template <class T>
T annuity(const T& r, const T& n) {
  return n * logRatio(r) * decayRatio(T(n * log1p(r)));
}

// (a - b) / ln(a / b), for a and b above 0.
template <class T>
T logMean(const T& a, const T& b) {
  return sqrt(a) * sqrt(b) * sinhRatio(T((log(a) - log(b)) / 2.0));
}

// x less whole turns of y, where the remainder is known.
template <class T>
T remainder(const T& x, const T& y, double rest) {
  return withValue(T(x - y * std::round((plain(x) - rest) / plain(y))), rest);
}

// Algorithm AS 70 of Applied Statistics.
template <class T>
T normalInverse(const T& p) {
  const bool low = plain(p) < 0.5;
  const T q = plain(p) <= 0.5 ? p : T(1.0 - p);
  if (plain(q) <= 1e-18) return low ? -1e30 : 1e30;
  const T y = sqrt(-2.0 * log(q));
  const T top =
      (((-4.53642210148e-05 * y - 0.0204231210245) * y - 0.342242088547) * y - 1.0) * y - 0.322232431088;
  const T bottom = (((0.0038560700634 * y + 0.10353775285) * y + 0.531103462366) * y + 0.588581570495) * y +
                   0.099348462606;
  const T z = y + top / bottom;
  return low ? T(-z) : z;
}

}  // namespace karst::numerics
