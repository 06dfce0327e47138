/*
 * Turns a pair of lambdas without captures, a test of the domain and a formula, into a table
 * entry. Only the types of the lambdas are kept, as template arguments, so the entry holds plain
 * function pointers. formulaValue runs the test and then the formula on doubles; formulaSlopes
 * runs the same formula on Jets. Such an entry has no codes or name until numbered() fills them
 * in, and joined() and jumping() return changed copies in the same way.
 */
#pragma once

#include <algorithm>
#include <type_traits>

#include "numerics/formulas.h"
#include "numerics/functions.h"
#include "numerics/inflections.h"

// Entries of the table that are a formula with a test of its domain.
namespace karst::numerics {

constexpr unsigned ALL = ~0u;

// A measure that is NaN or infinite becomes -1e307, so the violation stays finite and below 0.
inline NumericResult outside(double measure, unsigned culprits, double value = 0) {
  // A measure of 0 would pass as success; it arises where two distances cancel or a limit itself is excluded.
  return {value, std::isfinite(measure) ? std::min(measure, -TINY) : -LARGEST_VALUE, culprits};
}

// A formula may overflow although its domain test passed. Infinity then becomes 1e307 with its
// sign, NaN becomes 0, and every argument is named as a culprit.
inline NumericResult finished(double value) {
  if (std::isnan(value)) return outside(-1, ALL);
  if (std::isinf(value)) return outside(-1, ALL, value > 0 ? LARGEST_VALUE : -LARGEST_VALUE);
  return {value};
}

inline bool finite(const double* args, int count) {
  return std::all_of(args, args + count, [](double x) { return std::isfinite(x); });
}

template <int N, class Body>
void fromJets(const double* a, unsigned varying, double* first, double* second, Body body) {
  Jet<N> x[N];
  // An argument whose bit is clear enters as a constant, so its slopes come out as 0. With N = 2
  // and varying = 2, only x[1] is a variable.
  for (int i = 0; i < N; i++) x[i] = varying >> i & 1 ? Jet<N>::variable(a[i], i) : Jet<N>(a[i]);
  const Jet<N> y = body(x);
  std::copy_n(y.first, N, first);
  if (second) std::copy_n(y.second, Jet<N>::PAIRS, second);
}

template <class Domain, class Body>
NumericResult formulaValue(const double* a, int) {
  const NumericResult domain = Domain{}(a);
  return domain.ok() ? finished(Body{}(a)) : domain;
}

// The domain isn't tested here and the answer is true even where a slope is infinite, so both are
// left to the caller.
template <int N, class Body>
bool formulaSlopes(const double* a, int, unsigned varying, double* first, double* second) {
  // The stated return type turns a body's plain number into a constant Jet.
  fromJets<N>(a, varying, first, second, [](const Jet<N>* x) -> Jet<N> { return Body{}(x); });
  return true;
}

// An entry that waits for its name and numbers.
constexpr NumericFunction given(NumericResult (*value)(const double*, int),
                                bool (*slopes)(const double*, int, unsigned, double*, double*) = nullptr,
                                unsigned jumps = 0, unsigned ramps = 0) {
  return {0, 0, nullptr, 0, value, slopes, jumps, ramps};
}
constexpr NumericFunction numbered(int operation, int scalarCode, const char* name, int arguments,
                                   NumericFunction f) {
  f.operation = operation;
  f.scalarCode = scalarCode;
  f.name = name;
  f.argCount = arguments;
  return f;
}

constexpr NumericFunction joined(NumericFunction f) {
  f.pieces = Pieces::Joined;
  return f;
}
constexpr NumericFunction jumping(NumericFunction f) {
  f.pieces = Pieces::Jumping;
  return f;
}

using FindInflections = std::optional<Inflections> (*)(const double* args, int place);

template <int N, FindInflections inflections = nullptr, class Domain, class Body>
constexpr NumericFunction formula(Domain, Body) {
  NumericFunction f = given(formulaValue<Domain, Body>, formulaSlopes<N, Body>);
  f.inflections = inflections;
  return f;
}

// The number type behind a body's pointer: double for const double*, Jet<2> for const Jet<2>*.
template <class T>
using Number = std::remove_cvref_t<decltype(*std::declval<T>())>;

constexpr auto ANYWHERE = [](const double*) { return NumericResult{}; };

// Functions that only jump: a number, with no slope.
template <int N, class Domain, class Body>
constexpr NumericFunction stepped(Domain, Body) {
  // Without slopes and with each bit of jumps set, no argument is treated as one to differentiate
  // by.
  return given(formulaValue<Domain, Body>, nullptr, ALL);
}

}  // namespace karst::numerics
