#pragma once

namespace karst {

/// A point that the search has tried. `steer` leads it where the function is flat or undefined: how far the
/// point is from where it should be.
struct TrialPoint {
  double x;
  double f;
  double steer;
  int sign;  ///< of f; 0 = the point can't be used
};

/// Finds a zero by proposing one point after the other; the caller evaluates them. A secant method that keeps
/// a bracket once it has one.
class RootFinder {
 public:
  enum class State { Start, Blind, OneUsable, SameSide, Bracketed, Converged };

  /// `newest` and `previous`: two evaluated points.
  RootFinder(const TrialPoint& newest, const TrialPoint& previous) : p0_(newest), p1_(previous), p2_{} {}

  /// The next point to try, or the root when converged() says so afterwards.
  double propose();
  bool converged() const { return state_ == State::Converged; }
  int stateNumber() const { return state_ == State::Converged ? 0 : static_cast<int>(state_); }

  /// What the caller found at the proposed point.
  void evaluated(double f, double steer, bool usable) {
    p0_.f = f;
    p0_.steer = steer;
    p0_.sign = usable ? (f >= 0 ? 1 : -1) : 0;
  }
  double residual() const { return p0_.f; }

 private:
  void extrapolateFrom(TrialPoint usable, TrialPoint other);
  void steer(State entry);
  void sameSideSecant(State entry, bool average);
  void fallBack(State entry);
  void startBracket();
  void narrowBracket();
  void moveTo(double x, State entry);

  TrialPoint p0_, p1_, p2_;
  State state_ = State::Start;
};

}  // namespace karst
