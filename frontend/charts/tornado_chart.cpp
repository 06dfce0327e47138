/*
 * Draws two series of bars that share one row per item, each bar running from the series' x to its
 * y. The header comes first because the plot starts below it, then the labels give the left
 * margin, and only then can the two scales be made. Both series must exist, and the second must
 * have a value for every item of the first. The scales are also left in the picture, and each bar
 * leaves a mark.
 */
#include <algorithm>

#include "frontend/charts/categories.h"

namespace karst::charts {

namespace {

/// Of the outcomes; the base doesn't take part.
Range outcomesOf(const Chart& chart) {
  Range range;
  for (const Series& series : chart.series)
    for (std::size_t i = 0; i < series.x.size(); ++i) {
      const bool isEmpty = series.x[i] == series.y[i];
      // A bar without length at the base is no outcome. One elsewhere, say from 5 to 5 with base
      // 3, still widens the range.
      if (isEmpty && series.x[i] == chart.tornadoBase) continue;
      range.take(series.x[i]);
      range.take(series.y[i]);
    }
  return range.padded(0.05);
}

}  // namespace

/// Lying bars to both sides of a base, the widest on top.
void drawTornado(Canvas& canvas, const Chart& chart) {
  constexpr double thickness = 0.7;
  const QColor colours[] = {QColor(0x2585c4), QColor(0xc4253b)};
  std::vector<LegendKey> keys;
  for (const int s : {0, 1})
    if (!chart.series[s].name.isEmpty()) keys.push_back({chart.series[s].name, colours[s]});
  const double top = drawHeader(canvas, chart, keys);

  const std::size_t count = chart.series[0].x.size();
  const CategoryLabels labels(canvas, chart, count, Side::Left);
  const QRectF plot =
      plotBetween(canvas, std::max(MARGIN, labels.margin + ROOM_FOR_TITLE), top, MARGIN, MARGIN);
  if (plot.isEmpty() || count == 0) return;

  Axis items = categoryAxis(Side::Left, labels, count, plot.bottom(), plot.top());
  items.title = chart.yTitle;
  const Range range = outcomesOf(chart);
  const Axis outcomes{Side::Bottom,
                      {range, plot.left(), plot.right()},
                      numberTicks(range, plot.width(), 1.5 * TICK_SPACING),
                      chart.xTitle};
  const Axis axes[] = {items, outcomes};
  drawPlotArea(canvas, chart, plot, axes);
  canvas.picture.x = outcomes.scale;
  canvas.picture.y = items.scale;

  // Items share the height equally: 300 for 3 items gives bars of 100 * 0.7 = 70. With very many
  // items a bar still keeps a height of 1.
  const double height = std::max(plot.height() / static_cast<double>(count) * thickness, 1.0);
  for (const int s : {0, 1})
    for (std::size_t i = 0; i < count; ++i) {
      const double from = chart.series[s].x[i], to = chart.series[s].y[i];
      if (from == to || !isDrawable(from) || !isDrawable(to)) continue;
      const double left = outcomes.scale.at(from), right = outcomes.scale.at(to);
      const QRectF bar(left, items.scale.at(static_cast<double>(i)) - height / 2, right - left, height);
      canvas.bar(bar, colours[s], chart.raised, true);
      // The series and the item let tooltipOf() find the bar's values again.
      canvas.mark(bar, s, static_cast<int>(i));
    }
  drawAxes(canvas, plot, axes);
}

}  // namespace karst::charts
