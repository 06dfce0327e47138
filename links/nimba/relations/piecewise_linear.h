#pragma once

#include <optional>
#include <vector>

#include "numerics/interval.h"

namespace karst::nimba {

// A piecewise linear function of one variable. It may jump at its breakpoints, and has a value of its own at
// each.
class PiecewiseLinear {
 public:
  struct Piece {
    double slope = 0, offset = 0;

    double at(double x) const { return slope * x + offset; }
  };
  // A breakpoint at which the function jumps up by `jump`, and its slope grows by `turn`.
  struct Breakpoint {
    double at, jump, turn;
    bool isBehind;  // whether the breakpoint itself belongs to the piece on its right
  };
  // The first piece from the left, and the breakpoints from there on. `holds` is the range in which that is
  // right.
  struct Restriction {
    Piece start;
    std::vector<Breakpoint> breakpoints;
    Interval holds;
  };

  PiecewiseLinear(double slope, double offset) : pieces_{{slope, offset}} {}

  void add(double factor, PiecewiseLinear other);
  // 1 where a >= 0, else 0.
  static PiecewiseLinear sign(PiecewiseLinear a);
  // 1 where a = 0, else 0.
  static PiecewiseLinear zero(const PiecewiseLinear& a);
  static PiecewiseLinear choice(PiecewiseLinear truth, PiecewiseLinear yes, PiecewiseLinear no);
  static PiecewiseLinear largest(const PiecewiseLinear& a, const PiecewiseLinear& b);

  bool isStraight() const { return breakpoints_.empty(); }
  // Whether it is constant between its breakpoints.
  bool isStep() const;
  Piece first() const { return pieces_[0]; }
  // Nothing where the value at a breakpoint belongs to neither side.
  std::optional<Restriction> restrictedTo(const Interval& x) const;

 private:
  void split(const std::vector<double>& breakpoints);
  void splitAtRoots();

  std::vector<double> breakpoints_;  // rising
  std::vector<Piece> pieces_;        // one more than breakpoints
  std::vector<double> values_;       // at the breakpoints
};

}  // namespace karst::nimba
