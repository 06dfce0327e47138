#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

// Interval arithmetic. Results aren't rounded outwards: callers that prove something need a tolerance.
namespace karst {

constexpr double UNLIMITED = std::numeric_limits<double>::infinity();

// All values from `low` to `high`; none when they are the other way round.
struct Interval {
  double low = -UNLIMITED, high = UNLIMITED;

  bool holds(double value) const { return low <= value && value <= high; }
  bool isNumber() const { return low == high; }
};
constexpr Interval NOTHING{1, -1};

// A factor of 0 takes away even what is infinite.
inline double times(double a, double b) {
  return a == 0 || b == 0 ? 0 : a * b;
}

inline Interval operator+(const Interval& a, const Interval& b) {
  return {a.low + b.low, a.high + b.high};
}
inline Interval operator-(const Interval& a, const Interval& b) {
  return {a.low - b.high, a.high - b.low};
}
inline Interval operator*(const Interval& a, const Interval& b) {
  const double ends[] = {times(a.low, b.low), times(a.low, b.high), times(a.high, b.low),
                         times(a.high, b.high)};
  return {std::min(std::min(ends[0], ends[1]), std::min(ends[2], ends[3])),
          std::max(std::max(ends[0], ends[1]), std::max(ends[2], ends[3]))};
}
inline Interval operator*(double factor, const Interval& a) {
  return factor >= 0 ? Interval{times(factor, a.low), times(factor, a.high)}
                     : Interval{times(factor, a.high), times(factor, a.low)};
}
// Everything when the divisor may have either sign.
inline Interval operator/(const Interval& a, const Interval& b) {
  if ((b.low < 0 && b.high > 0) || (b.low == 0 && b.high == 0)) return {};
  return a * Interval{b.high == 0 ? -UNLIMITED : 1 / b.high, b.low == 0 ? UNLIMITED : 1 / b.low};
}
inline Interval common(const Interval& a, const Interval& b) {
  return {std::max(a.low, b.low), std::min(a.high, b.high)};
}
inline Interval hull(const Interval& a, const Interval& b) {
  return {std::min(a.low, b.low), std::max(a.high, b.high)};
}

inline bool isWhole(double value) {
  return value == std::round(value);
}
inline bool isEven(double value) {
  return std::fmod(value, 2) == 0;
}

Interval sizeOf(const Interval& a);
// The values whose size lies in `size`, as far as `known` tells their sign.
Interval ofSize(const Interval& size, const Interval& known);
Interval power(const Interval& base, double exponent);
// The bases whose power lies in `result`.
Interval baseOf(const Interval& result, double exponent, const Interval& known);

}  // namespace karst
