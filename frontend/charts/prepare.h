#pragma once

#include "frontend/charts/series_columns.h"

// The steps of prepareChart, by families of charts. They throw Refused; the series found until then stay.

namespace karst::charts {

void prepareCategories(Chart& chart, const ChartData& data, const SeriesColumns& columns);
void prepareHistogram(Chart& chart, const ChartData& data, const SeriesColumns& columns);
void prepareTornado(Chart& chart, const ChartData& data, const SeriesColumns& columns);
void preparePoints(Chart& chart, const ChartData& data, const SeriesColumns& columns);
void prepareNetworks(Chart& chart, const ChartData& data, const SeriesColumns& columns);
void prepareGantt(Chart& chart, const ChartData& data, const SeriesColumns& columns);

bool hasBounds(const ChartData& data);
/// The name that the legend gives a series.
inline QString legendOf(const ChartData& data, int series) {
  return data.legends.value(series);
}

}  // namespace karst::charts
