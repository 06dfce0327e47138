/*
 * Draws what surrounds the data of a chart, and measures the room it takes. A chart function calls
 * drawHeader first, as that paints the whole canvas and returns where the plot may begin;
 * Axis::depth and plotBetween then help to place the plot. drawPlotArea belongs before the data
 * and drawAxes after them, so that the grid lies beneath and the axis lines on top. Measuring and
 * drawing share the same gaps and label sizes, so a change to one has to be followed in the other.
 */
#include "frontend/charts/frame.h"

#include <algorithm>

namespace karst::charts {

namespace {

constexpr double TICK_LENGTH = 5, GAP = 4;
constexpr double KEY_SQUARE = 10, KEY_ROW = 18;

QLinearGradient downwards(double top, double bottom, const Look& look) {
  QLinearGradient gradient(0, top, 0, bottom);
  gradient.setColorAt(0, look.top);
  gradient.setColorAt(1, look.bottom);
  return gradient;
}

/// How far a label reaches away from the axis, and how much of the axis it takes.
QSizeF extentOf(const Axis& axis, const Tick& tick) {
  // In the result, width is the way from the axis and height the part along it, whichever way the
  // axis runs. A text of 40 by 12 below a plot thus gives a width of 12 and a height of 48, with a
  // GAP at both ends.
  const QSizeF size = sizeOf(tick.label, tick.strong ? Font::BoldLabel : Font::Label);
  if (axis.angle != 0) return {(size.width() + size.height() / 2) / ROOT2, size.height() * ROOT2 + 1};
  return axis.isUpright() ? QSizeF(size.width(), size.height() + 2)
                          : QSizeF(size.height(), size.width() + 2 * GAP);
}

/// Where labels are so wide that some have to go, every second one or so stays; 1: there is room for all.
std::size_t labelStep(const Axis& axis, double widest) {
  // Strong ticks may lie anywhere, so no regular step suits them, and chooseLabels sorts out
  // collisions alone.
  if (axis.ticks.size() < 2 || std::ranges::any_of(axis.ticks, &Tick::strong)) return 1;
  // The first two ticks stand for all distances. Labels that take 50 pixels on ticks 20 apart give
  // 51 / 20, rounded up to 3: every third one stays.
  const double apart = std::abs(axis.scale.at(axis.ticks[1].value) - axis.scale.at(axis.ticks[0].value));
  return apart < 1 ? 1 : static_cast<std::size_t>(std::max(std::ceil((widest + 1) / apart), 1.0));
}

/// Which labels are shown: strong ones first, then as many others as there is room for.
std::vector<bool> chooseLabels(const Axis& axis, double length) {
  double widest = 0;
  for (const Tick& tick : axis.ticks)
    if (!tick.strong) widest = std::max(widest, extentOf(axis, tick).height());
  // One flag for each pixel along the axis. There is at least one, so the clamping below has a
  // valid range even for a length of 0.
  std::vector<bool> taken(static_cast<std::size_t>(std::max(length, 0.0)) + 1);
  const int last = static_cast<int>(taken.size()) - 1;
  const double origin = std::min(axis.scale.start, axis.scale.end);

  const std::size_t every = labelStep(axis, widest);
  std::vector<bool> shown(axis.ticks.size());
  for (const bool strong : {true, false})
    for (std::size_t i = 0; i < axis.ticks.size(); ++i) {
      const Tick& tick = axis.ticks[i];
      if (tick.strong != strong || tick.label.isEmpty() || i % every != 0) continue;
      // Ordinary labels all claim the room of the widest, so the choice doesn't depend on how long
      // a single text is.
      const double half = (strong ? extentOf(axis, tick).height() : widest) / 2;
      const double centre = axis.scale.at(tick.value) - origin;
      const int from = std::clamp(static_cast<int>(centre - half), 0, last);
      const int to = std::clamp(static_cast<int>(centre + half), from, last);
      // The end is not included, so two labels may touch. The clamping above lets a label at the
      // end of the axis stick out: centred at 0 with half a size of 10, it claims pixels 0 to 9.
      if (std::any_of(taken.begin() + from, taken.begin() + to, [](bool used) { return used; })) continue;
      std::fill(taken.begin() + from, taken.begin() + to, true);
      shown[i] = true;
    }
  return shown;
}

double labelDepth(const Axis& axis) {
  double depth = 0;
  // Labels that are left out later count as well. So the depth is known before the length of the
  // axis, and stays the same when the plot is resized.
  for (const Tick& tick : axis.ticks) depth = std::max(depth, extentOf(axis, tick).width());
  return TICK_LENGTH + GAP + depth;
}

void drawLabel(Canvas& canvas, const Axis& axis, const Tick& tick, QPointF end) {
  const Font font = tick.strong ? Font::BoldLabel : Font::Label;
  switch (axis.side) {
    case Side::Left:
      return canvas.text(end - QPointF(GAP, 0), Qt::AlignRight | Qt::AlignVCenter, tick.label, font,
                         axis.angle);
    case Side::Right:
      return canvas.text(end + QPointF(GAP, 0), Qt::AlignLeft | Qt::AlignVCenter, tick.label, font);
    case Side::Top:
      return canvas.text(end - QPointF(0, GAP / 2), Qt::AlignHCenter | Qt::AlignBottom, tick.label, font);
    case Side::Bottom:
      // A slanted label ends at its tick and a level one is centred below it.
      return canvas.text(
          end + QPointF(0, GAP / 2),
          axis.angle != 0 ? Qt::AlignRight | Qt::AlignVCenter : Qt::AlignHCenter | Qt::AlignTop, tick.label,
          font, axis.angle);
  }
}

void drawTitle(Canvas& canvas, const QRectF& plot, const Axis& axis) {
  if (axis.title.isEmpty()) return;
  const double away = labelDepth(axis) + GAP;
  // A title may be longer than its axis by half a margin at either end.
  const double room = (axis.isUpright() ? plot.height() : plot.width()) + MARGIN;
  const QString title = fitted(axis.title, Font::Legend, room);
  const Qt::Alignment above = Qt::AlignHCenter | Qt::AlignBottom, below = Qt::AlignHCenter | Qt::AlignTop;
  switch (axis.side) {
    case Side::Left:
      // Turned by -90 on the left and by 90 on the right, the lower edge of the text faces the
      // plot in both cases, so the alignment above the anchor serves for both.
      return canvas.text({plot.left() - away, plot.center().y()}, above, title, Font::Legend, -90);
    case Side::Right:
      return canvas.text({plot.right() + away, plot.center().y()}, above, title, Font::Legend, 90);
    case Side::Top:
      return canvas.text({plot.center().x(), plot.top() - away}, above, title, Font::Legend);
    case Side::Bottom:
      return canvas.text({plot.center().x(), plot.bottom() + away}, below, title, Font::Legend);
  }
}

}  // namespace

std::vector<LegendKey> seriesKeys(const Chart& chart) {
  using enum ChartType;
  const bool areLines = chart.type == Line || chart.type == Curve || chart.type == Radar ||
                        chart.type == NetworkArcs || chart.type == NetworkNodes || chart.type == SpaceTime;
  std::vector<LegendKey> keys;
  // Series without a name get no key, but the colours go by the number of the series, so the
  // others still match what is drawn.
  for (std::size_t s = 0; s < chart.series.size(); ++s)
    if (!chart.series[s].name.isEmpty())
      keys.push_back({chart.series[s].name,
                      areLines ? lineColour(static_cast<int>(s)) : seriesColour(static_cast<int>(s))});
  return keys;
}

void drawBackground(Canvas& canvas, const Chart& chart) {
  const Look look = lookOf(chart);
  const QRectF all(QPointF(), canvas.size);
  canvas.painter.fillRect(all, downwards(0, all.height(), look));
  if (chart.title.isEmpty()) return;

  const QString title = fitted(chart.title, Font::Title, all.width() - 2 * GAP);
  const QRectF box(0, 0, all.width(), sizeOf(title, Font::Title).height() + GAP);
  if (chart.raised && !chart.onWhite) {
    QLinearGradient glass(box.topLeft(), box.bottomLeft());
    glass.setColorAt(0, Qt::white);
    glass.setColorAt(0.5, look.top);
    // The sudden change between 0.5 and 0.51 looks like the edge of a reflection.
    glass.setColorAt(0.51, look.top.darker(106));
    glass.setColorAt(1, look.top);
    canvas.painter.fillRect(box, glass);
    canvas.painter.setPen(QPen(look.bottom, 1));
    canvas.painter.drawLine(box.bottomLeft(), box.bottomRight());
  }
  canvas.text(box.center(), Qt::AlignCenter, title, Font::Title);
}

// Sets the keys in rows and, while they don't all fit, starts again with shorter names: if the
// widest took 100 pixels, the next round cuts at 80, then at about 64, until the limit is 20 or
// less. Keys that still find no place are left out.
Legend::Legend(std::vector<LegendKey> given, const QRectF& area, Font font) : font(font) {
  constexpr double between = 16, shortest = 20, shorter = 0.8;
  double longest = area.width() - KEY_SQUARE - GAP;
  do {
    // Each round cuts the full names anew, rather than those already cut.
    keys = given;
    places.clear();
    box = {area.topLeft(), QSizeF()};
    QPointF place = area.topLeft();
    double widest = 0;
    for (LegendKey& key : keys) {
      key.name = fitted(key.name, font, longest);
      const double name = sizeOf(key.name, font).width();
      widest = std::max(widest, name);
      const QSizeF size(KEY_SQUARE + GAP + name, KEY_ROW);
      // A key that is first in its row stays there even if it is too wide, and below the first row
      // stays even if the area is too low; otherwise a small picture would have no legend at all.
      if (place.x() > area.left() && place.x() + size.width() > area.right())
        place = {area.left(), place.y() + KEY_ROW};
      if (place.y() > area.top() && place.y() + KEY_ROW > area.bottom()) break;
      places.push_back(place);
      box |= QRectF(place, size);
      place.rx() += size.width() + between;
    }
    longest = widest * shorter;
  } while (places.size() < keys.size() && longest > shortest);
}

void Legend::moveTo(QPointF corner) {
  // The way has to be taken before the box moves, as places and box must shift by the same amount.
  const QPointF way = corner - box.topLeft();
  for (QPointF& place : places) place += way;
  box.translate(way);
}

void Legend::draw(Canvas& canvas) const {
  // Counts places, not keys, since there can be fewer of them.
  for (std::size_t i = 0; i < places.size(); ++i) {
    const QRectF square(places[i] + QPointF(0, (KEY_ROW - KEY_SQUARE) / 2), QSizeF(KEY_SQUARE, KEY_SQUARE));
    canvas.painter.setPen(QPen(keys[i].colour.darker(150), 1));
    canvas.painter.setBrush(keys[i].colour);
    canvas.painter.drawRect(square);
    canvas.text({square.right() + GAP, square.center().y()}, Qt::AlignLeft | Qt::AlignVCenter, keys[i].name,
                font);
  }
}

double drawHeader(Canvas& canvas, const Chart& chart, std::vector<LegendKey> keys) {
  constexpr QPointF at(50, 28);
  drawBackground(canvas, chart);
  // The legend may fill the upper third of the picture at most, except for its first row.
  const QRectF area(at, QPointF(canvas.size.width() - at.x(), canvas.size.height() / 3));
  const Legend legend(std::move(keys), area, Font::Legend);
  legend.draw(canvas);
  return std::max(MARGIN, legend.box.bottom() + 2 * GAP);
}

void drawCaption(Canvas& canvas, const QString& caption, QPointF top) {
  canvas.text(top, Qt::AlignHCenter | Qt::AlignTop, fitted(caption, Font::Title, canvas.size.width()),
              Font::Title);
}

double Axis::depth() const {
  // Must cover what drawTitle uses: one GAP lies between labels and title, and two are left beyond
  // it.
  return labelDepth(*this) + (title.isEmpty() ? GAP : 3 * GAP + sizeOf(title, Font::Legend).height());
}

QRectF plotBetween(const Canvas& canvas, double left, double top, double right, double bottom) {
  return {left, top, std::max(canvas.size.width() - left - right, 0.0),
          std::max(canvas.size.height() - top - bottom, 0.0)};
}

void drawPlotArea(Canvas& canvas, const Chart& chart, const QRectF& plot, std::span<const Axis> axes) {
  const Look look = lookOf(chart);
  canvas.picture.plot = plot;
  canvas.painter.fillRect(plot, downwards(plot.top(), plot.bottom(), look));
  canvas.painter.setPen(QPen(look.grid, 1));
  for (const Axis& axis : axes) {
    if (!axis.grid) continue;
    for (const Tick& tick : axis.ticks) {
      const double at = axis.scale.at(tick.value);
      if (axis.isUpright())
        canvas.painter.drawLine(QPointF(plot.left(), at), QPointF(plot.right(), at));
      else
        canvas.painter.drawLine(QPointF(at, plot.top()), QPointF(at, plot.bottom()));
    }
  }
  // Without this, a brush left from earlier drawing would fill the frame and hide the grid.
  canvas.painter.setBrush(Qt::NoBrush);
  canvas.painter.drawRect(plot);
}

void drawAxes(Canvas& canvas, const QRectF& plot, std::span<const Axis> axes) {
  for (const Axis& axis : axes) {
    const bool atStart = axis.side == Side::Left || axis.side == Side::Top;
    const double line = axis.side == Side::Left    ? plot.left()
                        : axis.side == Side::Right ? plot.right()
                        : axis.side == Side::Top   ? plot.top()
                                                   : plot.bottom();
    // From a position along the axis and a distance out of the plot to a point, so the code below
    // needn't care about the side.
    const auto place = [&](double along, double away) {
      const double across = line + (atStart ? -away : away);
      return axis.isUpright() ? QPointF(across, along) : QPointF(along, across);
    };
    const double length = axis.isUpright() ? plot.height() : plot.width();
    const std::vector<bool> shown = chooseLabels(axis, length);
    // With less than 8 pixels for each tick, only those with a label get a line: 60 ticks need 480
    // pixels, so on 400 they are crowded.
    const bool crowded = axis.ticks.size() * 2 * GAP > length;

    canvas.painter.setPen(QPen(Qt::black, 2, Qt::SolidLine, Qt::FlatCap));
    canvas.painter.drawLine(place(axis.scale.start, 0), place(axis.scale.end, 0));
    canvas.painter.setPen(QPen(Qt::black, 1));
    for (std::size_t i = 0; i < axis.ticks.size(); ++i) {
      const double at = axis.scale.at(axis.ticks[i].value);
      if (shown[i] || !crowded) canvas.painter.drawLine(place(at, 0), place(at, TICK_LENGTH));
    }
    for (std::size_t i = 0; i < axis.ticks.size(); ++i)
      if (shown[i])
        drawLabel(canvas, axis, axis.ticks[i], place(axis.scale.at(axis.ticks[i].value), TICK_LENGTH));
    drawTitle(canvas, plot, axis);
  }
}

}  // namespace karst::charts
