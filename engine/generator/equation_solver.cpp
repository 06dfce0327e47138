#include <algorithm>
#include <cmath>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/root_finder.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "numerics/rounding.h"
#include "short_ways/short_ways.h"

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
  Equation(KSTTYPE& ks, int row, int slot) : ks_(ks), row_(row), slot_(slot) {
    lower_ = at(ks, ks.vars.lowerBound, slot);
    upper_ = at(ks, ks.vars.upperBound, slot);
    integer_ = at(ks, ks.vars.isInteger, slot) == 1;
    if (lower_ == 0 && upper_ == ks.run.minusInfinity) {
      lower_ = ks.run.minusInfinity;
      upper_ = ks.run.infinity;
    }
    if (integer_) {
      lower_ = integerAbove(lower_);
      upper_ = integerBelow(upper_);
    }
  }

  EquationResult solve();

 private:
  Evaluation evaluate(double x) {
    at(ks_, ks_.vars.variableValue, slot_) = x;
    const Evaluation e = evaluateRow(ks_, row_);
    if (e.status == DOMAIN_ERROR) ++domainErrors_;
    return e;
  }
  bool inside(double x) const { return lower_ <= x && x <= upper_; }
  static bool isRoot(const Evaluation& e) { return e.status == 0 && std::abs(e.value) <= ROOT_TOLERANCE; }

  EquationResult finish(double x, double residual, int status) {
    at(ks_, ks_.vars.variableValue, slot_) = x;
    at(ks_, ks_.rows.slackValue, row_) = residual;
    return {status, domainErrors_, fraction_};
  }
  static TrialPoint usablePoint(double x, const Evaluation& e) {
    return {x, e.value, e.saturation, e.value >= 0 ? 1 : -1};
  }
  /// Two points between which the residual changes its sign.
  struct Bracket {
    TrialPoint low, high;
  };

  EquationResult findRoot();
  EquationResult search(const TrialPoint& newest, const TrialPoint& previous);
  /// What the row does at points near and far.
  struct Overview {
    std::vector<Bracket> changes;
    std::vector<double> roots;  ///< among the points themselves: flat stretches and whole numbers have such
  };
  Overview overview(double step, double middle, std::initializer_list<double> more = {});
  EquationResult searchMagnitudes();
  EquationResult confirm(double x, double residual);
  bool hasRootFarFrom(double root);

  KSTTYPE& ks_;
  const int row_, slot_;
  double lower_, upper_;
  bool integer_;
  double start_ = 0;
  double scale_ = 1;  ///< of the residuals
  int domainErrors_ = 0;
  std::optional<double> fraction_;
};

EquationResult Equation::solve() {
  const EquationResult found = findRoot();
  if (found.status != 0) return found;
  const Dependence dependence = dependenceOf(ks_, row_, slot_);
  const bool isLinear = dependence == Dependence::Linear || dependence == Dependence::LinearAmong;
  if (isLinear && taken(ShortWay::LinearRoots)) return found;
  const double root = at(ks_, ks_.vars.variableValue, slot_), residual = at(ks_, ks_.rows.slackValue, row_);
  const int status = hasRootFarFrom(root) ? -1 : 0;
  finish(root, residual, status);
  return {status, found.domainErrors};
}

EquationResult Equation::findRoot() {
  if (lower_ > upper_) return {1, 0};
  constexpr double separation = 1e-11, shift = 0.01f, growth = 1.1f;

  double start = at(ks_, ks_.vars.variableValue, slot_);
  if (integer_) start = nearestInteger(start);
  start = start < lower_ ? lower_ : std::min(start, upper_);
  start_ = start;
  const Evaluation first = evaluate(start);
  if (isRoot(first)) return confirm(start, first.value);
  const TrialPoint newest =
      first.status == 0 ? usablePoint(start, first) : TrialPoint{start, 0, first.value, 0};
  if (first.status == 0) scale_ = std::max(1.0, std::abs(first.value));

  // A row of the form x - constant is solved by one look at zero.
  const Evaluation zero = evaluate(0);
  if (zero.status == 0) {
    double guess = -zero.value;
    if (std::abs(guess - start) <= separation) guess += shift;
    const Evaluation there = evaluate(guess);
    if (isRoot(there) && inside(guess))
      if (const EquationResult found = confirm(guess, there.value); found.status <= 0) return found;
  }

  double second = growth * start + shift;
  if (std::abs(second - start) <= separation) second = start + shift;
  const Evaluation other = evaluate(second);
  const TrialPoint previous = other.status == 0 && inside(second) ? usablePoint(second, other)
                                                                  : TrialPoint{second, 0, other.value, 0};

  const EquationResult found = search(newest, previous);
  if (found.status <= 0) return found;
  const double last = at(ks_, ks_.vars.variableValue, slot_), residual = at(ks_, ks_.rows.slackValue, row_);
  const int domainErrors = domainErrors_;
  const EquationResult elsewhere = searchMagnitudes();
  if (elsewhere.status <= 0) return elsewhere;
  domainErrors_ = domainErrors;  // the message speaks of those that the equation itself led to
  return finish(last, residual, 1);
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
    else if (x < lower_ - margin)
      finder.evaluated(e.value, std::min(lower_ + 1e-5 / n, upper_) - x, false);
    else if (x > upper_ + margin)
      finder.evaluated(e.value, x - std::max(upper_ - 1e-5 / n, lower_), false);
    else
      finder.evaluated(e.value, e.saturation, true);
    if (e.status == 0 && inside(x) && std::abs(e.value) < std::abs(smallest)) {
      nearest = x;
      smallest = e.value;
    }
    if (!finder.converged()) continue;
    // A bracket also closes around a pole or a jump: those are no roots.
    if (e.status != 0 || !(std::abs(e.value) <= margin * scale_)) return finish(x, e.value, 1);
    return confirm(x, e.value);
  }
  // Rounding may keep one end of the bracket at the root and the other away from it.
  if (std::abs(smallest) <= ROOT_TOLERANCE * scale_) return confirm(nearest, smallest);
  return finish(x, finder.residual(), 1);
}

/// Numbers of all magnitudes show where the residual changes its sign. Among those that models are made of,
/// each is `step` times the one before. Of a variable that must be whole, all values around the middle are
/// looked at, and so are `more`.
Equation::Overview Equation::overview(double step, double middle, std::initializer_list<double> more) {
  constexpr double smallest = 1e-12, largest = 1e15, reach = 100;
  std::vector<double> points{0};
  for (double x = smallest; x <= largest; x *= x > 1e-3 && x < 1e6 ? step : 2)
    points.insert(points.end(), {x, -x});
  points.insert(points.end(), more);
  for (double away = 1; integer_ && away <= reach; ++away)
    points.insert(points.end(), {nearestInteger(middle) - away, nearestInteger(middle) + away});
  std::ranges::sort(points);

  Overview found;
  TrialPoint before{};
  for (const double x : points) {
    if (!inside(x)) continue;
    const Evaluation e = evaluate(x);
    if (isRoot(e) && (!integer_ || x == std::trunc(x))) found.roots.push_back(x);
    const TrialPoint point = e.status == 0 ? usablePoint(x, e) : TrialPoint{};
    if (point.sign * before.sign < 0) found.changes.push_back({before, point});
    before = point;
  }
  return found;
}

/// Overflow, flat stretches and roots that don't count can lead the search astray. Then it starts where the
/// sign changes, next to the start first.
EquationResult Equation::searchMagnitudes() {
  for (const double step : {1.2, 1.01}) {  // two roots that lie close together hide from large steps
    Overview seen = overview(step, start_);
    std::ranges::stable_sort(seen.changes, {}, [&](const Bracket& b) {
      return std::max({b.low.x - start_, start_ - b.high.x, 0.0});
    });
    for (const Bracket& b : seen.changes)
      if (const EquationResult found = search(b.high, b.low); found.status <= 0) return found;
    if (seen.roots.empty()) continue;
    const double root =
        *std::ranges::min_element(seen.roots, {}, [&](double x) { return std::abs(x - start_); });
    return confirm(root, evaluate(root).value);
  }
  return {1, domainErrors_};
}

/// Whether the equation of a bent function has another root than the one that was found.
bool Equation::hasRootFarFrom(double root) {
  const double size = std::max(1.0, std::abs(root)), aside = 1e-6 * size;
  const Overview seen = overview(1.2, root, {root - aside, root + aside});
  for (const double other : seen.roots)
    if (std::abs(other - root) > 0.1 * size || (integer_ && other != root)) return true;
  for (const Bracket& b : seen.changes)
    if ((root < b.low.x || root > b.high.x) && search(b.high, b.low).status <= 0) return true;
  return false;
}

/// Looks for another root close by: the first point near x where the row has a value decides.
EquationResult Equation::confirm(double x, double residual) {
  if (integer_) {
    // Rounding alone moves a large root farther from its whole number than a small one.
    const double whole = nearestInteger(x);
    if (std::abs(whole - x) > ROOT_TOLERANCE * std::max(1.0, std::abs(x))) {
      if (!fraction_) fraction_ = x;
      return finish(x, residual, 1);
    }
    if (whole != x) {  // the row may jump there
      const Evaluation there = evaluate(whole);
      if (there.status != 0 || !(std::abs(there.value) <= realOption(ks_, opt::FLFTOL) * scale_))
        return finish(x, residual, 1);
      x = whole;
    }
  }
  const double step = integer_ ? 1 : 0.1;
  const bool scaled = !integer_ && std::abs(x) > ROOT_TOLERANCE;
  const double probes[] = {scaled ? 1.1 * x : x, scaled ? x / 1.1 : x, x + step, x - step};
  for (double probe : probes) {
    probe = std::max(lower_, std::min(upper_, probe));
    if (std::abs(probe - x) <= ROOT_TOLERANCE) continue;
    const Evaluation e = evaluate(probe);
    if (e.status == 0) return finish(x, residual, isRoot(e) ? -1 : 0);
  }
  return finish(x, residual, 0);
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
    writeLine(ks, " EXIT SECSLV, NOSOLN, X, F(X):" + integerField(result.status, 3) +
                      pointText(at(ks, ks.vars.variableValue, slot), at(ks, ks.rows.slackValue, row)));
  return result;
}

}  // namespace karst
