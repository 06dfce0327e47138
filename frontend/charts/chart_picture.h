#pragma once

#include <QPainter>

#include "frontend/charts/axis.h"
#include "frontend/charts/chart.h"

// From data to picture:
//
//   const Chart chart = prepareChart(data);
//   const ChartPicture picture = drawChart(chart, painter, size);
//   if (const Mark* mark = picture.markAt(mouse)) show(tooltipOf(chart, *mark));

namespace karst::charts {

/// Where a value has been drawn.
struct Mark {
  QRectF box;
  int series, point;       ///< where the chart keeps its value
  QPolygonF outline = {};  ///< when the box is larger than what is seen
};

struct PlacedText {
  QString text;
  QPolygonF box;
};

struct ChartPicture {
  QRectF plot;
  Scale x, y;  ///< of charts with two axes
  std::vector<Mark> marks;
  std::vector<PlacedText> texts;

  const Mark* markAt(QPointF position) const;  ///< the topmost one; null: there is none
};

/// Draws on any painter, with its origin as the upper left corner; sizes are pixels of a screen, so scale the
/// painter for paper. Draws nothing for a chart that has an error and no series.
ChartPicture drawChart(const Chart& chart, QPainter& painter, QSizeF size);

QString tooltipOf(const Chart& chart, const Mark& mark);

}  // namespace karst::charts
