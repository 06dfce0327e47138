/*
 * Holds the constant table of functions, expanded from functions.def and followed by the
 * operators, and finds entries in it. Two arrays of pointers, built from the table at compile
 * time, lead from an instruction code or a scalar code to its entry without a search. The helpers
 * ahead of the table supply values and slopes for entries that aren't a single formula, such as
 * the pick of a largest argument or probabilities that report bad arguments by a number below 0.
 * refusedArgument reads only the declared rules of an entry and never calls its value function.
 */
#include <algorithm>
#include <array>

#include "numerics/distribution_entries.h"
#include "numerics/domains.h"
#include "numerics/random.h"

// Boost leaves a value unset on a path that its own error policy cuts off.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

namespace karst {

namespace {

using namespace numerics;

// ---- functions over any number of arguments

template <auto pick>
NumericResult picked(const double* a, int count) {
  // Without arguments there is no place to read, so the result is outside the domain with value 0.
  return count > 0 ? finished(a[pick(a, count)]) : outside(-1, ALL);
}
template <auto pick>
bool pickedSlopes(const double* a, int count, unsigned, double* first, double*) {
  // Only the picked argument is written, so `first` must arrive filled with 0 and count must be
  // above 0.
  first[pick(a, count)] = 1;
  return true;
}

// Ties go to the first: for 3, 7, 7 the place is 1, and argument 2 gets no slope.
int largest(const double* a, int count) {
  return static_cast<int>(std::max_element(a, a + count) - a);
}
int smallest(const double* a, int count) {
  return static_cast<int>(std::min_element(a, a + count) - a);
}

// Inverse of a discrete distribution: p, then chances, then as many values.
int multipleInversePlace(const double* a, int count) {
  // With 7 arguments there are 3 chances, a[1] to a[3], and their values are a[4] to a[6].
  const int chances = (count - 1) / 2;
  int k = 0;
  // Stops at the first chance that brings the sum up to p. For p = 0.5 and chances 0.2, 0.4, 0.4
  // the sums are 0.2 and 0.6, so k = 2 and the place is 3 + 2 = 5.
  for (double sum = 0; k < chances && sum < a[0];) sum += a[++k];
  // p = 0 leaves k at 0 and takes the first value. Chances that never reach p leave k at the last
  // one.
  return chances + std::max(k, 1);
}
NumericResult multipleInverse(const double* a, int count) {
  // A lone p would give place 1, past the end of the arguments.
  if (count < 2) return outside(-1, ALL);
  // The distance is taken from the middle of the range: p = 1.5 gives -1. Writing the test as a
  // negation also catches NaN.
  if (!(a[0] >= 0 && a[0] <= 1)) return outside(-std::fabs(a[0] - 0.5), 1);
  const int chances = (count - 1) / 2;
  double sum = 0;
  // Chances behind the deciding one are not tested, as they have no influence on the result.
  for (int k = 1; k <= chances && sum < a[0]; k++) {
    // The mask has 32 bits, and a shift by 32 or more is undefined, so later arguments are refused
    // without a culprit.
    if (!(a[k] >= 0 && a[k] <= 1)) return outside(-std::fabs(a[k] - 0.5), k < 32 ? 1u << k : 0);
    sum += a[k];
  }
  return finished(a[multipleInversePlace(a, count)]);
}
bool multipleInverseSlopes(const double* a, int count, unsigned, double* first, double*) {
  // p and the chances only decide which value is taken, so they get no slope; the place must be
  // found just as for the value.
  first[multipleInversePlace(a, count)] = 1;
  return true;
}

std::optional<Inflections> signPowerBends(const double* a, int place) {
  // Below 0 the curve is convex for a[1] = 0.5 and concave for a[1] = 2, and it changes at 0.
  // Along a[1] nothing is known.
  return place == 0 && a[1] > 0 ? std::optional(Inflections{a[1] < 1, {0}}) : std::nullopt;
}

// ---- the classic probability functions: a penalty says how far outside the arguments lie

template <int N, auto function>
NumericResult classicValue(const double* a, int) {
  // The probability functions are never called with NaN or infinite arguments.
  if (!finite(a, N)) return outside(-1, ALL);
  const double value = function(a);
  // A result of -1e-30 or less is a penalty, not a probability. Taking 1 off keeps the violation
  // clear of 0: -0.25 becomes -1.25.
  return value <= -TINY ? outside(value - 1, ALL) : finished(value);
}

// `points` gives the inflection points for a load, along the number of servers, spares or events.
template <int N, auto function, auto points = nullptr, Interval domain = REAL, Interval values = REAL>
constexpr NumericFunction classic(unsigned ramps) {
  // There are no closed slopes, so derivatives rest on differences, with `ramps` naming the
  // arguments interpolated between whole numbers.
  NumericFunction f = given(classicValue<N, function>, nullptr, 0, ramps);
  if constexpr (points != nullptr)
    f.inflections = [](const double* a, int place) {
      // The points depend on the load in a[0], so they are worked out at each call, and only along
      // argument 1.
      return place == 1 && a[0] >= 0 ? std::optional(Inflections{true, points(a[0]), domain, values})
                                     : std::nullopt;
    };
  return f;
}
// No points: convex all the way.
std::vector<double> nowhere(double) {
  return {};
}
// Listed twice, the load is a kink: for 3.7 the curve is convex on both sides of 3.7.
std::vector<double> atLoad(double load) {
  return {load, load};
}
// For a load of 3.7 there is a kink at 0, then a convex piece up to 3 and a concave one beyond.
std::vector<double> belowLoad(double load) {
  return {0, 0, std::floor(load)};
}

double poisson(const double* a) {
  return poissonProbability(a[0], a[1]).cumulative;
}
double poissonLoss(const double* a) {
  return poissonProbability(a[0], a[1]).loss;
}
double erlangLoss(const double* a) {
  return probabilityOfLoss(a[0], a[1]);
}
double erlangDelay(const double* a) {
  return probabilityOfDelay(a[0], a[1]);
}
// The first two arguments change places on the way to binomialProbability.
double binomial(const double* a) {
  return binomialProbability(a[1], a[0], a[2]);
}
double hypergeometric(const double* a) {
  return hypergeometricProbability(a[0], a[1], a[2], a[3]);
}
// The first argument of the table's function is the last one of finiteSourceQueue.
double finiteSource(const double* a) {
  return finiteSourceQueue(a[1], a[2], a[0]);
}

// Wrong parameters make the result undefined, but are no fault of the statement.
constexpr NumericFunction lenient(NumericFunction f) {
  // Without rules refusedArgument has nothing to refuse; the domain test inside `value` still
  // applies.
  f.declared = nullptr;
  return f;
}

// 0 or 1.
template <int N, class Body>
constexpr NumericFunction truth(Body body) {
  // The bool of the body becomes 0 or 1 on its way into finished().
  return jumping(stepped<N>(ANYWHERE, body));
}

// Where operations share a scalar code, the first one stands for it.
// clang-format off
constexpr int N = -1;  // any number of arguments
// Order matters where a scalar code is shared: "^" stands ahead of "@POW(" with the same 1005. The
// lambda around each entry of functions.def gives its text the constant n, its own number of
// arguments, for use as a template argument.
constexpr NumericFunction TABLE[] = {
#define FUNCTION(name, arguments, token, operation, rowCode, rowName, ...) \
  numbered(operation, rowCode, "@" #name "(", arguments, [] {              \
    [[maybe_unused]] constexpr int n = arguments;                          \
    return __VA_ARGS__;                                                    \
  }()),
#define FUNCTION_SHARING FUNCTION
#define FUNCTION_APART FUNCTION
#include "numerics/functions.def"
#undef FUNCTION
#undef FUNCTION_SHARING
#undef FUNCTION_APART

    // Operators, and what the language writes in another way.
    numbered(21, 1017, "-", 1, formula<1>(ANYWHERE, [](const auto* a) { return -a[0]; })),
    numbered(22, 1014, "#NOT#", 1, truth<1>([](const double* a) { return a[0] == 0; })),
    numbered(31, 1001, "+", 2, formula<2>(ANYWHERE, [](const auto* a) { return a[0] + a[1]; })),
    numbered(32, 1002, "-", 2, formula<2>(ANYWHERE, [](const auto* a) { return a[0] - a[1]; })),
    numbered(33, 1003, "*", 2, formula<2>(ANYWHERE, [](const auto* a) { return a[0] * a[1]; })),
    numbered(34, 1004, "/", 2, formula<2>(QUOTIENT_DOMAIN, [](const auto* a) { return a[0] / a[1]; })),
    numbered(35, 1005, "^", 2, formula<2>(POWER_DOMAIN, [](const auto* a) { return power(a[0], a[1]); })),
    numbered(36, 1006, "#EQ#", 2, truth<2>([](const double* a) { return a[0] == a[1]; })),
    numbered(37, 1007, "#NE#", 2, truth<2>([](const double* a) { return a[0] != a[1]; })),
    numbered(38, 1008, "#LE#", 2, truth<2>([](const double* a) { return a[0] <= a[1]; })),
    numbered(39, 1009, "#GE#", 2, truth<2>([](const double* a) { return a[0] >= a[1]; })),
    numbered(40, 1010, "#LT#", 2, truth<2>([](const double* a) { return a[0] < a[1]; })),
    numbered(41, 1011, "#GT#", 2, truth<2>([](const double* a) { return a[0] > a[1]; })),
    numbered(42, 1012, "#AND#", 2, truth<2>([](const double* a) { return a[0] != 0 && a[1] != 0; })),
    numbered(43, 1013, "#OR#", 2, truth<2>([](const double* a) { return a[0] != 0 || a[1] != 0; })),
    numbered(44, 1058, "@MAX(", 2, joined(given(picked<largest>, pickedSlopes<largest>))),
    numbered(45, 1057, "@MIN(", 2, joined(given(picked<smallest>, pickedSlopes<smallest>))),
    numbered(82, 1005, "@POW(", 2, formula<2>(POWER_DOMAIN, [](const auto* a) { return power(a[0], a[1]); })),
    numbered(119, 1069, "@MULTINV(", -1, given(multipleInverse, multipleInverseSlopes)),
};
// clang-format on

constexpr int FIRST_SCALAR_CODE = 1000;
constexpr int OPERATIONS = std::ranges::max(TABLE, {}, &NumericFunction::operation).operation + 1;
// Codes are shifted to start near 0: a largest code of 1182 needs 183 places.
constexpr int SCALAR_CODES =
    std::ranges::max(TABLE, {}, &NumericFunction::scalarCode).scalarCode - FIRST_SCALAR_CODE + 1;

constexpr auto BY_OPERATION = [] {
  std::array<const NumericFunction*, OPERATIONS> index{};
  for (const NumericFunction& f : TABLE) {
    // A throw reached during constant evaluation stops the build, so a repeated operation can't go
    // unnoticed.
    if (index[f.operation]) throw "two functions have the same operation";
    index[f.operation] = &f;
  }
  return index;
}();
constexpr auto BY_SCALAR_CODE = [] {
  std::array<const NumericFunction*, SCALAR_CODES> index{};
  for (const NumericFunction& f : TABLE) {
    auto& place = index[f.scalarCode - FIRST_SCALAR_CODE];
    // Only an empty place is filled, so the earliest entry in the table keeps a shared code.
    if (!place) place = &f;
  }
  return index;
}();

}  // namespace

std::span<const NumericFunction> numericFunctions() {
  return TABLE;
}

const NumericFunction* findByOperation(int operation) {
  // Gaps in the numbering hold null, so an unused code within the range gives null as well.
  return operation > 0 && operation < OPERATIONS ? BY_OPERATION[operation] : nullptr;
}

const NumericFunction* findByScalarCode(int scalarCode) {
  const bool known = scalarCode >= FIRST_SCALAR_CODE && scalarCode < FIRST_SCALAR_CODE + SCALAR_CODES;
  return known ? BY_SCALAR_CODE[scalarCode - FIRST_SCALAR_CODE] : nullptr;
}

// The probability is tested first and then the rules in their order; the first refusal is
// returned.
RefusedArgument refusedArgument(const NumericFunction& f, const double* args, unsigned known) {
  if (!f.declared) return {};
  // A negative index means that there is no such argument, and counts as known so that it doesn't
  // hold up a rule.
  const auto isKnown = [known](int i) { return i < 0 || (known >> i & 1); };
  const int p = f.declared->probability;
  if (p >= 0 && isKnown(p) && !(args[p] >= 0 && args[p] <= 1)) return {p};
  for (const ParameterRule& r : f.declared->rules) {
    // Rules about a point count only for functions declared strict.
    if (r.aboutPoint && !f.declared->strict) continue;
    if (isKnown(r.argument) && isKnown(r.other) && r.refuses(args)) return {r.argument, r.outsideDomain};
  }
  return {};
}

}  // namespace karst
