/*
 * Draws each series as a closed area around a centre, with the category as the angle and the value
 * as the distance. One scale, from the low end of the range at the centre to the high end at the
 * rim, serves rings, areas and numbers alike. Rings, spokes and category labels are drawn first,
 * then the translucent areas, and the numbers of the rings and the legend on top. The number of
 * spokes comes from the first series, so there must be one, and the others need at least as many
 * values.
 */
#include <algorithm>
#include <numbers>

#include "frontend/charts/round_charts.h"

namespace karst::charts {

namespace {

void drawVerticalLegend(Canvas& canvas, const Chart& chart, QPointF topRight) {
  const std::vector<LegendKey> keys = seriesKeys(chart);
  if (keys.empty()) return;
  double widest = 0;
  for (const LegendKey& key : keys) widest = std::max(widest, sizeOf(key.name, Font::Legend).width());
  // The widest name gets 20 pixels more for the rest of its row, but the legend never takes over a
  // quarter of the canvas.
  const double width = std::min(widest + 20, canvas.size.width() / 4);
  const Legend legend(keys, {topRight.x() - width, topRight.y(), width, canvas.size.height() / 2},
                      Font::Legend);
  if (chart.raised) {
    // The box reaches a little beyond the legend and has to be painted before it, or it would
    // cover the names.
    const QRectF box = legend.box.adjusted(-6, -4, 6, 4);
    QLinearGradient metal(box.topLeft(), box.bottomLeft());
    metal.setColorAt(0, QColor(0xf4f4f4));
    metal.setColorAt(0.5, QColor(0xdddddd));
    metal.setColorAt(1, QColor(0xececec));
    canvas.painter.setPen(QPen(QColor(0xa0a0a0), 1));
    canvas.painter.setBrush(metal);
    canvas.painter.drawRect(box);
  }
  legend.draw(canvas);
}

}  // namespace

void drawRadar(Canvas& canvas, const Chart& chart) {
  constexpr double lineWidth = 3, ringSpacing = 30, labelGap = 6, pointSize = 0;
  const double width = canvas.size.width(), height = canvas.size.height();
  drawBackground(canvas, chart);
  // A canvas of 600 by 400 gives a room of 185 and a radius of 138; the quarter left over is for
  // the category labels. The lower bound of 20 keeps the radius positive on tiny canvases.
  const double room = std::max(std::min(std::floor(width / 2), std::floor(height / 2)) - 15, 20.0);
  const double radius = std::floor(3 * room / 4);
  const QPointF centre(std::floor(width / 2), std::floor(height / 2) + 15);

  Range values;
  for (const Series& series : chart.series) values.take(series.y);
  // Zero joins the range, so positive values alone don't push its low end above zero.
  values.take(0.0);
  const Scale scale{roundRange(values, radius, ringSpacing), 0, radius};
  const std::size_t spokes = chart.series[0].y.size();
  const double pixelsBetween = 2 * std::numbers::pi * radius / static_cast<double>(spokes);
  const auto at = [&](double spoke, double distance) {
    // The radius cancels out, leaving a share of the full circle. Spoke 0 points straight up and
    // the others follow clockwise, as pixels count downwards.
    const double angle = spoke * pixelsBetween / radius;
    return centre + QPointF(std::sin(angle), -std::cos(angle)) * distance;
  };

  QPainter& painter = canvas.painter;
  painter.setPen(QPen(Qt::black, 1));
  painter.setBrush(Qt::white);
  painter.drawEllipse(centre, radius, radius);
  painter.setPen(QPen(QColor(0xc0c0c0), 1));
  painter.setBrush(Qt::NoBrush);
  const std::vector<Tick> rings = numberTicks(scale.range, radius, ringSpacing);
  // A ring within a pixel of the rim is left out, because the black circle is already there.
  for (const Tick& ring : rings)
    if (scale.at(ring.value) < radius - 1)
      painter.drawEllipse(centre, scale.at(ring.value), scale.at(ring.value));
  const double rowHeight = sizeOf("X", Font::Label).height();
  // Counts the spokes that pass within one row of text at the rim. With rows of 14 pixels, a
  // radius of 138 and 360 spokes it is 5.8, so every sixth spoke is drawn and labelled.
  const double spokesInRow = rowHeight * static_cast<double>(spokes) / (2 * std::numbers::pi * radius);
  const std::size_t every = std::max<std::size_t>(static_cast<std::size_t>(std::ceil(spokesInRow)), 1);
  for (std::size_t i = 0; i < spokes; i += every) {
    const double spoke = static_cast<double>(i);
    painter.drawLine(centre, at(spoke, radius));
    const QPointF end = at(spoke, radius + labelGap), away = end - centre;
    // Labels near the vertical are centred above or below their spoke; the others start or end at
    // it and get the room up to the canvas edge.
    const bool isAbove = std::abs(away.x()) < radius / 20;
    const Qt::Alignment side = isAbove ? Qt::AlignHCenter | (away.y() < 0 ? Qt::AlignBottom : Qt::AlignTop)
                               : away.x() > 0 ? Qt::AlignLeft | Qt::AlignVCenter
                                              : Qt::AlignRight | Qt::AlignVCenter;
    const double space = isAbove ? width : away.x() > 0 ? width - end.x() : end.x();
    canvas.textIfRoom(end, side,
                      fitted(chart.categories.value(static_cast<qsizetype>(i)), Font::Label, space - 4),
                      Font::Label);
  }

  canvas.picture.plot = {centre - QPointF(radius, radius), QSizeF(2 * radius, 2 * radius)};
  canvas.picture.y = scale;
  for (std::size_t s = 0; s < chart.series.size(); ++s) {
    // Along the rim and away from the centre: there the spokes that share a pixel can be told.
    std::vector<QPointF> points, unrolled;
    for (std::size_t i = 0; i < spokes; ++i) {
      // A value that can't be drawn is put at the centre, which keeps the outline closed and the
      // spokes in step.
      const double value = chart.series[s].y[i], distance = isDrawable(value) ? scale.at(value) : 0;
      points.push_back(at(static_cast<double>(i), distance));
      unrolled.emplace_back(static_cast<double>(i) * pixelsBetween, distance);
    }
    const QColor colour = lineColour(static_cast<int>(s));
    QPolygonF area;
    // Dividing by pixelsBetween gives back the spoke number, so the points that remain are folded
    // onto the circle again. The symbols below still get the full list.
    for (const QPointF point : visiblePart(unrolled)) area.append(at(point.x() / pixelsBetween, point.y()));
    QColor fill = colour;
    fill.setAlphaF(0.5F);
    painter.setBrush(fill);
    painter.setPen(QPen(colour, lineWidth, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolygon(area);
    canvas.symbols(static_cast<int>(s), points, pointSize, colour, chart.raised);
  }
  // Numbers follow the areas, which would otherwise tint them. The centre and the rim get none.
  for (const Tick& ring : rings)
    if (ring.value != scale.range.low && scale.at(ring.value) < radius)
      canvas.text(centre - QPointF(3, scale.at(ring.value)), Qt::AlignRight | Qt::AlignVCenter, ring.label,
                  Font::OverData);
  drawVerticalLegend(canvas, chart, {std::floor(width * 0.9), std::floor(height * 0.1)});
}

}  // namespace karst::charts
