#include "frontend/charts/categories.h"
#include "frontend/charts/field_charts.h"
#include "frontend/charts/point_charts.h"
#include "frontend/charts/round_charts.h"

namespace karst::charts {

const Mark* ChartPicture::markAt(QPointF position) const {
  for (auto mark = marks.rbegin(); mark != marks.rend(); ++mark)
    if (mark->box.contains(position) &&
        (mark->outline.isEmpty() || mark->outline.containsPoint(position, Qt::WindingFill)))
      return &*mark;
  return nullptr;
}

ChartPicture drawChart(const Chart& chart, QPainter& painter, QSizeF size) {
  ChartPicture picture;
  if (chart.series.empty()) return picture;
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  Canvas canvas(painter, size, picture);
  switch (chart.type) {
    case ChartType::Bar:
    case ChartType::Line:
    case ChartType::StackedBar:
      drawCategoryChart(canvas, chart);
      break;
    case ChartType::Histogram:
      drawHistogram(canvas, chart);
      break;
    case ChartType::Tornado:
      drawTornado(canvas, chart);
      break;
    case ChartType::Gantt:
      drawGantt(canvas, chart);
      break;
    case ChartType::Bubble:
    case ChartType::Curve:
    case ChartType::Scatter:
      drawPointChart(canvas, chart);
      break;
    case ChartType::NetworkArcs:
    case ChartType::NetworkNodes:
      drawNetwork(canvas, chart);
      break;
    case ChartType::SpaceTime:
      drawSpaceTime(canvas, chart);
      break;
    case ChartType::Pie:
      drawPie(canvas, chart);
      break;
    case ChartType::Radar:
      drawRadar(canvas, chart);
      break;
    case ChartType::Contour:
      drawContours(canvas, chart);
      break;
    case ChartType::Surface:
      drawSurface(canvas, chart);
      break;
  }
  painter.restore();
  return picture;
}

}  // namespace karst::charts
