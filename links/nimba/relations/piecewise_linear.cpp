/*
 * Combines piecewise linear functions of one variable and cuts them down to a range. Before two
 * functions meet, they are split at each other's breakpoints, which changes neither but makes
 * pieces and values of the same index belong together. Conditions become steps of 0 and 1 between
 * the roots of their argument, and then choose between the pieces of two other functions. Values
 * at breakpoints are carried apart from the pieces, since at a jump they may belong to either
 * side.
 */
#include "links/nimba/relations/piecewise_linear.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-13;

// A breakpoint that differs from a short decimal by rounding errors only becomes that: 3.3 / 1.1 is 3.
double settled(double x) {
  const double shown = std::round(x * 1e9) / 1e9;
  return std::abs(x - shown) <= 4e-15 * std::abs(x) ? shown : x;
}

// The piece's value at x, 0 where only rounding errors are left.
double settledAt(const PiecewiseLinear::Piece& piece, double x) {
  const double value = piece.at(x);
  return std::abs(value) <= ROUNDING * (std::abs(piece.slope * x) + std::abs(piece.offset)) ? 0 : value;
}

}  // namespace

// Merges two rising lists. An own breakpoint keeps its value; a new one gets that of the piece it
// falls into, which then stands on both sides of it. A breakpoint in both lists is kept once.
void PiecewiseLinear::split(const std::vector<double>& breakpoints) {
  PiecewiseLinear result(pieces_[0].slope, pieces_[0].offset);
  size_t i = 0, k = 0;
  while (i < breakpoints_.size() || k < breakpoints.size()) {
    const bool isOwn =
        k == breakpoints.size() || (i < breakpoints_.size() && breakpoints_[i] <= breakpoints[k]);
    const double at = isOwn ? breakpoints_[i] : breakpoints[k];
    result.breakpoints_.push_back(at);
    result.values_.push_back(isOwn ? values_[i] : settledAt(pieces_[i], at));
    if (k < breakpoints.size() && breakpoints[k] == at) ++k;
    i += isOwn;
    result.pieces_.push_back(pieces_[i]);
  }
  *this = std::move(result);
}

void PiecewiseLinear::splitAtRoots() {
  std::vector<double> roots;
  for (size_t i = 0; i < pieces_.size(); ++i) {
    if (pieces_[i].slope == 0) continue;
    // A root within rounding errors of a breakpoint is left out, as it would cut off a piece of no
    // real width.
    const double root = settled(-pieces_[i].offset / pieces_[i].slope), room = 4e-15 * std::abs(root);
    if ((i == 0 || root > breakpoints_[i - 1] + room) &&
        (i == breakpoints_.size() || root < breakpoints_[i] - room))
      roots.push_back(root);
  }
  split(roots);
  // A breakpoint that is a root itself may have a value of 1e-17 or so; `sign` would take its side
  // for real.
  for (size_t i = 0; i < breakpoints_.size(); ++i) {
    const double size = std::abs(pieces_[i].slope * breakpoints_[i]) + std::abs(pieces_[i].offset);
    if (std::abs(values_[i]) <= ROUNDING * size) values_[i] = 0;
  }
}

void PiecewiseLinear::add(double factor, PiecewiseLinear other) {
  // The order matters: the first split gives this function the breakpoints of both, the second
  // hands them all to `other`.
  split(other.breakpoints_);
  other.split(breakpoints_);
  const auto addTo = [factor](double& sum, double value) {
    const double size = std::abs(sum) + std::abs(factor * value);
    sum += factor * value;
    // What cancels becomes exactly 0, as `isStep` and `choice` compare with 0 without a tolerance.
    if (std::abs(sum) < 4e-15 * size) sum = 0;
  };
  for (size_t i = 0; i < pieces_.size(); ++i) {
    addTo(pieces_[i].slope, other.pieces_[i].slope);
    addTo(pieces_[i].offset, other.pieces_[i].offset);
  }
  for (size_t i = 0; i < values_.size(); ++i) addTo(values_[i], other.values_[i]);
}

PiecewiseLinear PiecewiseLinear::sign(PiecewiseLinear a) {
  a.splitAtRoots();
  for (size_t i = 0; i < a.pieces_.size(); ++i) {
    // There are no roots between breakpoints, so the sign at one point holds for the whole piece.
    const double from = i > 0                       ? a.breakpoints_[i - 1]
                        : i < a.breakpoints_.size() ? a.breakpoints_[i] - 1
                                                    : 0,
                 to = i < a.breakpoints_.size() ? a.breakpoints_[i] : from + 1;
    // Taken in the middle of the piece. An outer piece is given a width of 1: beyond a last
    // breakpoint at 5, the point is 5.5.
    a.pieces_[i] = {0, a.pieces_[i].at(from + (to - from) / 2) >= 0 ? 1.0 : 0.0};
  }
  for (double& value : a.values_) value = value >= 0;
  return a;
}

// Above 0, the two signs give 1 + 0 - 1 = 0; at 0, they give 1 + 1 - 1 = 1.
PiecewiseLinear PiecewiseLinear::zero(const PiecewiseLinear& a) {
  PiecewiseLinear minus(0, 0);
  minus.add(-1, a);
  PiecewiseLinear result = sign(a);
  result.add(1, sign(minus));
  result.add(-1, {0, 1});
  return result;
}

PiecewiseLinear PiecewiseLinear::choice(PiecewiseLinear truth, PiecewiseLinear yes, PiecewiseLinear no) {
  // Passes the breakpoints around until all three have the same: `no` is the first with the full
  // list, and the other two take it from there.
  yes.split(truth.breakpoints_);
  no.split(yes.breakpoints_);
  yes.split(no.breakpoints_);
  truth.split(no.breakpoints_);
  for (size_t i = 0; i < truth.pieces_.size(); ++i)
    if (truth.pieces_[i].offset == 0) yes.pieces_[i] = no.pieces_[i];
  for (size_t i = 0; i < truth.values_.size(); ++i)
    if (truth.values_[i] == 0) yes.values_[i] = no.values_[i];
  return yes;
}

PiecewiseLinear PiecewiseLinear::largest(const PiecewiseLinear& a, const PiecewiseLinear& b) {
  PiecewiseLinear difference = a;
  difference.add(-1, b);
  return choice(sign(std::move(difference)), a, b);
}

bool PiecewiseLinear::isStep() const {
  return std::ranges::all_of(pieces_, [](const Piece& piece) { return piece.slope == 0; });
}

std::optional<PiecewiseLinear::Restriction> PiecewiseLinear::restrictedTo(const Interval& x) const {
  size_t first = 0, end = breakpoints_.size();
  while (first < end && breakpoints_[first] < x.low) ++first;
  while (end > first && breakpoints_[end - 1] > x.high) --end;
  std::vector<Piece> pieces(pieces_.begin() + static_cast<long>(first),
                            pieces_.begin() + static_cast<long>(end) + 1);
  // At a breakpoint that ends the range, the piece beyond it goes through the breakpoint's own value.
  const auto pieceThrough = [&](size_t i, double slope) {
    return Piece{slope, values_[i] - slope * breakpoints_[i]};
  };
  const bool beginsAtBreakpoint = first < end && breakpoints_[first] == x.low,
             endsAtBreakpoint = first < end && breakpoints_[end - 1] == x.high;
  // If the range begins at 2, where the function jumps, what lies left of 2 doesn't count. The
  // piece there becomes a parallel of the next one through the value at 2, so a jump remains only
  // if that value isn't on the next piece.
  if (beginsAtBreakpoint) pieces.front() = pieceThrough(first, pieces[1].slope);
  if (endsAtBreakpoint) pieces.back() = pieceThrough(end - 1, pieces[pieces.size() - 2].slope);

  Restriction restriction{pieces[0], {}, {}};
  if (first > 0) restriction.holds.low = breakpoints_[first - 1];
  if (end < breakpoints_.size()) restriction.holds.high = breakpoints_[end];
  // A replaced piece differs from the function beyond its breakpoint, so the result holds no
  // further than the range.
  if (beginsAtBreakpoint) restriction.holds.low = x.low;
  if (endsAtBreakpoint) restriction.holds.high = x.high;
  for (size_t i = first; i < end; ++i) {
    const Piece &left = pieces[i - first], &right = pieces[i - first + 1];
    const double at = breakpoints_[i], here = values_[i], before = left.at(at), behind = right.at(at);
    const double rounding = 1e-9 * std::max({1.0, std::abs(before), std::abs(behind)});
    const bool jumps = std::abs(behind - before) > rounding, isBehind = std::abs(here - behind) <= rounding;
    // A value between both sides of a jump can't be expressed by isBehind.
    if (!isBehind && std::abs(here - before) > rounding) return {};
    const double turn = right.slope - left.slope;
    const bool turns = std::abs(turn) > NEGLIGIBLE * scaleOf(left.slope);
    if (jumps || turns)
      restriction.breakpoints.push_back({at, jumps ? behind - before : 0, turns ? turn : 0, isBehind});
  }
  return restriction;
}

}  // namespace karst::nimba
