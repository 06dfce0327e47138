#include <algorithm>

#include "frontend/charts/point_charts.h"

// Charts of arcs: networks between nodes, and movements between places over time.

namespace karst::charts {

namespace {

constexpr double marginShare = 1.0 / 18;

/// Of nodes and of arrow heads: it grows with the picture.
double symbolSize(const Canvas& canvas) {
  return std::clamp(std::floor(canvas.size.width() * canvas.size.height() / 40000), 3.0, 20.0);
}

void drawArrow(QPainter& painter, QPointF from, QPointF to, double head) {
  const QPointF way = to - from;
  const double length = std::hypot(way.x(), way.y());
  if (length == 0) return;
  const QPointF along = way / length, across(-along.y(), along.x());
  const QPointF neck = to - along * std::min(head, length);
  painter.drawLine(from, neck);
  const QPen pen = painter.pen();
  painter.setPen(Qt::NoPen);
  painter.drawPolygon(QPolygonF{to, neck + across * head / 2, neck - across * head / 2});
  painter.setPen(pen);
}

/// Arrows end so many pixels before the centre of what they point at.
void drawArcs(Canvas& canvas, const NumberPlot& plot, const Series& series, const QColor& colour,
              double distance) {
  constexpr double lineWidth = 3, arrowWidth = 2, smallestHead = 8;
  const double head = std::max(symbolSize(canvas), smallestHead);
  QPainter& painter = canvas.painter;
  painter.setBrush(colour);
  for (const Arc& arc : series.arcs) {
    const QPointF from = plot.at(arc.fromX, arc.fromY), to = plot.at(arc.toX, arc.toY);
    const double length = std::hypot(to.x() - from.x(), to.y() - from.y());
    if (!std::isfinite(length)) continue;
    const bool isPlain = arc.heads == ArrowHeads::None;
    painter.setPen(QPen(colour, isPlain ? lineWidth : arrowWidth, Qt::SolidLine, Qt::FlatCap));
    if (isPlain) {
      painter.drawLine(from, to);
    } else if (length > distance) {
      const QPointF back = (to - from) * (distance / length);
      drawArrow(painter, from, to - back, head);
      if (arc.heads == ArrowHeads::AtBoth) drawArrow(painter, to, from + back, head);
    }
  }
}

}  // namespace

void drawNetwork(Canvas& canvas, const Chart& chart) {
  Range x, y;
  for (const Series& series : chart.series) {
    x.take(series.x);
    y.take(series.y);
  }
  const NumberPlot plot = beginPlot(canvas, chart, x.padded(marginShare), y.padded(marginShare));
  if (plot.area.isEmpty()) return;

  const double size = symbolSize(canvas);
  for (std::size_t s = 0; s < chart.series.size(); ++s)
    drawArcs(canvas, plot, chart.series[s], seriesColour(static_cast<int>(s)), size / 2);
  for (std::size_t s = 0; s < chart.series.size(); ++s)
    canvas.symbols(static_cast<int>(s), pointsOf(plot, chart.series[s]), size,
                   seriesColour(static_cast<int>(s)), chart.raised);
  for (const Series& series : chart.series) {
    const std::vector<QPointF> points = pointsOf(plot, series);
    for (qsizetype i = 0; i < series.labels.size(); ++i)
      if (!series.labels[i].isEmpty() && std::isfinite(points[i].x()))
        canvas.textIfRoom(points[i] - QPointF(0, size / 2), Qt::AlignHCenter | Qt::AlignBottom,
                          series.labels[i], Font::OverData);
  }
  endPlot(canvas, plot);
}

/// Places have whole numbers from 1 on; their names stand at the y axis.
void drawSpaceTime(Canvas& canvas, const Chart& chart) {
  constexpr double noSymbol = 0;
  Range x, y;
  for (const Series& series : chart.series) {
    x.take(series.x);
    y.take(series.y);
  }
  const double free = std::max(std::floor(y.size() * marginShare), 1.0);
  const Range places = y.low > y.high ? Range{0, 1} : Range{y.low - free, y.high + free};
  const NumberPlot plot = beginPlot(canvas, chart, x.padded(marginShare), places, &chart.yLabels);
  if (plot.area.isEmpty()) return;
  for (std::size_t s = 0; s < chart.series.size(); ++s) {
    const QColor colour = seriesColour(static_cast<int>(s));
    drawArcs(canvas, plot, chart.series[s], colour, 0);
    canvas.symbols(static_cast<int>(s), pointsOf(plot, chart.series[s]), noSymbol, colour, chart.raised);
  }
  endPlot(canvas, plot);
}

}  // namespace karst::charts
