#include "numerics/rounding.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace karst {

namespace {

constexpr double INTEGER_BOUND = 2147483640;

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
  return static_cast<int>(wholePart(d < 0 ? d - 1e-8 : d + 1e-8));
}

enum class Rounding { Down, HalfUp, Up };

double rounded(double x, double n, Rounding how) {
  const int d = digits(n);
  const double size = std::fabs(x), unit = std::pow(10, std::abs(d));
  const auto inUnits = [=](double part) { return d >= 0 ? part * unit : part / unit; };
  // Most decimal numbers have no exact binary form; the rounding error grows with their size.
  const double tolerance = inUnits(std::max(1e-15, 4e-16 * size));
  if (!(tolerance < 0.25)) return x;                   // it has no such digits
  const double whole = d >= 0 ? std::floor(size) : 0;  // set aside, so that large numbers keep their decimals
  const double part = inUnits(size - whole);
  double kept = std::floor(part + tolerance);
  if (how == Rounding::Up ? part - kept > tolerance
                          : how == Rounding::HalfUp && part - kept >= 0.5 - tolerance)
    ++kept;
  if (d < 0) return withSignOf(x, kept * unit);
  constexpr double mostWhole = 9007199254740992;
  const double all = whole * unit + kept;
  return withSignOf(x, all < mostWhole ? all / unit : whole + kept / unit);
}

}  // namespace

double wholePart(double x) {
  const double whole = std::trunc(x), away = whole + (x > 0 ? 1 : -1);
  return (x != 0 && std::fabs(away - x) < wholeTolerance(x) ? away : whole) + 0.0;
}

double wholeBelow(double x) {
  const double whole = wholePart(x);
  return whole - x >= wholeTolerance(x) ? whole - 1 : whole;
}

double roundToDecimals(double x, double n) {
  return rounded(x, n, Rounding::HalfUp);
}

double roundAwayFromZero(double x, double n) {
  return rounded(x, n, Rounding::Up);
}

double roundTowardZero(double x, double n) {
  return rounded(x, n, Rounding::Down);
}

double modulo(double x, double y) {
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

double nearestInteger(double x) {
  return std::clamp(std::round(x), -INTEGER_BOUND, INTEGER_BOUND);
}
double integerAbove(double x) {
  return std::clamp(std::ceil(x), -INTEGER_BOUND, INTEGER_BOUND);
}
double integerBelow(double x) {
  return std::clamp(std::floor(x), -INTEGER_BOUND, INTEGER_BOUND);
}

}  // namespace karst
