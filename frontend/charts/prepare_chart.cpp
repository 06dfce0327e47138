/*
 * Builds a Chart from ChartData by running the step that belongs to its type, and holds the texts
 * for what can go wrong. The steps report failure by throwing; prepareChart catches Refused and a
 * lack of memory and stores them as chart.error, so a caller has to look there.
 */
#include <cmath>
#include <new>

#include "frontend/charts/prepare.h"

namespace karst::charts {

QString textOf(ChartError error) {
  switch (error) {
    case ChartError::Inconsistent:
      return "Data objects are not consistent with chart type.";
    case ChartError::OutOfMemory:
      return "Insufficient memory to complete chart.";
    case ChartError::DifferentLengths:
      return "Objects in a chart series must have identical lengths to specify a filter.";
    case ChartError::Unformatted:
      return "Unable to format data for chart.";
    case ChartError::BadValue:
      return "An inadmissable data value was found for chart type.";
    case ChartError::NoBounds:
      return "Bounds are not supported for this chart type.";
  }
  return {};
}

// One finite bound is enough; an infinite one stands for no limit on its side.
bool hasBounds(const ChartData& data) {
  return std::isfinite(data.lower) || std::isfinite(data.upper);
}

/// Scatter, curve, bubble, contour and surface charts.
void preparePoints(Chart& chart, const ChartData& data, const SeriesColumns& columns) {
  const bool isField = chart.type == ChartType::Contour || chart.type == ChartType::Surface;
  const int coordinates = isField || chart.type == ChartType::Bubble ? 3 : 2;
  if (isField && columns.seriesCount() != 1) throw Refused{ChartError::Inconsistent};
  if (chart.type == ChartType::Curve && hasBounds(data)) throw Refused{ChartError::NoBounds};
  if (chart.type == ChartType::Surface && data.objects == 1 && data.labels.join("").isEmpty())
    chart.caption = legendOf(data, 0);

  for (int s = 0; s < columns.seriesCount(); ++s) {
    Columns all = columns.points(s, coordinates);
    Series series{legendOf(data, s)};
    // Points with two coordinates leave z empty.
    std::vector<double>* const kept[] = {&series.x, &series.y, &series.z};
    // The bounds apply to the first coordinate, and a point stays or goes as a whole: with 0 to 5,
    // (5, 99) stays and (6, 1) goes.
    for (std::size_t i = 0; i < all[0].size(); ++i)
      if (!hasBounds(data) || (all[0][i] >= data.lower && all[0][i] <= data.upper))
        for (int k = 0; k < coordinates; ++k) kept[k]->push_back(all[k][i]);
    chart.series.push_back(std::move(series));
  }
}

Chart prepareChart(const ChartData& data) {
  Chart chart;
  // Copies the settings alone, and before the first return, so that they are there even in an
  // empty or refused chart.
  static_cast<ChartSettings&>(chart) = data;
  if (data.seriesStart.size() < 2) return chart;
  try {
    const SeriesColumns columns(data);
    if (data.values.empty()) throw Refused{ChartError::Unformatted};
    // Indexed by the chart type, so the entries of chart_types.def must stand in the order of the
    // values of ChartType.
    static constexpr decltype(&preparePoints) steps[] = {
#define CHART_TYPE(name, keyword, shows, prepare, ...) prepare,
#include "frontend/charts/chart_types.def"
    };
    steps[static_cast<int>(data.type)](chart, data, columns);
  } catch (const Refused& refused) {
    chart.error = refused.error;
  } catch (const std::bad_alloc&) {
    // After a lack of memory the series may be incomplete, so they are discarded; a refusal keeps
    // them.
    chart.series.clear();
    chart.error = ChartError::OutOfMemory;
  }
  return chart;
}

}  // namespace karst::charts
