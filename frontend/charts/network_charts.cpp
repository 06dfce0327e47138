/*
 * Draws arcs between points, as networks with named nodes or as movements over time. Both kinds
 * gather the ranges, open the plot with beginPlot(), draw the arcs, then the symbols over them,
 * and finish with endPlot(); an empty plot area ends them early. Names of nodes come after the
 * symbols, because they look for room that arrow heads and nodes have reserved through keepFree().
 */
#include <QLineF>
#include <algorithm>
#include <set>

#include "frontend/charts/point_charts.h"

// Charts of arcs: networks between nodes, and movements between places over time.

namespace karst::charts {

namespace {

constexpr double MARGIN_SHARE = 1.0 / 18;

/// Of nodes and of arrow heads: it grows with the picture.
double symbolSize(const Canvas& canvas) {
  // A picture of 800 by 600 gives 480000 / 40000 = 12.
  return std::clamp(std::floor(canvas.size.width() * canvas.size.height() / 40000), 3.0, 20.0);
}

void drawArrow(Canvas& canvas, QPointF from, QPointF to, double head) {
  QPainter& painter = canvas.painter;
  const QPointF way = to - from;
  const double length = std::hypot(way.x(), way.y());
  if (length == 0) return;
  // This is the direction and the same turned by a quarter, so half a head to either side of the
  // neck gives the two rear corners. The neck stays at the start when an arrow is shorter than its
  // head.
  const QPointF along = way / length, across(-along.y(), along.x());
  const QPointF neck = to - along * std::min(head, length);
  painter.drawLine(from, neck);
  const QPen pen = painter.pen();
  // The head is filled without an outline; the pen is put back afterwards, as drawArcs() may draw
  // a second arrow with it.
  painter.setPen(Qt::NoPen);
  const QPolygonF triangle{to, neck + across * head / 2, neck - across * head / 2};
  painter.drawPolygon(triangle);
  canvas.keepFree(triangle.boundingRect());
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
      // With a length of 100 and a distance of 6 this is 0.06 of the way, so the tip stops 6
      // pixels before the centre. Ends that are nearer than the distance get no arrow, which would
      // point backwards.
      const QPointF back = (to - from) * (distance / length);
      drawArrow(canvas, from, to - back, head);
      if (arc.heads == ArrowHeads::AtBoth) drawArrow(canvas, to, from + back, head);
    }
  }
}

bool crosses(const QLineF& line, const QRectF& box) {
  if (box.contains(line.p1()) || box.contains(line.p2())) return true;
  // A line that passes right through a rectangle cuts at least one of its diagonals, so two tests
  // do for four edges.
  for (const QLineF& diagonal :
       {QLineF(box.topLeft(), box.bottomRight()), QLineF(box.topRight(), box.bottomLeft())})
    if (line.intersects(diagonal, nullptr) == QLineF::BoundedIntersection) return true;
  return false;
}

/// Where it covers nothing, and no arc if that can be had.
void drawNodeName(Canvas& canvas, QPointF node, double radius, const QString& name, const QRectF& area,
                  std::span<const QLineF> arcs) {
  constexpr double gap = 2;
  const struct {
    int x, y;
    Qt::Alignment alignment;
  } sides[] = {{0, -1, Qt::AlignHCenter | Qt::AlignBottom}, {0, 1, Qt::AlignHCenter | Qt::AlignTop},
               {1, 0, Qt::AlignLeft | Qt::AlignVCenter},    {-1, 0, Qt::AlignRight | Qt::AlignVCenter},
               {1, -1, Qt::AlignLeft | Qt::AlignBottom},    {-1, -1, Qt::AlignRight | Qt::AlignBottom},
               {1, 1, Qt::AlignLeft | Qt::AlignTop},        {-1, 1, Qt::AlignRight | Qt::AlignTop}};
  // The eight sides are tried in the order of the table, first for a spot clear of arcs and then
  // for one that arcs may cross. A name that fits neither way is not drawn.
  for (const bool mayCross : {false, true})
    for (const auto& side : sides) {
      const QPointF anchor = node + QPointF(side.x, side.y) * (radius + (side.x != 0 ? gap : 0));
      const QRectF box = boxOf(name, Font::OverData, side.alignment).translated(anchor);
      if (!area.contains(box) || !canvas.hasRoomFor(box)) continue;
      if (!mayCross && std::ranges::any_of(arcs, [&](const QLineF& arc) { return crosses(arc, box); }))
        continue;
      return canvas.text(anchor, side.alignment, name, Font::OverData);
    }
}

}  // namespace

void drawNetwork(Canvas& canvas, const Chart& chart) {
  Range x, y;
  for (const Series& series : chart.series) {
    x.take(series.x);
    y.take(series.y);
  }
  const NumberPlot plot = beginPlot(canvas, chart, x.padded(MARGIN_SHARE), y.padded(MARGIN_SHARE));
  if (plot.area.isEmpty()) return;

  const double size = symbolSize(canvas);
  // Arrows stop half a symbol before the centre, at the rim of the node that is drawn next.
  for (std::size_t s = 0; s < chart.series.size(); ++s)
    drawArcs(canvas, plot, chart.series[s], lineColour(static_cast<int>(s)), size / 2);
  for (std::size_t s = 0; s < chart.series.size(); ++s)
    canvas.symbols(static_cast<int>(s), pointsOf(plot, chart.series[s]), size,
                   lineColour(static_cast<int>(s)), chart.raised);
  std::vector<QLineF> arcs;
  // Places in pixels, so nodes of several series at one spot count once.
  std::set<std::pair<double, double>> nodes;
  for (const Series& series : chart.series) {
    for (const Arc& arc : series.arcs)
      arcs.emplace_back(plot.at(arc.fromX, arc.fromY), plot.at(arc.toX, arc.toY));
    for (const QPointF node : pointsOf(plot, series))
      if (std::isfinite(node.x())) nodes.emplace(node.x(), node.y());
  }
  constexpr std::size_t crowd = 300;  // in which hardly a name finds room, however long one looks for it
  const bool isCrowd = std::max(arcs.size(), nodes.size()) > crowd;
  // The nodes are reserved before the first name is placed, or an early name could cover a later
  // node.
  const QPointF half(size / 2, size / 2);
  for (const auto& [x, y] : nodes)
    if (!isCrowd) canvas.keepFree({QPointF(x, y) - half, QPointF(x, y) + half});
  // Beyond the right and the upper edge of the plot nothing else stands.
  const QRectF area = plot.area.adjusted(0, -size, MARGIN, 0);
  for (const Series& series : chart.series) {
    const std::vector<QPointF> points = pointsOf(plot, series);
    for (qsizetype i = 0; i < series.labels.size(); ++i) {
      // Labels go by the index of their points, so there may be no more labels than points. Once a
      // place has had its name, erase() returns 0; an empty label is skipped before that and
      // leaves the place to a later one.
      const QPointF node = points[i];
      // Where several arcs meet, their ends have one name.
      if (series.labels[i].isEmpty() || !nodes.erase({node.x(), node.y()})) continue;
      if (isCrowd)
        canvas.textIfRoom(node - QPointF(0, size / 2), Qt::AlignHCenter | Qt::AlignBottom, series.labels[i],
                          Font::OverData);
      else
        drawNodeName(canvas, node, size / 2, series.labels[i], area, arcs);
    }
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
  // The margin is a whole number of places and at least one: places 1 to 5 give 0 to 6, places 1
  // to 41 give -1 to 43.
  const double free = std::max(std::floor(y.size() * MARGIN_SHARE), 1.0);
  const Range places = y.low > y.high ? Range{0, 1} : Range{y.low - free, y.high + free};
  const NumberPlot plot = beginPlot(canvas, chart, x.padded(MARGIN_SHARE), places, &chart.yLabels);
  if (plot.area.isEmpty()) return;
  for (std::size_t s = 0; s < chart.series.size(); ++s) {
    const QColor colour = lineColour(static_cast<int>(s));
    // With symbols of size 0 there is no rim to stop at, so arrows end in the point itself.
    drawArcs(canvas, plot, chart.series[s], colour, 0);
    canvas.symbols(static_cast<int>(s), pointsOf(plot, chart.series[s]), noSymbol, colour, chart.raised);
  }
  endPlot(canvas, plot);
}

}  // namespace karst::charts
