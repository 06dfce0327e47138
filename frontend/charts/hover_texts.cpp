/*
 * Composes the text for a mark from the data of the chart, by type of chart. A mark carries a
 * series and a point; the series number is checked here, whereas the point must be a valid index
 * of the lists that the type reads. Numbers go through number(), which applies the precision of
 * the chart.
 */
#include "frontend/charts/chart_picture.h"
#include "frontend/charts/time_axis.h"

namespace karst::charts {

/// The text about a value that a person points at.
QString hoverText(const Chart& chart, const Mark& mark) {
  if (mark.series < 0 || mark.series >= std::ssize(chart.series)) return {};
  const Series& series = chart.series[mark.series];
  const std::size_t i = mark.point;
  const auto number = [&](double value) { return numberText(value, chart.precision); };
  // The bracket stays open, so that bubbles can add a third number before it closes.
  const auto pair = [&] { return '(' + number(series.x[i]) + ',' + number(series.y[i]); };
  // Names shared by the whole chart win over the labels of the series; the text is empty when
  // neither list is long enough.
  const QString category = chart.categories.value(mark.point, series.labels.value(mark.point));

  switch (chart.type) {
    case ChartType::Scatter:
    case ChartType::Curve:
      return series.name + " = " + pair() + ')';
    case ChartType::Bubble:
      return series.name + " = " + pair() + ',' + number(series.z[i]) + ')';
    case ChartType::NetworkArcs:
    case ChartType::NetworkNodes:
    case ChartType::SpaceTime:
      return pair() + ')';
    case ChartType::Bar:
    case ChartType::Line:
      return (chart.sharedCategories ? series.name + ' ' + category : category).trimmed() + " = " +
             number(series.y[i]);
    case ChartType::Histogram:
    case ChartType::StackedBar:
      return category + " = " + number(series.y[i]);
    case ChartType::Tornado: {
      // With x = 3 and y = 7 the first series reads 3, 7 and the other 7, 3.
      const bool first = mark.series == 0;
      return category + " = " + number(first ? series.x[i] : series.y[i]) + ", " +
             number(first ? series.y[i] : series.x[i]);
    }
    case ChartType::Gantt: {
      const TaskBar& task = series.tasks[i];
      return chart.categories.value(task.task) + ": " + timeText(chart.baseYear, task.start) + " to " +
             timeText(chart.baseYear, task.end);
    }
    case ChartType::Pie: {
      double total = 0;
      // Values of 1 and -3 count as 25% and 75%.
      for (const double value : series.y) total += std::abs(value);
      return category + " = " + number(std::abs(series.y[i]) * 100 / total) + '%';
    }
    case ChartType::Radar:
      return series.name + (category.trimmed().isEmpty() ? QString() : '(' + category + ')') + " = " +
             number(series.y[i]);
    case ChartType::Contour:
      return pair() + ") = " + number(series.z[i]);
    case ChartType::Surface:
      return {};
  }
  return {};
}

}  // namespace karst::charts
