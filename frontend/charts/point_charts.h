#pragma once

#include "frontend/charts/frame.h"

// Charts with numbers on both axes.

namespace karst::charts {

struct NumberPlot {
  QRectF area;
  Axis x, y;

  /// Infinite where a coordinate can't be drawn.
  QPointF at(double valueX, double valueY) const;
};
/// The plot for ranges that are known, with its background and header drawn; the area may be empty. Names
/// of places stand at 1, 2, 3 ... of the y axis, instead of numbers.
NumberPlot beginPlot(Canvas& canvas, const Chart& chart, const Range& x, const Range& y,
                     const QStringList* places = nullptr);
std::vector<QPointF> pointsOf(const NumberPlot& plot, const Series& series);
void endPlot(Canvas& canvas, const NumberPlot& plot);

void drawPointChart(Canvas& canvas, const Chart& chart);  ///< scatter, curve, bubble
void drawNetwork(Canvas& canvas, const Chart& chart);
void drawSpaceTime(Canvas& canvas, const Chart& chart);

}  // namespace karst::charts
