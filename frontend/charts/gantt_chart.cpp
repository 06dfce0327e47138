/*
 * Draws tasks as horizontal bars over a time axis. Sizes are settled step by step: the labels give
 * the left margin, that gives the width, the width gives the time ticks, and their depth gives the
 * top; the height of the legend gives the bottom. Only then are the plot and the task axis known,
 * so these steps can't change places. Painting goes from back to front: bands, time lines, bars,
 * axes, legend.
 */
#include <algorithm>

#include "frontend/charts/categories.h"
#include "frontend/charts/time_axis.h"

namespace karst::charts {

/// Tasks down the left side, time along the top, a colour for each resource.
void drawGantt(Canvas& canvas, const Chart& chart) {
  constexpr double titleRow = 28, legendGap = 20, edge = 2;
  const QColor band(0xeeeeee), grid(0xc0c0c0), legendColour(0xdddddd);
  drawBackground(canvas, chart);
  // Without tasks or a span of time only background and title appear; the row height below divides
  // by the number of tasks.
  if (chart.tasks < 1 || chart.startTime >= chart.endTime) return;

  const CategoryLabels labels(canvas, chart, chart.tasks, Side::Left);
  const double left = std::max(MARGIN, labels.margin + ROOM_FOR_TITLE);
  const Range span{chart.startTime, chart.endTime};
  const double width = std::max(canvas.size.width() - left - MARGIN, 1.0);
  Axis time{Side::Top,
            {span, left, left + width},
            timeTicks(chart.baseYear, span.low, span.high, width),
            chart.xTitle};
  const double top = std::max(chart.yTitle.isEmpty() ? MARGIN : 90, titleRow + time.depth());
  Legend legend(seriesKeys(chart), QRectF(left + 6, 0, width - 12, canvas.size.height() / 3),
                Font::BoldLabel);
  const double bottom =
      std::max(chart.yTitle.isEmpty() ? MARGIN : 90, legendGap + legend.box.height() + 2 * edge);
  const QRectF plot = plotBetween(canvas, left, top, MARGIN, bottom);
  if (plot.isEmpty()) return;

  Axis tasks = categoryAxis(Side::Left, labels, chart.tasks, plot.top(), plot.bottom());
  tasks.title = chart.yTitle;
  const double row = plot.height() / chart.tasks;
  canvas.picture.plot = plot;
  canvas.picture.x = time.scale;
  canvas.picture.y = tasks.scale;

  canvas.painter.fillRect(plot, Qt::white);
  for (int task = 1; task < chart.tasks && row >= 4; task += 2)
    canvas.painter.fillRect(QRectF(plot.left(), plot.top() + task * row, plot.width(), row), band);
  for (const Tick& tick : time.ticks) {
    const double x = time.scale.at(tick.value);
    canvas.painter.setPen(QPen(grid, tick.strong ? 2 : 1));
    canvas.painter.drawLine(QPointF(x, plot.top()), QPointF(x, plot.bottom()));
  }

  // Three fifths of a row in whole pixels: a row of 25 gives 15, while a row of 1 would give 0 and
  // gets 1.
  const double thickness = std::max(std::floor(row * 0.6), 1.0);
  for (std::size_t s = 0; s < chart.series.size(); ++s) {
    const QColor colour = seriesColour(static_cast<int>(s));
    for (std::size_t i = 0; i < chart.series[s].tasks.size(); ++i) {
      const TaskBar& task = chart.series[s].tasks[i];
      const double from = time.scale.at(task.start), to = time.scale.at(task.end);
      // The smaller end is the left one even if a task ends before it starts, and a task without
      // duration still shows as one pixel.
      const QRectF bar(std::min(from, to), tasks.scale.at(task.task) - thickness / 2,
                       std::max(std::abs(to - from), 1.0), thickness);
      canvas.painter.fillRect(bar, colour);
      canvas.mark(bar, static_cast<int>(s), static_cast<int>(i));
    }
  }
  const Axis axes[] = {time, tasks};
  drawAxes(canvas, plot, axes);

  if (legend.places.empty()) return;
  legend.moveTo({plot.left() + 6, plot.bottom() + legendGap});
  canvas.painter.setPen(Qt::NoPen);
  canvas.painter.setBrush(legendColour);
  canvas.painter.drawRect(legend.box.adjusted(-6, -edge, 6, edge));
  legend.draw(canvas);
}

}  // namespace karst::charts
