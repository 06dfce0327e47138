/*
 * Declares the functions that draw pie and radar charts.
 */
#pragma once

#include "frontend/charts/frame.h"

namespace karst::charts {

void drawPie(Canvas& canvas, const Chart& chart);
void drawRadar(Canvas& canvas, const Chart& chart);

}  // namespace karst::charts
