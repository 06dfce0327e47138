/*
 * Computes point and cumulative probabilities for distributions over whole numbers. Most of the
 * work goes to Boost's incomplete beta and gamma functions, whose derivatives are point
 * probabilities up to a simple factor. The hypergeometric and beta-binomial cumulative values are
 * instead summed from the chance at k, each further chance following from its neighbour by a
 * ratio. The logarithmic distribution subtracts a tail sum from 1.
 */
#include "numerics/discrete_distributions.h"

#include <boost/math/special_functions/beta.hpp>
#include <boost/math/special_functions/expint.hpp>
#include <boost/math/special_functions/gamma.hpp>

#include "numerics/continuous_distributions.h"

namespace karst::numerics {

namespace {

using boost::math::ibeta_derivative;

constexpr double MOST_ITEMS = 2147483640;
constexpr double MOST_TRIALS = 1e7;  // beta-binomial chances are summed one by one

// The beta derivative holds 1 / B(k + 1, n - k + 1), which is n + 1 times the binomial
// coefficient, hence the division. For n = 2, k = 1, p = 0.5 it is 1.5, and 1.5 / 3 = 0.5.
double binomialChance(double n, double p, double k) {
  if (p <= 0) return k == 0;
  if (p >= 1) return k == n;
  return ibeta_derivative(k + 1, n - k + 1, p, Quiet()) / (n + 1);
}

// Cumulative chance at k, summed away from the mean. ratio(j) is chance(j - 1) / chance(j).
template <class Ratio>
double summedUpTo(double k, double least, double most, double mean, double chance, bool peaked, Ratio ratio) {
  double sum = 0, term = chance;
  if (k <= mean) {
    // Multiplying by ratio(j) steps from chance(j) down to chance(j - 1). Stopping early is right
    // only for a single peak; otherwise the chances may rise again towards the end.
    for (double j = k; j >= least && !(peaked && term < 1e-18 * sum); term *= ratio(j), j--) sum += term;
    return std::fmin(sum, 1);
  }
  // Above the mean the terms after k are summed and taken from 1, so k itself must not be among
  // them.
  for (double j = k + 1; j <= most && !(peaked && term < 1e-18 * sum); j++) sum += term /= ratio(j);
  return std::fmax(0, 1 - sum);
}

// Sum of exp(-q j) / j over j > k: term by term as far as that is short, then Euler and Maclaurin's formula.
double logarithmicTail(double q, double k) {
  double sum = 0, j = k + 1;
  const auto term = [&](double at) { return std::exp(-q * at) / at; };
  // Each term is at most exp(-0.5), about 0.61, times the one before, so few are needed. A first
  // term that underflows to 0 ends the loop at once.
  if (q > 0.5) {
    for (double t = term(j); t > 1e-18 * sum; t = term(++j)) sum += t;
    return sum;
  }
  // The correction terms below shrink with powers of 1 / j, so j must be large enough before they
  // are used.
  for (; j < 20; j++) sum += term(j);
  sum += boost::math::expint(1, q * j, Quiet()) + term(j) / 2;
  // -g'(j) / 12 + g'''(j) / 720 - ..., where g has the nth derivative (-1)^n n! / j^(n+1) exp(-qj) sum (qj)^m
  // / m!
  constexpr double factors[] = {1. / 12, -1. / 720, 1. / 30240, -1. / 1209600, 1. / 47900160};
  for (int i = 0; i < 5; i++) {
    const int n = 2 * i + 1;
    double part = 1, parts = 1, factorial = 1;
    for (int m = 1; m <= n; m++) {
      parts += part *= q * j / m;
      factorial *= m;
    }
    sum += factors[i] * factorial * parts * term(j) / std::pow(j, n);
  }
  return sum;
}

}  // namespace

bool Binomial::valid(const double* p) {
  return p[0] == std::floor(p[0]) && p[0] <= LARGEST_BETA_SHAPE;
}
double Binomial::density(const double* p, double k) {
  return binomialChance(p[0], p[1], k);
}
double Binomial::cumulative(const double* p, double k) {
  // At k = n the second beta shape would be 0, so that case is answered beforehand.
  return k >= p[0] ? 1 : boost::math::ibetac(k + 1, p[0] - k, p[1], Quiet());
}

bool NegativeBinomial::valid(const double* p) {
  return p[0] <= LARGEST_BETA_SHAPE;
}
double NegativeBinomial::density(const double* p, double k) {
  return p[1] / (p[0] + k) * ibeta_derivative(p[0], k + 1, p[1], Quiet());
}
double NegativeBinomial::cumulative(const double* p, double k) {
  return boost::math::ibeta(p[0], k + 1, p[1], Quiet());
}

double Geometric::density(const double* p, double k) {
  // With p[0] = 1 the product would be 0 times minus infinity, so k = 0 stands apart.
  return k == 0 ? p[0] : p[0] * std::exp(k * std::log1p(-p[0]));
}
double Geometric::cumulative(const double* p, double k) {
  // expm1 and log1p keep tiny chances: for p[0] = 1e-20 and k = 0 the result is 1e-20, where 1 -
  // (1 - p) would round to 0.
  return -std::expm1((k + 1) * std::log1p(-p[0]));
}

double Poisson::density(const double* p, double k) {
  return boost::math::gamma_p_derivative(k + 1, p[0], Quiet());
}
double Poisson::cumulative(const double* p, double k) {
  return boost::math::gamma_q(k + 1, p[0], Quiet());
}

double Logarithmic::density(const double* p, double k) {
  return -std::exp(k * std::log(p[0])) / (k * std::log1p(-p[0]));
}
double Logarithmic::cumulative(const double* p, double k) {
  return std::fmax(0, 1 + logarithmicTail(-std::log(p[0]), k) / std::log1p(-p[0]));
}

bool Hypergeometric::valid(const double* p) {
  for (int i = 0; i < 3; i++) {
    if (p[i] != std::floor(p[i]) || p[i] > p[0]) return false;
  }
  return p[0] <= MOST_ITEMS;
}
double Hypergeometric::density(const double* p, double k) {
  // This also covers p[2] = 0 and p[2] = p[0], so the share below lies strictly between 0 and 1.
  if (least(p) == most(p)) return 1;
  const double share = p[2] / p[0];
  // The powers of share cancel, leaving only binomial coefficients: for p = {5, 2, 2} and k = 1
  // that is 2 * 3 / 10 = 0.6.
  return binomialChance(p[1], share, k) * binomialChance(p[0] - p[1], share, p[2] - k) /
         binomialChance(p[0], share, p[2]);
}
double Hypergeometric::cumulative(const double* p, double k) {
  return summedUpTo(k, least(p), most(p), p[2] * (p[1] / p[0]), density(p, k), true, [&](double j) {
    return j * (p[0] - p[1] - p[2] + j) / ((p[1] - j + 1) * (p[2] - j + 1));
  });
}

bool BetaBinomial::valid(const double* p) {
  return p[0] == std::floor(p[0]) && p[0] <= MOST_TRIALS && p[1] > 0 && p[2] > 0;
}
// Three beta densities at one point: what they have in common cancels, and no factor overflows.
double BetaBinomial::density(const double* p, double k) {
  // `at` is the mean of the beta density in the divisor, which keeps the point where that density
  // has weight. For n = 1, a = b = 1, k = 0 it is 1/3, and the result is 2/3 * 1 / (4/3) = 0.5.
  const double n = p[0], a = p[1], b = p[2], at = (k + a) / (n + a + b);
  return ibeta_derivative(k + 1, n - k + 1, at, Quiet()) / (n + 1) * ibeta_derivative(a, b, at, Quiet()) /
         ibeta_derivative(k + a, n - k + b, at, Quiet());
}
double BetaBinomial::cumulative(const double* p, double k) {
  const double n = p[0], a = p[1], b = p[2];
  // With a shape below 1 the chances can pile up at an end, so the sum must run all the way;
  // MOST_TRIALS bounds its length.
  return summedUpTo(k, 0, n, n * (a / (a + b)), density(p, k), a >= 1 && b >= 1,
                    [&](double j) { return j * (n - j + b) / ((n - j + 1) * (j - 1 + a)); });
}

}  // namespace karst::numerics
