#pragma once

#include <exception>
#include <span>

#include "numerics/continuous_distributions.h"
#include "numerics/discrete_distributions.h"
#include "numerics/formula_entries.h"
#include "numerics/stable_distribution.h"

namespace karst {

struct DeclaredRules {
  std::span<const numerics::ParameterRule> rules;
  int probability;  // argument that must lie within 0..1; -1: none
  bool strict;      // whether rules about the point hold
};

}  // namespace karst

// Entries of the table that belong to a distribution: parameters first, the point or the probability last.
namespace karst::numerics {

enum class Kind { density, cumulative, inverse };

// Closed forms; values by special functions; distributions over whole numbers.
template <class D>
concept Closed = requires(const Jet<2>* p) {
  D::density(p, p[0]);
};
template <class D>
concept Fitted = requires(const double* p) {
  D::with(p);
};
template <class D>
concept Spread = requires(const double* p) {
  D::least(p);
};

template <class D>
bool acceptable(const double* a) {
  for (const ParameterRule& r : D::RULES) {
    if (!r.aboutPoint && r.refuses(a)) return false;
  }
  if constexpr (requires { D::valid(a); }) return D::valid(a);
  return true;
}

template <class D, Kind kind>
double distributionAt(const double* p, double x) {
  if constexpr (Spread<D>) {
    if constexpr (kind == Kind::inverse) return discreteInverse<D>(p, x);
    const double least = D::least(p), most = D::most(p), k = std::isinf(x) ? x : wholeBelow(x);
    if constexpr (kind == Kind::density)
      return k < least || k > most || k < x - 1e-9 || std::isinf(k) ? 0 : D::density(p, k);
    return k < least ? 0 : k >= most ? 1 : D::cumulative(p, k);
  } else if constexpr (Fitted<D>) {
    if constexpr (kind == Kind::inverse)
      return x == 0 ? D::LEAST : x == 1 ? D::MOST : D::inverse(D::with(p), x);
    if (x < D::LEAST || x > D::MOST || std::isinf(x)) return kind == Kind::cumulative && x > 0 ? 1 : 0;
    return kind == Kind::density ? D::density(D::with(p), x) : D::cumulative(D::with(p), x);
  } else {
    return kind == Kind::density      ? D::density(p, x)
           : kind == Kind::cumulative ? D::cumulative(p, x)
                                      : D::inverse(p, x);
  }
}

template <class D, int N, Kind kind>
NumericResult distributionValue(const double* a, int) {
  const double x = a[N - 1];
  const bool possible = finite(a, N - 1) && !std::isnan(x) && (kind != Kind::inverse || (x >= 0 && x <= 1));
  if (possible && acceptable<D>(a)) {
    double y = UNDEFINED;
    try {
      y = distributionAt<D, kind>(a, x);
    } catch (const std::exception&) {
      // Parameters so extreme that the special functions give up.
    }
    // The inverse of 0 or 1 may lie at infinity, which is a number of its own here.
    if (kind == Kind::inverse && !std::isnan(y)) return {std::clamp(y, -LARGEST_VALUE, LARGEST_VALUE)};
    if (std::isfinite(y)) return {y};
  }
  double measure = 0;
  for (int i = 0; i < N - 1; i++) measure -= std::fabs(0.5 - a[i]);
  return outside(measure, ALL);
}

// Derivatives by the point are those of the density, and for the inverse their reciprocals.
template <class D, int N, Kind kind>
bool distributionSlopes(const double* a, int, unsigned varying, double* first, double* second) {
  if constexpr (Closed<D>) {
    fromJets<N>(a, varying, first, second, [](const Jet<N>* x) -> Jet<N> {
      return kind == Kind::density      ? D::density(x, x[N - 1])
             : kind == Kind::cumulative ? D::cumulative(x, x[N - 1])
                                        : D::inverse(x, x[N - 1]);
    });
    return true;
  } else if constexpr (Fitted<D>) {
    const double x = kind == Kind::inverse ? distributionAt<D, kind>(a, a[N - 1]) : a[N - 1];
    if (!(x > D::LEAST && x < D::MOST)) return false;
    const double f = D::density(D::with(a), x);
    if constexpr (kind == Kind::density) {
      fromJets<N>(a, varying, first, second,
                  [f](const Jet<N>* x) { return chain(D::logDensity(x, x[N - 1]), f, f, f); });
      return true;
    }
    if (varying & ((1u << (N - 1)) - 1)) return false;
    const Jet<1> p[] = {a[0], a[N - 2]};
    const double df = f * D::logDensity(p, Jet<1>::variable(x, 0)).first[0];
    first[N - 1] = kind == Kind::cumulative ? f : 1 / f;
    if (second) second[N * (N + 1) / 2 - 1] = kind == Kind::cumulative ? df : -df / f / f / f;
    return true;
  }
  return false;
}

// Unimodal densities are concave only between their two inflection points. Up to the mode the cumulative
// probability is convex, from there on concave, and the inverse does the opposite.
template <class D, int N, Kind kind>
std::optional<Inflections> distributionInflections(const double* a, int place) {
  if (place != N - 1) return {};
  if constexpr (kind == Kind::density && requires { D::inflections(a); }) {
    const auto [from, to] = D::inflections(a);
    if (!std::isnan(from)) return Inflections{true, {from, to}, {}, POSITIVE};
  }
  if constexpr (kind != Kind::density && requires { D::mode(a); }) {
    const double mode = D::mode(a);
    if (std::isnan(mode)) return {};
    if (kind == Kind::cumulative) return Inflections{true, {mode}, {}, UNIT};
    if (acceptable<D>(a)) return Inflections{false, {distributionAt<D, Kind::cumulative>(a, mode)}, UNIT};
  }
  return {};
}

template <class D, int N, Kind kind>
constexpr DeclaredRules DECLARED{
    D::RULES,
    kind == Kind::inverse && !std::is_same_v<D, BetaBinomial> && !std::is_same_v<D, SymmetricStable> ? N - 1
                                                                                                     : -1,
    kind != Kind::inverse};

template <class D, int N, Kind kind>
constexpr NumericFunction distribution() {
  // Whole-number parameters jump like the point itself.
  constexpr unsigned everyArgument = (1u << N) - 1, point = 1u << (N - 1);
  unsigned jumps = 0;
  if (Spread<D>) {
    jumps = kind == Kind::inverse || std::is_same_v<D, Hypergeometric> ? everyArgument : point;
    if (std::is_same_v<D, Binomial> || std::is_same_v<D, BetaBinomial>) jumps |= 1;
  }
  NumericFunction f = given(distributionValue<D, N, kind>, distributionSlopes<D, N, kind>, jumps);
  f.inflections = distributionInflections<D, N, kind>;
  f.declared = &DECLARED<D, N, kind>;
  return f;
}
template <class D, int N>
constexpr NumericFunction density() {
  return distribution<D, N, Kind::density>();
}
template <class D, int N>
constexpr NumericFunction cumulative() {
  return distribution<D, N, Kind::cumulative>();
}
template <class D, int N>
constexpr NumericFunction inverse() {
  return distribution<D, N, Kind::inverse>();
}

}  // namespace karst::numerics
