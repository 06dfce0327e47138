/*
 * Checks densities, cumulative probabilities and inverses, which are looked up by operation code.
 * Boost serves as the outside reference for many distributions; others are tested by their own
 * consistency, by adding up densities or by series. Tolerances are mostly relative, so that tiny
 * tail probabilities are held to as many digits as those in the middle. Refusals of bad arguments
 * come last.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <boost/math/distributions.hpp>
#include <cmath>
#include <functional>
#include <vector>

#include "numerics/functions.h"

namespace karst {

namespace {

namespace bm = boost::math;

// Density, cumulative probability and inverse by their operation codes.
double at(int operation, std::vector<double> args, double x) {
  // The point, or the probability for an inverse, goes after the parameters; args is a copy, so
  // the caller's list stays as it is.
  args.push_back(x);
  const NumericResult r = findByOperation(operation)->value(args.data(), static_cast<int>(args.size()));
  EXPECT_TRUE(r.ok()) << operation << " at " << x;
  return r.value;
}

struct Reference {
  const char* name;
  // Mind the order: the inverse stands before the cumulative probability, and swapped codes would
  // still compile.
  int density, inverse, cumulative;
  std::vector<double> parameters;
  std::function<double(double)> pdf, cdf;
  std::vector<double> points;
};

// Hides the type of the Boost distribution behind two functions, so that different distributions
// fit in one array. The lambdas hold d by value because they outlive this call.
template <class D>
Reference reference(const char* name, int density, int inverse, int cumulative,
                    std::vector<double> parameters, D d, std::vector<double> points) {
  return {name,
          density,
          inverse,
          cumulative,
          std::move(parameters),
          [d](double x) { return bm::pdf(d, x); },
          [d](double x) { return bm::cdf(d, x); },
          std::move(points)};
}

void expectNear(double value, double expected, const char* name, double x) {
  // An expected 0 leaves no tolerance at all and has to be met exactly.
  EXPECT_NEAR(value, expected, 1e-12 * std::fabs(expected)) << name << " at " << x;
}

}  // namespace

TEST(Distributions, AgreeWithAnotherSourceInTheMiddleAndInTheTails) {
  // Parameters may be in another order than in Boost: the triangular one takes lower, upper, mode
  // here but lower, mode, upper there, and Pareto has shape and scale exchanged.
  const Reference all[] = {
      reference("beta", 171, 193, 215, {2, 3.5}, bm::beta_distribution<>(2, 3.5), {1e-9, 0.2, 0.7, 0.999}),
      reference("Cauchy", 172, 194, 216, {1, 2}, bm::cauchy(1, 2), {-1e9, -3, 1, 4, 1e3}),
      reference("chi-square", 173, 195, 217, {5}, bm::chi_squared(5), {1e-6, 4, 60}),
      reference("exponential", 174, 196, 218, {2}, bm::exponential(2), {1e-9, 0.4, 15}),
      reference("F", 175, 197, 219, {3, 5}, bm::fisher_f(3, 5), {1e-6, 2, 1e3}),
      reference("gamma", 176, 198, 220, {0.5, 3}, bm::gamma_distribution<>(0.5, 3), {1e-12, 2, 90}),
      reference("Gumbel", 177, 199, 221, {1, 2}, bm::extreme_value(1, 2), {-9, 1, 30}),
      reference("Laplace", 178, 200, 222, {1, 2}, bm::laplace(1, 2), {-80, 0.5, 1.5, 40}),
      reference("logistic", 179, 201, 223, {1, 2}, bm::logistic(1, 2), {-200, 0.9, 1.1, 40}),
      reference("lognormal", 180, 202, 224, {0.5, 1.2}, bm::lognormal(0.5, 1.2), {1e-9, 1.6, 1e4}),
      reference("normal", 181, 203, 225, {1, 2}, bm::normal(1, 2), {-60, -5, 1, 7}),
      reference("Pareto", 182, 204, 226, {2, 3}, bm::pareto(3, 2), {3.1, 5, 1e6}),
      reference("Student t", 183, 205, 227, {4}, bm::students_t(4), {-1e4, -0.3, 2, 50}),
      reference("triangular", 184, 206, 228, {1, 5, 2}, bm::triangular(1, 2, 5), {1.001, 1.9, 3, 4.999}),
      reference("uniform", 185, 207, 229, {1, 5}, bm::uniform(1, 5), {1.001, 4}),
      reference("Weibull", 186, 208, 230, {1.5, 2}, bm::weibull(1.5, 2), {1e-6, 2, 20}),
      reference("binomial", 187, 209, 231, {40, 0.3}, bm::binomial(40, 0.3), {0, 5, 12, 39}),
      reference("geometric", 188, 210, 232, {0.2}, bm::geometric(0.2), {0, 3, 90}),
      reference("hypergeometric", 189, 211, 233, {50, 10, 8}, bm::hypergeometric(10, 8, 50), {0, 2, 7}),
      reference("negative binomial", 191, 213, 235, {2.5, 0.3}, bm::negative_binomial(2.5, 0.3), {0, 5, 70}),
      reference("Poisson", 192, 214, 236, {6.5}, bm::poisson(6.5), {0, 6, 40}),
  };
  for (const Reference& d : all) {
    for (double x : d.points) {
      const double p = d.cdf(x);
      expectNear(at(d.density, d.parameters, x), d.pdf(x), d.name, x);
      expectNear(at(d.cumulative, d.parameters, x), p, d.name, x);
      // Close to 1 the probability has too few digits to tell the point.
      if (p < 0.999) {
        // For distributions over whole numbers this asks for a little slack in the inverse: if p
        // from Boost were a last digit above the library's own sum, a strict search would give x +
        // 1.
        EXPECT_NEAR(at(d.inverse, d.parameters, p), x, 1e-11 * std::max(1.0, std::fabs(x))) << d.name;
      }
    }
  }
}

TEST(Distributions, InversesGiveBackTheProbability) {
  const struct {
    int inverse, cumulative;
    std::vector<double> parameters;
  } smooth[] = {{193, 215, {0.3, 0.4}}, {193, 215, {900, 20}}, {194, 216, {0, 1}},      {195, 217, {0.7}},
                {196, 218, {1e-9}},     {197, 219, {80, 2}},   {198, 220, {1e5, 3}},    {199, 221, {0, 1}},
                {200, 222, {0, 1}},     {201, 223, {0, 1}},    {202, 224, {1, 0.2}},    {203, 225, {0, 1}},
                {204, 226, {1.5, 1}},   {205, 227, {1.2}},     {206, 228, {0, 1, 0.9}}, {208, 230, {0.8, 1}},
                {241, 242, {0.6}},      {241, 242, {1.3}}};
  for (const auto& d : smooth) {
    for (double p : {1e-30, 1e-6, 0.1, 0.4999, 0.5, 0.7, 0.99, 1 - 1e-9}) {
      const double x = at(d.inverse, d.parameters, p);
      // As near as the point has digits.
      const double digit = 1e-15 * std::fabs(x);
      // Where the curve is steep, the last digits of x move the probability by more than 1e-11, so
      // the test asks that p lies between the values just below and just above x.
      EXPECT_LE(at(d.cumulative, d.parameters, x - digit), p * (1 + 1e-11))
          << d.inverse << ", " << d.parameters[0];
      EXPECT_GE(at(d.cumulative, d.parameters, x + digit), p * (1 - 1e-11))
          << d.inverse << ", " << d.parameters[0];
    }
    // A probability of 1 has to give a point too, and one where the curve has fully reached 1.
    EXPECT_EQ(at(d.cumulative, d.parameters, at(d.inverse, d.parameters, 1)), 1) << d.inverse;
  }

  // Over whole numbers: the least one that reaches the probability.
  const struct {
    int inverse, cumulative;
    std::vector<double> parameters;
  } whole[] = {{209, 231, {1000, 0.01}}, {210, 232, {1e-6}}, {211, 233, {1e6, 4e5, 1e5}}, {212, 234, {0.99}},
               {213, 235, {3.5, 0.01}},  {214, 236, {1e6}},  {238, 239, {500, 0.4, 0.7}}};
  for (const auto& d : whole) {
    for (double p : {1e-9, 0.2, 0.5, 0.999}) {
      const double k = at(d.inverse, d.parameters, p);
      // The tiny allowance accepts a k whose sum misses p by rounding alone.
      EXPECT_GE(at(d.cumulative, d.parameters, k), p * (1 - 1e-14)) << d.inverse;
      // Below 0 there is no whole number to test, so k = 0 passes with the first check.
      if (k >= 1) {
        EXPECT_LT(at(d.cumulative, d.parameters, k - 1), p) << d.inverse;
      }
    }
  }
}

TEST(Distributions, ChancesAddUp) {
  const struct {
    int density, cumulative;
    std::vector<double> parameters;
    // The smallest value with a chance above 0. Drawing 30 of 60 with 45 marked leaves 45 + 30 -
    // 60 = 15 marked ones at least.
    int least;
  } cases[] = {{190, 234, {0.999}, 1},
               {190, 234, {0.3}, 1},
               {189, 233, {60, 45, 30}, 15},
               {237, 239, {90, 0.4, 2.5}, 0}};
  for (const auto& d : cases) {
    double sum = 0;
    // Thirty terms may run past the last possible value, as with 30 marked in that draw; the
    // densities are then 0 and the sum stays put.
    for (int k = d.least; k < d.least + 30; k++) {
      sum += at(d.density, d.parameters, k);
      EXPECT_NEAR(at(d.cumulative, d.parameters, k), sum, 1e-12 * sum) << d.density << " at " << k;
      // Between whole numbers the cumulative probability keeps the value of the one below, while
      // the density is 0.
      EXPECT_EQ(at(d.cumulative, d.parameters, k + 0.5), at(d.cumulative, d.parameters, k));
    }
    EXPECT_EQ(at(d.density, d.parameters, d.least + 0.5), 0);
  }
}

// The density has a series in x for exponents above 1 and one in 1 / x below.
TEST(Distributions, SymmetricStableFollowsItsSeries) {
  for (double x : {0.05, 0.4, 1.0, 2.5}) {
    const double a = 1.5;
    double sum = 0;
    // Terms are (-1)^k * gamma((2k + 1) / a) / (2k)! * x^(2k), formed through logarithms. The
    // factorial outgrows the gamma function because a is above 1, so the sum converges for these
    // x.
    for (int k = 0; k < 60; k++)
      sum += (k % 2 ? -1 : 1) *
             std::exp(std::lgamma((2 * k + 1) / a) - std::lgamma(2 * k + 1) + 2 * k * std::log(x));
    EXPECT_NEAR(at(240, {a}, x), sum / (M_PI * a), 1e-12) << x;
  }
  for (double x : {3.0, 50.0, 1e8}) {
    const double a = 0.5;
    double density = 0, tail = 0;
    for (int k = 1; k < 80; k++) {
      const double term = (k % 2 ? 1 : -1) * std::sin(k * M_PI * a / 2) *
                          std::exp(std::lgamma(k * a + 1) - std::lgamma(k + 1) - k * a * std::log(x)) / M_PI;
      density += term / x;
      // Integrating x^(-ka - 1) from x to infinity gives x^(-ka) / (ka), which turns a density
      // term into a tail term.
      tail += term / (k * a);
    }
    EXPECT_NEAR(at(240, {a}, -x), density, 1e-11 * density) << x;
    // By symmetry the cumulative probability at -x is the upper tail at x. Asking for it there
    // keeps the digits that 1 minus a tiny tail would lose.
    EXPECT_NEAR(at(242, {a}, -x), tail, 1e-11 * tail) << x;
  }
  // Both sides of the two members with closed forms.
  for (double x : {-3.0, 0.2}) {
    // Exponent 1 is the Cauchy distribution and 2 a normal one; an exponent 1e-9 away must come
    // out almost the same, so there is no jump between the formulas.
    EXPECT_NEAR(at(242, {1 + 1e-9}, x), at(242, {1}, x), 1e-8);
    EXPECT_NEAR(at(242, {2 - 1e-9}, x), at(242, {2}, x), 1e-8);
  }
}

TEST(Distributions, RefusedArguments) {
  constexpr unsigned all = ~0u;
  const struct {
    int operation;
    std::vector<double> args;
    // Bit i says whether argument i is known. With 0b101 the 0 at index 1 is not looked at, so
    // nothing is refused, while with all bits set the same arguments are refused at index 1.
    unsigned known;
    // Index of the argument to blame, or -1 if none is. For limits in the wrong order, {2, 1,
    // 1.5}, it is the upper one at index 1.
    int refused;
    bool undefined;
  } cases[] = {{203, {0, 1, 1.5}, all, 2, false},    {181, {0, 0, 1}, all, 1, false},
               {181, {0, 0, 1}, 0b101, -1, false},   {229, {0, 1, -1}, all, 2, true},
               {229, {0, 1, 2}, all, 2, false},      {229, {2, 1, 1.5}, all, 1, false},
               {184, {0, 5, 2, -1}, all, 3, false},  {228, {0, 5, 6, 1}, all, 1, false},
               {206, {3, 5, 2, 0.5}, all, 2, false}, {206, {0, 5, 2, 0.5}, all, -1, false},
               {239, {5, 1, 1, 6}, all, 3, false},   {67, {0, 1}, all, 0, false},
               {69, {0, 1, 1}, all, -1, false},      {51, {1}, all, -1, false}};
  for (const auto& c : cases) {
    const RefusedArgument r = refusedArgument(*findByOperation(c.operation), c.args.data(), c.known);
    EXPECT_EQ(r.index, c.refused) << c.operation;
    EXPECT_EQ(r.undefined, c.undefined) << c.operation;
  }
}

}  // namespace karst
