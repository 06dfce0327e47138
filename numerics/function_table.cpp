#include <array>

#include "numerics/continuous_distributions.h"
#include "numerics/discrete_distributions.h"
#include "numerics/formulas.h"
#include "numerics/functions.h"
#include "numerics/parameter_rules.h"
#include "numerics/random.h"
#include "numerics/stable_distribution.h"

// Boost leaves a value unset on a path that its own error policy cuts off.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

namespace karst {

namespace {

constexpr unsigned kAll = ~0u;

NumericResult outside(double measure, unsigned culprits, double value = 0) {
  // A measure of 0 would pass as success; it arises where two distances cancel or a limit itself is excluded.
  return {value, std::isfinite(measure) ? std::min(measure, -kTiny) : -kInfinity, culprits};
}

NumericResult finished(double value) {
  if (std::isnan(value)) return outside(-1, kAll);
  if (std::isinf(value)) return outside(-1, kAll, value > 0 ? kInfinity : -kInfinity);
  return {value};
}

bool finite(const double* args, int count) {
  return std::all_of(args, args + count, [](double x) { return std::isfinite(x); });
}

template <int N, class Body>
void fromJets(const double* a, unsigned varying, double* first, double* second, Body body) {
  Jet<N> x[N];
  for (int i = 0; i < N; i++) x[i] = varying >> i & 1 ? Jet<N>::variable(a[i], i) : Jet<N>(a[i]);
  const Jet<N> y = body(x);
  std::copy_n(y.first, N, first);
  if (second) std::copy_n(y.second, Jet<N>::pairs, second);
}

// ---- functions given by a formula, with a test of the domain before it

template <class Domain, class Body>
NumericResult formulaValue(const double* a, int) {
  const NumericResult domain = Domain{}(a);
  if (!domain.ok()) return domain;
  NumericResult r = finished(Body{}(a));
  r.saturation = domain.saturation;
  return r;
}

template <int N, class Body>
bool formulaSlopes(const double* a, int, unsigned varying, double* first, double* second) {
  fromJets<N>(a, varying, first, second, [](const Jet<N>* x) -> Jet<N> { return Body{}(x); });
  return true;
}

template <int N, class Domain, class Body>
constexpr NumericFunction formula(int operation, int scalarCode, const char* name, Domain, Body) {
  return {operation, scalarCode, name, N, formulaValue<Domain, Body>, formulaSlopes<N, Body>};
}

template <class T>
using Number = std::remove_cvref_t<decltype(*std::declval<T>())>;

constexpr auto anywhere = [](const double*) { return NumericResult{}; };

// Functions that only jump: a number, with no slope.
template <int N, class Domain, class Body>
constexpr NumericFunction stepped(int operation, int scalarCode, const char* name, Domain, Body) {
  return {operation, scalarCode, name, N, formulaValue<Domain, Body>, nullptr, kAll};
}

constexpr auto quotientDomain = [](const double* a) -> NumericResult {
  const double x = std::fabs(a[1]);
  if (x >= 1 || (x > 0 && std::fabs(a[0]) <= x * kInfinity)) return {};
  return outside(-std::fabs(1 - a[1]), 3);
};

NumericResult powerOutside(double a, double b) {
  const double size = std::fabs(a);
  if (a == 0) return b > 0 ? NumericResult{} : outside(-1 - std::fabs(b - 1), 3);
  if (a < 0 && std::trunc(b) != b) return outside(-std::fabs(1 - size) - std::fabs(1 - b), 3);
  if (leavesRange(size, b) && (size > 1) == (b > 0)) return outside(-2 * std::fabs(b - 1), 3, kInfinity);
  return {};
}
constexpr auto powerDomain = [](const double* a) { return powerOutside(a[0], a[1]); };
constexpr auto signPowerDomain = [](const double* a) { return powerOutside(std::fabs(a[0]), a[1]); };

constexpr auto logDomain = [](const double* a) {
  return a[0] < kTiny ? outside(a[0] - 1, 1) : NumericResult{};
};
constexpr auto expDomain = [](const double* a) {
  return a[0] >= kLogInfinity ? outside(kLogInfinity - a[0] - 1, 1, kInfinity) : NumericResult{};
};
constexpr auto rootDomain = [](const double* a) { return a[0] < 0 ? outside(a[0] - 1, 1) : NumericResult{}; };
constexpr auto arcDomain = [](const double* a) {
  return std::fabs(a[0]) > 1 ? outside(-std::fabs(a[0]), 1) : NumericResult{};
};
constexpr auto acoshDomain = [](const double* a) {
  return a[0] < 1 ? outside(a[0] - 1.1, 1) : NumericResult{};
};
constexpr auto atanhDomain = [](const double* a) {
  return std::fabs(a[0]) >= 1 ? outside(-std::fabs(a[0]), 1) : NumericResult{};
};
constexpr auto atan2Domain = [](const double* a) {
  return a[0] == 0 && a[1] == 0 ? outside(-2, 3) : NumericResult{};
};
constexpr auto logBaseDomain = [](const double* a) -> NumericResult {
  const bool argument = a[0] <= 0, base = a[1] <= 0 || a[1] == 1;
  if (!argument && !base) return {};
  return outside(std::min(a[0], 0.0) + std::min(a[1], 0.0) - (a[1] == 1 ? 1 : 0), argument | base << 1);
};
constexpr auto modDomain = [](const double* a) {
  return std::fabs(a[1]) < kTiny ? outside(-std::fabs(a[1] - 1), 2) : NumericResult{};
};
constexpr auto wrapDomain = [](const double* a) {
  return a[1] < kTiny ? outside(a[1] - 1, 2) : NumericResult{};
};
constexpr auto annuityDomain = [](const double* a) -> NumericResult {
  if (a[0] >= 0 && a[1] >= 0) return {};
  return outside(-std::fabs(a[1] - 0.1) - std::fabs(a[0] - 0.1), (a[0] < 0) | (a[1] < 0) << 1);
};
constexpr auto logMeanDomain = [](const double* a) -> NumericResult {
  if (a[0] > 0 && a[1] > 0) return {};
  return outside(std::min(a[0], 0.0) + std::min(a[1], 0.0), 3);
};
constexpr auto saturating = [](const double* a) { return NumericResult{0, 0, 0, a[0]}; };
constexpr auto logGammaDomain = [](const double* a) {
  return a[0] <= kSmallestGamma ? outside(a[0] - kSmallestGamma - 2, 1, kLargestLogGamma) : NumericResult{};
};

// How far a probability lies outside 0..1, seen from the middle.
double probabilityMeasure(double p) {
  return p < 0 ? p - 0.5 : p > 1 ? 0.5 - p : 0;
}

constexpr auto probabilityDomain = [](const double* a) {
  const double measure = probabilityMeasure(a[0]);
  return measure < 0 ? outside(measure, 1) : NumericResult{};
};
constexpr auto normalInverseDomain = [](const double* a) -> NumericResult {
  const double p = probabilityMeasure(a[0]), deviation = a[2] < 0 ? a[2] - 1 : 0;
  if (p == 0 && deviation == 0) return {};
  return outside(p + deviation, (p < 0) | (deviation < 0) << 2);
};
constexpr auto exponentialInverseDomain = [](const double* a) -> NumericResult {
  const double p = std::min(a[0], 0.0) + std::min(1 - a[0], 0.0), mean = std::min(a[1], 0.0);
  if (p == 0 && mean == 0) return {};
  return outside(p + mean, (p < 0) | (mean < 0) << 1);
};
constexpr auto uniformInverseDomain = [](const double* a) -> NumericResult {
  const double p = probabilityMeasure(a[0]), order = std::min(a[2] - a[1], 0.0);
  if (p == 0 && order == 0) return {};
  return outside(p + order, (p < 0) | (order < 0 ? 6 : 0));
};
constexpr auto triangularInverseDomain = [](const double* a) -> NumericResult {
  const double p = probabilityMeasure(a[0]), limits = std::min(a[3] - a[1], 0.0),
               high = std::min(a[3] - a[2], 0.0), low = std::min(a[2] - a[1], 0.0);
  if (p == 0 && limits == 0 && high == 0 && low == 0) return {};
  return outside(p + limits + high + low,
                 (p < 0) | (limits < 0 ? 10 : 0) | (high < 0 ? 12 : 0) | (low < 0 ? 6 : 0));
};

// ---- functions over any number of arguments

template <auto pick>
NumericResult picked(const double* a, int count) {
  return count > 0 ? finished(a[pick(a, count)]) : outside(-1, kAll);
}
template <auto pick>
bool pickedSlopes(const double* a, int count, unsigned, double* first, double*) {
  first[pick(a, count)] = 1;
  return true;
}

int largest(const double* a, int count) {
  return static_cast<int>(std::max_element(a, a + count) - a);
}
int smallest(const double* a, int count) {
  return static_cast<int>(std::min_element(a, a + count) - a);
}

// Inverse of a discrete distribution: p, then chances, then as many values.
int multipleInversePlace(const double* a, int count) {
  const int chances = (count - 1) / 2;
  int k = 0;
  for (double sum = 0; k < chances && sum < a[0];) sum += a[++k];
  return chances + std::max(k, 1);
}
NumericResult multipleInverse(const double* a, int count) {
  if (count < 2) return outside(-1, kAll);
  if (!(a[0] >= 0 && a[0] <= 1)) return outside(-std::fabs(a[0] - 0.5), 1);
  const int chances = (count - 1) / 2;
  double sum = 0;
  for (int k = 1; k <= chances && sum < a[0]; k++) {
    if (!(a[k] >= 0 && a[k] <= 1)) return outside(-std::fabs(a[k] - 0.5), k < 32 ? 1u << k : 0);
    sum += a[k];
  }
  return finished(a[multipleInversePlace(a, count)]);
}
bool multipleInverseSlopes(const double* a, int count, unsigned, double* first, double*) {
  first[multipleInversePlace(a, count)] = 1;
  return true;
}

// ---- the classic probability functions: a penalty says how far outside the arguments lie

template <int N, auto function>
NumericResult classicValue(const double* a, int) {
  if (!finite(a, N)) return outside(-1, kAll);
  const Saturated s = function(a);
  if (s.value <= -kTiny) return {0, s.value - 1, kAll, s.offset};
  NumericResult r = finished(s.value);
  r.saturation = s.offset;
  return r;
}

template <int N, auto function>
constexpr NumericFunction classic(int operation, int scalarCode, const char* name, unsigned ramps) {
  return {operation, scalarCode, name, N, classicValue<N, function>, nullptr, 0, ramps};
}

Saturated poisson(const double* a) {
  const PoissonValues v = PPSFN(a[0], a[1]);
  return {v.cumulative, v.offset};
}
Saturated poissonLoss(const double* a) {
  const PoissonValues v = PPSFN(a[0], a[1]);
  return {v.loss, v.offset};
}
Saturated erlangLoss(const double* a) {
  return PELFN(a[0], a[1]);
}
Saturated erlangDelay(const double* a) {
  return PEBFN(a[0], a[1]);
}
Saturated binomial(const double* a) {
  return PBNFN(a[1], a[0], a[2]);
}
Saturated hypergeometric(const double* a) {
  return PHGFN(a[0], a[1], a[2], a[3]);
}
Saturated finiteSource(const double* a) {
  return PFSFN(a[1], a[2], a[0]);
}

// ---- distributions: parameters first, the point or the probability last

enum class Kind { density, cumulative, inverse };

template <class D>
concept Closed = requires(const Jet<2>* p) {
  D::density(p, p[0]);
};
template <class D>
concept Spread = requires(const double* p) {
  D::least(p);
};  // over whole numbers
template <class D>
concept Fitted = requires(const double* p) {
  D::with(p);
};  // by special functions

template <class D>
bool acceptable(const double* a) {
  for (const ParameterRule& r : D::rules) {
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
      return x == 0 ? D::least : x == 1 ? D::most : D::inverse(D::with(p), x);
    if (x < D::least || x > D::most || std::isinf(x)) return kind == Kind::cumulative && x > 0 ? 1 : 0;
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
    double y = kUndefined;
    try {
      y = distributionAt<D, kind>(a, x);
    } catch (const std::exception&) {
      // Parameters so extreme that the special functions give up.
    }
    // The inverse of 0 or 1 may lie at infinity, which is a number of its own here.
    if (kind == Kind::inverse && !std::isnan(y)) return {std::clamp(y, -kInfinity, kInfinity)};
    if (std::isfinite(y)) return {y};
  }
  double measure = 0;
  for (int i = 0; i < N - 1; i++) measure -= std::fabs(0.5 - a[i]);
  return outside(measure, kAll);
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
    if (!(x > D::least && x < D::most)) return false;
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

}  // namespace

struct DeclaredRules {
  std::span<const ParameterRule> rules;
  int probability;  // argument that must lie within 0..1; -1: none
  bool strict;      // whether rules about the point hold
};

namespace {

template <class D, int N, Kind kind>
constexpr DeclaredRules kDeclared{
    D::rules,
    kind == Kind::inverse && !std::is_same_v<D, BetaBinomial> && !std::is_same_v<D, SymmetricStable> ? N - 1
                                                                                                     : -1,
    kind != Kind::inverse};

template <class D, int N, Kind kind>
constexpr NumericFunction distribution(int operation, int scalarCode, const char* name) {
  // Whole-number parameters jump like the point itself.
  constexpr unsigned everyArgument = (1u << N) - 1, point = 1u << (N - 1);
  unsigned jumps = 0;
  if (Spread<D>) {
    jumps = kind == Kind::inverse || std::is_same_v<D, Hypergeometric> ? everyArgument : point;
    if (std::is_same_v<D, Binomial> || std::is_same_v<D, BetaBinomial>) jumps |= 1;
  }
  return {operation,
          scalarCode,
          name,
          N,
          distributionValue<D, N, kind>,
          distributionSlopes<D, N, kind>,
          jumps,
          0,
          &kDeclared<D, N, kind>};
}
template <class D, int N>
constexpr NumericFunction density(int operation, int scalarCode, const char* name) {
  return distribution<D, N, Kind::density>(operation, scalarCode, name);
}
template <class D, int N>
constexpr NumericFunction cumulative(int operation, int scalarCode, const char* name) {
  return distribution<D, N, Kind::cumulative>(operation, scalarCode, name);
}
template <class D, int N>
constexpr NumericFunction inverse(int operation, int scalarCode, const char* name) {
  return distribution<D, N, Kind::inverse>(operation, scalarCode, name);
}

// Where operations share a scalar code, the first one stands for it.
// clang-format off
constexpr NumericFunction table[] = {
    // Operators
    formula<1>(21, 1017, "-", anywhere, [](const auto* a) { return -a[0]; }),
    stepped<1>(22, 1014, "#NOT#", anywhere, [](const double* a) { return a[0] == 0; }),
    formula<2>(31, 1001, "+", anywhere, [](const auto* a) { return a[0] + a[1]; }),
    formula<2>(32, 1002, "-", anywhere, [](const auto* a) { return a[0] - a[1]; }),
    formula<2>(33, 1003, "*", anywhere, [](const auto* a) { return a[0] * a[1]; }),
    formula<2>(34, 1004, "/", quotientDomain, [](const auto* a) { return a[0] / a[1]; }),
    formula<2>(35, 1005, "^", powerDomain, [](const auto* a) { return power(a[0], a[1]); }),
    stepped<2>(36, 1006, "#EQ#", anywhere, [](const double* a) { return a[0] == a[1]; }),
    stepped<2>(37, 1007, "#NE#", anywhere, [](const double* a) { return a[0] != a[1]; }),
    stepped<2>(38, 1008, "#LE#", anywhere, [](const double* a) { return a[0] <= a[1]; }),
    stepped<2>(39, 1009, "#GE#", anywhere, [](const double* a) { return a[0] >= a[1]; }),
    stepped<2>(40, 1010, "#LT#", anywhere, [](const double* a) { return a[0] < a[1]; }),
    stepped<2>(41, 1011, "#GT#", anywhere, [](const double* a) { return a[0] > a[1]; }),
    stepped<2>(42, 1012, "#AND#", anywhere, [](const double* a) { return a[0] != 0 && a[1] != 0; }),
    stepped<2>(43, 1013, "#OR#", anywhere, [](const double* a) { return a[0] != 0 || a[1] != 0; }),
    {75, 1058, "@SMAX(", -1, picked<largest>, pickedSlopes<largest>},
    {76, 1057, "@SMIN(", -1, picked<smallest>, pickedSlopes<smallest>},
    {44, 1058, "@MAX(", 2, picked<largest>, pickedSlopes<largest>},
    {45, 1057, "@MIN(", 2, picked<smallest>, pickedSlopes<smallest>},

    // Elementary functions
    formula<1>(51, 1018, "@ABS(", anywhere, [](const auto* a) { return fabs(a[0]); }),
    formula<1>(52, 1023, "@SIN(", anywhere, [](const auto* a) { return sin(a[0]); }),
    formula<1>(53, 1024, "@COS(", anywhere, [](const auto* a) { return cos(a[0]); }),
    formula<1>(54, 1025, "@TAN(", anywhere, [](const auto* a) { return tan(a[0]); }),
    formula<1>(55, 1021, "@LOG(", logDomain, [](const auto* a) { return log(a[0]); }),
    formula<1>(56, 1030, "@EXP(", expDomain, [](const auto* a) {
      return plain(a[0]) <= -kLogInfinity ? Number<decltype(a)>(0.0) : exp(a[0]);
    }),
    formula<1>(81, 1019, "@SQRT(", rootDomain, [](const auto* a) { return sqrt(a[0]); }),
    formula<2>(82, 1005, "@POW(", powerDomain, [](const auto* a) { return power(a[0], a[1]); }),
    formula<1>(83, 1077, "@SQR(", anywhere, [](const auto* a) { return a[0] * a[0]; }),
    formula<1>(108, 1020, "@LOG10(", logDomain, [](const auto* a) {
      return withValue(log(a[0]) * M_LOG10E, std::log10(plain(a[0])));
    }),
    {109, 1022, "@PI(", 0, [](const double*, int) { return NumericResult{M_PI}; }},
    formula<2>(110, 1026, "@ATAN2(", atan2Domain, [](const auto* a) { return atan2(a[1], a[0]); }),
    formula<1>(111, 1027, "@ATAN(", anywhere, [](const auto* a) { return atan(a[0]); }),
    formula<1>(112, 1028, "@ASIN(", arcDomain, [](const auto* a) { return asin(a[0]); }),
    formula<1>(113, 1029, "@ACOS(", arcDomain, [](const auto* a) { return acos(a[0]); }),
    formula<1>(120, 1078, "@SINH(", anywhere, [](const auto* a) { return sinh(a[0]); }),
    formula<1>(121, 1079, "@COSH(", anywhere, [](const auto* a) { return cosh(a[0]); }),
    formula<1>(122, 1080, "@TANH(", anywhere, [](const auto* a) { return tanh(a[0]); }),
    formula<1>(123, 1081, "@ASINH(", anywhere, [](const auto* a) { return asinh(a[0]); }),
    formula<1>(124, 1082, "@ACOSH(", acoshDomain, [](const auto* a) { return acosh(a[0]); }),
    formula<1>(125, 1083, "@ATANH(", atanhDomain, [](const auto* a) { return atanh(a[0]); }),
    formula<2>(126, 1084, "@LOGB(", logBaseDomain, [](const auto* a) { return log(a[0]) / log(a[1]); }),
    formula<2>(332, 1182, "@SIGNPOWER(", signPowerDomain, [](const auto* a) {
      return plain(a[0]) < 0 ? -power(Number<decltype(a)>(-a[0]), a[1]) : power(a[0], a[1]);
    }),

    // Choice, signs and rounding
    formula<3>(80, 1034, "@IF(", anywhere, [](const auto* a) {
      return plain(a[0]) < 0 || plain(a[0]) > 0 ? a[1] : a[2];
    }),
    stepped<1>(71, 1038, "@SIGN(", saturating, [](const double* a) { return (a[0] > 0) - (a[0] < 0); }),
    stepped<1>(72, 1039, "@FLOOR(", anywhere, [](const double* a) { return INTFN(a[0]); }),
    stepped<1>(296, 1089, "@INT(", anywhere, [](const double* a) { return wholeBelow(a[0]); }),
    stepped<2>(297, 1163, "@ROUND(", anywhere, [](const double* a) { return ROUNDFN(a[0], a[1]); }),
    stepped<2>(298, 1164, "@ROUNDUP(", anywhere, [](const double* a) { return ROUNDUPFN(a[0], a[1]); }),
    stepped<2>(299, 1165, "@ROUNDDOWN(", anywhere, [](const double* a) { return ROUNDDOWNFN(a[0], a[1]); }),
    formula<2>(74, 1048, "@WRAP(", wrapDomain, [](const auto* a) {
      return remainder(a[0], a[1], wrapped(plain(a[0]), plain(a[1])));
    }),
    formula<2>(84, 1031, "@MOD(", modDomain, [](const auto* a) {
      return remainder(a[0], a[1], MODFN(plain(a[0]), plain(a[1])));
    }),
    stepped<1>(77, 1053, "@RAND(", anywhere, [](const double* a) { return RANDFN(a[0]); }),

    // Finance and heat exchange
    formula<2>(57, 1040, "@FPA(", annuityDomain, [](const auto* a) { return annuity(a[0], a[1]); }),
    formula<2>(58, 1041, "@FPL(", annuityDomain, [](const auto* a) { return exp(-a[1] * log1p(a[0])); }),
    formula<2>(330, 1178, "@LMTD(", logMeanDomain, [](const auto* a) { return logMean(a[0], a[1]); }),
    formula<2>(331, 1179, "@RLMTD(", logMeanDomain, [](const auto* a) { return 1.0 / logMean(a[0], a[1]); }),

    // Probability and queues, by the classic series
    formula<1>(59, 1035, "@PSN(", saturating, [](const auto* a) { return PSNFN(a[0]); }),
    formula<1>(60, 1036, "@PSL(", anywhere, [](const auto* a) { return standardNormalLoss(a[0]); }),
    formula<1>(70, 1037, "@LGM(", logGammaDomain, [](const auto* a) { return LGMFN(a[0]); }),
    classic<3, binomial>(61, 1167, "@PBN(", 0b110),
    classic<2, erlangLoss>(62, 1042, "@PEL(", 0b10),
    classic<2, erlangDelay>(63, 1043, "@PEB(", 0b10),
    classic<2, poisson>(64, 1044, "@PPS(", 0b10),
    classic<2, poissonLoss>(65, 1045, "@PPL(", 0b10),
    classic<3, finiteSource>(66, 1050, "@PFS(", 0b110),
    classic<4, hypergeometric>(73, 1052, "@PHG(", 0b1100),
    cumulative<StudentT, 2>(67, 1046, "@PTD("),
    cumulative<ChiSquare, 2>(68, 1047, "@PCX("),
    cumulative<FisherF, 3>(69, 1051, "@PFD("),

    // Inverse distributions with the probability first
    formula<1>(107, 1088, "@NORMSINV(", probabilityDomain, [](const auto* a) { return NORMSINVFN(a[0]); }),
    formula<1>(114, 1064, "@NORMSDENS(", anywhere, [](const auto* a) {
      return 0.3989422804014327 * exp(-(a[0] * a[0]) / 2.0);
    }),
    formula<3>(115, 1065, "@NORMINV(", normalInverseDomain, [](const auto* a) {
      return a[2] * NORMSINVFN(a[0]) + a[1];
    }),
    formula<4>(116, 1066, "@TRIAINV(", triangularInverseDomain, [](const auto* a) {
      const Number<decltype(a)> limits[] = {a[1], a[3], a[2]};
      return Triangular::inverse(limits, a[0]);
    }),
    formula<2>(117, 1067, "@EXPOINV(", exponentialInverseDomain, [](const auto* a) {
      return plain(a[0]) == 1 ? -a[1] * std::log(1e-11) : -a[1] * log1p(-a[0]);
    }),
    formula<3>(118, 1068, "@UNIFINV(", uniformInverseDomain, [](const auto* a) {
      return a[1] + a[0] * (a[2] - a[1]);
    }),
    {119, 1069, "@MULTINV(", -1, multipleInverse, multipleInverseSlopes},

    // Distributions
    density<Beta, 3>(171, 1139, "@PBETAPDF("),
    density<Cauchy, 3>(172, 1141, "@PCACYPDF("),
    density<ChiSquare, 2>(173, 1142, "@PCHISPDF("),
    density<Exponential, 2>(174, 1143, "@PEXPOPDF("),
    density<FisherF, 3>(175, 1144, "@PFDSTPDF("),
    density<Gamma, 3>(176, 1145, "@PGAMMPDF("),
    density<Gumbel, 3>(177, 1147, "@PGMBLPDF("),
    density<Laplace, 3>(178, 1149, "@PLAPLPDF("),
    density<Logistic, 3>(179, 1151, "@PLGSTPDF("),
    density<Lognormal, 3>(180, 1152, "@PLOGNPDF("),
    density<Normal, 3>(181, 1154, "@PNORMPDF("),
    density<Pareto, 3>(182, 1155, "@PPRTOPDF("),
    density<StudentT, 2>(183, 1157, "@PSTUTPDF("),
    density<Triangular, 4>(184, 1158, "@PTRIAPDF("),
    density<Uniform, 3>(185, 1159, "@PUNIFPDF("),
    density<Weibull, 3>(186, 1160, "@PWEIBPDF("),
    density<Binomial, 3>(187, 1140, "@PBINOPDF("),
    density<Geometric, 2>(188, 1146, "@PGEOMPDF("),
    density<Hypergeometric, 4>(189, 1148, "@PHYPGPDF("),
    density<Logarithmic, 2>(190, 1150, "@PLOGRPDF("),
    density<NegativeBinomial, 3>(191, 1153, "@PNEGBPDF("),
    density<Poisson, 2>(192, 1156, "@PPOISPDF("),
    density<BetaBinomial, 4>(237, 1170, "@PBTBNPDF("),
    density<SymmetricStable, 2>(240, 1172, "@PSMSTPDF("),

    inverse<Beta, 3>(193, 1101, "@PBETAINV("),
    inverse<Cauchy, 3>(194, 1104, "@PCACYINV("),
    inverse<ChiSquare, 2>(195, 1105, "@PCHISINV("),
    inverse<Exponential, 2>(196, 1136, "@PEXPOINV("),
    inverse<FisherF, 3>(197, 1107, "@PFDSTINV("),
    inverse<Gamma, 3>(198, 1109, "@PGAMMINV("),
    inverse<Gumbel, 3>(199, 1113, "@PGMBLINV("),
    inverse<Laplace, 3>(200, 1116, "@PLAPLINV("),
    inverse<Logistic, 3>(201, 1120, "@PLGSTINV("),
    inverse<Lognormal, 3>(202, 1122, "@PLOGNINV("),
    inverse<Normal, 3>(203, 1134, "@PNORMINV("),
    inverse<Pareto, 3>(204, 1127, "@PPRTOINV("),
    inverse<StudentT, 2>(205, 1129, "@PSTUTINV("),
    inverse<Triangular, 4>(206, 1135, "@PTRIAINV("),
    inverse<Uniform, 3>(207, 1137, "@PUNIFINV("),
    inverse<Weibull, 3>(208, 1133, "@PWEIBINV("),
    inverse<Binomial, 3>(209, 1102, "@PBINOINV("),
    inverse<Geometric, 2>(210, 1111, "@PGEOMINV("),
    inverse<Hypergeometric, 4>(211, 1114, "@PHYPGINV("),
    inverse<Logarithmic, 2>(212, 1118, "@PLOGRINV("),
    inverse<NegativeBinomial, 3>(213, 1124, "@PNEGBINV("),
    inverse<Poisson, 2>(214, 1128, "@PPOISINV("),
    inverse<BetaBinomial, 4>(238, 1169, "@PBTBNINV("),
    inverse<SymmetricStable, 2>(241, 1173, "@PSMSTINV("),

    cumulative<Beta, 3>(215, 1100, "@PBETACDF("),
    cumulative<Cauchy, 3>(216, 1103, "@PCACYCDF("),
    cumulative<ChiSquare, 2>(217, 1047, "@PCHISCDF("),
    cumulative<Exponential, 2>(218, 1106, "@PEXPOCDF("),
    cumulative<FisherF, 3>(219, 1051, "@PFDSTCDF("),
    cumulative<Gamma, 3>(220, 1108, "@PGAMMCDF("),
    cumulative<Gumbel, 3>(221, 1112, "@PGMBLCDF("),
    cumulative<Laplace, 3>(222, 1115, "@PLAPLCDF("),
    cumulative<Logistic, 3>(223, 1119, "@PLGSTCDF("),
    cumulative<Lognormal, 3>(224, 1121, "@PLOGNCDF("),
    cumulative<Normal, 3>(225, 1125, "@PNORMCDF("),
    cumulative<Pareto, 3>(226, 1126, "@PPRTOCDF("),
    cumulative<StudentT, 2>(227, 1046, "@PSTUTCDF("),
    cumulative<Triangular, 4>(228, 1130, "@PTRIACDF("),
    cumulative<Uniform, 3>(229, 1131, "@PUNIFCDF("),
    cumulative<Weibull, 3>(230, 1132, "@PWEIBCDF("),
    cumulative<Binomial, 3>(231, 1049, "@PBINOCDF("),
    cumulative<Geometric, 2>(232, 1110, "@PGEOMCDF("),
    cumulative<Hypergeometric, 4>(233, 1052, "@PHYPGCDF("),
    cumulative<Logarithmic, 2>(234, 1117, "@PLOGRCDF("),
    cumulative<NegativeBinomial, 3>(235, 1123, "@PNEGBCDF("),
    cumulative<Poisson, 2>(236, 1044, "@PPOISCDF("),
    cumulative<BetaBinomial, 4>(239, 1168, "@PBTBNCDF("),
    cumulative<SymmetricStable, 2>(242, 1171, "@PSMSTCDF("),
};
// clang-format on

constexpr int kOperations = 335, kFirstScalarCode = 1000, kScalarCodes = 183;

constexpr auto byOperation = [] {
  std::array<const NumericFunction*, kOperations> index{};
  for (const NumericFunction& f : table) index[f.operation] = &f;
  return index;
}();
constexpr auto byScalarCode = [] {
  std::array<const NumericFunction*, kScalarCodes> index{};
  for (const NumericFunction& f : table) {
    auto& place = index[f.scalarCode - kFirstScalarCode];
    if (!place) place = &f;
  }
  return index;
}();

}  // namespace

std::span<const NumericFunction> numericFunctions() {
  return table;
}

const NumericFunction* findByOperation(int operation) {
  return operation > 0 && operation < kOperations ? byOperation[operation] : nullptr;
}

const NumericFunction* findByScalarCode(int scalarCode) {
  const bool known = scalarCode >= kFirstScalarCode && scalarCode < kFirstScalarCode + kScalarCodes;
  return known ? byScalarCode[scalarCode - kFirstScalarCode] : nullptr;
}

RefusedArgument refusedArgument(const NumericFunction& f, const double* args, unsigned known) {
  if (!f.declared) return {};
  const auto isKnown = [known](int i) { return i < 0 || (known >> i & 1); };
  const int p = f.declared->probability;
  if (p >= 0 && isKnown(p) && !(args[p] >= 0 && args[p] <= 1)) return {p};
  for (const ParameterRule& r : f.declared->rules) {
    if (r.aboutPoint && !f.declared->strict) continue;
    if (isKnown(r.argument) && isKnown(r.other) && r.refuses(args)) return {r.argument, r.outsideDomain};
  }
  return {};
}

}  // namespace karst
