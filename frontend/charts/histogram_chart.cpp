/*
 * Draws counts as bars against a left axis and percentages as a line against a right one. The
 * counts come from y of the first series, the percentages from y of the second, so a chart needs
 * both series, at least one bin and a percentage for each bin. The numbers are written after bars,
 * curve and symbols, so that none of these covers them; the axes close the picture.
 */
#include <algorithm>

#include "frontend/charts/categories.h"

namespace karst::charts {

/// Bars with the counts of the bins, and the running percentage on an axis of its own.
void drawHistogram(Canvas& canvas, const Chart& chart) {
  constexpr double roomAboveBars = 1.2, lineWidth = 3, symbolSize = 10;
  const QColor lineColour(0x2a55ff), barColour = seriesColour(0);
  const std::vector<double>&counts = chart.series[0].y, &percentages = chart.series[1].y;

  std::vector<LegendKey> keys = seriesKeys(chart);
  // Series without a name have no key; with two keys the second belongs to the line, which has a
  // colour of its own.
  if (keys.size() == 2) keys[1].colour = lineColour;
  const double top = drawHeader(canvas, chart, keys);
  const CategoryLabels labels(canvas, chart, counts.size(), Side::Bottom);
  const double side = std::max(MARGIN, labels.margin);
  const QRectF plot = plotBetween(canvas, side, top, side, MARGIN + labels.margin);
  if (plot.isEmpty()) return;

  const bool defaultTitles = chart.xTitle.isEmpty() && chart.yTitle.isEmpty() && chart.defaultLabels;
  Axis bins = categoryAxis(Side::Bottom, labels, counts.size(), plot.left(), plot.right());
  bins.title = defaultTitles ? "Bin Ranges" : chart.xTitle;
  // A highest count of 50 makes the axis end at 60, which leaves room for its number above the
  // bar.
  const Range countRange{0, std::ranges::max(counts) * roomAboveBars};
  Axis frequency{Side::Left,
                 {countRange, plot.bottom(), plot.top()},
                 numberTicks(countRange, plot.height(), TICK_SPACING),
                 defaultTitles ? "Frequency" : chart.yTitle};
  // Counts are whole, so ticks such as 0.5 on a short axis go.
  std::erase_if(frequency.ticks, [](const Tick& tick) { return tick.value != std::floor(tick.value); });
  Axis percent{Side::Right, {{0, 100}, plot.bottom(), plot.top()}, {}};
  for (int p = 0; p <= 100; p += 10)
    percent.ticks.push_back({static_cast<double>(p), QString::number(p) + '%'});
  percent.grid = false;

  const Axis axes[] = {bins, frequency, percent};
  drawPlotArea(canvas, chart, plot, axes);
  canvas.picture.x = bins.scale;
  canvas.picture.y = frequency.scale;

  std::vector<QPointF> line;
  const double binWidth = plot.width() / static_cast<double>(counts.size());
  for (std::size_t k = 0; k < counts.size(); ++k) {
    const double centre = bins.scale.at(static_cast<double>(k));
    const QRectF bar(QPointF(centre - binWidth / 2, frequency.scale.at(counts[k])),
                     QPointF(centre + binWidth / 2, plot.bottom()));
    canvas.bar(bar, barColour, chart.raised);
    canvas.mark(bar, 0, static_cast<int>(k));
    line.emplace_back(centre, percent.scale.at(percentages[k]));
  }
  canvas.curve(line, lineColour, lineWidth);
  canvas.symbols(1, line, std::min(symbolSize, binWidth * 0.8), lineColour, chart.raised);

  for (std::size_t k = 0; k < counts.size(); ++k) {
    const QString count = numberText(counts[k]);
    const QSizeF size = sizeOf(count, Font::OverData);
    // A number as wide as its bin would run into its neighbours, so it is left out.
    if (size.width() < binWidth)
      canvas.text({line[k].x(), frequency.scale.at(counts[k]) - 3}, Qt::AlignHCenter | Qt::AlignBottom, count,
                  Font::OverData);
  }
  drawAxes(canvas, plot, axes);
}

}  // namespace karst::charts
