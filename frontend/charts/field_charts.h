#pragma once

#include "frontend/charts/frame.h"

// Charts of heights over a plane.

namespace karst::charts {

void drawContours(Canvas& canvas, const Chart& chart);
void drawSurface(Canvas& canvas, const Chart& chart);

/// The heights that colours stand for: one for each value, or one for all between two ticks.
struct HeightColours {
  HeightColours(const Range& heights, double pixels, bool continuous);

  QColor at(double height) const;
  int bandOf(double height) const { return static_cast<int>(std::floor((height - range.low) / step)); }
  /// Numbers and title on one side of a strip that shows all colours.
  Axis axisAt(const QRectF& strip, Side side, const QString& title) const;
  void draw(Canvas& canvas, const QRectF& strip, const Axis& axis) const;

  Range range;  ///< of whole steps
  double step;
  bool continuous;
};

}  // namespace karst::charts
