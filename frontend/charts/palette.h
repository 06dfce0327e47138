#pragma once

#include <QColor>

#include "frontend/charts/chart_data.h"

namespace karst::charts {

QColor seriesColour(int series);  ///< from 0; the colours start again behind the last one
/// The same for thin lines: as dark as they must be to be seen on the chart's ground, but for the second one,
/// a pure green. Darker, it looks like the first, a red, to people who are red-green blind.
QColor lineColour(int series);
/// From the lowest to the highest value, a share of 0 to 1. In bands: the same colour between two steps.
QColor heightColour(double share);

/// The colours around the data.
struct Look {
  QColor top, bottom;  ///< of the background
  QColor grid;
};
Look lookOf(const ChartSettings& chart);

}  // namespace karst::charts
