/*
 * Lays out plots with a numeric x axis and draws scatter, curve and bubble charts in them.
 * beginPlot fixes the area and both scales, the data are drawn through NumberPlot::at, and endPlot
 * adds the axes last, over the data. A caller has to check the area after beginPlot, since an
 * empty one comes without scales in the picture. Bubbles go through an extra pass that finds the
 * hidden ones before anything is painted.
 */
#include "frontend/charts/point_charts.h"

#include <algorithm>

namespace karst::charts {

// If one coordinate can't be drawn, both become NaN, so that testing x alone is enough in
// drawBubbles.
QPointF NumberPlot::at(double valueX, double valueY) const {
  if (!isDrawable(valueX) || !isDrawable(valueY)) return {NAN, NAN};
  return {x.scale.at(valueX), y.scale.at(valueY)};
}

std::vector<QPointF> pointsOf(const NumberPlot& plot, const Series& series) {
  std::vector<QPointF> points;
  points.reserve(series.x.size());
  // Points that can't be drawn stay in the list as NaN, so an index here is also the index in the
  // series. y must be at least as long as x.
  for (std::size_t i = 0; i < series.x.size(); ++i) points.push_back(plot.at(series.x[i], series.y[i]));
  return points;
}

NumberPlot beginPlot(Canvas& canvas, const Chart& chart, const Range& x, const Range& y,
                     const QStringList* places) {
  // The layout is circular: tick labels decide the margins, and margins decide the ticks. So the x
  // axis is worked out once for a provisional area to learn its depth, then the y axis for the
  // final height, and then the x axis again for the final width.
  const double top = drawHeader(canvas, chart, seriesKeys(chart));
  const double left = MARGIN + (places ? widestOf(*places, Font::Label) : 0);
  const auto axisX = [&](const QRectF& area) {
    Axis axis{Side::Bottom,
              {x, area.left(), area.right()},
              numberTicks(x, area.width(), TICK_SPACING),
              chart.xTitle};
    double widest = 0;
    for (const Tick& tick : axis.ticks) widest = std::max(widest, sizeOf(tick.label, Font::Label).width());
    // The room for a label is the distance in pixels between the first two ticks; a lone tick has
    // the whole width.
    const double apart = axis.ticks.size() < 2
                             ? area.width()
                             : axis.scale.at(axis.ticks[1].value) - axis.scale.at(axis.ticks[0].value);
    if (widest + LABEL_GAP > apart) axis.angle = SLANTED;
    return axis;
  };
  NumberPlot plot;
  plot.area = plotBetween(canvas, left, top, MARGIN, MARGIN);
  // The header is already drawn at this point, but the axes are still unset.
  if (plot.area.isEmpty()) return plot;
  plot.area = plotBetween(canvas, left, top, MARGIN, std::max(MARGIN, axisX(plot.area).depth()));
  // From bottom to top, because pixels count downwards while values grow upwards.
  plot.y = {Side::Left, {y, plot.area.bottom(), plot.area.top()}, {}, chart.yTitle};
  if (!places) plot.y.ticks = numberTicks(y, plot.area.height(), TICK_SPACING);
  // The place with index i stands at i + 1; those outside the range get no tick.
  for (qsizetype i = 0; places && i < places->size(); ++i)
    if (i + 1 >= y.low && i + 1 <= y.high)
      plot.y.ticks.push_back({static_cast<double>(i + 1), places->at(i)});
  // The axis may take more room than was reserved on the left, but not less. Where it would take
  // the whole width, the area becomes empty, which is tested again below.
  plot.area.setLeft(std::clamp(plot.y.depth(), plot.area.left(), plot.area.right()));
  plot.x = axisX(plot.area);
  if (plot.area.isEmpty()) return plot;

  const Axis axes[] = {plot.x, plot.y};
  drawPlotArea(canvas, chart, plot.area, axes);
  canvas.picture.x = plot.x.scale;
  canvas.picture.y = plot.y.scale;
  return plot;
}

void endPlot(Canvas& canvas, const NumberPlot& plot) {
  const Axis axes[] = {plot.x, plot.y};
  drawAxes(canvas, plot.area, axes);
}

namespace {

constexpr double DOT = 4;

/// Pixels for each unit of size: the largest bubble takes a fixed share of the picture.
double bubbleScale(const Canvas& canvas, const Chart& chart) {
  double largest = 0;
  for (const Series& series : chart.series) {
    if (series.z.empty()) return 1;
    for (const double z : series.z)
      if (isDrawable(z)) largest = std::max(largest, z);
  }
  if (largest <= 0) return 1;
  // The root is the radius in pixels of the largest bubble, and half of largest is its radius in
  // units. For 600 by 400 pixels and a largest size of 10, that is 43.7 / 5 = 8.74 pixels a unit,
  // a diameter of 87. Diameters, not areas, grow in step with the values.
  return std::sqrt(0.05 * canvas.size.width() * canvas.size.height() / 6.2832) / (0.5 * largest);
}

struct Bubble {
  QPointF centre;
  double diameter;
  int series, point;
};

/// Which cells of a picture are covered by circles that lie further up.
class Cover {
 public:
  // One more column and row than whole cells fit, for the remainder at the right and lower edges:
  // 600 by 400 pixels give 151 by 101 cells.
  explicit Cover(QSizeF size)
      : columns_(static_cast<int>(size.width() / CELL) + 1),
        rows_(static_cast<int>(size.height() / CELL) + 1),
        covered_(static_cast<std::size_t>(columns_) * rows_) {}

  /// Whether something of the circle is seen; from then on it covers what lies below.
  bool add(QPointF centre, double radius) {
    // Circles may reach beyond the picture; their cells are limited to the grid so that place
    // stays a valid index.
    const auto inside = [](double at, int end) {
      return std::clamp(static_cast<int>(at / CELL), 0, end - 1);
    };
    // Circles this small count as seen without a test, as the cells are too coarse to judge them.
    bool seen = radius < 2 * CELL;
    for (int row = inside(centre.y() - radius, rows_); row <= inside(centre.y() + radius, rows_); ++row)
      for (int column = inside(centre.x() - radius, columns_);
           column <= inside(centre.x() + radius, columns_); ++column) {
        const double x = std::abs((column + 0.5) * CELL - centre.x());
        const double y = std::abs((row + 0.5) * CELL - centre.y());
        // The farthest corner decides whether a cell is covered completely, the nearest point
        // whether the circle reaches it at all. Cells covered in part stay open, so in doubt a
        // bubble is painted.
        const double farX = x + CELL / 2, farY = y + CELL / 2;
        const double nearX = std::max(x - CELL / 2, 0.0), nearY = std::max(y - CELL / 2, 0.0);
        const bool isWithin = farX * farX + farY * farY <= radius * radius;
        const bool touches = nearX * nearX + nearY * nearY < radius * radius;
        const std::size_t place = static_cast<std::size_t>(row) * columns_ + column;
        seen = seen || (touches && !covered_[place]);
        if (isWithin) covered_[place] = true;
      }
    return seen;
  }

 private:
  static constexpr double CELL = 4;
  int columns_, rows_;
  std::vector<bool> covered_;
};

/// Large ones lie below small ones. Sizes of 0 and below are dots.
void drawBubbles(Canvas& canvas, const Chart& chart, const NumberPlot& plot, double scale) {
  std::vector<Bubble> bubbles;
  for (std::size_t s = 0; s < chart.series.size(); ++s) {
    const Series& series = chart.series[s];
    for (std::size_t i = 0; i < series.x.size(); ++i) {
      const QPointF centre = plot.at(series.x[i], series.y[i]);
      // z is read at the same index as x and y, so a bubble series needs all three in equal
      // length.
      if (std::isfinite(centre.x()) && isDrawable(series.z[i]))
        bubbles.push_back(
            {centre, std::max(series.z[i] * scale, DOT), static_cast<int>(s), static_cast<int>(i)});
    }
  }
  // The order of painting. Being stable, it leaves bubbles of equal size in the order of the data,
  // later ones on top.
  std::ranges::stable_sort(bubbles, std::greater(), &Bubble::diameter);
  Cover cover(canvas.size);
  std::vector<bool> seen(bubbles.size());
  // Backwards, from the topmost bubble down: Cover.add has to know what lies above a circle before
  // it is asked about it. Painting then runs forwards, and hidden bubbles get neither a symbol nor
  // a mark.
  for (std::size_t i = bubbles.size(); i-- > 0;)
    seen[i] = cover.add(bubbles[i].centre, bubbles[i].diameter / 2);
  for (std::size_t i = 0; i < bubbles.size(); ++i) {
    if (!seen[i]) continue;
    const Bubble& bubble = bubbles[i];
    canvas.symbol(bubble.centre, bubble.diameter, seriesColour(bubble.series), chart.raised);
    const QPointF radius(bubble.diameter / 2, bubble.diameter / 2);
    canvas.mark({bubble.centre - radius, bubble.centre + radius}, bubble.series, bubble.point);
  }
}

/// Wide enough that a symbol on its end stays within so many pixels.
Range withRoom(const Range& range, double pixels, double radius) {
  // Of 500 pixels a radius of 50 leaves 400 for the data, so the share is 50 / 400 = 0.125. The
  // limits keep the divisor positive and the share at 1 or less when the symbol is nearly as large
  // as the plot.
  const double share = std::min(radius / std::max(pixels - 2 * radius, 1.0), 1.0);
  return roundRange(range.padded(share), pixels, TICK_SPACING);
}

}  // namespace

void drawPointChart(Canvas& canvas, const Chart& chart) {
  constexpr double symbolSize = 10, lineWidth = 3;
  const bool bubbles = chart.type == ChartType::Bubble;
  const double scale = bubbles ? bubbleScale(canvas, chart) : 1;
  Range x, y;
  // The widest symbol in pixels decides how far the ranges are padded. Curves start at 0, as they
  // have no symbols.
  double largest = chart.type == ChartType::Scatter ? symbolSize : bubbles ? DOT : 0;
  for (const Series& series : chart.series) {
    x.take(series.x);
    y.take(series.y);
    for (const double z : series.z)
      if (isDrawable(z)) largest = std::max(largest, z * scale);
  }
  // The plot isn't known yet, so the padding is reckoned from the picture without its margins.
  const NumberPlot plot = beginPlot(canvas, chart, withRoom(x, canvas.size.width() - 2 * MARGIN, largest / 2),
                                    withRoom(y, canvas.size.height() - 2 * MARGIN, largest / 2));
  if (plot.area.isEmpty()) return;

  if (bubbles) {
    // Large bubbles may reach over the edge of the plot. The clip must be gone again before
    // endPlot, which draws outside the area.
    canvas.painter.save();
    canvas.painter.setClipRect(plot.area, Qt::IntersectClip);
    drawBubbles(canvas, chart, plot, scale);
    canvas.painter.restore();
  } else {
    for (std::size_t s = 0; s < chart.series.size(); ++s) {
      const std::vector<QPointF> points = pointsOf(plot, chart.series[s]);
      const bool isCurve = chart.type == ChartType::Curve;
      const int number = static_cast<int>(s);
      const QColor colour = isCurve ? lineColour(number) : seriesColour(number);
      if (isCurve) canvas.curve(points, colour, lineWidth);
      canvas.symbols(static_cast<int>(s), points, isCurve ? 0 : symbolSize, colour, chart.raised);
    }
  }
  endPlot(canvas, plot);
}

}  // namespace karst::charts
