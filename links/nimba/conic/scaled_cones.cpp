/*
 * Implements the zero, nonnegative and second-order cones, and creates cones of each kind. For the
 * latter two, `scale` has to succeed first: it stores what the targets, longest steps and entries
 * of W are computed from. `getScaling` writes its numbers in the order in which `scalingPlaces`
 * lists their places, so the two must change together. The second-order cone works in scaled
 * space, where slacks and duals are the same point, and turns the results back.
 */
#include "links/nimba/conic/scaled_cones.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "links/nimba/conic/semidefinite_cone.h"

namespace karst::nimba {
namespace {

// At size 8 the dense triangle has 36 entries, the diagonal with two auxiliary rows 8 + 2 * 9 =
// 26.
constexpr int LONG_CONE = 8;  // from here on, auxiliary rows cost less than the dense matrix
constexpr double UNLIMITED = std::numeric_limits<double>::infinity();

// W and target are 0, so the slack step is 0 as well, while duals may have either sign and limit
// no step. Hence `scale` accepts whatever points it gets.
class ZeroCone : public SparseCone {
 public:
  explicit ZeroCone(int size) : SparseCone(size) {}
  int degree() const override { return 0; }
  void setUnit(double* point) const override { clear(point); }
  bool scale(const double*, const double*) override { return true; }
  void applyScaling(double* step) const override { clear(step); }
  void getTarget(double, const double*, const double*, double* target) const override { clear(target); }
  double longestStep(const double*, const double*) const override { return UNLIMITED; }
  std::vector<std::pair<int, int>> scalingPlaces() const override { return {}; }
  void getScaling(double*) const override {}

 private:
  void clear(double* values) const { std::fill_n(values, size(), 0.0); }
};

class NonnegativeCone : public SparseCone {
 public:
  explicit NonnegativeCone(int size) : SparseCone(size) {}
  int degree() const override { return size(); }
  void setUnit(double* point) const override { std::fill_n(point, size(), 1.0); }

  bool scale(const double* slack, const double* dual) override {
    slack_.assign(slack, slack + size());
    dual_.assign(dual, dual + size());
    const auto isInside = [](double x) { return x > 0; };
    return std::all_of(slack_.begin(), slack_.end(), isInside) &&
           std::all_of(dual_.begin(), dual_.end(), isInside);
  }
  void applyScaling(double* step) const override {
    for (int i = 0; i < size(); ++i) step[i] *= slack_[i] / dual_[i];
  }
  void getTarget(double mean, const double* slackStep, const double* dualStep,
                 double* target) const override {
    // Comes from dual * slackStep + slack * dualStep = mean - slack * dual - (product of the
    // predictor's steps), divided by the dual. A slack of 2 and a dual of 4 with mean 1 and no
    // steps give 2 - 1 / 4 = 1.75.
    for (int i = 0; i < size(); ++i) target[i] = slack_[i] + (slackStep[i] * dualStep[i] - mean) / dual_[i];
  }
  double longestStep(const double* slackStep, const double* dualStep) const override {
    double most = UNLIMITED;
    for (int i = 0; i < size(); ++i) {
      // Only numbers that fall set a limit: a slack of 2 with the step -4 reaches 0 at 0.5. If
      // none falls, the result is infinity.
      if (slackStep[i] < 0) most = std::min(most, -slack_[i] / slackStep[i]);
      if (dualStep[i] < 0) most = std::min(most, -dual_[i] / dualStep[i]);
    }
    return most;
  }

  std::vector<std::pair<int, int>> scalingPlaces() const override {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < size(); ++i) places.emplace_back(i, i);
    return places;
  }
  void getScaling(double* entries) const override {
    for (int i = 0; i < size(); ++i) entries[i] = slack_[i] / dual_[i];
  }

 private:
  std::vector<double> slack_, dual_;
};

// Uses the scaling of Nesterov and Todd, which maps slacks and duals to the same point.
class SecondOrderCone : public SparseCone {
 public:
  explicit SecondOrderCone(int size) : SparseCone(size), direction_(size), point_(size) {}
  int degree() const override { return 1; }
  void setUnit(double* point) const override {
    std::fill_n(point, size(), 0.0);
    point[0] = 1;
  }

  bool scale(const double* slack, const double* dual) override {
    const double s = height(slack), z = height(dual);
    // Written as a negation so that the NaN height of a point outside fails too. The first numbers
    // are tested because points of the mirrored, negative cone have a real height as well.
    if (!(s > 0 && z > 0 && slack[0] > 0 && dual[0] > 0)) return false;
    const double inner = std::inner_product(slack, slack + size(), dual, 0.0) / (s * z);
    const double factor = 1 / std::sqrt(2 * (1 + inner));
    // For the slack (2, 0) and the dual (0.5, 0), the heights are 2 and 0.5, so inner = 1, the
    // direction is (1, 0) and factor_ is 2.
    for (int i = 0; i < size(); ++i)
      direction_[i] = factor * (slack[i] / s + (i == 0 ? dual[i] : -dual[i]) / z);
    // The direction has height 1; rounding must not take it away.
    direction_[0] = std::sqrt(1 + tail(direction_.data(), direction_.data()));
    factor_ = std::sqrt(s / z);
    // Needs the new direction_ and factor_, which scaleDual reads.
    std::copy_n(dual, size(), point_.data());
    scaleDual(point_.data());
    return true;
  }
  // `scaleDual` multiplies by the symmetric root of W, so twice gives W.
  void applyScaling(double* step) const override {
    scaleDual(step);
    scaleDual(step);
  }

  void getTarget(double mean, const double* slackStep, const double* dualStep,
                 double* target) const override {
    // In scaled space the second-order term is the Jordan product of both steps, less `mean` times
    // the unit. Dividing by the point, adding the point and scaling back gives the target; without
    // mean and steps it is the slack itself.
    const std::vector<double> a = scaledSlack(slackStep), b = scaledDual(dualStep);
    for (int i = 1; i < size(); ++i) target[i] = a[0] * b[i] + b[0] * a[i];
    target[0] = std::inner_product(a.begin(), a.end(), b.begin(), -mean);
    divideByPoint(target);
    for (int i = 0; i < size(); ++i) target[i] += point_[i];
    scaleDual(target);
  }
  // Scaling maps the cone onto itself, so the length found in scaled space holds for the steps as
  // given.
  double longestStep(const double* slackStep, const double* dualStep) const override {
    return std::min(longestStep(scaledSlack(slackStep)), longestStep(scaledDual(dualStep)));
  }

  // W is the factor's square times 2 ww' - J, w being the direction. For long cones it is written as D + uu'
  // - vv', diagonal plus rank two: D has the diagonal (d, 1, 1, ...), u and v are multiples of w but for
  // their first numbers.
  bool hasAuxiliaryRows() const override { return size() >= LONG_CONE; }
  std::vector<std::pair<int, int>> scalingPlaces() const override {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < size(); ++i)
      for (int j = hasAuxiliaryRows() ? i : 0; j <= i; ++j) places.emplace_back(i, j);
    if (!hasAuxiliaryRows()) return places;
    for (const int auxiliary : {size(), size() + 1}) {
      for (int i = 0; i < size(); ++i) places.emplace_back(auxiliary, i);
      places.emplace_back(auxiliary, auxiliary);
    }
    return places;
  }
  void getScaling(double* entries) const override {
    const double square = factor_ * factor_, first = direction_[0];
    if (!hasAuxiliaryRows()) {
      for (int i = 0; i < size(); ++i)
        for (int j = 0; j <= i; ++j)
          *entries++ = square * (2 * direction_[i] * direction_[j] + (i != j ? 0 : i == 0 ? -1 : 1));
      return;
    }
    const double length = 2 * first * first - 1;  // of the direction, squared
    // Eliminating the auxiliary rows, with 1 and -1 on their diagonal, subtracts vv' and adds uu'.
    // The first element becomes d + u² = length, as in 2 ww' - J. Since length is at least 1 and d
    // at most 0.5, the roots are real and no divisor is 0. The direction (1, 0, ...) has d = 0.5
    // and u² = 0.5, which add up to 1.
    const double d = 0.5 / length, u = std::sqrt(length - d), v = std::sqrt((2 + 2 * d) / (length - d));
    for (int i = 0; i < size(); ++i) *entries++ = square * (i == 0 ? d : 1);
    *entries++ = 0;
    for (int i = 1; i < size(); ++i) *entries++ = factor_ * v * direction_[i];
    *entries++ = 1;
    *entries++ = factor_ * u;
    for (int i = 1; i < size(); ++i) *entries++ = factor_ * 2 * first / u * direction_[i];
    *entries++ = -1;
  }

 private:
  double tail(const double* a, const double* b) const {
    return std::inner_product(a + 1, a + size(), b + 1, 0.0);
  }
  // How far inside the point is; NaN outside.
  double height(const double* point) const {
    const double length = std::sqrt(tail(point, point));
    // A product rather than a difference of squares, which would lose digits near the cone's
    // boundary.
    return std::sqrt((point[0] - length) * (point[0] + length));
  }

  void scaleDual(double* step) const { turn(step, 1, factor_); }
  std::vector<double> scaledDual(const double* step) const {
    std::vector<double> scaled(step, step + size());
    scaleDual(scaled.data());
    return scaled;
  }
  std::vector<double> scaledSlack(const double* step) const {
    std::vector<double> scaled(step, step + size());
    turn(scaled.data(), -1, 1 / factor_);
    return scaled;
  }
  // Multiplies by the root of W, or by its inverse with sign -1 and the inverse factor; that this
  // is the inverse depends on the direction's height of 1. Both sums must be formed before step[0]
  // changes.
  void turn(double* step, double sign, double factor) const {
    const double inner = tail(direction_.data(), step);
    const double share = sign * step[0] + inner / (1 + direction_[0]);
    step[0] = factor * (direction_[0] * step[0] + sign * inner);
    for (int i = 1; i < size(); ++i) step[i] = factor * (step[i] + share * direction_[i]);
  }

  // Inverts the cone's (Jordan) product with the scaled point.
  void divideByPoint(double* step) const {
    const double square = height(point_.data());
    // First number of the x whose product with the point is `step`; the others follow from it. The
    // point (2, 0) turns (4, 6) into (2, 3).
    const double first = (point_[0] * step[0] - tail(point_.data(), step)) / (square * square);
    for (int i = 1; i < size(); ++i) step[i] = (step[i] - first * point_[i]) / point_[0];
    step[0] = first;
  }
  double longestStep(const std::vector<double>& scaled) const {
    const double* const step = scaled.data();
    // The height's square along the step: a t^2 + 2 b t + c.
    const double a = step[0] * step[0] - tail(step, step);
    const double b = point_[0] * step[0] - tail(point_.data(), step);
    const double c = height(point_.data()) * height(point_.data());
    const double root = b * b - a * c;
    // c is positive, so without real roots, or with neither a nor b negative, the step never
    // reaches the boundary.
    if (root < 0 || (a >= 0 && b >= 0)) return UNLIMITED;
    // Giving the root the sign of b avoids cancellation; the other solution is c / sum. For the
    // point (1, 0) and the step (0, 2), a = -4, b = 0, c = 1 and sum = -2, hence 0.5 and -0.5, of
    // which 0.5 counts.
    const double sum = -(b + std::copysign(std::sqrt(root), b));
    double most = UNLIMITED;
    for (const double t : {a != 0 ? sum / a : UNLIMITED, sum != 0 ? c / sum : UNLIMITED})
      if (t > 0) most = std::min(most, t);
    return most;
  }

  double factor_ = 1;
  std::vector<double> direction_, point_;
};

}  // namespace

std::unique_ptr<ScaledCone> ScaledCone::create(ConeKind kind, int size) {
  switch (kind) {
    case ConeKind::Zero:
      return std::make_unique<ZeroCone>(size);
    case ConeKind::Nonnegative:
      return std::make_unique<NonnegativeCone>(size);
    case ConeKind::SecondOrder:
      return std::make_unique<SecondOrderCone>(size);
    case ConeKind::Semidefinite:
      return std::make_unique<SemidefiniteCone>(size);
  }
  // Reached only with a value that is none of the enumerators.
  return nullptr;
}

}  // namespace karst::nimba
