#pragma once

#include "frontend/charts/chart.h"

namespace karst::charts {

/// Thrown where data don't fit the chart's type.
struct Refused {
  ChartError error;
};

using Columns = std::vector<std::vector<double>>;

/// The values of a chart, object after object, and read as series of points.
class SeriesColumns {
 public:
  explicit SeriesColumns(const ChartData& data);  ///< throws Refused when its lists don't fit together

  int seriesCount() const { return static_cast<int>(data_.seriesStart.size()) - 1; }
  int objectsIn(int series) const { return data_.seriesStart[series + 1] - data_.seriesStart[series]; }
  std::vector<double> object(int number) const;  ///< from 0
  std::vector<double> valuesOf(int series) const;
  QStringList labelsOf(int series) const;  ///< of its values; only when each value has one
  bool hasLabelForEachValue() const { return data_.labels.size() >= std::ssize(data_.values); }

  /// The coordinates of a series' points, one column each: from objects of equal length, or from one list
  /// that holds point after point.
  Columns points(int series, int coordinates) const;

 private:
  const ChartData& data_;
  std::vector<int> order_;  ///< of the values, by objects
  std::vector<int> start_;  ///< of each object in it
};

}  // namespace karst::charts
