#pragma once

#include <algorithm>
#include <cmath>

// When numbers count as the same. Tolerances are relative to numbers above 1 and absolute below: natural
// units see to it that no model is all about small numbers.
namespace karst::nimba {

constexpr double NEGLIGIBLE = 1e-9;  // what rounding leaves of numbers that are equal on paper
constexpr double ALLOWED = 1e-7;     // violation of a row or bound that still counts as kept
constexpr double REACHED = 1e-6;     // distance at which a bound, an integer or an optimum counts as reached
// By how much limits with rounding errors are made wider. Where a big-M coefficient differs by 1e-8 from what
// the rows leave, the MIP solver takes binaries for 0 that have to be 1.
constexpr double CLEARLY = 1e-5;

inline double scaleOf(double value) {
  return std::max(1.0, std::abs(value));
}

inline bool isNear(double value, double other, double tolerance) {
  return std::abs(value - other) <= tolerance * scaleOf(other);
}

inline bool isNearInteger(double value, double tolerance) {
  return std::abs(value - std::round(value)) <= tolerance;
}

}  // namespace karst::nimba
