/*
 * Chooses the colours of charts: by number for a series, by share for a height, and by the
 * settings for the ground behind the data. Nothing is stored between calls, so equal arguments
 * give equal colours. lineColour starts from seriesColour, which keeps a line close in hue to
 * symbols of the same series.
 */
#include "frontend/charts/palette.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace karst::charts {

QColor seriesColour(int series) {
  static constexpr QRgb colours[] = {0xff3333, 0x33ff33, 0x6666ff, 0xffff00, 0xff66ff, 0x99ffff, 0xffcc33,
                                     0xcccccc, 0xcc9999, 0x339966, 0x999900, 0xcc3300, 0x669999, 0x993333,
                                     0x006600, 0x990099, 0xff9966, 0x99ff99, 0x9999ff, 0xcc6600, 0x33cc33,
                                     0xcc99ff, 0xff6666, 0x99cc66, 0x009999, 0xcc3333, 0x9933ff, 0xff0000,
                                     0x0000ff, 0x00ff00, 0xffcc99, 0x999999};
  return QColor(colours[series % std::size(colours)]);
}

QColor lineColour(int series) {
  constexpr double lightest = 0.5;
  // With the alpha byte ff, since rgb() reports an opaque colour; without it the test below would
  // never match.
  constexpr QRgb green = 0xff33ff33;
  const auto luminance = [](const QColor& colour) {
    const auto linear = [](double share) { return std::pow(share, 2.2); };
    return 0.2126 * linear(colour.redF()) + 0.7152 * linear(colour.greenF()) +
           0.0722 * linear(colour.blueF());
  };
  // Yellow has a luminance of 0.93 and takes four steps to reach 0.47; the first red, at 0.24,
  // stays as it is.
  QColor colour = seriesColour(series);
  while (colour.rgb() != green && luminance(colour) > lightest) colour = colour.darker(108);
  return colour;
}

QColor heightColour(double share) {
  static constexpr QRgb colours[] = {0x2c3e9e, 0x2a8fd0, 0x3fbf9b, 0xa8d84e, 0xfbd63b, 0xf58b2c, 0xd3302f};
  constexpr int last = std::size(colours) - 1;
  const double place = std::clamp(share, 0.0, 1.0) * last;
  // A share of 1 gives place 6, but below stops at 5 with a part of 1, so that below + 1 still
  // lies in the table.
  const int below = std::min(static_cast<int>(place), last - 1);
  const double part = place - below;
  const QColor from(colours[below]), to(colours[below + 1]);
  const auto mix = [&](int a, int b) { return static_cast<int>(a + (b - a) * part + 0.5); };
  return QColor(mix(from.red(), to.red()), mix(from.green(), to.green()), mix(from.blue(), to.blue()));
}

Look lookOf(const ChartSettings& chart) {
  if (chart.raised && !chart.onWhite) return {QColor(0xf4f4f4), QColor(0x878787), QColor(0xffffff)};
  return {QColor(0xffffff), QColor(0xffffff), QColor(0xb4b4b4)};
}

}  // namespace karst::charts
