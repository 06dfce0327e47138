/*
 * Describes functions of one variable and bounds them by lines and intervals. pieces() cuts an
 * interval into convex and concave parts, and lowest() uses them for a lower bound on the function
 * minus a line; support(), range() and inverse() build on these two. A side of 1 means the
 * function itself and -1 its negative, so that code for lower bounds also gives upper ones. Where
 * the parts aren't known, their count is 0, and the callers give no line or fall back to a wider
 * range.
 */
#include "links/nimba/relations/univariate_function.h"

#include "links/nimba/tolerances.h"
#include "numerics/inflections.h"

namespace karst::nimba {
namespace {

constexpr double PI = 3.14159265358979323846;
constexpr double ROUNDING = 1e-13;  // of a function's value, relative to its size
// The logarithm of 0 below a power: each exponent above 0 takes it to where the exponential is 0.
constexpr double DEPTH = -1e12;
constexpr double LEAST_LOGARITHM = -745;  // the exponential of less is 0

// Whole exponents are small as a rule.
double powerOf(double x, double exponent) {
  constexpr double largestLoop = 16;
  // Squares x once per binary digit of the exponent: 5 is 101 in binary, so x and x^4 are
  // multiplied. An exponent of 0 gives 1.
  if (exponent < 0 || exponent > largestLoop || !isWhole(exponent)) return std::pow(x, exponent);
  double result = 1;
  for (int i = static_cast<int>(exponent); i > 0; i /= 2, x *= x)
    if (i % 2 == 1) result *= x;
  return result;
}

}  // namespace

UnivariateFunction UnivariateFunction::power(double exponent) {
  UnivariateFunction curve(Power, exponent);
  // A broken exponent has values only from 0 on, where the square root is concave and x^1.5
  // convex. Odd exponents other than 1 are concave below 0 and convex above it.
  if (!isWhole(exponent)) {
    curve.domain_.low = 0;
    curve.firstConvex_ = exponent > 1 || exponent < 0;
  } else if (!isEven(exponent)) {
    curve.firstConvex_ = exponent == 1;
    if (exponent != 1) curve.inflections_ = {0};
  }
  // With this, pieces() refuses an interval that has 0 strictly inside, as no line bounds the
  // function across the pole.
  curve.hasPole_ = exponent < 0;
  return curve;
}

UnivariateFunction UnivariateFunction::exponential() {
  return UnivariateFunction(Exponential);
}

UnivariateFunction UnivariateFunction::logarithm() {
  UnivariateFunction curve(Logarithm);
  curve.domain_.low = 0;
  curve.firstConvex_ = false;
  return curve;
}

UnivariateFunction UnivariateFunction::logarithmOfBase() {
  UnivariateFunction curve = logarithm();
  curve.parameter_ = DEPTH;
  return curve;
}

UnivariateFunction UnivariateFunction::size() {
  return UnivariateFunction(Size);
}

UnivariateFunction UnivariateFunction::sine(double shift) {
  return UnivariateFunction(Sine, shift);
}

// Fixes every argument except the one at `place`. Nothing comes back where the table doesn't know
// the inflections or has more arguments than there is room for.
std::optional<UnivariateFunction> UnivariateFunction::ofTable(const NumericFunction& function,
                                                              const std::vector<double>& arguments,
                                                              int place) {
  UnivariateFunction curve(Table);
  if (!function.inflections || arguments.size() > curve.arguments_.size()) return {};
  const std::optional<Inflections> known = function.inflections(arguments.data(), place);
  if (!known) return {};
  // Only the address is kept, so the function must outlive the curve.
  curve.function_ = &function;
  std::copy(arguments.begin(), arguments.end(), curve.arguments_.begin());
  curve.arguments_[place] = 0;
  curve.place_ = place;
  curve.domain_ = known->domain;
  curve.values_ = known->values;
  curve.firstConvex_ = known->firstConvex;
  curve.inflections_ = known->points;
  return curve;
}

double UnivariateFunction::value(double x) const {
  switch (kind_) {
    case Power:
      return parameter_ == 2 ? x * x : parameter_ == -1 ? 1 / x : powerOf(x, parameter_);
    case Exponential:
      return std::exp(x);
    case Logarithm:
      // A parameter other than 0 replaces the infinity at 0 by a finite number, so that sums with
      // it stay finite.
      return x == 0 && parameter_ != 0 ? parameter_ : std::log(x);
    case Size:
      return std::abs(x);
    case Sine:
      return std::sin(x + parameter_);
    case Sum: {
      // Each part is a curve of its own, taken at a scaled and shifted place.
      double value = parameter_ * x;
      for (const Part& part : *parts_) value += part.factor * part.curve.value(part.scale * x + part.shift);
      return value;
    }
    case Table:
      break;
  }
  std::array<double, 4> arguments = arguments_;
  arguments[place_] = x;
  const NumericResult result = function_->value(arguments.data(), function_->argCount);
  return result.ok() ? result.value : std::nan("");
}

double UnivariateFunction::slope(double x) const {
  x += 0.0;  // at -0 a logarithm would fall
  switch (kind_) {
    case Power:
      return parameter_ == 2 ? 2 * x : parameter_ * powerOf(x, parameter_ - 1);
    case Exponential:
      return std::exp(x);
    case Logarithm:
      return 1 / x;
    case Size:
      // At the kink 0 will do: each slope from -1 to 1 gives a line that touches the function
      // there from below.
      return x > 0 ? 1 : x < 0 ? -1 : 0;
    case Sine:
      return std::cos(x + parameter_);
    case Sum: {
      // By the chain rule: a square with factor 2, scale 3 and shift 1 has at x = 1 the slope 2 *
      // 3 * 8 = 48.
      double slope = parameter_;
      for (const Part& part : *parts_)
        slope += part.factor * part.scale * part.curve.slope(part.scale * x + part.shift);
      return slope;
    }
    case Table:
      break;
  }
  if (isRamp()) {
    // The slope of the step between two neighbouring integers: at 2.5 it is value(3) - value(2),
    // and at 3 it is already that of the next step.
    const double below = std::floor(x);
    return value(below + 1) - value(below);
  }
  std::array<double, 4> arguments = arguments_, first{};
  arguments[place_] = x;
  return differentiate(*function_, arguments.data(), function_->argCount, first.data(), nullptr, 1u << place_)
             ? first[place_]
             : std::nan("");
}

UnivariateFunction::Pieces UnivariateFunction::pieces(int side, const Interval& x) const {
  Pieces pieces;
  if (hasPole_ && x.low < 0 && x.high > 0) return pieces;
  const auto add = [&](double from, double to, bool convex) {
    // A concave piece of the function is a convex one of its negative.
    pieces.of[pieces.count++] = {from, to, convex == (side > 0)};
  };
  if (kind_ == Sine) {
    // Written as a negation so that a NaN or infinite width is refused as well. A width below n
    // half turns meets at most n + 1 half waves, so one place stays spare for rounding.
    if (!(x.high - x.low < (MOST_PIECES - 2) * PI)) return pieces;
    // Even half waves lie above 0 and are concave. Without a shift, 1 to 4 starts in wave 0:
    // concave up to PI, then convex up to 4.
    double wave = std::floor((x.low + parameter_) / PI);  // falls below 0 in every other one
    for (double from = x.low; from < x.high || pieces.count == 0; ++wave) {
      // Rounding may put the end of the wave before `from`; the maximum then makes the piece empty
      // instead of running backwards.
      const double to = std::min(std::max((wave + 1) * PI - parameter_, from), x.high);
      add(from, to, !isEven(wave));
      from = to;
      if (pieces.count == MOST_PIECES) break;
    }
    // Too many pieces: a part of the interval without one would be left out of the bounds.
    if (pieces.of[pieces.count - 1].to < x.high) pieces.count = 0;
    return pieces;
  }
  bool convex = firstConvex_;
  double from = x.low;
  for (const double inflection : inflections_) {
    if (inflection > from && inflection < x.high) {
      // One place must stay free for the last piece, which is added after the loop.
      if (pieces.count + 1 == MOST_PIECES) return {};
      add(from, inflection, convex);
      from = inflection;
    }
    // Inflections before the interval count too. The cube starts concave, and on 1 to 2 the one at
    // 0 turns this to convex without adding a piece. The points have to be in ascending order.
    if (inflection < x.high) convex = !convex;
  }
  add(from, x.high, convex);
  return pieces;
}

UnivariateFunction::Shape UnivariateFunction::shape(const Interval& x) const {
  const Pieces pieces = this->pieces(1, x);
  // Slopes at the ends of a piece tell nothing certain about a kink, so such functions get no
  // shape at all.
  const bool hasKink = kind_ == Size || (kind_ == Table && function_->argCount > 1);
  if (pieces.count == 0 || hasKink) return {};
  Shape shape{true, true, true, true};
  for (int i = 0; i < pieces.count; ++i) {
    const auto [from, to, convex] = pieces.of[i];
    (convex ? shape.concave : shape.convex) = false;
    // Within a piece the slope only grows or only shrinks, so its signs at the two ends hold in
    // between. The square has slopes 2 and 6 on 1 to 3 and rises; from -1 to 3 it has -2 and 6 and
    // does neither. A NaN rules out both.
    for (const double end : {from, to}) {
      shape.rising &= slope(end) >= 0;
      shape.falling &= slope(end) <= 0;
    }
  }
  return shape;
}

// A lower bound on the difference between the function and a line through 0, and where it is.
double UnivariateFunction::lowest(int side, const Pieces& pieces, double slope, double& place) const {
  double least = UNLIMITED;
  const auto offer = [&](double difference, double at) {
    // Also drops a NaN, which compares as false.
    if (!(difference < least)) return;
    least = difference;
    place = at;
  };
  const auto difference = [&](double x) { return side * value(x) - slope * x; };
  for (int i = 0; i < pieces.count; ++i) {
    double from = pieces.of[i].from, to = pieces.of[i].to;
    for (const double end : {from, to}) {
      const double there = difference(end);
      // A concave piece without a value at its end goes to minus infinity there.
      offer(std::isnan(there) && !pieces.of[i].convex ? -UNLIMITED : there, end);
    }
    // A concave piece is lowest at one of its ends, and both have been offered.
    if (!pieces.of[i].convex) continue;
    double falling = side * this->slope(from) - slope, rising = side * this->slope(to) - slope;
    // Slopes of the table can't be trusted at the ends of a domain.
    if (kind_ == Table || std::isnan(falling)) falling = -UNLIMITED;
    if (kind_ == Table || std::isnan(rising)) rising = UNLIMITED;
    // Without a change of sign in the slope, the lowest place is an end. Otherwise it lies
    // between, and the search keeps a falling slope at `from` and a rising one at `to`.
    if (!(falling < 0 && rising > 0)) continue;
    constexpr int mostSteps = 40;
    // One step at least: without a slope there is no bound.
    for (int step = 0; step == 0 || (step < mostSteps && to - from > NEGLIGIBLE * scaleOf(from)); ++step) {
      // Even steps go where a line through both slopes meets 0, odd ones halve. For x^2 - x on 0
      // to 3 the slopes are -1 and 5, so the first step hits 0.5, and the tangents give the bound
      // -0.25.
      double middle = step % 2 == 0 && std::isfinite(falling) && std::isfinite(rising)
                          ? (from * rising - to * falling) / (rising - falling)
                          : (from + to) / 2;
      // A distance from both ends makes the interval shrink at every step.
      middle = std::clamp(middle, from + 0.01 * (to - from), to - 0.01 * (to - from));
      const double there = side * this->slope(middle) - slope;
      (there < 0 ? from : to) = middle;
      (there < 0 ? falling : rising) = there;
      if (there == 0) break;
    }
    // The tangents at both ends bound what lies between them.
    offer(std::max(difference(from) + falling * (to - from), difference(to) - rising * (to - from)), from);
  }
  return least;
}

// The slope of the function's convex envelope.
double UnivariateFunction::tangent(int side, const Pieces& pieces, double at) const {
  const double from = pieces.of[0].from, to = pieces.of[pieces.count - 1].to, width = to - from;
  // Off the ends, since both distances become divisors below.
  at = std::clamp(at, from + 1e-3 * width, to - 1e-3 * width);
  double place = at;
  const double least = lowest(side, pieces, 0, place);
  // The envelope at `at` is no lower than the least value and no higher than the function at the
  // ends, so its slope lies between these two.
  double flattest = (least - side * value(from)) / (at - from),
         steepest = (side * value(to) - least) / (to - at);
  constexpr int steps = 16;
  // A line that touches the function to the left of `at` is too flat, one that touches it to the
  // right too steep. Sixteen halvings leave 1/65536 of the first range. support() computes the
  // offset afterwards, so the slope needn't be exact.
  for (int step = 0; step < steps; ++step) {
    const double slope = (flattest + steepest) / 2;
    lowest(side, pieces, slope, place);
    (place < at ? flattest : steepest) = slope;
  }
  return (flattest + steepest) / 2;
}

// A line below the function for side 1, above it for -1. For x^2 on 1 to 3 at 2 these are 4x - 4,
// the tangent, and 4x - 3, the chord, apart from the margin for rounding.
std::optional<Line> UnivariateFunction::support(int side, const Interval& x, double at) const {
  const Pieces pieces = this->pieces(side, x);
  if (pieces.count == 0) return {};
  at = std::clamp(at, x.low, x.high);
  double slope, offset, size;
  if (pieces.count == 1 && pieces.of[0].convex) {
    if (isRamp())  // between integers, single precision would lift the line above the function
      at = std::min(std::floor(at), std::ceil(x.high) - 1);
    else if (const double margin = 1e-3 * (x.high - x.low); kind_ == Table && std::isfinite(margin))
      at = std::clamp(at, x.low + margin, x.high - margin);
    slope = side * this->slope(at);
    if (!std::isfinite(slope) || !std::isfinite(value(at))) {  // steep at the end
      if (!std::isfinite(x.high - x.low)) return {};
      // Moves away from the nearer end by a thousandth of the width: the square root on 0 to 4 has
      // no finite slope at 0, but has one at 0.004.
      at += at - x.low < x.high - at ? 1e-3 * (x.high - x.low) : -1e-3 * (x.high - x.low);
      slope = side * this->slope(at);
    }
    const double height = side * value(at);
    offset = height - slope * at;
    size = std::abs(height) + std::abs(slope * at);
  } else {
    const double width = x.high - x.low;
    if (!std::isfinite(width)) return {};
    const double low = side * value(x.low), high = side * value(x.high);
    if (!std::isfinite(low) || !std::isfinite(high)) return {};
    // An interval of almost no width would make the division meaningless; a level line is enough
    // there.
    slope = width <= NEGLIGIBLE * scaleOf(x.low) ? 0
            : pieces.count == 1                  ? (high - low) / width
                                                 : tangent(side, pieces, at);
    double place = 0;
    // The offset comes from the lowest difference, not from an end, so the line holds for any
    // slope, even one that is only approximate.
    offset = lowest(side, pieces, slope, place);
    size = std::abs(low) + std::abs(high) + std::abs(slope) * (std::abs(x.low) + std::abs(x.high));
  }
  // Lowered in proportion to the numbers that went into it, as their rounding errors could lift
  // the line above the function.
  offset -= ROUNDING * size;
  if (!std::isfinite(slope) || !std::isfinite(offset)) return {};
  // Turns the line back from the negative to the function itself.
  return Line{side * slope, side * offset};
}

// A single concave piece has the same chord wherever the line is asked for, while a convex one has
// a tangent for each place.
bool UnivariateFunction::supportVaries(int side, const Interval& x) const {
  const Pieces pieces = this->pieces(side, x);
  for (int i = 0; i < pieces.count; ++i)
    if (pieces.of[i].convex) return true;
  return false;
}

Interval UnivariateFunction::range(const Interval& x) const {
  switch (kind_) {
    case Power:
      if (parameter_ == 2) {
        // Through the absolute value, because the ends alone would miss the 0: from -2 to 3 the
        // size is 0 to 3 and the square 0 to 9.
        const Interval size = sizeOf(x);
        return {size.low * size.low, size.high * size.high};
      }
      return karst::power(x, parameter_);
    case Exponential:
      return {std::exp(x.low), std::exp(x.high)};
    case Logarithm:
      return {value(std::max(x.low, 0.0)), value(std::max(x.high, 0.0))};
    case Size:
      return sizeOf(x);
    case Sine: {
      const double from = x.low + parameter_, to = x.high + parameter_;
      // Whether an extremum lies between: at a quarter of a turn, and whole turns from there.
      const auto passes = [&](double quarter) {
        // A whole turn or more, or an infinite width, passes everything. Otherwise the count of
        // turns up to each end differs if an extremum lies between: from 1 to 2 it goes from -1 to
        // 0 for PI / 2, so the maximum is 1. The 1e-9 lets rounding only widen the range.
        return !(to - from < 2 * PI) ||
               std::floor((to - quarter) / (2 * PI) + 1e-9) > std::floor((from - quarter) / (2 * PI) - 1e-9);
      };
      const double first = std::sin(from), last = std::sin(to);
      return {passes(-PI / 2) ? -1 : std::min(first, last), passes(PI / 2) ? 1 : std::max(first, last)};
    }
    case Sum:
      return sumRange(x);
    case Table:
      break;
  }
  if (!std::isfinite(x.low) || !std::isfinite(x.high)) return values_;
  double place = 0;
  // The upper bound is the negative of a lower bound on the turned function.
  const double low = lowest(1, pieces(1, x), 0, place), high = -lowest(-1, pieces(-1, x), 0, place);
  // Without pieces, the bounds come out in reverse order, and the values known for the whole table
  // have to do.
  return low <= high ? common({low, high}, values_) : values_;
}

// An interval that holds every place in x where the function can be within `result`; it may be
// wider than needed.
Interval UnivariateFunction::inverse(const Interval& result, const Interval& x) const {
  switch (kind_) {
    case Power:
      if (parameter_ == 2) {
        if (result.high < 0) return NOTHING;
        return ofSize({std::sqrt(std::max(result.low, 0.0)), std::sqrt(result.high)}, x);
      }
      return baseOf(result, parameter_, x);
    case Exponential:
      if (result.high < 0) return NOTHING;
      // A result of exactly 0 is an exponential that was rounded down, so its argument may be as
      // high as this limit.
      return {std::log(std::max(result.low, 0.0)), result.high > 0 ? std::log(result.high) : LEAST_LOGARITHM};
    case Logarithm:
      return {std::exp(result.low), std::exp(result.high)};
    case Size:
      return result.high < 0 ? NOTHING : ofSize({std::max(result.low, 0.0), result.high}, x);
    case Sum:
      return sumInverse(result, x);
    case Sine:
    case Table:
      break;
  }
  // At most the upper limit, and turned round, at most the negative of the lower one: both must
  // hold.
  return common(reach(1, pieces(1, x), result.high), reach(-1, pieces(-1, x), -result.low));
}

// The ends of where the function, turned to `side`, doesn't exceed the limit; everything when that isn't
// known.
Interval UnivariateFunction::reach(int side, const Pieces& pieces, double limit) const {
  if (pieces.count == 0 || !std::isfinite(limit) ||
      !std::isfinite(pieces.of[pieces.count - 1].to - pieces.of[0].from))
    return {};
  // A little more is allowed, so that rounding doesn't cut off a place on the limit itself.
  limit += 1e-12 * scaleOf(limit);
  // A NaN counts as keeping the limit, so unknown places stay in.
  const auto keeps = [&](double x) { return !(side * value(x) > limit); };
  // Between a place that exceeds the limit and one that doesn't: the last one that exceeds it.
  const auto edge = [&](double beyond, double within) {
    constexpr int steps = 40;
    for (int step = 0; step < steps; ++step) {
      const double middle = (beyond + within) / 2;
      (keeps(middle) ? within : beyond) = middle;
    }
    // The outer end of the last halving, so that the interval errs on the wide side.
    return beyond;
  };
  // In reverse order, this is empty: the first hull replaces it, and it stays if no piece reaches
  // the limit.
  Interval all{UNLIMITED, -UNLIMITED};
  for (int i = 0; i < pieces.count; ++i) {
    const auto [from, to, convex] = pieces.of[i];
    // At an end without a value, a convex piece goes to infinity, any other to minus infinity.
    const auto endKeeps = [&](double end) { return keeps(end) && !(convex && std::isnan(value(end))); };
    const bool first = endKeeps(from), last = endKeeps(to);
    // A concave piece may exceed the limit in the middle, but only the outermost places are asked
    // for.
    if (first && last) {
      all = hull(all, {from, to});
    } else if (first || last) {
      // With one end on each side of the limit, a piece crosses it just once.
      all = hull(all, first ? Interval{from, edge(to, from)} : Interval{edge(from, to), to});
    } else if (convex) {
      // Both ends exceed the limit, so a concave piece does so throughout. A convex one may dip
      // below in the middle, so its lowest place is sought.
      Pieces alone;
      alone.of[0] = pieces.of[i];
      alone.count = 1;
      double bottom = from;
      if (!(lowest(side, alone, 0, bottom) <= limit)) continue;
      // Where the bound allows a dip but `bottom` itself doesn't keep the limit, there is no start
      // for the halving, and the whole piece stays.
      all = hull(all, keeps(bottom) ? Interval{edge(from, bottom), edge(to, bottom)} : Interval{from, to});
    }
  }
  return all;
}

}  // namespace karst::nimba
