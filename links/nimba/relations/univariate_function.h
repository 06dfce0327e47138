#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <tuple>
#include <vector>

#include "numerics/functions.h"
#include "numerics/interval.h"

namespace karst::nimba {

struct Line {
  double slope, offset;
};

// A function of one variable whose convex and concave pieces are known. They give its range, and the tightest
// linear under- and overestimators.
class UnivariateFunction {
 public:
  static UnivariateFunction power(double exponent);
  static UnivariateFunction exponential();
  static UnivariateFunction logarithm();
  // Has a value at 0, too, from which the exponential makes 0: 0^y is 0 for each y above 0.
  static UnivariateFunction logarithmOfBase();
  static UnivariateFunction size();
  static UnivariateFunction sine(double shift);  // @SIN(x + shift)
  // A function of the table with one argument that varies; nothing when its inflection points aren't known.
  static std::optional<UnivariateFunction> ofTable(const NumericFunction& function,
                                                   const std::vector<double>& arguments, int place);

  // factor * curve(scale * x + shift)
  struct Part;
  // The sum of several functions of one variable, plus `line` times the variable. It only needs to be known
  // between the ends of `x`. Nothing where its inflection points can't be found.
  static std::optional<UnivariateFunction> sum(std::vector<Part> parts, double line, const Interval& x);

  // Equal functions have the same.
  auto key() const { return std::tuple(kind_, parameter_, function_, place_, arguments_, parts_.get()); }
  bool operator==(const UnivariateFunction& other) const { return key() == other.key(); }

  double value(double x) const;
  double slope(double x) const;

  // The range of the second derivative; nothing where it isn't known.
  std::optional<Interval> curvature(const Interval& x) const;

  // The coefficients by exponent, where it is a polynomial.
  using Polynomial = std::map<int, double>;
  std::optional<Polynomial> polynomial() const;

  // Convexity and monotonicity on an interval; nothing is true where it may have a kink.
  struct Shape {
    bool convex = false, concave = false, rising = false, falling = false;
  };
  Shape shape(const Interval& x) const;

  // Where the function has a value.
  Interval domain() const { return domain_; }
  // Its values between the ends of `x`.
  Interval range(const Interval& x) const;
  // The arguments between the ends of `x` whose values may lie in `result`; perhaps some more.
  Interval inverse(const Interval& result, const Interval& x) const;

  // The tightest linear underestimator (side 1) or overestimator (side -1) at the place `at`, valid between
  // the ends of `x`. Nothing where there is none.
  std::optional<Line> support(int side, const Interval& x, double at) const;
  // Whether the tightest estimator depends on the place.
  bool supportVaries(int side, const Interval& x) const;

 private:
  enum Kind : char { Power, Exponential, Logarithm, Size, Sine, Table, Sum };

  // A stretch of the function, turned so that `side` is below.
  struct Piece {
    double from, to;
    bool convex;
  };
  static constexpr int MOST_PIECES = 24;
  struct Pieces {
    std::array<Piece, MOST_PIECES> of;
    int count = 0;  // 0 = too many, or not all of the function is there
  };

  explicit UnivariateFunction(Kind kind, double parameter = 0) : kind_(kind), parameter_(parameter) {}
  // Linear between two integers.
  bool isRamp() const { return kind_ == Table && (function_->ramps >> place_ & 1) != 0; }
  Pieces pieces(int side, const Interval& x) const;
  double lowest(int side, const Pieces& pieces, double slope, double& place) const;
  double tangent(int side, const Pieces& pieces, double at) const;
  Interval reach(int side, const Pieces& pieces, double limit) const;

  // Of sums
  bool findBends(const Interval& x);
  double limitAt(int end) const;
  Interval sumRange(const Interval& x) const;
  Interval sumInverse(const Interval& result, const Interval& x) const;

  Kind kind_;
  double parameter_ = 0;  // exponent or shift
  Interval domain_, values_;
  bool firstConvex_ = true;          // left of the first inflection point
  std::vector<double> inflections_;  // inflection points
  bool hasPole_ = false;             // at 0, where the two branches don't meet
  const NumericFunction* function_ = nullptr;
  std::array<double, 4> arguments_{};
  int place_ = 0;
  std::shared_ptr<const std::vector<Part>> parts_;
  double settled_ = UNLIMITED;  // beyond this, a polynomial has no inflection points or extrema
};

struct UnivariateFunction::Part {
  double factor;
  UnivariateFunction curve;
  double scale = 1, shift = 0;
};

}  // namespace karst::nimba
