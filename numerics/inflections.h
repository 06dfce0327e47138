#pragma once

#include <optional>
#include <vector>

#include "numerics/interval.h"

namespace karst {

// How a function bends along one of its arguments. A point that is listed twice is a jump or a kink between
// two convex pieces.
struct Inflections {
  bool firstConvex = true;  // left of the first point
  std::vector<double> points = {};
  Interval domain = {}, values = {};
};

namespace numerics {

// Inflections of a function of one argument.
template <bool firstConvex, Interval domain = Interval{}, Interval values = Interval{}, double... points>
std::optional<Inflections> bends(const double*, int) {
  return Inflections{firstConvex, {points...}, domain, values};
}
constexpr bool CONVEX = true, CONCAVE = false;
constexpr Interval REAL, POSITIVE{0, UNLIMITED}, FROM_1{1, UNLIMITED}, UNIT{0, 1}, AROUND_0{-1, 1},
    HALF_TURN{0, M_PI}, QUARTERS{-M_PI_2, M_PI_2};

}  // namespace numerics
}  // namespace karst
