/*
 * Carries intervals through powers in both directions, from bases to results and back to the bases
 * that can give a result. Negative exponents are reduced to positive ones by a reciprocal; even
 * ones work on the size of the base, since both signs give the same power.
 */
#include "numerics/interval.h"

namespace karst {
namespace {

double signedRoot(double value, double exponent) {
  return std::copysign(std::pow(std::abs(value), 1 / exponent), value);
}

}  // namespace

Interval sizeOf(const Interval& a) {
  if (a.low >= 0) return a;
  if (a.high <= 0) return {-a.high, -a.low};
  return {0, std::max(-a.low, a.high)};
}

Interval ofSize(const Interval& size, const Interval& known) {
  // One sign drops out when `known` has no room for it: size 2 to 3 with known -1 to 5 gives 2 to
  // 3, but with known -5 to 5 it gives -3 to 3.
  return {known.low > -size.low ? size.low : -size.high, known.high < size.low ? -size.low : size.high};
}

Interval power(const Interval& base, double exponent) {
  const auto rising = [&](const Interval& a) {
    return Interval{std::pow(a.low, exponent), std::pow(a.high, exponent)};
  };
  if (exponent < 0) return Interval{1, 1} / power(base, -exponent);
  // A fractional power has no value below 0, so that part of the base is cut off.
  if (!isWhole(exponent)) return rising({std::max(base.low, 0.0), std::max(base.high, 0.0)});
  return rising(isEven(exponent) ? sizeOf(base) : base);
}

Interval baseOf(const Interval& result, double exponent, const Interval& known) {
  if (exponent == 0) return {};
  if (exponent < 0) return baseOf(Interval{1, 1} / result, -exponent, known);
  if (isWhole(exponent) && !isEven(exponent))
    return {signedRoot(result.low, exponent), signedRoot(result.high, exponent)};
  // Even and fractional powers are never below 0.
  if (result.high < 0) return NOTHING;
  const Interval size{std::pow(std::max(result.low, 0.0), 1 / exponent), std::pow(result.high, 1 / exponent)};
  return isWhole(exponent) ? ofSize(size, known) : size;
}

}  // namespace karst
