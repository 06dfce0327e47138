#pragma once

#include "frontend/charts/frame.h"

// The axis of charts that have a value for each of several categories.

namespace karst::charts {

/// As many labels as the longer side of the picture has room for.
struct CategoryLabels {
  CategoryLabels(const Canvas& canvas, const Chart& chart, std::size_t categories, Side side);

  std::vector<Tick> ticks;
  double widest = 0;
  double angle = 0;   ///< slanted below the plot, unless all fit there as they are
  double margin = 0;  ///< that they need beside the plot
};

/// A place for each of `count` categories from start to end, in pixels; numbered when they have no labels.
Axis categoryAxis(Side side, const CategoryLabels& labels, std::size_t count, double start, double end);

void drawCategoryChart(Canvas& canvas, const Chart& chart);  ///< lines, bars, stacked bars
void drawHistogram(Canvas& canvas, const Chart& chart);
void drawTornado(Canvas& canvas, const Chart& chart);
void drawGantt(Canvas& canvas, const Chart& chart);

}  // namespace karst::charts
