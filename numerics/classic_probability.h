#pragma once

#include "numerics/jet.h"

// The probability and queueing functions with series and approximations of their own. Arguments outside the
// domain give a penalty below 0 that grows with the distance; counts between whole numbers are interpolated.
namespace karst::numerics {

struct PoissonValues {
  double cumulative = 0;
  double loss = 0;  // E[max(X - x, 0)]
};

// Standard normal cumulative probability (Abramowitz and Stegun 26.2.17).
template <class T>
T normalProbability(const T& x) {
  const T a = std::fabs(plain(x)) < 8 ? T(fabs(x)) : T(8.0);
  const T t = 1.0 / (1.0 + 0.2316419 * a);
  const T tail = 0.3989422803 * exp(-(a * a) / 2.0) * t *
                 (0.31938153 + t * (-0.356563782 + t * (1.781477937 + t * (-1.821255978 + t * 1.330274429))));
  const T p = plain(tail) > 0.5 ? T(0.5) : T(1.0 - tail);
  if (plain(x) == 0) return p + (0.5 - plain(p));  // one half exactly, with the slope of the series
  return plain(x) >= 0 ? p : T(1.0 - p);
}

// Expected excess of a standard normal variable over z.
template <class T>
T standardNormalLoss(const T& z) {
  return 0.3989422803 * exp(-(z * z) / 2.0) - z * (1.0 - normalProbability(z));
}

// Logarithm of the gamma function by Stirling's series, for x above SMALLEST_GAMMA.
constexpr double SMALLEST_GAMMA = 8e-8;
constexpr double LARGEST_LOG_GAMMA = 16.635549545288086;  // its value there, and below
template <class T>
T lnGamma(const T& x) {
  T y = plain(x) < 1e31 ? x : T(1e31), product = 1.0;
  if (plain(y) < 7) {
    for (; plain(y) < 7; y = y + 1.0) product = product * y;
  }
  const T z = (1.0 / y) * (1.0 / y);
  return (y - 0.5) * log(y) + 0.918938533204673 - y - log(product) +
         (((-0.000595238095238 * z + 0.000793650793651) * z - 0.002777777777778) * z + 0.083333333333333) / y;
}

PoissonValues poissonProbability(double mean, double x);
double probabilityOfLoss(double load, double servers);   // Erlang's loss probability
double probabilityOfDelay(double load, double servers);  // Erlang's delay probability
double binomialProbability(double trials, double p, double x);
double hypergeometricProbability(double population, double defectives, double sample, double x);
// Expected number in a finite-source queue.
double finiteSourceQueue(double servers, double sources, double load);

}  // namespace karst::numerics
