#pragma once

#include "frontend/charts/canvas.h"
#include "frontend/charts/palette.h"

// What stands around the data: background, title, legend, plot area and axes.

namespace karst::charts {

constexpr double MARGIN = 70;    ///< free on each side of a plot
constexpr double SLANTED = -45;  ///< angle of category labels and of numbers along the x axis
constexpr double ROOT2 = 1.41421;
constexpr double ROOM_FOR_TITLE = 35;  ///< left of upright labels
constexpr double LABEL_GAP = 8;        ///< between labels side by side
constexpr double TICK_SPACING = 40;    ///< least pixels between the ticks of numbers

struct LegendKey {
  QString name;
  QColor colour;
};
std::vector<LegendKey> seriesKeys(const Chart& chart);  ///< of the series that have names

/// Keys in rows within an area. Long names are cut when it has no room for all.
struct Legend {
  Legend(std::vector<LegendKey> keys, const QRectF& area, Font font);
  void moveTo(QPointF corner);
  void draw(Canvas& canvas) const;

  std::vector<LegendKey> keys;
  std::vector<QPointF> places;  ///< of the keys that are shown
  Font font;
  QRectF box;  ///< around them
};

void drawBackground(Canvas& canvas, const Chart& chart);  ///< with the title
/// The same with the legend; returns where the plot may begin.
double drawHeader(Canvas& canvas, const Chart& chart, std::vector<LegendKey> keys);
void drawCaption(Canvas& canvas, const QString& caption, QPointF top);

enum class Side { Left, Right, Top, Bottom };
struct Axis {
  Side side;
  Scale scale;
  std::vector<Tick> ticks;
  QString title = {};
  double angle = 0;  ///< of the labels
  bool grid = true;

  bool isUpright() const { return side == Side::Left || side == Side::Right; }
  double depth() const;  ///< pixels that labels and title take beside the plot
};

/// The rectangle between margins; never of negative size.
QRectF plotBetween(const Canvas& canvas, double left, double top, double right, double bottom);
void drawPlotArea(Canvas& canvas, const Chart& chart, const QRectF& plot, std::span<const Axis> axes);
void drawAxes(Canvas& canvas, const QRectF& plot, std::span<const Axis> axes);

}  // namespace karst::charts
