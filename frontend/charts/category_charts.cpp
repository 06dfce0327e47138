/*
 * Draws lines, bars and stacked bars over an axis of categories, and makes that axis with its
 * labels. drawCategoryChart has the lead: header, label sizes, plot, axes and data come in this
 * order, as later steps need what earlier ones have measured. A category is its index on the
 * scale, so the i-th value of a series, its mark and its label share the number i. Stacked bars
 * can lie; then the categories go up the left side and the values run along the bottom.
 */
#include <algorithm>

#include "frontend/charts/categories.h"

namespace karst::charts {

// Labels are thinned out by rows of text along the longer side: with 100 categories and 40 rows,
// 100 / 40 is cut to 2, and adding 1 keeps every third label. Their ticks keep the index of the
// category, so they stay in place.
CategoryLabels::CategoryLabels(const Canvas& canvas, const Chart& chart, std::size_t categories, Side side) {
  const bool isBelow = side == Side::Bottom;
  const double longest =
      std::max(isBelow ? canvas.size.height() * 0.4 : canvas.size.width() * 0.35, charts::MARGIN);
  const double rows = std::max(canvas.size.width(), canvas.size.height()) / sizeOf("X", Font::Label).height();
  const std::size_t every = static_cast<std::size_t>(static_cast<double>(categories) / rows) + 1;
  const std::size_t count = std::min<std::size_t>(categories, chart.categories.size());
  for (std::size_t i = 0; i < count; i += every) {
    const QString text = fitted(chart.categories[static_cast<qsizetype>(i)], Font::Label, longest);
    ticks.push_back({static_cast<double>(i), text});
    widest = std::max(widest, sizeOf(text, Font::Label).width());
  }
  // Pixels between two labels that are kept. The plot isn't laid out yet, so its width is
  // estimated with plain margins.
  const double apart = (canvas.size.width() - 2 * charts::MARGIN) * static_cast<double>(every) /
                       static_cast<double>(std::max<std::size_t>(categories, 1));
  const bool fits = widest + LABEL_GAP <= apart;
  if (isBelow && !fits) angle = SLANTED;
  // Level labels below the plot need nothing beyond the margin that the caller adds anyway.
  // Slanted by 45 degrees, a text reaches its width / ROOT2 down and as far to the side.
  margin = !isBelow ? widest : fits ? 0 : std::floor(widest / ROOT2);
}

Axis categoryAxis(Side side, const CategoryLabels& labels, std::size_t count, double start, double end) {
  // Half a category is added at both ends, so the outermost bars have their full place: 4
  // categories over 400 pixels span -0.5 to 3.5, and the first is centred at 50.
  Axis axis{side, {{-0.5, static_cast<double>(count) - 0.5}, start, end}, {}};
  axis.grid = false;
  axis.angle = labels.angle;
  axis.ticks = labels.ticks;
  // Numbers stand in for missing labels; fractions would lie between two categories and are
  // dropped.
  if (axis.ticks.empty() && count > 1)
    for (const Tick& tick : numberTicks(axis.scale.range, std::abs(end - start), TICK_SPACING))
      if (tick.value == std::floor(tick.value)) axis.ticks.push_back(tick);
  return axis;
}

namespace {

std::size_t categoryCount(const Chart& chart) {
  std::size_t count = 0;
  for (const Series& series : chart.series) count = std::max(count, series.y.size());
  return count;
}

/// Of all values; bars start at 0, and lines show it when it is near.
Range valuesOf(const Chart& chart) {
  Range range;
  if (chart.type == ChartType::StackedBar) {
    // Positive and negative values pile up apart, as in drawBars: 3, -2 and 4 need a range from -2
    // to 7.
    std::vector<double> up(categoryCount(chart)), down(up.size());
    for (const Series& series : chart.series)
      for (std::size_t i = 0; i < series.y.size(); ++i)
        if (isDrawable(series.y[i])) (series.y[i] < 0 ? down : up)[i] += series.y[i];
    range.take(up);
    range.take(down);
  } else {
    for (const Series& series : chart.series) range.take(series.y);
  }
  // For 10 to 40, 0 is near, since 10 is less than half of 30. For 100 to 120 it isn't, and a line
  // chart then keeps to its values instead of being flattened.
  const bool zeroIsNear = std::min(std::abs(range.low), std::abs(range.high)) < 0.5 * range.size();
  if (chart.type != ChartType::Line || zeroIsNear) range.take(0.0);
  if (chart.type == ChartType::Line && range.low != 0) return range.padded(0.02);
  return range;
}

void drawLines(Canvas& canvas, const Chart& chart, const Scale& categories, const Scale& values) {
  constexpr double lineWidth = 3, symbolSize = 10;
  const double room = std::abs(categories.at(1) - categories.at(0));
  // Symbols shrink when categories are narrow, so that neighbours at the same height don't touch.
  const double diameter = std::min(symbolSize, room * 0.8);
  for (std::size_t s = 0; s < chart.series.size(); ++s) {
    std::vector<QPointF> points;
    for (std::size_t i = 0; i < chart.series[s].y.size(); ++i) {
      const double value = chart.series[s].y[i];
      // A missing value still takes its place as a NaN, which parts the curve and keeps the index
      // of a point equal to its category.
      points.emplace_back(categories.at(static_cast<double>(i)), isDrawable(value) ? values.at(value) : NAN);
    }
    const QColor colour = lineColour(static_cast<int>(s));
    canvas.curve(points, colour, lineWidth);
    canvas.symbols(static_cast<int>(s), points, diameter, colour, chart.raised);
  }
}

/// Bars of one category stand side by side or on each other, on a line at 0.
void drawBars(Canvas& canvas, const Chart& chart, const Scale& categories, const Scale& values) {
  constexpr double gapShare = 0.2;
  const bool stacked = chart.type == ChartType::StackedBar;
  const std::size_t sideBySide = stacked ? 1 : chart.series.size();
  // In units of categories: two series side by side get 0.4 each, so in category 3 their bars
  // reach from 2.6 to 3.0 and from 3.0 to 3.4.
  const double width = (1 - gapShare) / static_cast<double>(sideBySide);
  const bool lying = chart.lyingBars && stacked;
  // Callers think in categories and values, whichever way the bars lie. Pixels run downwards while
  // values grow upwards, so the corners have to be normalized.
  const auto box = [&](double place, double from, double nextPlace, double to) {
    const QPointF start(categories.at(place), values.at(from)), end(categories.at(nextPlace), values.at(to));
    return (lying ? QRectF(start.transposed(), end.transposed()) : QRectF(start, end)).normalized();
  };
  for (std::size_t i = 0; i < categoryCount(chart); ++i) {
    double up = 0, down = 0;
    for (std::size_t s = 0; s < chart.series.size(); ++s) {
      const double value = i < chart.series[s].y.size() ? chart.series[s].y[i] : NAN;
      if (!isDrawable(value)) continue;
      // By reference, so that the next series stacks where this one ends, separately for each
      // sign. Bars side by side start at 0 regardless.
      double& top = value < 0 ? down : up;
      const double from = stacked ? top : 0, to = from + value;
      top = to;
      const double place =
          static_cast<double>(i) - (1 - gapShare) / 2 + (stacked ? 0 : static_cast<double>(s) * width);
      QRectF bar = box(place, from, place + width, to);
      // A value of 0 or a tiny one keeps a pixel, to be seen and to be found by its mark.
      if (bar.width() < 1) bar.setWidth(1);
      if (bar.height() < 1) bar.setHeight(1);
      canvas.bar(bar, seriesColour(static_cast<int>(s)), chart.raised, lying);
      canvas.mark(bar, static_cast<int>(s), static_cast<int>(i));
    }
  }
  if (values.range.low >= 0) return;
  const QRectF base = box(categories.range.low, 0, categories.range.high, 0);
  canvas.painter.setPen(QPen(Qt::black, 1));
  canvas.painter.drawLine(base.topLeft(), base.bottomRight());
}

}  // namespace

void drawCategoryChart(Canvas& canvas, const Chart& chart) {
  const std::size_t count = categoryCount(chart);
  const bool lying = chart.type == ChartType::StackedBar && chart.lyingBars;
  const double top = drawHeader(canvas, chart, seriesKeys(chart));
  const CategoryLabels labels(canvas, chart, count, lying ? Side::Left : Side::Bottom);
  const double side = chart.type == ChartType::Line ? std::max(MARGIN, labels.margin) : MARGIN;

  Axis categories, values;
  QRectF plot;
  if (lying) {
    plot = plotBetween(canvas, std::max(MARGIN, labels.margin + ROOM_FOR_TITLE), top, MARGIN, MARGIN);
    categories = categoryAxis(Side::Left, labels, count, plot.bottom(), plot.top());
    const Range range = roundRange(valuesOf(chart), plot.width(), 1.5 * TICK_SPACING);
    values = {Side::Bottom,
              {range, plot.left(), plot.right()},
              numberTicks(range, plot.width(), 1.5 * TICK_SPACING)};
    categories.title = chart.yTitle;
    values.title = chart.xTitle;
  } else {
    plot = plotBetween(canvas, side, top, side, MARGIN + labels.margin);
    const Range range = roundRange(valuesOf(chart), plot.height(), TICK_SPACING);
    values = {Side::Left,
              {range, plot.bottom(), plot.top()},
              numberTicks(range, plot.height(), TICK_SPACING),
              chart.yTitle};
    const double halfCategory = plot.width() / static_cast<double>(std::max<std::size_t>(count, 1)) / 2;
    // The value axis had to come first, as its depth is needed here, and the category axis waits
    // for the final left edge. Slanted labels end at their tick, half a category inside the plot,
    // and stick out to the left: a margin of 60 and a half category of 25 ask for 45 pixels. The
    // outer min keeps the width from becoming negative.
    plot.setLeft(std::min(
        std::max({plot.left(), values.depth(), labels.angle == 0 ? 0 : labels.margin + 10 - halfCategory}),
        plot.right()));
    categories = categoryAxis(Side::Bottom, labels, count, plot.left(), plot.right());
    categories.title = chart.xTitle;
  }
  // The header is already drawn and stays, even if there is no room or nothing to show.
  if (plot.isEmpty() || count == 0) return;

  const Axis axes[] = {categories, values};
  drawPlotArea(canvas, chart, plot, axes);
  // In the picture x is the horizontal scale, whatever it stands for, so lying bars swap the two.
  canvas.picture.x = lying ? values.scale : categories.scale;
  canvas.picture.y = lying ? categories.scale : values.scale;
  if (chart.type == ChartType::Line)
    drawLines(canvas, chart, categories.scale, values.scale);
  else
    drawBars(canvas, chart, categories.scale, values.scale);
  drawAxes(canvas, plot, axes);
}

}  // namespace karst::charts
