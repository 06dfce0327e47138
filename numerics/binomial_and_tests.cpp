/*
 * Computes cumulative probabilities of the binomial, hypergeometric, chi-square, Student and F
 * distributions. The first two sum chances relative to the mode and pair the value with an offset
 * that tells how far out x lies. The other three use finite series that hold for whole degrees of
 * freedom, and blend the results of neighbouring whole numbers for fractional ones. They return a
 * negative value for degrees of freedom below 1 and switch to approximations for large ones before
 * any series runs.
 */
#include <algorithm>
#include <cmath>

#include "numerics/classic_probability.h"

namespace karst::numerics {

namespace {

// A fractional part this close to a whole number counts as none, which saves an evaluation.
constexpr double PART_TOLERANCE = 1e-8f;
constexpr double NORMAL_FREEDOM = 214748000;

// Chances relative to that of the mode, summed up to x; a part of the next one is taken for x between whole
// numbers.
struct RelativeSum {
  double i, sum = 1, below, next;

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
  // p = 1 makes the odds infinite: the mode is then n, and the first step down gives a term of 0.
  // p = 0 puts the mode at 0, so the loop that divides by the odds doesn't run.
  const double odds = p / (1 - p), mode = std::trunc(n * p);
  constexpr double cutoff = 1e-8f;
  RelativeSum s(x, mode);
  double term = 1;
  for (double k = mode, j = std::trunc(n + 1 - mode); k >= 1 && term > cutoff; k--, j++)
    s.add(k - 1, term *= k / (j * odds));
  term = 1;
  int steps = 10'000'000;
  for (double k = mode + 1; k <= n && term > cutoff && steps-- > 0; k++)
    s.add(k, term *= odds * (n - k + 1) / k);
  return s.upTo(x);
}

Saturated hypergeometricUpTo(double population, double defectives, double k, double x) {
  const double good = population - defectives;
  const double penalty = (k < 0 ? 100 * k - 0.5 : 0) + (population < k ? 100 * (population - k) - 0.5 : 0) +
                         (defectives < 0 ? 100 * defectives - 0.5 : 0) +
                         (defectives > population ? 100 * good - 10 : 0);
  if (penalty < 0) return {penalty, 0};
  // Where the value is flat at 0 or 1 the offset is positive; the added 1e-5 keeps it above 0 even
  // at x = defectives.
  if (x < 0) return {0, -x + 1e-5};
  if (x >= k) return {1, x - (k > 0 ? k * defectives / population : 0) + 1e-5};
  if (x >= defectives) return {1, x - defectives + 1e-5};

  constexpr double cutoff = 1e-13f;
  const double mode = std::trunc(k * (defectives / population));
  RelativeSum s(x, mode);
  const double room = good - k + mode;  // the support ends where no good items are left over
  double steps = room < mode ? std::trunc(room + 0.9999) : mode;
  double term = 1, lowest = mode;
  for (double j = mode; steps > 0 && term > cutoff; j--, steps--) {
    term *= j * (good - k + j) / ((k - j + 1) * (defectives - j + 1));
    s.add(lowest = j - 1, term);
  }
  if (x < lowest - 1) return {0, lowest - 1 - x};
  const double last = defectives < k ? std::trunc(defectives + 0.9999) : k;
  term = 1;
  for (double j = mode + 1; j <= last; j++) {
    // The remaining terms are too small to count, so the offset is how far x lies past j.
    if (term <= cutoff) return {s.upTo(x), std::max(0.0, x - j)};
    term *= (defectives - j + 1) * (k - j + 1) / (j * (good - k + j));
    s.add(j, term);
  }
  return {s.upTo(x), 0};
}

// Value between two whole degrees of freedom.
template <class F>
double interpolated(double freedom, F&& at) {
  // A freedom of 3.25 gives 0.75 * at(3) + 0.25 * at(4).
  const double whole = std::trunc(freedom), part = freedom - whole;
  if (part <= PART_TOLERANCE) return at(whole);
  if (1 - part <= PART_TOLERANCE) return at(whole + 1);
  return (1 - part) * at(whole) + part * at(whole + 1);
}

// Algorithm 299 of the Communications of the ACM: the upper tail in closed form for whole degrees of freedom.
double chiSquareUpTo(double freedom, double x) {
  if (x <= 0) return 0;
  // The variance is twice the degrees of freedom; from 5 standard deviations off the mean the
  // result is taken as 0 or 1.
  const double reach = 5 * std::sqrt(2 * freedom);
  if (x <= freedom - reach) return 0;
  if (x >= freedom + reach) return 1;
  const double a = x / 2;
  const bool big = x > 40, even = std::fmod(freedom, 2) == 0;
  const double y = even || (freedom >= 3 && !big) ? std::exp(-a) : 0;
  double upper = even ? y : 2 * normalProbability(-std::sqrt(x));
  if (freedom <= 2) return 1 - upper;

  // One step covers two degrees of freedom. With freedom = 4 and x = 4, a is 2 and the only added
  // term is 2, so upper = exp(-2) * (1 + 2) = 0.406 and the result is 0.594.
  const auto steps = static_cast<long>((freedom - 1) / 2);
  double z = even ? 1 : 0.5;
  // For large x a term is built from its logarithm, so that a huge power of a and a tiny exp(-a)
  // don't stand alone.
  if (big) {
    double e = even ? 0 : 0.5723649263381958;  // log of the root of pi
    const double c = std::log(a);
    for (long i = 0; i < steps; i++, z++) {
      e += std::log(z);
      upper += std::exp(c * z - a - e);
    }
  } else {
    double e = even ? 1 : 0.564189612865448 / std::sqrt(a), sum = 0;
    for (long i = 0; i < steps; i++, z++) sum += e *= a / z;
    upper += sum * y;
  }
  return 1 - upper;
}

// Abramowitz and Stegun 26.7.3 and 26.7.4.
double studentUpTo(double t, double freedom) {
  if (freedom >= 100000) return normalProbability(t);
  // z is the squared cosine of the angle whose tangent is a; the series below runs in powers of
  // it.
  const double a = std::fabs(t) / std::sqrt(static_cast<float>(freedom)), z = 1 / (1 + a * a);
  const bool even = std::fmod(freedom, 2) == 0;
  double outside, term;
  if (even) {
    term = a * std::sqrt(z);
    outside = 1 - term;
  } else {
    outside = 1 - 0.6366197723675813 * std::atan(a);
    term = 0.6366197723675813 * a * z;
    if (freedom > 1) outside -= term;
  }
  const double shift = even ? 1 : 0;
  for (int j = 1; j <= static_cast<int>((freedom - 2) / 2); j++)
    outside -= term *= z * (2 * j - shift) / (2 * j - shift + 1);
  // outside is the chance of both tails together, and rounding may push it a little below 0. For t
  // = 1 and freedom = 2 it is 0.423, and the result is 0.789.
  const double up = 1 - std::max(outside, 0.0) / 2;
  return t >= 0 ? up : 1 - up;
}

// The closed series of the four cases of even and odd degrees of freedom.
double fisherUpTo(double d1, double d2, double x) {
  const double w = x * d1 / d2, z = 1 / (1 + w);
  // The recurrence starts from 1 or 2 degrees of freedom on either side, whichever has the same
  // parity, where s has a simple closed form. Both loops then raise them by 2.
  const double a = std::fmod(d1, 2) == 0 ? 2 : 1, b = std::fmod(d2, 2) == 0 ? 2 : 1;
  double d, s;
  if (a == 1 && b == 1) {
    const double p = std::sqrt(w);
    d = 0.31830987334251404 * z / p;
    s = 0.6366197466850281 * std::atan(p);
  } else if (a == 1) {
    s = std::sqrt(z * w);
    d = 0.5 * s * z / w;
  } else if (b == 1) {
    d = 0.5 * z * std::sqrt(z);
    s = 1 - std::sqrt(z);
  } else {
    d = z * z;
    s = z * w;
  }
  const double y = 2 * w / z;
  // d2 has to be raised first, because the loop over d1 starts from the s and d of the full d2.
  // For d1 = 2, d2 = 4 and x = 1, w is 0.5 and z is 2/3, so s goes from 1/3 to (1/3 + 0.5) * 2/3 =
  // 0.556.
  for (double j = b + 2; j <= d2; j += 2) {
    d *= z * static_cast<float>(1 + a / (j - 2));
    s = a == 1 ? s + d * y / (j - 1) : (s + w) * z;
  }
  for (double i = a + 2, h = a + d2; i <= d1; i += 2, h += 2) {
    d *= z * w * h / (i - 2);
    s -= 2 / z * d / h;
  }
  return s;
}

}  // namespace

Saturated binomialProbability(double trials, double p, double x) {
  const double mean = trials * p, variance = (1 - p) * mean, away = std::fabs(x - mean);
  if (variance > 0 && mean + 5 * std::sqrt(variance) > 0x1p30) {
    const double z = (x - mean) / std::sqrt(variance);
    return {normalProbability(z), z};
  }
  // The offset stays 0 within two standard deviations of the mean. In the normal branch above it
  // is z, which keeps its sign.
  const double offset = away * away >= 4 * variance ? away : 0;
  const double whole = trials >= 0x1p30 ? trials : std::trunc(trials), part = trials - whole;
  const double low = binomialUpTo(whole, p, x);
  return {part > 0 ? part * binomialUpTo(whole + 1, p, x) + (1 - part) * low : low, offset};
}

Saturated hypergeometricProbability(double population, double defectives, double sample, double x) {
  if (sample > 2147483646) return {2147483646 - sample, 0};
  const double whole = std::trunc(sample);
  const Saturated low = hypergeometricUpTo(population, defectives, whole, x);
  if (whole == sample) return low;
  const Saturated high = hypergeometricUpTo(population, defectives, whole + 1, x);
  const auto part = static_cast<float>(sample - whole), rest = static_cast<float>(whole + 1 - sample);
  return {rest * low.value + part * high.value, rest * low.offset + part * high.offset};
}

double chiSquareProbability(double freedom, double x) {
  if (freedom < 1) return freedom - 1;
  if (freedom >= NORMAL_FREEDOM) return normalProbability((x - freedom) / std::sqrt(2 * freedom));
  return interpolated(freedom, [&](double whole) { return chiSquareUpTo(whole, x); });
}

double studentProbability(double x, double freedom) {
  if (freedom < 1) return freedom - 1;
  if (freedom >= NORMAL_FREEDOM) return normalProbability(x);
  return interpolated(freedom, [&](double whole) { return studentUpTo(x, whole); });
}

double fProbability(double freedom1, double freedom2, double x) {
  const double penalty = std::min(freedom1 - 1, 0.0) + std::min(freedom2 - 1, 0.0);
  if (penalty < 0) return penalty;
  if (x <= 0) return 0;
  if (freedom1 > 9999999 || freedom2 > 9999999) return x > 1;
  if (freedom1 >= 500 && freedom2 >= 500)
    return normalProbability((x - 1) / std::sqrt(2 / freedom1 + 2 / freedom2));
  // With far more freedom in the denominator, that part is nearly constant and freedom1 * x
  // follows a chi-square distribution. The next line turns the ratio over, hence freedom2 / x and
  // the complement.
  if (freedom2 >= 750 * freedom1) return chiSquareProbability(freedom1, freedom1 * x);
  if (freedom1 >= 750 * freedom2) return 1 - chiSquareProbability(freedom2, freedom2 / x);

  // Over the unit square of both degrees of freedom: two triangles.
  const double d1 = std::trunc(freedom1), d2 = std::trunc(freedom2);
  const auto part1 = static_cast<float>(freedom1 - d1), part2 = static_cast<float>(freedom2 - d2);
  const float both = part1 + part2;
  const auto at = [&](int up1, int up2) { return fisherUpTo(d1 + up1, d2 + up2, x); };
  // Degrees of 3.5 and 4.25 lie in the lower triangle and weight (3, 4) with 0.25, (4, 4) with 0.5
  // and (3, 5) with 0.25.
  if (both <= 1 - PART_TOLERANCE) {
    const float used1 = part1 > PART_TOLERANCE ? part1 : 0, used2 = part2 > PART_TOLERANCE ? part2 : 0;
    double value = at(0, 0) * (1 - used1 - used2);
    if (used1 > 0) value += at(1, 0) * used1;
    if (used2 > 0) value += at(0, 1) * used2;
    return value;
  }
  const double edge = (part1 * at(1, 0) + part2 * at(0, 1)) / both;
  // In the upper triangle, parts of 0.75 and 0.75 give half the weight to the corner (1, 1) and
  // half to the diagonal. Both triangles agree on the diagonal, so the result doesn't jump there.
  return both > 1 + PART_TOLERANCE ? at(1, 1) * (both - 1) + (2 - both) * edge : edge;
}

}  // namespace karst::numerics
