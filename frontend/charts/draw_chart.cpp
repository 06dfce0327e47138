/*
 * Hands a chart to the drawing function of its type, and finds the mark at a position in the
 * finished picture.
 */
#include "frontend/charts/categories.h"
#include "frontend/charts/field_charts.h"
#include "frontend/charts/point_charts.h"
#include "frontend/charts/round_charts.h"

namespace karst::charts {

const Mark* ChartPicture::markAt(QPointF position) const {
  // Later marks were drawn over earlier ones, so the search runs backwards.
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
  // Expanded from the same list as ChartType, so the type is the index.
  static constexpr decltype(&drawPie) painters[] = {
#define CHART_TYPE(name, keyword, shows, prepare, draw) draw,
#include "frontend/charts/chart_types.def"
  };
  painters[static_cast<int>(chart.type)](canvas, chart);
  painter.restore();
  return picture;
}

}  // namespace karst::charts
