#pragma once

#include <optional>
#include <vector>

#include "numerics/interval.h"

namespace karst::nimba {

// A piecewise linear function of one value: straight between its edges, at each of which it has a value of
// its own.
class PiecewiseLinear {
 public:
  struct Piece {
    double slope = 0, offset = 0;

    double at(double x) const { return slope * x + offset; }
  };
  // A place where the function jumps up by `jump`, and its slope grows by `turn`.
  struct Corner {
    double at, jump, turn;
    bool isBehind;  // whether the place itself belongs to what comes behind
  };
  // What the function is from the left on, and its corners in that order. `holds` is where that is so.
  struct Course {
    Piece start;
    std::vector<Corner> corners;
    Interval holds;
  };

  PiecewiseLinear(double slope, double offset) : pieces_{{slope, offset}} {}

  void add(double factor, PiecewiseLinear other);
  // 1 from 0 on, else 0.
  static PiecewiseLinear sign(PiecewiseLinear a);
  // 1 at 0, else 0.
  static PiecewiseLinear zero(const PiecewiseLinear& a);
  static PiecewiseLinear choice(PiecewiseLinear truth, PiecewiseLinear yes, PiecewiseLinear no);
  static PiecewiseLinear largest(const PiecewiseLinear& a, const PiecewiseLinear& b);

  bool isStraight() const { return edges_.empty(); }
  Piece first() const { return pieces_[0]; }
  // Nothing where the function has a value at an edge that neither side leads to.
  std::optional<Course> courseIn(const Interval& x) const;

 private:
  void split(const std::vector<double>& edges);
  void splitAtRoots();

  std::vector<double> edges_;   // rising
  std::vector<Piece> pieces_;   // one more than edges
  std::vector<double> values_;  // at the edges
};

}  // namespace karst::nimba
