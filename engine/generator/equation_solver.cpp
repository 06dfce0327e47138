#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/root_finder.h"
#include "engine/generator/row_shape.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "numerics/rounding.h"

namespace karst {
namespace {

constexpr double ROOT_TOLERANCE = 1.0e-12f;
constexpr int MOST_PROPOSALS = 120;
constexpr int DOMAIN_ERROR = 5;  // of an evaluation
constexpr int STEPS_TRACED = 3;  // trace level

std::string pointText(double x, double f) {
  return generalField(x, 20, 10) + generalField(f, 20, 10);
}

/// One row as a function of one variable.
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
  Evaluation evaluate(double x) {
    at(ks_, ks_.vars.variableValue, slot_) = x;
    const Evaluation e = evaluateRow(ks_, row_);
    if (e.status == DOMAIN_ERROR) ++domainErrors_;
    return e;
  }
  static bool isRoot(const TrialPoint& p) { return p.sign != 0 && std::abs(p.f) <= ROOT_TOLERANCE; }

  EquationResult finish(double x, double residual, bool solved) {
    at(ks_, ks_.vars.variableValue, slot_) = x;
    at(ks_, ks_.rows.slackValue, row_) = residual;
    return {solved, domainErrors_, fraction_};
  }
  static TrialPoint usablePoint(double x, const Evaluation& e) {
    return {x, e.value, e.saturation, e.value >= 0 ? 1 : -1};
  }

  TrialPoint pointAt(double x) {
    const Evaluation e = evaluate(x);
    return e.status == 0 ? usablePoint(x, e) : TrialPoint{x, 0, e.value, 0};
  }

  EquationResult search(const TrialPoint& newest, const TrialPoint& previous);
  EquationResult searchMagnitudes();
  std::optional<EquationResult> searchEdge(TrialPoint defined, TrialPoint undefined);
  EquationResult accept(double x, double residual);

  KSTTYPE& ks_;
  const int row_, slot_;
  const bool integer_;
  const Interval range_;
  double scale_ = 1;  ///< of the residuals
  int domainErrors_ = 0;
  std::optional<double> fraction_;
};

EquationResult Equation::solve() {
  if (range_.low > range_.high) return {false, 0};
  constexpr double separation = 1e-11, shift = 0.01f, growth = 1.1f;

  double start = at(ks_, ks_.vars.variableValue, slot_);
  if (integer_) start = nearestInteger(start);
  start = start < range_.low ? range_.low : std::min(start, range_.high);
  const TrialPoint newest = pointAt(start);
  if (isRoot(newest)) return accept(start, newest.f);
  if (newest.sign != 0) scale_ = std::max(1.0, std::abs(newest.f));

  // A row of the form x - constant is solved by its value at zero.
  const Evaluation zero = evaluate(0);
  if (zero.status == 0) {
    double guess = -zero.value;
    if (std::abs(guess - start) <= separation) guess += shift;
    const TrialPoint there = pointAt(guess);
    if (isRoot(there) && range_.holds(guess))
      if (const EquationResult found = accept(guess, there.f); found.solved) return found;
  }

  double second = growth * start + shift;
  if (std::abs(second - start) <= separation) second = start + shift;
  const Evaluation other = evaluate(second);
  const TrialPoint previous = other.status == 0 && range_.holds(second)
                                  ? usablePoint(second, other)
                                  : TrialPoint{second, 0, other.value, 0};

  const EquationResult found = search(newest, previous);
  if (found.solved) return found;
  const double last = at(ks_, ks_.vars.variableValue, slot_), residual = at(ks_, ks_.rows.slackValue, row_);
  const int domainErrors = domainErrors_;
  const EquationResult elsewhere = searchMagnitudes();
  if (elsewhere.solved) return elsewhere;
  domainErrors_ = domainErrors;  // the message speaks of those that the equation itself led to
  return finish(last, residual, false);
}

EquationResult Equation::search(const TrialPoint& newest, const TrialPoint& previous) {
  RootFinder finder(newest, previous);
  const double margin = realOption(ks_, opt::FLFTOL);
  double x = newest.x, nearest = x, smallest = HUGE_VAL;
  for (int n = 1; n <= MOST_PROPOSALS; ++n) {
    x = finder.propose();
    const Evaluation e = evaluate(x);
    if (ks_.io.traceLevel >= STEPS_TRACED) {
      writeLine(ks_, " AFTER ROOTER, I, X, F( X), ISFZ:");
      writeLine(ks_, integerField(n, 4) + pointText(x, e.value) + integerField(finder.stateNumber(), 4));
    }
    if (e.status > 0)
      finder.evaluated(e.value, x - 1, false);
    else if (x < range_.low - margin)
      finder.evaluated(e.value, std::min(range_.low + 1e-5 / n, range_.high) - x, false);
    else if (x > range_.high + margin)
      finder.evaluated(e.value, x - std::max(range_.high - 1e-5 / n, range_.low), false);
    else
      finder.evaluated(e.value, e.saturation, true);
    if (e.status == 0 && range_.holds(x) && std::abs(e.value) < std::abs(smallest)) {
      nearest = x;
      smallest = e.value;
    }
    if (!finder.converged()) continue;
    // A bracket also closes around a pole or a jump: those are no roots.
    if (e.status != 0 || !(std::abs(e.value) <= margin * scale_)) return finish(x, e.value, false);
    return accept(x, e.value);
  }
  // Rounding may keep one end of the bracket at the root and the other away from it.
  if (std::abs(smallest) <= ROOT_TOLERANCE * scale_) return accept(nearest, smallest);
  return finish(x, finder.residual(), false);
}

/// Overflow and flat stretches can make the search fail. Then this tries numbers of all magnitudes for a sign
/// change of the residual.
EquationResult Equation::searchMagnitudes() {
  constexpr double smallest = 1e-12, largest = 1e15;
  std::vector<double> points{0, range_.low, range_.high};
  for (double x = smallest; x <= largest; x *= 2) points.insert(points.end(), {x, -x});
  std::erase_if(points, [&](double x) { return !range_.holds(x) || std::isinf(x); });
  std::ranges::sort(points);
  TrialPoint before{};
  for (const double x : points) {
    const TrialPoint point = pointAt(x);
    if (isRoot(point)) return accept(x, point.f);
    if (point.sign * before.sign < 0) return search(point, before);
    if (x != points.front() && (point.sign == 0) != (before.sign == 0))
      if (const auto found = point.sign == 0 ? searchEdge(before, point) : searchEdge(point, before))
        return *found;
    before = point;
  }
  return {false, domainErrors_};
}

/// Between two points the row ceases to be defined, and its sign may change close to that edge.
std::optional<EquationResult> Equation::searchEdge(TrialPoint defined, TrialPoint undefined) {
  constexpr int mostHalvings = 60;
  for (int n = 0; n < mostHalvings; ++n) {
    const TrialPoint middle = pointAt(defined.x / 2 + undefined.x / 2);
    if (isRoot(middle)) return accept(middle.x, middle.f);
    if (middle.sign * defined.sign < 0) return search(middle, defined);
    (middle.sign == 0 ? undefined : defined) = middle;
  }
  return {};
}

/// Accepts a root, unless the variable is integer and the root isn't.
EquationResult Equation::accept(double x, double residual) {
  if (!integer_) return finish(x, residual, true);
  // The rounding error of a root grows with its size.
  const double whole = nearestInteger(x);
  const bool isWhole = std::abs(whole - x) <= ROOT_TOLERANCE * std::max(1.0, std::abs(x));
  if (!isWhole) {
    fraction_ = x;
    return finish(x, residual, false);
  }
  // The function may jump at the integer, so the rounded value is a root only if the equation holds there,
  // too.
  const Evaluation there = evaluate(whole);
  const double room = std::max(std::abs(residual), realOption(ks_, opt::FLFTOL) * scale_);
  return finish(whole, there.value, there.status == 0 && std::abs(there.value) <= room);
}

}  // namespace

EquationResult solveEquation(KSTTYPE& ks, int row, int slot) {
  const bool traced = ks.io.traceLevel >= STEPS_TRACED;
  if (traced) {
    writeBlank(ks);
    writeLine(ks, " IN SECSLV, ROW, VAR, DTEMP: " + nameOfRow(ks, row).substr(0, 60) + " " +
                      nameOfVariable(ks, slot).substr(0, 60) + " " +
                      numberText(at(ks, ks.vars.variableValue, slot)));
  }
  const EquationResult result = Equation(ks, row, slot).solve();
  if (traced)
    writeLine(ks, " EXIT SECSLV, NOSOLN, X, F(X):" + integerField(result.solved ? 0 : 1, 3) +
                      pointText(at(ks, ks.vars.variableValue, slot), at(ks, ks.rows.slackValue, row)));
  return result;
}

}  // namespace karst
