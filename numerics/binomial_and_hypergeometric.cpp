/*
 * Sums binomial and hypergeometric chances without factorials: the chance of the mode counts as 1,
 * its neighbours follow one from another by ratios, and dividing by the total turns the part up to
 * x into a probability. The public functions split a fractional number of trials or sample size
 * into the two whole numbers around it and weight their results. Arguments outside the domain come
 * back as a negative penalty instead of a probability.
 */
#include <algorithm>
#include <cmath>

#include "numerics/classic_probability.h"

namespace karst::numerics {

namespace {

// Chances relative to that of the mode, summed up to x; a part of the next one is taken for x between whole
// numbers.
struct RelativeSum {
  double i, sum = 1, below, next;

  // The mode's own 1 is in the sum from the start, so it is entered here in below or next as well;
  // the loops add only its neighbours.
  RelativeSum(double x, double mode) : i(std::trunc(x)), below(mode <= i), next(i + 1 == mode) {}
  void add(double k, double term) {
    sum += term;
    if (k <= i) below += term;
    if (k == i + 1) next = term;
  }
  double upTo(double x) const { return (below + next * (x - i)) / sum; }
};

double binomialUpTo(double n, double p, double x) {
  const double penalty =
      (n < 0 ? 100 * n - 0.5 : 0) + (p < 0 ? 100 * p - 0.5 : 0) - (p > 1 ? 100 * p + 0.5 : 0);
  if (penalty < 0) return penalty;
  if (x < 0) return 0;
  if (x >= n) return 1;
  const double odds = p / (1 - p), mode = std::trunc(n * p);
  constexpr double cutoff = 1e-8f;
  RelativeSum s(x, mode);
  double term = 1;
  // For n = 4 and p = 0.5 the mode is 2 and the terms down are 2/3 and 1/6, those up the same; x =
  // 1 gives (5/6) / (16/6) = 5/16.
  for (double k = mode, j = std::trunc(n + 1 - mode); k >= 1 && term > cutoff; k--, j++)
    s.add(k - 1, term *= k / (j * odds));
  term = 1;
  int steps = 10'000'000;
  for (double k = mode + 1; k <= n && term > cutoff && steps-- > 0; k++)
    s.add(k, term *= odds * (n - k + 1) / k);
  return s.upTo(x);
}

double hypergeometricUpTo(double population, double defectives, double k, double x) {
  const double good = population - defectives;
  const double penalty = (k < 0 ? 100 * k - 0.5 : 0) + (population < k ? 100 * (population - k) - 0.5 : 0) +
                         (defectives < 0 ? 100 * defectives - 0.5 : 0) +
                         (defectives > population ? 100 * good - 10 : 0);
  if (penalty < 0) return penalty;
  if (x < 0) return 0;
  if (x >= k || x >= defectives) return 1;

  constexpr double cutoff = 1e-13f;
  const double mode = std::trunc(k * (defectives / population));
  RelativeSum s(x, mode);
  // Population 10, defectives 8 and k = 6 give mode 4 and room 2 - 6 + 4 = 0: the sample already
  // takes both good items, so no step down is made.
  const double room = good - k + mode;  // the support ends where no good items are left over
  double steps = room < mode ? std::trunc(room + 0.9999) : mode;
  double term = 1, lowest = mode;
  for (double j = mode; steps > 0 && term > cutoff; j--, steps--) {
    term *= j * (good - k + j) / ((k - j + 1) * (defectives - j + 1));
    s.add(lowest = j - 1, term);
  }
  // Between lowest - 1 and lowest a part of the lowest term still counts, hence the 1.
  if (x < lowest - 1) return 0;
  const double last = defectives < k ? std::trunc(defectives + 0.9999) : k;
  term = 1;
  for (double j = mode + 1; j <= last; j++) {
    if (term <= cutoff) return s.upTo(x);
    term *= (defectives - j + 1) * (k - j + 1) / (j * (good - k + j));
    s.add(j, term);
  }
  return s.upTo(x);
}

}  // namespace

double binomialProbability(double trials, double p, double x) {
  const double mean = trials * p, variance = (1 - p) * mean;
  if (variance > 0 && mean + 5 * std::sqrt(variance) > 0x1p30)
    return normalProbability((x - mean) / std::sqrt(variance));
  const double whole = trials >= 0x1p30 ? trials : std::trunc(trials), part = trials - whole;
  const double low = binomialUpTo(whole, p, x);
  return part > 0 ? part * binomialUpTo(whole + 1, p, x) + (1 - part) * low : low;
}

double hypergeometricProbability(double population, double defectives, double sample, double x) {
  if (sample > 2147483646) return 2147483646 - sample;
  const double whole = std::trunc(sample);
  const double low = hypergeometricUpTo(population, defectives, whole, x);
  if (whole == sample) return low;
  const double high = hypergeometricUpTo(population, defectives, whole + 1, x);
  const auto part = static_cast<float>(sample - whole), rest = static_cast<float>(whole + 1 - sample);
  return rest * low + part * high;
}

}  // namespace karst::numerics
