/*
 * Evaluates density, distribution function and inverse of symmetric stable distributions by
 * integrating the characteristic function along a ray in the complex plane. Exponents 1 and 2 go
 * to the Cauchy and normal formulas. The inverse hands the tail integrals to a root finder,
 * choosing the one that stays accurate near the wanted probability.
 */
#include "numerics/stable_distribution.h"

#include <cmath>
#include <complex>

#include "numerics/continuous_distributions.h"

namespace karst::numerics {

namespace {

using Complex = std::complex<double>;

Complex expm1(const Complex& z) {
  const double half = std::sin(z.imag() / 2);
  // The real part uses cos(y) - 1 = -2 sin(y / 2)^2, so that nothing cancels near z = 0.
  return {std::expm1(z.real()) * std::cos(z.imag()) - 2 * half * half,
          std::exp(z.real()) * std::sin(z.imag())};
}

// Integral of f(t) dt / t along a ray on which both exp(ixt) and exp(-t^a) die out, by equal steps of log
// |t|.
template <class F>
Complex alongRay(double a, double x, F f) {
  // exp(-t^a) fades only at angles below pi / (2a), and exp(ixt) only above 0. The ray keeps a
  // distance of room from both limits, and the step makes the error of the equal-step sum about
  // exp(-40).
  const double angle = std::fmin(M_PI / 3 / a, 1.0);
  const double room = std::fmin(M_PI / 2 / a - angle, angle);
  const double step = 2 * M_PI * room / 40;
  const Complex turn = std::polar(1.0, angle), turnedPower = std::polar(1.0, a * angle);
  const double start = x > 1 ? -std::log(x) : 0;
  Complex sum = 0;
  double size = 0;
  for (int direction : {1, -1}) {
    // Twenty negligible terms in a row are required, since a single one may be small by chance of
    // its phase.
    int faint = 0;
    for (double i = direction > 0 ? 0 : 1; faint < 20 && i * step < 80 / a + 800; i++) {
      const double y = start + direction * i * step, s = std::exp(y);
      const Complex term = f(s * turn, Complex(0, x) * s * turn, -std::exp(a * y) * turnedPower);
      sum += term;
      size += std::abs(term);
      faint = std::abs(term) <= 1e-18 * size ? faint + 1 : 0;
    }
  }
  return sum * step;
}

// P(X > x) and P(0 < X < x) for x > 0; each is exact to the last digits where it is small.
double upperTail(double a, double x) {
  // Subtracting 1 from the fading factor takes out the constant one half, so a small tail is not a
  // difference of large numbers.
  return -alongRay(a, x, [](Complex, Complex wave, Complex fade) { return std::exp(wave) * expm1(fade); })
              .imag() /
         M_PI;
}
double fromMiddle(double a, double x) {
  // Here the wave loses its 1, which has no imaginary part in the integral, and the result goes to
  // 0 with x.
  return alongRay(a, x, [](Complex, Complex wave, Complex fade) { return expm1(wave) * std::exp(fade); })
             .imag() /
         M_PI;
}

// exp(-t^2) belongs to the normal distribution of variance 2, hence the deviation of sqrt(2).
constexpr double NORMAL[] = {0, M_SQRT2}, CAUCHY[] = {0, 1};

}  // namespace

double SymmetricStable::density(const double* p, double x) {
  const double a = p[0], size = std::fabs(x);
  if (a == 2) return Normal::density(NORMAL, x);
  if (a == 1) return Cauchy::density(CAUCHY, x);
  if (size == 0) return std::tgamma(1 + 1 / a) / M_PI;
  if (std::isinf(size)) return 0;
  if (size < 1)
    return alongRay(a, size, [](Complex t, Complex w, Complex f) { return t * std::exp(w + f); }).real() /
           M_PI;
  // The 1 taken off adds nothing to the real part, because the integral of exp(ixt) alone is i /
  // x.
  return alongRay(a, size, [](Complex t, Complex w, Complex f) { return t * std::exp(w) * expm1(f); })
             .real() /
         M_PI;
}

double SymmetricStable::cumulative(const double* p, double x) {
  if (p[0] == 2) return Normal::cumulative(NORMAL, x);
  if (p[0] == 1) return Cauchy::cumulative(CAUCHY, x);
  if (x == 0) return 0.5;
  if (std::isinf(x)) return x > 0;
  const double tail = upperTail(p[0], std::fabs(x));
  return x > 0 ? 1 - tail : tail;
}

double SymmetricStable::inverse(const double* p, double u) {
  const double a = p[0];
  if (a == 2) return Normal::inverse(NORMAL, u);
  if (a == 1) return Cauchy::inverse(CAUCHY, u);
  const double tail = std::fmin(u, 1 - u);
  if (tail == 0.5) return 0;
  // u = 0.9 solves upperTail = 0.1; u = 0.4 solves fromMiddle = 0.1 and gets the minus sign.
  const double x = tail < 0.25 ? pointOfTail([a](double x) { return upperTail(a, x); }, tail, false)
                               : pointOfTail([a](double x) { return fromMiddle(a, x); }, 0.5 - tail, true);
  return u < 0.5 ? -x : x;
}

}  // namespace karst::numerics
