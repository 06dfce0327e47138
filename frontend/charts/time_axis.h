#pragma once

#include <utility>

#include "frontend/charts/axis.h"

// Dates along an axis. Times are the engine's: seconds since the start of a base year.

namespace karst::charts {

bool isTime(int baseYear, double time);
/// The stretch of whole months, days, hours or seconds around two times, by how far they are apart.
std::pair<double, double> wholeUnits(int baseYear, double first, double last);
/// Starts of years, months, days ... as many as there is room for; the larger unit is strong.
std::vector<Tick> timeTicks(int baseYear, double first, double last, double pixels);
QString timeText(int baseYear, double time);  ///< Mar 05 14:30:00, 2027

}  // namespace karst::charts
