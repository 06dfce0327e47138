/*
 * Turns the mark under the mouse into one line of text whose form depends on the chart's type. The
 * mark's series selects the data and its point indexes that series' values; small local helpers
 * format numbers, coordinate pairs and "name = value", and the switch combines them. Nothing in
 * the chart changes, and an empty string means that there is nothing to show.
 */
#include "frontend/charts/chart_picture.h"
#include "frontend/charts/time_axis.h"

namespace karst::charts {

/// The tooltip of the value under the mouse.
QString tooltipOf(const Chart& chart, const Mark& mark) {
  if (mark.series < 0 || mark.series >= std::ssize(chart.series)) return {};
  const Series& series = chart.series[mark.series];
  const std::size_t i = mark.point;
  const auto number = [&](double value) { return numberText(value, chart.precision); };
  // Leaves the parenthesis open, so that each case can close it or first add a third number: (1,2)
  // or (1,2,5).
  const auto pair = [&] { return '(' + number(series.x[i]) + ',' + number(series.y[i]); };
  // The chart's categories win over the series' labels; a point beyond both gives an empty text.
  const QString category = chart.categories.value(mark.point, series.labels.value(mark.point));

  const auto equation = [](const QString& name, const QString& value) {
    return name.trimmed().isEmpty() ? value : name.trimmed() + " = " + value;
  };

  switch (chart.type) {
    case ChartType::Scatter:
    case ChartType::Curve:
      return equation(series.name, pair() + ')');
    case ChartType::Bubble:
      return equation(series.name, pair() + ',' + number(series.z[i]) + ')');
    case ChartType::NetworkArcs:
    case ChartType::NetworkNodes:
    case ChartType::SpaceTime:
      return pair() + ')';
    case ChartType::Bar:
    case ChartType::Line:
      return equation(chart.sharedCategories ? series.name + ' ' + category : category, number(series.y[i]));
    case ChartType::Histogram:
    case ChartType::StackedBar:
      return equation(category, number(series.y[i]));
    case ChartType::Tornado: {
      // The second series names its ends in reverse: x = 4 and y = 9 read "4, 9" in the first
      // series, "9, 4" in the second.
      const bool first = mark.series == 0;
      return equation(category, number(first ? series.x[i] : series.y[i]) + ", " +
                                    number(first ? series.y[i] : series.x[i]));
    }
    case ChartType::Gantt: {
      const TaskBar& task = series.tasks[i];
      return chart.categories.value(task.task) + ": " + timeText(chart.baseYear, task.start) + " to " +
             timeText(chart.baseYear, task.end);
    }
    case ChartType::Pie: {
      // Shares are taken of the absolute values: of 1 and -3 the second has 3 * 100 / 4 = 75%.
      double total = 0;
      for (const double value : series.y) total += std::abs(value);
      return equation(category, number(std::abs(series.y[i]) * 100 / total) + '%');
    }
    case ChartType::Radar:
      return equation(series.name + (category.trimmed().isEmpty() ? QString() : '(' + category + ')'),
                      number(series.y[i]));
    case ChartType::Contour:
      return pair() + ") = " + number(series.z[i]);
    case ChartType::Surface:
      return {};
  }
  return {};
}

}  // namespace karst::charts
