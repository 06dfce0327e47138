#pragma once

#include "frontend/charts/chart_data.h"

// A chart whose data have been checked, filtered and brought into the form in which its type is drawn.

namespace karst::charts {

enum class ChartError { Inconsistent, OutOfMemory, DifferentLengths, Unformatted, BadValue, NoBounds };
QString textOf(ChartError error);

enum class ArrowHeads { None, AtEnd, AtBoth };
struct Arc {
  double fromX, fromY, toX, toY;
  ArrowHeads heads;
};

struct TaskBar {
  int task;  ///< from 0
  double start, end;
};

/// What has one colour and one name in the legend.
struct Series {
  QString name;
  std::vector<double> x = {}, y = {}, z = {};  ///< of its points; over categories only y
  QStringList labels = {};                     ///< of its points, or of the first of them
  std::vector<Arc> arcs = {};                  ///< of networks and space-time charts
  std::vector<TaskBar> tasks = {};             ///< of Gantt charts
};

struct Chart : ChartSettings {
  /// Of a histogram the counts and their running percentages; of a tornado x and y are the ends of the bars.
  std::vector<Series> series;
  QStringList categories;         ///< along the axis of categories, tasks or bins, or around a radar
  bool sharedCategories = false;  ///< each series has a value for each of them
  QStringList yLabels;            ///< at 1, 2, 3 ... of a space-time chart
  QString caption;                ///< below a pie or a surface
  int tasks = 0;
  double startTime = 0, endTime = 0;  ///< of a Gantt chart, rounded to whole units
  std::optional<ChartError> error;    ///< to be shown; the series before the faulty one are still drawn
};

Chart prepareChart(const ChartData& data);

}  // namespace karst::charts
