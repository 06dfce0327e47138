#include "numerics/rounding.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace karst {

namespace {

constexpr double kIntegerBound = 2147483640;

// 1.1 in the fourteenth place behind the first digit, and never so much that a whole number would move.
double wholeTolerance(double x) {
  const double size = std::fabs(x);
  const double exponent = size <= std::numeric_limits<double>::epsilon() ? 0 : std::trunc(std::log10(size));
  return 1.1 * std::pow(10, std::min(exponent, 13.0) - 14);
}

// Adding 0 keeps a negative zero out of reports.
double withSignOf(double x, double size) {
  return (x < 0 ? -size : size) + 0.0;
}

int digits(double n) {
  const double d = std::isnan(n) ? 0 : std::clamp(n, -14.0, 14.0);
  return static_cast<int>(INTFN(d < 0 ? d - 1e-8 : d + 1e-8));
}

// What rounding up and half up share: the digits to keep, the number cut to them, and what comes next above.
struct Cut {
  double whole;  // set aside while decimals are cut, so that large numbers keep them
  double rest, kept, next;

  Cut(double size, int d) {
    const double scale = std::pow(10, d);
    whole = d >= 0 ? std::floor(size) : 0;
    rest = d >= 0 ? size - whole : std::floor(size);
    kept = INTFN(scale * rest) / scale;
    next = d > 0 ? (kept * scale + 1) / scale : kept + std::pow(10, -d);
  }
};

// Numbers so large have no digits to round, and the scaling would overflow.
bool beyondRounding(double x) {
  return !(std::fabs(x) < 1e290);
}

}  // namespace

double INTFN(double x) {
  const double whole = std::trunc(x), away = whole + (x > 0 ? 1 : -1);
  return (x != 0 && std::fabs(away - x) < wholeTolerance(x) ? away : whole) + 0.0;
}

double wholeBelow(double x) {
  const double whole = INTFN(x);
  return whole - x >= wholeTolerance(x) ? whole - 1 : whole;
}

double ROUNDFN(double x, double n) {
  if (beyondRounding(x)) return x;
  const int d = digits(n);
  const Cut c(std::fabs(x), d);
  const double left = c.rest - c.kept, half = 5 * std::pow(10, -(d + 1));
  return withSignOf(x, (std::fabs(left - half) < 1e-15 || left > half ? c.next : c.kept) + c.whole);
}

double ROUNDUPFN(double x, double n) {
  if (beyondRounding(x)) return x;
  const Cut c(std::fabs(x), digits(n));
  return withSignOf(x, (std::fabs(c.kept - c.rest) > 1e-15 ? c.next : c.kept) + c.whole);
}

double ROUNDDOWNFN(double x, double n) {
  if (beyondRounding(x)) return x;
  const double scale = std::pow(10, digits(n));
  return withSignOf(x, INTFN(scale * std::fabs(x)) / scale);
}

double MODFN(double x, double y) {
  const double times = x / y;
  if (std::fabs(times) < 1 / std::numeric_limits<double>::epsilon()) return x - y * std::floor(times);
  // The quotient has lost its last digits: the exact remainder, moved to the side of y.
  const double rest = std::fmod(x, y);
  return rest != 0 && std::signbit(rest) != std::signbit(y) ? rest + y : rest;
}

double wrapped(double i, double n) {
  const double place = std::fmod(i - 1, n) + 1;
  return place < 1 ? place + n : place;
}

double NINTCLAMP(double x) {
  return std::clamp(std::round(x), -kIntegerBound, kIntegerBound);
}
double CEILCLAMP(double x) {
  return std::clamp(std::ceil(x), -kIntegerBound, kIntegerBound);
}
double FLOORCLAMP(double x) {
  return std::clamp(std::floor(x), -kIntegerBound, kIntegerBound);
}

}  // namespace karst
