/*
 * Searches for a zero one point at a time: the caller takes a point from propose, reports its
 * value through evaluated, and repeats this until converged. p0 is the newest point, p1 and p2 are
 * older ones whose roles depend on the state. Values of one sign lead to secants, values of
 * opposite signs to a bracket, and unusable points to steps along the steering values. propose
 * overwrites p0's x, so its f is out of date until evaluated has been called.
 */
#include "engine/generator/root_finder.h"

#include <cmath>

namespace karst {
namespace {

constexpr double TINY = 1.0e-17f;      // a zero
constexpr double NARROW = 1.0e-14f;    // width of a finished bracket, relative to the point
constexpr double OVERSHOOT = 1.0e-7f;  // pushes a one-sided secant past the root, so that a bracket arises

}  // namespace

double RootFinder::propose() {
  // moveTo needs the state in which this call began, while the cases below may change state_
  // first.
  const State entry = state_;
  if (p0_.sign != 0 && std::abs(p0_.f) <= TINY) {  // whatever the point: flat functions have large roots
    state_ = State::Converged;
    return p0_.x;
  }
  // -1 for opposite signs, 1 for equal ones, 0 when at least one of the points can't be used.
  const int signs = p0_.sign * p1_.sign;
  switch (entry) {
    case State::Start:
      p2_.steer = p1_.steer;
      if (p1_.sign != 0 && std::abs(p1_.f) <= TINY) {
        p0_.x = p1_.x;
        p0_.f = p1_.f;
        state_ = State::Converged;
      } else if (signs == -1) {
        startBracket();
      } else if (signs == 1) {
        p2_ = {p1_.x, p1_.f, p2_.steer, p1_.sign};
        state_ = State::SameSide;
        sameSideSecant(entry, false);
      } else {
        p2_.x = p1_.x;
        p2_.f = p1_.f;
        if (p1_.sign != 0) {
          extrapolateFrom(p1_, p0_);
        } else if (p0_.sign != 0) {
          extrapolateFrom(p0_, p1_);
        } else {
          p2_.sign = 0;
          state_ = State::Blind;
          steer(entry);
        }
      }
      break;
    case State::Blind:
      if (p0_.sign != 0)
        extrapolateFrom(p0_, p1_);
      else
        steer(entry);
      break;
    case State::OneUsable:
      if (signs == -1) {
        startBracket();
      } else if (signs == 1) {
        state_ = State::SameSide;
        sameSideSecant(entry, true);
      } else {
        fallBack(entry);
      }
      break;
    case State::SameSide:
      if (signs == -1) {
        startBracket();
      } else if (signs == 1) {
        sameSideSecant(entry, true);
      } else if (std::abs(p0_.steer) + TINY < std::abs(p2_.steer)) {
        // A secant through the steering values of p0 and p2, used only while the newest one is
        // closer to 0.
        const double x = (p2_.x * p0_.steer - p2_.steer * p0_.x) / (p0_.steer - p2_.steer);
        p2_.x = p0_.x;
        p2_.steer = p0_.steer;
        p0_.x = x;
      } else {
        fallBack(entry);
      }
      break;
    case State::Bracketed:
      narrowBracket();
      break;
    case State::Converged:
      break;
  }
  return p0_.x;
}

/// A small step beyond the usable point, away from the other one.
void RootFinder::extrapolateFrom(TrialPoint usable, TrialPoint other) {
  p2_ = {other.x, other.f, other.steer, 0};
  p1_ = usable;
  // Goes on by 1/128 of the distance: a usable 10 and another point at 2 give 10.0625.
  p0_.x = 1.0078125 * usable.x - 0.0078125 * other.x;
  state_ = State::OneUsable;
}

void RootFinder::fallBack(State entry) {
  state_ = State::SameSide;
  p2_.x = p0_.x;
  p2_.steer = p0_.steer;
  // Goes three quarters of the way back to p1: from 8 with p1 at 4 to 5.
  moveTo(0.25 * p0_.x + 0.75 * p1_.x, entry);
}

/// A secant on the steering values.
void RootFinder::steer(State entry) {
  const auto nudge = [](double& zero, double other) {
    if (other > 0) zero = OVERSHOOT;
    if (other < 0) zero = -OVERSHOOT;
  };
  // A steering value of 0 would make the secant return the same point. With a tiny value of the
  // other's sign it lands just beyond that point.
  if (p0_.steer == 0)
    nudge(p0_.steer, p1_.steer);
  else if (p1_.steer == 0)
    nudge(p1_.steer, p0_.steer);

  double x;
  if (std::abs(p0_.steer - p1_.steer) > TINY) {
    x = (p1_.x * p0_.steer - p1_.steer * p0_.x) / (p0_.steer - p1_.steer);
    if (std::abs(p0_.steer) < std::abs(p1_.steer)) p1_ = {p0_.x, p0_.f, p0_.steer, p1_.sign};
  } else {
    // Equal steering values give no direction, so this jumps far across 0, such as from 3 to
    // -1536.
    x = p0_.x == 0 ? 512 : -512 * p0_.x;
  }
  moveTo(x, entry);
}

void RootFinder::sameSideSecant(State entry, bool average) {
  double at = average ? p1_.x : 0;
  if (average && std::abs(p0_.f) < std::abs(p1_.f)) {
    // Makes the older value look smaller, so that the secant reaches further. With f = 3 at 0 and
    // f = 1 at 1, the average 2 moves the next point from 1.5 to 2.
    p1_.f = (p0_.f + p1_.f) / 2;
    at = p0_.x;
  }
  if (std::abs(p0_.f - p1_.f) <= TINY) return steer(entry);
  double x = (p0_.f * p1_.x - p1_.f * p0_.x) / (p0_.f - p1_.f);
  // This is 0 when `average` is false, so the first secant isn't pushed.
  const double past = std::abs(at) * OVERSHOOT;
  if (std::abs(p0_.f) < std::abs(p1_.f)) {
    x += p1_.x <= p0_.x ? past : -past;
    p1_ = {p0_.x, p0_.f, p0_.steer, p1_.sign};
  } else {
    x += p1_.x <= p0_.x ? -past : past;
  }
  moveTo(x, entry);
}

void RootFinder::moveTo(double x, State entry) {
  if (entry == State::SameSide) {
    // Applies only to calls that began in SameSide. A point that fails the test gives way to the
    // middle of p1 and p2.
    const bool inRange = p0_.x <= p2_.x ? x <= p2_.x : x >= p1_.x;
    if (!inRange) x = (p1_.x + p2_.x) / 2;
  }
  p0_.x = x;
}

/// From here on [p1, p2] holds the root; p1's sign is that of the previous trial.
void RootFinder::startBracket() {
  state_ = State::Bracketed;
  double x;
  // Sorts the ends so that p1.x <= p2.x, on which the tests and the bisection in narrowBracket
  // rely.
  if (p1_.x <= p0_.x) {
    p2_ = {p0_.x, p0_.f, p2_.steer, p0_.sign};
    x = (p0_.x * p1_.f - p1_.x * p0_.f) / (p1_.f - p0_.f);
  } else {
    p2_ = {p1_.x, p1_.f, p2_.steer, p1_.sign};
    p1_.x = p0_.x;
    p1_.f = p0_.f;
    x = (p2_.x * p1_.f - p1_.x * p2_.f) / (p1_.f - p2_.f);
  }
  // No usable trial has sign 0, so the first narrowBracket can't mistake its point for the second
  // on the same side.
  p1_.sign = 0;
  p0_.x = x;
}

void RootFinder::narrowBracket() {
  const double width = p2_.x - p1_.x;
  double x = 0;
  bool taken = false;
  if (p0_.sign == p1_.sign) {  // twice on the same side: halve the other part
    x = (p0_.x + (p0_.sign == p2_.sign ? p1_.x : p2_.x)) / 2;
    taken = true;
  } else {
    const TrialPoint& end = std::abs(p2_.f) < std::abs(p1_.f) ? p2_ : p1_;
    if (end.f != p0_.f) {
      x = (end.f * p0_.x - end.x * p0_.f) / (end.f - p0_.f);
      taken = p1_.x < x && x < p2_.x;
    }
  }
  // The new point replaces the end whose sign it shares, so that the ends keep opposite signs.
  TrialPoint& replaced = p0_.sign == p2_.sign ? p2_ : p1_;
  replaced.x = p0_.x;
  replaced.f = p0_.f;
  if (!taken) x = (p2_.x * p1_.f - p1_.x * p2_.f) / (p1_.f - p2_.f);
  // The secant method converges slowly on steep functions, so this bisects when the bracket hasn't halved.
  if (p2_.x - p1_.x > width / 2) x = p1_.x + (p2_.x - p1_.x) / 2;
  p0_.x = x;
  // Close to 0 a width relative to x is no useful measure, so the distance from p2 is compared
  // with TINY.
  if (std::abs(x) < TINY) {
    if (std::abs(x - p2_.x) <= TINY) state_ = State::Converged;
    return;
  }
  if (std::abs(p1_.x - p2_.x) <= std::abs(x) * NARROW) state_ = State::Converged;
  p1_.sign = p0_.sign;
}

}  // namespace karst
