/*
 * Draws heights over a plane as a picture of colours, with a strip beside it that tells what they
 * stand for. The points of the first series become a height field, which is sampled about once a
 * pixel and painted over the plot area before the axes are drawn. Drawable points also get marks,
 * so they can be found by position. The first series has to exist; drawChart returns early for a
 * chart without any.
 */
#include <QImage>
#include <algorithm>

#include "frontend/charts/field_charts.h"
#include "frontend/charts/height_field.h"

namespace karst::charts {

namespace {

/// A pixel for each sample. Without a continuous scale, lines part the bands of colours.
QImage pictureOf(const std::vector<double>& heights, int columns, int rows, const HeightColours& colours) {
  QImage image(columns, rows, QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  const auto at = [&](int column, int row) {
    return heights[static_cast<std::size_t>(row) * columns + column];
  };
  for (int row = 0; row < rows; ++row) {
    // Row 0 of the heights is the lowest, while an image begins at its top.
    QRgb* const line = reinterpret_cast<QRgb*>(image.scanLine(rows - 1 - row));
    for (int column = 0; column < columns; ++column) {
      const double height = at(column, row);
      if (std::isnan(height)) continue;
      const auto isBorder = [&](double other) {
        return !std::isnan(other) && colours.bandOf(other) != colours.bandOf(height);
      };
      // Looking only at the left and the lower neighbour draws a border once, on one of its sides,
      // instead of on both.
      const bool onLine = !colours.continuous && ((column > 0 && isBorder(at(column - 1, row))) ||
                                                  (row > 0 && isBorder(at(column, row - 1))));
      line[column] = onLine ? qRgb(64, 64, 64) : colours.at(height).rgb();
    }
  }
  return image;
}

}  // namespace

void drawContours(Canvas& canvas, const Chart& chart) {
  constexpr double roomForColours = 72, stripGap = 24, stripWidth = 14, mostSamples = 1600;
  const double top = drawHeader(canvas, chart, {});
  QRectF plot = plotBetween(canvas, MARGIN, top, MARGIN + roomForColours, MARGIN);
  if (plot.isEmpty()) return;

  const Series& points = chart.series[0];
  const HeightField field(points);
  const Range x = field.x.padded(0), y = field.y.padded(0);
  Axis up{
      Side::Left, {y, plot.bottom(), plot.top()}, numberTicks(y, plot.height(), TICK_SPACING), chart.yTitle};
  plot.setLeft(std::clamp(up.depth(), plot.left(), plot.right()));
  Axis along{Side::Bottom,
             {x, plot.left(), plot.right()},
             numberTicks(x, plot.width(), 1.5 * TICK_SPACING),
             chart.xTitle};
  // The picture would cover a grid, so dotted lines are drawn over it further down.
  along.grid = up.grid = false;
  const Axis axes[] = {along, up};
  drawPlotArea(canvas, chart, plot, axes);
  canvas.picture.x = along.scale;
  canvas.picture.y = up.scale;

  const HeightColours colours(field.z, plot.height(), chart.raised);
  // A plot larger than 1600 pixels is sampled more coarsely and the picture stretched to fit; a
  // tiny one still gets 2 samples each way.
  const int columns = static_cast<int>(std::clamp(plot.width(), 2.0, mostSamples));
  const int rows = static_cast<int>(std::clamp(plot.height(), 2.0, mostSamples));
  const std::vector<double> heights = field.sampled(columns, rows);
  canvas.painter.drawImage(plot, pictureOf(heights, columns, rows, colours));
  canvas.painter.setPen(QPen(QColor(0, 0, 0, 128), 1, Qt::DotLine));
  for (const Tick& tick : up.ticks) {
    const double height = up.scale.at(tick.value);
    canvas.painter.drawLine(QPointF(plot.left(), height), QPointF(plot.right(), height));
  }

  constexpr double spot = 6;
  // If the field yields no height anywhere, the points themselves have to show the colours.
  const bool pointsOnly = std::ranges::all_of(heights, [](double height) { return std::isnan(height); });
  for (std::size_t i = 0; i < points.x.size(); ++i) {
    if (!isDrawable(points.x[i]) || !isDrawable(points.y[i]) || !isDrawable(points.z[i])) continue;
    const QPointF centre(along.scale.at(points.x[i]), up.scale.at(points.y[i]));
    canvas.mark(QRectF(centre - QPointF(spot, spot) / 2, QSizeF(spot, spot)), 0, static_cast<int>(i));
    if (pointsOnly) canvas.symbol(centre, spot, colours.at(points.z[i]), chart.raised);
  }
  drawAxes(canvas, plot, axes);
  // Of the 72 pixels kept free beside the margin, gap and strip take 24 + 14, which leaves 34 for
  // the numbers and the title.
  const QRectF strip(plot.right() + stripGap, plot.top(), stripWidth, plot.height());
  colours.draw(canvas, strip, colours.axisAt(strip, Side::Right, points.name));
}

}  // namespace karst::charts
