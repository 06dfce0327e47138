/*
 * Turns one nonlinear relation and the current box into linear rows that hold wherever the
 * relation does. A switch over the kinds picks the rows, and a short-lived helper appends them to
 * the caller's list. The box decides how tight they are, so rows made for one box need not hold in
 * a wider one. Tangents at a relaxation's solution come on top of that, and are added if they cut
 * the solution off.
 */
#include "links/nimba/global/envelopes.h"

#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Steeper lines only cause numerical trouble in the linear solver.
constexpr double STEEPEST = 1e9;

// Holds references to the relation, the box and the list, so it must not outlive them. Side 1
// bounds from below, side -1 from above.
class Envelope {
 public:
  Envelope(const Relation& relation, const Box& box, std::vector<Cut>& cuts)
      : relation_(relation), box_(box), cuts_(cuts) {}

  // result - slope * first >= offset, or <= for side -1.
  void addLine(int side, const Line& line) {
    if (std::abs(line.slope) > STEEPEST) return;
    Cut cut{2, {relation_.result, relation_.first}, {1, -line.slope}};
    (side > 0 ? cut.low : cut.high) = line.offset;
    cuts_.push_back(cut);
  }

  // McCormick's four planes around product = a * b.
  void addProduct(int product, int a, int b) {
    // Differences between the factors and their bounds have known signs, and so have the products
    // of these. For a in [1, 3] and b in [2, 4], (a - 1) * (b - 2) >= 0 gives product - 2a - b >=
    // -2.
    const Interval &x = box_[a], &y = box_[b];
    const auto plane = [&](int side, double atA, double atB) {
      if (!(std::abs(atA) < STEEPEST && std::abs(atB) < STEEPEST)) return;
      Cut cut{3, {product, a, b}, {1, -atB, -atA}};
      const double offset = -atA * atB, tolerance = 1e-13 * std::abs(offset);
      if (side > 0)
        cut.low = offset - tolerance;
      else
        cut.high = offset + tolerance;
      cuts_.push_back(cut);
    };
    plane(1, x.low, y.low);
    plane(1, x.high, y.high);
    plane(-1, x.high, y.low);
    plane(-1, x.low, y.high);
  }

  // The larger of two is convex: each argument bounds it from below.
  void addLargest(int side) {
    const Interval &a = box_[relation_.first], &b = box_[relation_.second];
    const auto beyond = [&](int argument) {
      Cut cut{2, {relation_.result, argument}, {1, -1}};
      (side > 0 ? cut.low : cut.high) = 0;
      cuts_.push_back(cut);
    };
    beyond(relation_.first);
    beyond(relation_.second);
    // With d = b - a: max(a, b) = a + max(d, 0), and max(d, 0) stays below a line between the ends of d.
    const Interval d = side > 0 ? b - a : a - b;
    // If d keeps one sign, one argument is the result throughout the box. If the sign changes and
    // an end is infinite, there is no such line and the two bounds above are all.
    if (!std::isfinite(d.high - d.low) || d.low >= 0 || d.high <= 0) {
      if (d.low >= 0) addEquality(relation_.second);
      if (d.high <= 0) addEquality(relation_.first);
      return;
    }
    // For the larger of a in [0, 2] and b in [1, 4], d is in [-1, 4] and the share is 0.8: result
    // - 0.2a - 0.8b <= 0.8, which is tight at (2, 1) and at (0, 4).
    const double share = d.high / (d.high - d.low);
    Cut cut{3, {relation_.result, relation_.first, relation_.second}, {1, share - 1, -share}};
    const double offset = -share * d.low * (1 + 1e-13);
    if (side > 0)
      cut.high = offset;
    else
      cut.low = -offset;
    cuts_.push_back(cut);
  }

  // The tangent plane stays above a concave function.
  void addMeanAbove(double atA, double atB) {
    double slopes[2];
    if (!(atA > 0 && atB > 0)) return;
    const double mean = logarithmicMean(atA, atB, slopes);
    if (std::isfinite(mean)) addPlane(-1, slopes, mean, atA, atB);
  }

  // Below it, two planes through its corners.
  void addMeanBelow() {
    const Interval &a = box_[relation_.first], &b = box_[relation_.second];
    const double wideA = a.high - a.low, wideB = b.high - b.low;
    if (!(a.low > 0 && b.low > 0 && std::isfinite(wideA + wideB))) return;
    const double low = logarithmicMean(a.low, b.low), high = logarithmicMean(a.high, b.high),
                 onlyA = logarithmicMean(a.high, b.low), onlyB = logarithmicMean(a.low, b.high);
    const auto slope = [](double from, double to, double width) {
      return width > 1e-9 ? (to - from) / width : 0;
    };
    const double nearA = slope(low, onlyA, wideA), farA = slope(onlyB, high, wideA),
                 nearB = slope(low, onlyB, wideB), farB = slope(onlyA, high, wideB);
    // A plane through three corners must stay below the fourth. On a ridge the two planes meet
    // along the other diagonal, one starting at the low corner and one at the high corner.
    // Otherwise both contain the low and the high corner.
    const bool isRidge = low + high > onlyA + onlyB;  // along the diagonal from low to high
    const double one[] = {nearA, isRidge ? nearB : farB}, other[] = {farA, isRidge ? farB : nearB};
    addPlane(1, one, low, a.low, b.low);
    addPlane(1, other, isRidge ? high : low, isRidge ? a.high : a.low, isRidge ? b.high : b.low);
  }

  void addPlane(int side, const double* slopes, double height, double atA, double atB) {
    Cut cut{3, {relation_.result, relation_.first, relation_.second}, {1, -slopes[0], -slopes[1]}};
    const double offset = height - slopes[0] * atA - slopes[1] * atB, tolerance = 1e-9 * std::abs(height);
    if (!std::isfinite(offset)) return;
    if (side > 0)
      cut.low = offset - tolerance;
    else
      cut.high = offset + tolerance;
    cuts_.push_back(cut);
  }

  void addEquality(int argument) { cuts_.push_back({2, {relation_.result, argument}, {1, -1}, 0, 0}); }

  // Whether the argument may lie below 0 or above it depends on the result.
  void addSign() {
    const Interval t = box_[relation_.first];
    // For t in [-4, 6] the rows are t <= 6 * result and t >= -4 * (1 - result): a result of 0
    // leaves t <= 0, and a result of 1 leaves t >= 0.
    if (std::isfinite(t.high) && t.high > 0)
      cuts_.push_back({2, {relation_.first, relation_.result}, {1, -t.high}, -UNLIMITED, 0});
    if (std::isfinite(t.low) && t.low < 0)
      cuts_.push_back({2, {relation_.first, relation_.result}, {1, t.low}, t.low, UNLIMITED});
  }

  // The argument exceeds the result by at least 0 and by less than 1, which means rounding down
  // once the result is an integer.
  void addWhole() { cuts_.push_back({2, {relation_.first, relation_.result}, {1, -1}, 0, 1 - JUMP}); }

  // 0 when the result is 1.
  void addZero() {
    // With a result of 0 these rows are just the bounds of t; with a result of 1 they leave t = 0.
    const Interval t = box_[relation_.first];
    if (std::isfinite(t.high))
      cuts_.push_back({2, {relation_.first, relation_.result}, {1, t.high}, -UNLIMITED, t.high});
    if (std::isfinite(t.low))
      cuts_.push_back({2, {relation_.first, relation_.result}, {1, t.low}, t.low, UNLIMITED});
  }

 private:
  const Relation& relation_;
  const Box& box_;
  std::vector<Cut>& cuts_;
};

// An argument that may leave the function's domain gets no rows until the box has shrunk into the
// domain, as support lines need a function that is defined throughout the range.
bool isDefined(const Relations& form, const Relation& relation, const Box& box) {
  const Interval domain = form.functions[relation.function].domain(), argument = box[relation.first];
  return argument.low >= domain.low && argument.high <= domain.high;
}

}  // namespace

void addEnvelope(const Relations& form, const Relation& relation, const Box& box, std::vector<Cut>& cuts) {
  Envelope envelope(relation, box, cuts);
  switch (relation.kind) {
    case Relation::Sum:
    case Relation::Choice:  // a product in relaxations
      return;
    case Relation::Univariate: {
      if (!isDefined(form, relation, box)) return;
      const UnivariateFunction& function = form.functions[relation.function];
      const Interval x = box[relation.first];
      const double middle =
          std::isfinite(x.high - x.low) ? (x.low + x.high) / 2 : std::max(x.low, std::min(0.0, x.high));
      for (const int side : {1, -1}) {
        if (const std::optional<Line> line = function.support(side, x, middle)) envelope.addLine(side, *line);
        if (!function.supportVaries(side, x) || x.high - x.low <= 1e-9 * std::abs(middle)) continue;
        for (const double place : {x.low, x.high})
          if (std::isfinite(place))
            if (const std::optional<Line> line = function.support(side, x, place))
              envelope.addLine(side, *line);
      }
      return;
    }
    case Relation::Product:
      return envelope.addProduct(relation.result, relation.first, relation.second);
    case Relation::Quotient:
      // The quotient q = a / b is written as a = q * b, so the first argument takes the place of
      // the product and the result that of a factor.
      if (box[relation.second].holds(0)) return;
      return envelope.addProduct(relation.first, relation.result, relation.second);
    case Relation::LogMean: {
      const Interval &a = box[relation.first], &b = box[relation.second];
      envelope.addMeanBelow();
      envelope.addMeanAbove(a.low, b.low);
      envelope.addMeanAbove(a.high, b.high);
      return;
    }
    case Relation::Largest:
      return envelope.addLargest(1);
    case Relation::Smallest:
      return envelope.addLargest(-1);
    case Relation::Integral:
      return envelope.addWhole();
    case Relation::Sign:
      return envelope.addSign();
    case Relation::Zero:
      return envelope.addZero();
  }
}

void addTangent(const Relations& form, const Relation& relation, const Box& box,
                const std::vector<double>& point, std::vector<Cut>& cuts) {
  if (relation.kind == Relation::LogMean)
    if (const double a = point[relation.first], b = point[relation.second];
        a > 0 && b > 0 && point[relation.result] > (1 + 1e-7) * logarithmicMean(a, b))
      Envelope(relation, box, cuts).addMeanAbove(a, b);
  if (relation.kind != Relation::Univariate || !isDefined(form, relation, box)) return;
  const UnivariateFunction& function = form.functions[relation.function];
  const Interval x = box[relation.first];
  const double at = std::clamp(point[relation.first], x.low, x.high), value = point[relation.result];
  const double there = function.value(at);
  // A result of 3 for the square of 2 lies below 4, so the side is 1. The tangent 4x - 4 has the
  // value 4 there and cuts the point off by 1.
  const int side = value < there ? 1 : -1;
  // If the support doesn't vary with the place, addEnvelope has already added this line.
  if (isNear(value, there, ALLOWED) || !function.supportVaries(side, x)) return;
  const std::optional<Line> line = function.support(side, x, at);
  if (!line) return;
  const double cutOff = side * (line->slope * at + line->offset - value);
  if (cutOff > ALLOWED * scaleOf(there)) Envelope(relation, box, cuts).addLine(side, *line);
}

}  // namespace karst::nimba
