#pragma once

namespace karst::numerics {

// A reason to refuse an argument: it compares in the named way with another argument or with a number.
struct ParameterRule {
  enum Relation : char { isBelow, isNotAbove, isAbove, isNotBelow } relation;
  int argument;
  int other;  // -1: compare with the bound
  double bound;
  bool aboutPoint = false;  // the point lies outside the support: only declared functions are strict about it
  bool outsideDomain = false;  // undefined rather than an invalid parameter

  bool refuses(const double* a) const {
    const double limit = other < 0 ? bound : a[other], x = a[argument];
    switch (relation) {
      case isBelow:
        return x < limit;
      case isNotAbove:
        return x <= limit;
      case isAbove:
        return x > limit;
      default:
        return x >= limit;
    }
  }
};

struct Other {
  int argument;
};

constexpr ParameterRule below(int a, double bound) {
  return {ParameterRule::isBelow, a, -1, bound};
}
constexpr ParameterRule below(int a, Other b) {
  return {ParameterRule::isBelow, a, b.argument, 0};
}
constexpr ParameterRule above(int a, double bound) {
  return {ParameterRule::isAbove, a, -1, bound};
}
constexpr ParameterRule above(int a, Other b) {
  return {ParameterRule::isAbove, a, b.argument, 0};
}
constexpr ParameterRule notAbove(int a, double bound) {
  return {ParameterRule::isNotAbove, a, -1, bound};
}
constexpr ParameterRule notBelow(int a, double bound) {
  return {ParameterRule::isNotBelow, a, -1, bound};
}
constexpr ParameterRule point(ParameterRule r) {
  r.aboutPoint = true;
  return r;
}
constexpr ParameterRule undefinedPoint(ParameterRule r) {
  r.aboutPoint = r.outsideDomain = true;
  return r;
}

}  // namespace karst::numerics
