/*
 * Groups a chart's values by object and hands them out as single objects, whole series or columns
 * of coordinates. The constructor checks the lists and builds an index; the other methods rely on
 * that check and index without their own. The values stay in the ChartData, which is held by
 * reference and must outlive this object.
 */
#include "frontend/charts/series_columns.h"

#include <algorithm>

namespace karst::charts {

SeriesColumns::SeriesColumns(const ChartData& data) : data_(data) {
  const bool fits = data.objectOf.size() == data.values.size() &&
                    std::ranges::all_of(data.objectOf, [&](int o) { return o >= 1 && o <= data.objects; }) &&
                    std::ranges::is_sorted(data.seriesStart) && data.seriesStart.front() >= 0 &&
                    data.seriesStart.back() <= data.objects;
  if (!fits) throw Refused{ChartError::Inconsistent};

  start_.assign(data.objects + 1, 0);
  // A counting sort that keeps the order of values within an object. Objects count from 1 here, so
  // the sums leave in start_[k] the first place of object k counted from 0. For objectOf 2, 1, 2
  // start_ becomes 0, 1, 3 and order_ 1, 0, 2.
  for (const int object : data.objectOf) ++start_[object];
  for (int k = 1; k <= data.objects; ++k) start_[k] += start_[k - 1];
  std::vector<int> next = start_;
  order_.resize(data.values.size());
  for (std::size_t i = 0; i < data.values.size(); ++i)
    order_[next[data.objectOf[i] - 1]++] = static_cast<int>(i);
}

std::vector<double> SeriesColumns::object(int number) const {
  std::vector<double> result;
  result.reserve(start_[number + 1] - start_[number]);
  for (int i = start_[number]; i < start_[number + 1]; ++i) result.push_back(data_.values[order_[i]]);
  return result;
}

std::vector<double> SeriesColumns::valuesOf(int series) const {
  std::vector<double> result;
  for (int i = start_[data_.seriesStart[series]]; i < start_[data_.seriesStart[series + 1]]; ++i)
    result.push_back(data_.values[order_[i]]);
  return result;
}

QStringList SeriesColumns::labelsOf(int series) const {
  QStringList result;
  for (int i = start_[data_.seriesStart[series]]; i < start_[data_.seriesStart[series + 1]]; ++i)
    result.append(data_.labels[order_[i]]);
  return result;
}

Columns SeriesColumns::points(int series, int coordinates) const {
  const int objects = objectsIn(series);
  Columns columns(coordinates);
  // Must be tested before the flat list: as many objects as coordinates are always read as
  // columns.
  if (objects == coordinates) {
    for (int k = 0; k < coordinates; ++k) {
      columns[k] = object(data_.seriesStart[series] + k);
      if (columns[k].size() != columns[0].size()) throw Refused{ChartError::Inconsistent};
    }
    return columns;
  }
  const std::vector<double> values = valuesOf(series);
  const std::size_t width = coordinates;
  // A flat list is one object, or as many objects as values. Six values with three coordinates
  // make two points.
  const bool pointByPoint = objects == 1 || (objects > coordinates && objects == std::ssize(values));
  if (!pointByPoint || values.size() % width != 0) throw Refused{ChartError::Inconsistent};
  for (std::size_t i = 0; i < values.size(); ++i) columns[i % width].push_back(values[i]);
  return columns;
}

}  // namespace karst::charts
