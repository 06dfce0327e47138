#pragma once

#include <QString>
#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <vector>

// Numbers along an axis.

namespace karst::charts {

/// Whether a value can be drawn: the engine marks unknown ones by sizes beyond this.
inline bool isDrawable(double value) {
  return std::abs(value) < 1e200;
}

struct Range {
  double low = std::numeric_limits<double>::infinity();
  double high = -std::numeric_limits<double>::infinity();

  void take(double value) {
    if (!isDrawable(value)) return;
    low = std::min(low, value);
    high = std::max(high, value);
  }
  void take(std::span<const double> values) {
    for (const double value : values) take(value);
  }
  double size() const { return high - low; }
  /// Wider by a share of its size at both ends; a single value gets room around it, nothing becomes 0 to 1.
  Range padded(double share) const;
};

/// Where the numbers of a range lie on a line of pixels.
struct Scale {
  Range range;
  double start = 0, end = 1;

  double at(double value) const { return start + (value - range.low) / range.size() * (end - start); }
  double valueAt(double pixel) const { return range.low + (pixel - start) / (end - start) * range.size(); }
};

struct Tick {
  double value;
  QString label;
  bool strong = false;
};

double roundStep(double atLeast);  ///< 1, 2 or 5 times a power of ten
/// The range of whole steps around all values, for ticks about so many pixels apart.
Range roundRange(const Range& values, double pixels, double spacing);
std::vector<Tick> numberTicks(const Range& range, double pixels, double spacing);
/// Up to so many significant digits, without an exponent while the number stays short.
QString numberText(double value, int digits = 7);

}  // namespace karst::charts
