#include <algorithm>
#include <cmath>

#include "engine/functions/functions.h"
#include "engine/generator/generator.h"
#include "engine/generator/root_finder.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "numerics/rounding.h"

namespace karst {
namespace {

constexpr double rootTolerance = 1.0e-12f;
constexpr int mostProposals = 120;
constexpr int domainError = 5;  // of an evaluation

/// One row as a function of one variable.
class Equation {
 public:
  Equation(KSTTYPE& ks, int row, int slot) : ks_(ks), row_(row), slot_(slot) {
    lower_ = at(ks, ks.vars.VARLB, slot);
    upper_ = at(ks, ks.vars.VARUB, slot);
    integer_ = at(ks, ks.vars.VARINT, slot) == 1;
    if (lower_ == 0 && upper_ == ks.run.minusInfinity) {
      lower_ = ks.run.minusInfinity;
      upper_ = ks.run.infinity;
    }
    if (integer_) {
      lower_ = CEILCLAMP(lower_);
      upper_ = FLOORCLAMP(upper_);
    }
  }

  EquationResult solve();

 private:
  Evaluation evaluate(double x) {
    at(ks_, ks_.vars.VARVAL, slot_) = x;
    const Evaluation e = EVALROW(ks_, row_);
    if (e.status == domainError) ++domainErrors_;
    return e;
  }
  bool inside(double x) const { return lower_ <= x && x <= upper_; }
  static bool isRoot(const Evaluation& e) { return e.status == 0 && std::abs(e.value) <= rootTolerance; }

  EquationResult finish(double x, double residual, int status) {
    at(ks_, ks_.vars.VARVAL, slot_) = x;
    at(ks_, ks_.rows.ROWSLACK, row_) = residual;
    return {status, domainErrors_};
  }
  EquationResult confirm(double x, double residual);

  KSTTYPE& ks_;
  const int row_, slot_;
  double lower_, upper_;
  bool integer_;
  int domainErrors_ = 0;
};

EquationResult Equation::solve() {
  if (lower_ > upper_) return {1, 0};
  constexpr double separation = 1e-11, shift = 0.01f, growth = 1.1f;
  const auto usablePoint = [](double x, const Evaluation& e) {
    return TrialPoint{x, e.value, e.saturation, e.value >= 0 ? 1 : -1};
  };

  double start = at(ks_, ks_.vars.VARVAL, slot_);
  if (integer_) start = NINTCLAMP(start);
  start = start < lower_ ? lower_ : std::min(start, upper_);
  const Evaluation first = evaluate(start);
  if (isRoot(first)) return confirm(start, first.value);
  const TrialPoint newest =
      first.status == 0 ? usablePoint(start, first) : TrialPoint{start, 0, first.value, 0};

  // A row of the form x - constant is solved by one look at zero.
  const Evaluation zero = evaluate(0);
  if (zero.status == 0) {
    double guess = -zero.value;
    if (std::abs(guess - start) <= separation) guess += shift;
    const Evaluation there = evaluate(guess);
    if (isRoot(there) && inside(guess)) return confirm(guess, there.value);
  }

  double second = growth * start + shift;
  if (std::abs(second - start) <= separation) second = start + shift;
  const Evaluation other = evaluate(second);
  const TrialPoint previous = other.status == 0 && inside(second) ? usablePoint(second, other)
                                                                  : TrialPoint{second, 0, other.value, 0};

  RootFinder finder(newest, previous);
  const double margin = realOption(ks_, opt::FLFTOL);
  const double scale = std::max(1.0, first.status == 0 ? std::abs(first.value) : 1.0);
  double x = start, nearest = start, smallest = HUGE_VAL;
  for (int n = 1; n <= mostProposals; ++n) {
    x = finder.propose();
    const Evaluation e = evaluate(x);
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
    if (e.status != 0 || !(std::abs(e.value) <= margin * scale)) return finish(x, e.value, 1);
    return confirm(x, e.value);
  }
  // Rounding may keep one end of the bracket at the root and the other away from it.
  if (std::abs(smallest) <= rootTolerance * scale) return confirm(nearest, smallest);
  return finish(x, finder.residual(), 1);
}

/// Looks for another root close by: the first point near x where the row has a value decides.
EquationResult Equation::confirm(double x, double residual) {
  if (integer_ && std::abs(NINTCLAMP(x) - x) > rootTolerance) return finish(x, residual, 1);
  const double step = integer_ ? 1 : 0.1;
  const bool scaled = !integer_ && std::abs(x) > rootTolerance;
  const double probes[] = {scaled ? 1.1 * x : x, scaled ? x / 1.1 : x, x + step, x - step};
  for (double probe : probes) {
    probe = std::max(lower_, std::min(upper_, probe));
    if (std::abs(probe - x) <= rootTolerance) continue;
    const Evaluation e = evaluate(probe);
    if (e.status == 0) return finish(x, residual, isRoot(e) ? -1 : 0);
  }
  return finish(x, residual, 0);
}

}  // namespace

EquationResult SECSLV(KSTTYPE& ks, int row, int slot) {
  const EquationResult result = Equation(ks, row, slot).solve();
  if (ks.io.traceLevel >= 3) {
    writeLine(ks, " EXIT SECSLV, NOSOLN, X, F(X): " + std::to_string(result.status) + " " +
                      GENVARNAME(ks, slot) + " " + std::to_string(at(ks, ks.vars.VARVAL, slot)) + " " +
                      std::to_string(at(ks, ks.rows.ROWSLACK, row)));
  }
  return result;
}

}  // namespace karst
