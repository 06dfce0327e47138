/*
 * Gives heights their colours, banded or continuous, and paints the strip that explains them. The
 * constructor rounds the range and takes the step from the first two ticks; at() works from both.
 * draw() asks at() for its colours, so the strip follows the same rules.
 */
#include <algorithm>

#include "frontend/charts/field_charts.h"

namespace karst::charts {

HeightColours::HeightColours(const Range& heights, double pixels, bool continuous) : continuous(continuous) {
  constexpr int enough = 10;  // bands, also in a small picture; round steps may halve their number
  const double spacing = std::min(TICK_SPACING, pixels / enough);
  range = roundRange(heights, pixels, spacing);
  const std::vector<Tick> ticks = numberTicks(range, pixels, spacing);
  step = ticks.size() > 1 ? ticks[1].value - ticks[0].value : range.size();
}

QColor HeightColours::at(double height) const {
  if (continuous) return heightColour((height - range.low) / range.size());
  // A range of 100 with steps of 20 has bands 0 to 4, placed at 0, 0.25 and so on up to 1; a band
  // number beyond these is clamped.
  const int bands = std::max(static_cast<int>(std::lround(range.size() / step)), 1);
  const int band = std::clamp(bandOf(height), 0, bands - 1);
  return heightColour(bands == 1 ? 0.5 : static_cast<double>(band) / (bands - 1));
}

Axis HeightColours::axisAt(const QRectF& strip, Side side, const QString& title) const {
  return {
      side, {range, strip.bottom(), strip.top()}, numberTicks(range, strip.height(), TICK_SPACING), title};
}

void HeightColours::draw(Canvas& canvas, const QRectF& strip, const Axis& axis) const {
  // Strips of 1.5 pixels overlap the next row, so no seams show between them.
  for (double y = strip.top(); y < strip.bottom(); ++y)
    canvas.painter.fillRect(QRectF(strip.left(), y, strip.width(), std::min(1.5, strip.bottom() - y)),
                            at(axis.scale.valueAt(y + 0.5)));
  drawAxes(canvas, strip, {&axis, 1});
}

}  // namespace karst::charts
