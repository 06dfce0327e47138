/*
 * Builds a curve from parts and finds where it bends, which values it takes and which arguments
 * lead to given values. sum() fixes the interval to search, and findBends() halves it until
 * curvature() has one sign or the stretch is tiny. sumRange() and sumInverse() then work on
 * pieces(). A finite settled_ marks a polynomial; only there can an infinite end be replaced by a
 * finite one.
 */
#include "links/nimba/relations/univariate_function.h"

// Sums of functions of one variable. Their inflection points are found by bisection, with the range of the
// second derivative (interval arithmetic).
namespace karst::nimba {
namespace {

constexpr double FINEST = 1e-9;  // parts of the range that aren't bisected any more
constexpr size_t MOST_BENDS = 1000;
constexpr int MOST_PARTS = 100'000;

Interval moved(double scale, double shift, const Interval& x) {
  const Interval result = scale * x;
  return {result.low + shift, result.high + shift};
}

}  // namespace

std::optional<Interval> UnivariateFunction::curvature(const Interval& x) const {
  switch (kind_) {
    case Power:
      if (hasPole_ && x.holds(0)) return {};
      if (!isWhole(parameter_) && x.low <= 0) return {};
      return parameter_ * (parameter_ - 1) * karst::power(x, parameter_ - 2);
    case Exponential:
      return range(x);
    case Logarithm:
      if (x.low <= 0) return {};
      return Interval{-1 / (x.low * x.low), -1 / (x.high * x.high)};
    case Sine:
      return -1 * range(x);
    case Sum: {
      Interval sum{0, 0};
      // The chain rule brings in `scale` twice; the linear term adds nothing. The sum may be too
      // wide: x^4 - x^3 on [0, 1] gives [0, 12] + [-6, 0] = [-6, 12] instead of [-0.75, 6].
      // Shorter stretches narrow it.
      for (const Part& part : *parts_) {
        const std::optional<Interval> own = part.curve.curvature(moved(part.scale, part.shift, x));
        if (!own) return {};
        sum = sum + part.factor * part.scale * part.scale * *own;
      }
      return sum;
    }
    case Size:
    case Table:
      break;
  }
  return {};
}

bool UnivariateFunction::findBends(const Interval& x) {
  struct Stretch {
    double from, to;
  };
  std::vector<Stretch> waiting{{x.low, x.high}};
  const double finest = FINEST * (x.high - x.low);
  bool convex = true, isFirst = true;
  for (int parts = 0; !waiting.empty(); ++parts) {
    const auto [from, to] = waiting.back();
    waiting.pop_back();
    const std::optional<Interval> inflection = curvature({from, to});
    const bool isClear = inflection && (inflection->low >= 0 || inflection->high <= 0);
    if (!isClear && to - from > finest) {
      if (parts > MOST_PARTS) return false;
      const double middle = (from + to) / 2;
      // Pushed last, the left half is taken next. Stretches thus come from left to right, which
      // keeps inflections_ ascending.
      waiting.push_back({middle, to});
      waiting.push_back({from, middle});
      continue;
    }
    // An unknown curvature is accepted only in a stretch that touches an end of x, such as a
    // logarithm's at 0; inside, it may hide a pole.
    if (!inflection && x.low < from && to < x.high) return false;
    if (!isClear) continue;  // so short that it may be convex or concave
    // x^3 on [-1, 1] gives [-6, 6], which is unclear, then [-6, 0] and [0, 6]: concave first, with
    // an inflection point at 0.
    const bool bendsUp = inflection->low >= 0;
    if (isFirst)
      firstConvex_ = bendsUp;
    else if (bendsUp != convex)
      inflections_.push_back(from);
    if (inflections_.size() > MOST_BENDS) return false;
    convex = bendsUp;
    isFirst = false;
  }
  return !isFirst;
}

std::optional<UnivariateFunction> UnivariateFunction::sum(std::vector<Part> parts, double line,
                                                          const Interval& x) {
  // In a sum, parameter_ is the factor of the linear term.
  UnivariateFunction curve(Sum, line);
  double highest = 0;
  bool isPolynomial = true;
  for (const Part& part : parts) {
    isPolynomial &= part.curve.kind_ == Power && isWhole(part.curve.parameter_) &&
                    part.curve.parameter_ > 0 && part.scale == 1 && part.shift == 0;
    highest = std::max(highest, part.curve.parameter_);
  }
  Interval known = x;
  if (isPolynomial) {
    // Cauchy's bound on the roots of a polynomial; those of its derivatives lie between them.
    double leading = 0, largest = std::abs(line);
    for (const Part& part : parts) {
      if (part.curve.parameter_ == highest) leading += part.factor;
      largest = std::max(largest, std::abs(part.factor));
    }
    if (leading == 0) return {};
    // Twice the bound, so that limitAt() can compare two places beyond the extrema. For x^3 - 3x
    // it is 2 * (1 + 3) = 8.
    curve.settled_ = 2 * (1 + largest / std::abs(leading));
    known = common(x, {-curve.settled_, curve.settled_});
    // An x beyond settled_ has no bends of its own, so the middle is searched: with settled_ = 8,
    // [10, 20] becomes [-8, 8].
    if (known.low >= known.high) known = {-curve.settled_, curve.settled_};
  } else if (!std::isfinite(x.high - x.low)) {
    return {};
  }
  // Must be set before findBends(), which reads the parts through curvature(). Copies of the curve
  // share them, and key() compares their address.
  curve.parts_ = std::make_shared<const std::vector<Part>>(std::move(parts));
  if (!curve.findBends(known)) return {};
  return curve;
}

std::optional<UnivariateFunction::Polynomial> UnivariateFunction::polynomial() const {
  if (kind_ == Power && isWhole(parameter_) && parameter_ > 0)
    return Polynomial{{static_cast<int>(parameter_), 1}};
  if (kind_ != Sum || !std::isfinite(settled_)) return {};
  Polynomial factors;
  if (parameter_ != 0) factors[1] = parameter_;
  for (const Part& part : *parts_) factors[static_cast<int>(part.curve.parameter_)] += part.factor;
  return factors;
}

// Whether a polynomial goes to infinity or minus infinity at the lower end (-1) or the upper one (1) of all
// numbers.
double UnivariateFunction::limitAt(int end) const {
  return value(end * settled_) - value(end * settled_ / 2) > 0 ? UNLIMITED : -UNLIMITED;
}

Interval UnivariateFunction::sumRange(const Interval& x) const {
  // Holds all values, but ignores that the parts share one x: for x^2 - 2x on [0, 2] it is [-4,
  // 4], while the pieces give about [-1, 0].
  Interval apart = parameter_ * x;
  for (const Part& part : *parts_)
    apart = apart + part.factor * part.curve.range(moved(part.scale, part.shift, x));
  const bool isUnbounded = !std::isfinite(x.high - x.low);
  if (isUnbounded && !std::isfinite(settled_)) return apart;
  // The min and max keep the ends in order where x lies wholly beyond settled_.
  const Interval inner = {std::isfinite(x.low) ? x.low : std::min(-settled_, x.high),
                          std::isfinite(x.high) ? x.high : std::max(settled_, x.low)};
  const Pieces up = pieces(1, inner);
  if (up.count == 0) return apart;
  double place = 0, size = std::abs(parameter_) * std::max(std::abs(inner.low), std::abs(inner.high));
  for (const Part& part : *parts_) {
    const Interval values = part.curve.range(moved(part.scale, part.shift, inner));
    size += std::abs(part.factor) * std::max(std::abs(values.low), std::abs(values.high));
  }
  // Rounding errors go with the size of the parts, not with that of the sum, in which large parts
  // may cancel.
  const double room = 1e-14 * size;
  Interval together{lowest(1, up, 0, place) - room, -lowest(-1, pieces(-1, inner), 0, place) + room};
  if (!(together.low <= together.high)) return apart;
  for (const int end : {-1, 1})
    if (!std::isfinite(end < 0 ? x.low : x.high))
      (limitAt(end) > 0 ? together.high : together.low) = limitAt(end);
  return common(together, apart);
}

Interval UnivariateFunction::sumInverse(const Interval& result, const Interval& x) const {
  Interval inner = x;
  for (const int end : {-1, 1}) {
    double& limit = end < 0 ? inner.low : inner.high;
    if (std::isfinite(limit)) continue;
    if (!std::isfinite(settled_)) return x;
    // Beyond its last extremum it is monotone: the range ends where the result does.
    const bool rises = limitAt(end) > 0;
    if (!std::isfinite(rises ? result.high : result.low)) return x;
    constexpr double farthest = 1e30;
    double place = end * std::max(settled_, 1.0);
    // Doubles until the value leaves the result: for x^2 with settled_ = 4 and results up to 100,
    // the places 4 and 8 give 16 and 64, and 16 ends it with 256.
    while (std::abs(place) < farthest && (rises ? value(place) <= result.high : value(place) >= result.low))
      place *= 2;
    limit = end < 0 ? std::min(place, x.high) : std::max(place, x.low);
  }
  return common(reach(1, pieces(1, inner), result.high), reach(-1, pieces(-1, inner), -result.low));
}

}  // namespace karst::nimba
