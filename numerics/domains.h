/*
 * Checks arguments before a formula is evaluated. Each domain takes the argument array and returns
 * an empty result if the formula holds there. Otherwise it calls outside() with a measure of how
 * far off the arguments are and a mask of those to blame, bit i standing for a[i]. Where several
 * conditions can fail at once, their measures are added and their bits joined.
 */
#pragma once

#include "numerics/formula_entries.h"

// Where the formulas of the table hold, and how far outside the arguments lie.
namespace karst::numerics {

constexpr auto QUOTIENT_DOMAIN = [](const double* a) -> NumericResult {
  const double x = std::fabs(a[1]);
  // Comparing with x * LARGEST_VALUE finds an overflowing quotient without dividing: for a divisor
  // of 0.5 the numerator may be up to half of LARGEST_VALUE.
  if (x >= 1 || (x > 0 && std::fabs(a[0]) <= x * LARGEST_VALUE)) return {};
  return outside(-std::fabs(1 - a[1]), 3);
};

// The order matters: zero bases are settled first, then negative ones with a fractional exponent,
// so the range test sees only powers that exist. 0 to the power 0 is refused.
inline NumericResult powerOutside(double a, double b) {
  const double size = std::fabs(a);
  if (a == 0) return b > 0 ? NumericResult{} : outside(-1 - std::fabs(b - 1), 3);
  if (a < 0 && std::trunc(b) != b) return outside(-std::fabs(1 - size) - std::fabs(1 - b), 3);
  // A result outside the range is refused only if it is huge, which takes a base above 1 with a
  // positive exponent or one below 1 with a negative exponent. Tiny results pass.
  if (leavesRange(size, b) && (size > 1) == (b > 0)) return outside(-2 * std::fabs(b - 1), 3, LARGEST_VALUE);
  return {};
}
constexpr auto POWER_DOMAIN = [](const double* a) { return powerOutside(a[0], a[1]); };
// Only the size of the base counts here, so a negative base may have a fractional exponent.
constexpr auto SIGN_POWER_DOMAIN = [](const double* a) { return powerOutside(std::fabs(a[0]), a[1]); };

constexpr auto LOG_DOMAIN = [](const double* a) {
  return a[0] < TINY ? outside(a[0] - 1, 1) : NumericResult{};
};
constexpr auto EXP_DOMAIN = [](const double* a) {
  return a[0] >= LOG_INFINITY ? outside(LOG_INFINITY - a[0] - 1, 1, LARGEST_VALUE) : NumericResult{};
};
constexpr auto ROOT_DOMAIN = [](const double* a) {
  return a[0] < 0 ? outside(a[0] - 1, 1) : NumericResult{};
};
constexpr auto ARC_DOMAIN = [](const double* a) {
  return std::fabs(a[0]) > 1 ? outside(-std::fabs(a[0]), 1) : NumericResult{};
};
constexpr auto ACOSH_DOMAIN = [](const double* a) {
  // Subtracting 1.1 keeps the measure below -0.1 even for arguments just under 1.
  return a[0] < 1 ? outside(a[0] - 1.1, 1) : NumericResult{};
};
constexpr auto ATANH_DOMAIN = [](const double* a) {
  return std::fabs(a[0]) >= 1 ? outside(-std::fabs(a[0]), 1) : NumericResult{};
};
constexpr auto ATAN2_DOMAIN = [](const double* a) {
  return a[0] == 0 && a[1] == 0 ? outside(-2, 3) : NumericResult{};
};
constexpr auto LOG_BASE_DOMAIN = [](const double* a) -> NumericResult {
  const bool argument = a[0] <= 0, base = a[1] <= 0 || a[1] == 1;
  if (!argument && !base) return {};
  // A base of 1 is not negative, so it needs a penalty of its own: a = {-2, 1} gives -2 - 1 = -3
  // and blames both arguments.
  return outside(std::min(a[0], 0.0) + std::min(a[1], 0.0) - (a[1] == 1 ? 1 : 0), argument | base << 1);
};
constexpr auto MOD_DOMAIN = [](const double* a) {
  return std::fabs(a[1]) < TINY ? outside(-std::fabs(a[1] - 1), 2) : NumericResult{};
};
constexpr auto WRAP_DOMAIN = [](const double* a) {
  return a[1] < TINY ? outside(a[1] - 1, 2) : NumericResult{};
};
constexpr auto ANNUITY_DOMAIN = [](const double* a) -> NumericResult {
  if (a[0] >= 0 && a[1] >= 0) return {};
  // The measure counts both arguments even if one is fine: a = {-1, 2} gives -1.9 - 1.1 = -3, but
  // the mask is 1.
  return outside(-std::fabs(a[1] - 0.1) - std::fabs(a[0] - 0.1), (a[0] < 0) | (a[1] < 0) << 1);
};
constexpr auto LOG_MEAN_DOMAIN = [](const double* a) -> NumericResult {
  if (a[0] > 0 && a[1] > 0) return {};
  return outside(std::min(a[0], 0.0) + std::min(a[1], 0.0), 3);
};
constexpr auto LOG_GAMMA_DOMAIN = [](const double* a) {
  return a[0] <= SMALLEST_GAMMA ? outside(a[0] - SMALLEST_GAMMA - 2, 1, LARGEST_LOG_GAMMA) : NumericResult{};
};

// How far a probability lies outside 0..1, seen from the middle.
inline double probabilityMeasure(double p) {
  // Outside, the measure starts at -0.5 rather than near 0: -0.1 gives -0.6 and 1.2 gives -0.7.
  // Callers take exactly 0 as valid.
  return p < 0 ? p - 0.5 : p > 1 ? 0.5 - p : 0;
}

constexpr auto PROBABILITY_DOMAIN = [](const double* a) {
  const double measure = probabilityMeasure(a[0]);
  return measure < 0 ? outside(measure, 1) : NumericResult{};
};
constexpr auto NORMAL_INVERSE_DOMAIN = [](const double* a) -> NumericResult {
  const double p = probabilityMeasure(a[0]), deviation = a[2] < 0 ? a[2] - 1 : 0;
  if (p == 0 && deviation == 0) return {};
  return outside(p + deviation, (p < 0) | (deviation < 0) << 2);
};
constexpr auto EXPONENTIAL_INVERSE_DOMAIN = [](const double* a) -> NumericResult {
  // Here the measure is the plain distance to the nearer end, so 1.25 gives -0.25.
  const double p = std::min(a[0], 0.0) + std::min(1 - a[0], 0.0), mean = std::min(a[1], 0.0);
  if (p == 0 && mean == 0) return {};
  return outside(p + mean, (p < 0) | (mean < 0) << 1);
};
constexpr auto UNIFORM_INVERSE_DOMAIN = [](const double* a) -> NumericResult {
  const double p = probabilityMeasure(a[0]), order = std::min(a[2] - a[1], 0.0);
  if (p == 0 && order == 0) return {};
  // Limits in the wrong order blame both a[1] and a[2], hence 6; equal limits pass.
  return outside(p + order, (p < 0) | (order < 0 ? 6 : 0));
};
constexpr auto TRIANGULAR_INVERSE_DOMAIN = [](const double* a) -> NumericResult {
  const double p = probabilityMeasure(a[0]), limits = std::min(a[3] - a[1], 0.0),
               high = std::min(a[3] - a[2], 0.0), low = std::min(a[2] - a[1], 0.0);
  if (p == 0 && limits == 0 && high == 0 && low == 0) return {};
  // Each pair in the wrong order blames both its members: 10 is a[1] and a[3], 12 is a[2] and
  // a[3], 6 is a[1] and a[2]. Limits 5 and 4 around a peak at 3 add -1 and -2, and the mask is 10
  // | 6 = 14.
  return outside(p + limits + high + low,
                 (p < 0) | (limits < 0 ? 10 : 0) | (high < 0 ? 12 : 0) | (low < 0 ? 6 : 0));
};

}  // namespace karst::numerics
