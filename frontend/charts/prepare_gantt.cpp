/*
 * Reads the tasks of a Gantt chart, one series for each resource, and widens the time axis to
 * whole units around them. The series are stored at the end, so a refusal on the way leaves none
 * in the chart.
 */
#include <algorithm>
#include <cmath>

#include "frontend/charts/prepare.h"
#include "frontend/charts/time_axis.h"

namespace karst::charts {

/// Each resource is an object, whose values come in fours: its number, the task, start and end.
void prepareGantt(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  chart.tasks = data.tasks;
  chart.categories = data.labels;
  std::vector<Series> found;
  double first = std::numeric_limits<double>::infinity(), last = -first;
  for (int resource = 0; resource < data.objects; ++resource) {
    Series series{legendOf(data, resource)};
    const std::vector<double> values = columns.object(resource);
    // An incomplete group of four at the end is ignored.
    for (std::size_t i = 0; data.tasks > 0 && i + 3 < values.size(); i += 4) {
      const double task = values[i + 1], start = values[i + 2], end = values[i + 3];
      if (std::isnan(start) || std::isnan(end)) continue;  // left out
      // Written as a negation so that NaN is refused too. With 3 tasks, 1 up to just below 4 is
      // accepted, and 3.7 becomes index 2.
      if (!(task >= 1 && task < data.tasks + 1)) throw Refused{ChartError::Inconsistent};
      if (!isTime(chart.baseYear, start) || !isTime(chart.baseYear, end))
        throw Refused{ChartError::Unformatted};
      series.tasks.push_back({static_cast<int>(task) - 1, start, end});
      first = std::min({first, start, end});
      last = std::max({last, start, end});
    }
    found.push_back(std::move(series));
  }
  // Still infinity against minus infinity if no task was found; the times then stay as they were.
  if (first <= last) std::tie(chart.startTime, chart.endTime) = wholeUnits(chart.baseYear, first, last);
  chart.series = std::move(found);
}

}  // namespace karst::charts
