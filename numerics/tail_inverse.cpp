/*
 * Finds the positive point at which a monotone probability reaches a given size. It brackets the
 * logarithm of the point by doubling steps from 0, then lets Boost's TOMS 748 solver narrow the
 * bracket.
 */
#include "numerics/tail_inverse.h"

#include <boost/math/tools/toms748_solve.hpp>
#include <cmath>

namespace karst::numerics {

// Points and probabilities are compared by their logarithms: both may lie anywhere between 1e-300 and 1e300.
double pointOfTail(const std::function<double(double)>& probability, double size, bool rising) {
  // exp of these limits stays just within the range of positive doubles.
  constexpr double least = -745, most = 709;
  const double wanted = std::log(size);
  const auto miss = [&](double logX) {
    const double apart = std::log(std::fmax(probability(std::exp(logX)), 5e-324)) - wanted;
    // The sign is turned for a falling probability, so that miss rises either way and one search
    // serves both.
    return rising ? apart : -apart;
  };
  if (size <= 0) return rising ? 0 : INFINITY;

  double low = 0, high = 0, atLow = miss(0), atHigh = atLow;
  for (double step = 1; atLow > 0; step *= 2) {
    if (low <= least) return 0;
    // The old low end becomes the high end: a root at -5 is passed by -1, -3 and -7 and left
    // between -7 and -3.
    high = low;
    atHigh = atLow;
    atLow = miss(low = std::fmax(low - step, least));
  }
  for (double step = 1; atHigh < 0; step *= 2) {
    if (high >= most) return INFINITY;
    low = high;
    atLow = atHigh;
    atHigh = miss(high = std::fmin(high + step, most));
  }
  if (atLow == 0) return std::exp(low);
  if (atHigh == 0) return std::exp(high);
  std::uintmax_t steps = 200;
  const auto close = [](double a, double b) {
    return b - a < 1e-16 * std::fmax(1, std::fabs(a)) || b <= std::nextafter(a, b);
  };
  const auto root = boost::math::tools::toms748_solve(miss, low, high, atLow, atHigh, close, steps);
  return std::exp((root.first + root.second) / 2);
}

}  // namespace karst::numerics
