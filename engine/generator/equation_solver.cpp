#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/row_shape.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "numerics/rounding.h"

namespace karst {
namespace {

constexpr double ROOT_TOLERANCE = 1e-12;  // of a root, relative to it, and of residuals in ordinary units
constexpr double NARROW = 1e-14;          // width of a finished bracket, relative to the root
constexpr double TINY = 1e-300;           // the same for a root at zero
constexpr double INFINITE = 1e29;         // some functions give 1e30 for infinity
constexpr int STEPS_TRACED = 3;           // trace level

/// One row as a function of one variable, in which it is strictly monotone.
class Equation {
 public:
  Equation(KSTTYPE& ks, int row, int slot)
      : ks_(ks),
        row_(row),
        slot_(slot),
        integer_(at(ks, ks.vars.isInteger, slot) == 1),
        range_(rangeOf(ks, slot)) {}

  EquationResult solve();

 private:
  struct Point {
    double x, f = NAN;  ///< NaN: the row is undefined or infinite there

    bool isDefined() const { return !std::isnan(f); }
  };
  using Root = std::optional<Point>;
  static bool isBetween(const Point& a, const Point& b) {
    return (a.f <= 0 && b.f >= 0) || (a.f >= 0 && b.f <= 0);
  }
  bool isClose(const Point& root) const { return std::abs(root.f) <= margin_ * scale_; }
  /// How far a bound may be violated.
  double marginOf(double bound) const {
    return bound == 0 ? margin_ : margin_ * std::fmin(1, std::abs(bound));
  }
  bool mayHold(double x) const {
    return x >= range_.low - marginOf(range_.low) && x <= range_.high + marginOf(range_.high);
  }

  Point evaluate(double x);
  Point before(double x) { return evaluate(x - ROOT_TOLERANCE * std::abs(x)); }
  Point after(double x) { return evaluate(x + ROOT_TOLERANCE * std::abs(x)); }
  bool changesSignAt(double x) { return isBetween(before(x), after(x)); }
  bool isFlatAt(double x) { return before(x).f == after(x).f; }
  /// A small residual alone says nothing: in farads or metres it may be as large as the row's terms.
  bool isRoot(const Point& point) {
    return point.f == 0 || (std::abs(point.f) <= ROOT_TOLERANCE && changesSignAt(point.x));
  }
  Root secant(Point a, Point b);
  Point findDefined();
  Root searchFrom(const Point& start);
  Root searchEdge(Point defined, Point undefined);
  Root narrow(Point a, Point b);
  EquationResult accept(const Point& root);
  EquationResult finish(const Point& end, bool solved, std::optional<double> fraction = {}) {
    at(ks_, ks_.vars.variableValue, slot_) = end.x;
    at(ks_, ks_.rows.slackValue, row_) = end.f;
    return {solved, undefined_, fraction};
  }

  KSTTYPE& ks_;
  const int row_, slot_;
  const bool integer_;
  const Interval range_;
  const double margin_ = realOption(ks_, opt::FLFTOL);
  bool undefined_ = false;
  double scale_ = 1;  ///< of the residuals
  Point nearest_{};   ///< with the smallest residual in the range
};

Equation::Point Equation::evaluate(double x) {
  at(ks_, ks_.vars.variableValue, slot_) = x;
  const Evaluation e = evaluateRow(ks_, row_);
  const Point point{x, e.status == 0 && std::abs(e.value) < INFINITE ? e.value : NAN};
  undefined_ |= e.status == static_cast<int>(RunStatus::UndefinedArithmetic);
  if (range_.holds(x) && (!nearest_.isDefined() || std::abs(point.f) < std::abs(nearest_.f)))
    nearest_ = point;
  return point;
}

EquationResult Equation::solve() {
  if (range_.low > range_.high) return {false};
  const double given = at(ks_, ks_.vars.variableValue, slot_);
  const Point start = evaluate(std::clamp(integer_ ? nearestInteger(given) : given, range_.low, range_.high));
  if (isRoot(start)) return accept(start);

  // A row of the form x - constant is solved by its value at zero.
  const Point zero = evaluate(0), guess = zero.isDefined() ? evaluate(-zero.f) : zero;
  if (range_.holds(guess.x) && isRoot(guess)) return accept(guess);

  const Point other = start.x != 0 && zero.isDefined()
                          ? zero
                          : evaluate(std::clamp(2 * start.x + 1, range_.low, range_.high));
  // Below 1 only where the row neither is nor changes by more.
  const double change = std::abs(start.f - other.f), atZero = std::abs(zero.f);
  scale_ = std::fmax(std::fmin(1, std::fmax(change, atZero)), std::fmin(std::abs(start.f), atZero));

  // With a tiny coefficient, a row only changes far out.
  Point far = start;
  for (double x = 1e6; far.f == other.f && x < INFINITE; x *= 1e6)
    far = evaluate(std::clamp(range_.high > 0 ? x : -x, range_.low, range_.high));
  Root root = secant(other, far);
  const bool undefined = undefined_;
  if (!root) root = searchFrom(start.isDefined() ? start : findDefined());
  undefined_ = undefined;
  // Rounding may keep a function from zero where it's flat.
  if (!root && std::abs(nearest_.f) <= std::min(ROOT_TOLERANCE * scale_, margin_) && isFlatAt(nearest_.x))
    root = nearest_;
  return root ? accept(*root) : finish(nearest_, false);
}

/// Solves linear rows at once, and others from close by; each step has to halve the residual.
Equation::Root Equation::secant(Point a, Point b) {
  for (;;) {
    const double x = b.x - b.f * (b.x - a.x) / (b.f - a.f), width = NARROW * std::abs(b.x);
    if (!mayHold(x)) return {};
    const Point next = evaluate(x);
    if (!(std::abs(next.f) < std::abs(b.f) / 2)) {
      // After a steep stretch the steps are short anywhere.
      const bool isLast = std::abs(x - b.x) <= width && changesSignAt(b.x);
      return isLast ? Root(b) : Root();
    }
    a = b;
    b = next;
  }
}

/// The first number in the range, among all magnitudes, at which the row is defined.
Equation::Point Equation::findDefined() {
  constexpr double smallest = 1e-12, largest = 1e15;
  for (double size = smallest; size <= largest; size *= 2)
    for (const double x : {size, -size})
      if (const Point point = evaluate(std::clamp(x, range_.low, range_.high)); point.isDefined())
        return point;
  return {};
}

/// Goes from a point to where the residual shrinks, in steps that double, until its sign changes.
Equation::Root Equation::searchFrom(const Point& start) {
  constexpr int mostSteps = 100;
  for (const int direction : {1, -1}) {
    Point last = start;
    double step = direction * std::max(std::abs(start.x), 1.0);
    for (int n = 0; n < mostSteps; ++n, step *= 2) {
      double x = std::clamp(start.x + step, range_.low, range_.high);
      if (x == last.x) x += direction * marginOf(x);  // on a bound
      const Point next = evaluate(x);
      if (next.f == 0) return next;
      if (isBetween(last, next)) return narrow(last, next);
      if (!next.isDefined())
        if (const Root root = searchEdge(last, next)) return root;
      if (!(std::abs(next.f) <= std::abs(last.f))) break;
      last = next;
    }
  }
  return {};
}

/// Between two points the row ceases to be defined, and its sign may change close to that edge.
Equation::Root Equation::searchEdge(Point defined, Point undefined) {
  for (;;) {
    const Point middle = evaluate(defined.x / 2 + undefined.x / 2);
    if (middle.f == 0) return middle;
    if (isBetween(middle, defined)) return narrow(middle, defined);
    if (middle.x == defined.x || middle.x == undefined.x) return {};
    (middle.isDefined() ? defined : undefined) = middle;
  }
}

/// Regula falsi between two points of different sign; bisects after a step that didn't halve their distance.
Equation::Root Equation::narrow(Point a, Point b) {
  bool halved = true;
  while (std::abs(b.x - a.x) > NARROW * std::abs(a.x) + TINY) {
    const double width = b.x - a.x;
    const double share = halved ? std::clamp(a.f / (a.f - b.f), 0.0, 1.0) : 0.5;
    const Point middle = evaluate(a.x + share * width);
    if (middle.f == 0) return middle;
    (isBetween(a, middle) ? b : a) = middle;
    halved = std::abs(b.x - a.x) <= std::abs(width / 2);
  }
  const Point& root = std::abs(a.f) < std::abs(b.f) ? a : b;
  // A bracket also closes around a pole or a jump: those are no roots.
  return isClose(root) ? Root(root) : Root();
}

/// Accepts a root, unless the variable is integer and the root isn't.
EquationResult Equation::accept(const Point& root) {
  if (!integer_) return finish(root, true);
  const Point there = evaluate(nearestInteger(root.x));
  // Where the row is flat, the rounding error of the root is larger than that of its residual.
  if (!isRoot(there) && std::abs(there.x - root.x) > ROOT_TOLERANCE * std::max(1.0, std::abs(root.x)))
    return finish(root, false, root.x);
  // The function may jump at the integer, so the rounded value is a root only if the equation holds there,
  // too.
  return finish(there, std::abs(there.f) <= std::max(std::abs(root.f), margin_ * scale_));
}

}  // namespace

EquationResult solveEquation(KSTTYPE& ks, int row, int slot) {
  const EquationResult result = Equation(ks, row, slot).solve();
  if (ks.io.traceLevel >= STEPS_TRACED)
    writeLine(ks, " EXIT SECSLV, ROW, VAR, X, F(X): " + nameOfRow(ks, row) + " " + nameOfVariable(ks, slot) +
                      generalField(at(ks, ks.vars.variableValue, slot), 20, 10) +
                      generalField(at(ks, ks.rows.slackValue, row), 20, 10));
  return result;
}

}  // namespace karst
