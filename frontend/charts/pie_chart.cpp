/*
 * Draws a pie from the first series and writes the names of its sectors beside it. drawPie turns
 * the values into sectors that follow each other clockwise from the top, paints them, and hands
 * the same sectors to drawNames. There they are split into a right and a left side, cut down to
 * the rows that fit, and joined to their names by leaders. Angles are in radians and heights in
 * pixels that grow downwards, which the sines, cosines and sort orders rely on.
 */
#include <algorithm>
#include <numbers>
#include <numeric>

#include "frontend/charts/round_charts.h"

namespace karst::charts {

namespace {

constexpr double FULL_CIRCLE = 2 * std::numbers::pi;

struct Sector {
  int point;
  double start, size;  ///< angles, clockwise from the top
  double middle() const { return start + size / 2; }
};

// Angle 0 points up and a quarter turn points right, hence the sine for x and the negative cosine
// for y.
QPointF onCircle(QPointF centre, double radius, double angle) {
  return centre + QPointF(std::sin(angle), -std::cos(angle)) * radius;
}

QPolygonF outlineOf(const Sector& sector, QPointF centre, double radius) {
  constexpr double stepAngle = 0.05;
  // Chords of at most 0.05 radians pass for an arc: a full circle gets 126 of them. At least one
  // step is needed, as the loop divides by steps.
  const int steps = std::max(static_cast<int>(std::ceil(sector.size / stepAngle)), 1);
  QPolygonF outline{centre};
  for (int k = 0; k <= steps; ++k)
    outline.append(onCircle(centre, radius, sector.start + sector.size * k / steps));
  return outline;
}

QBrush shaded(const QColor& colour, QPointF centre, double radius) {
  // Centre and radius are those of the whole pie, not of a sector, so the light falls from the
  // upper left across all sectors alike.
  QRadialGradient shade(centre, radius, centre - QPointF(radius, radius) * 0.3);
  shade.setColorAt(0, colour.lighter(135));
  shade.setColorAt(0.6, colour);
  shade.setColorAt(1, colour.darker(135));
  return shade;
}

/// Rows near the heights that are wanted, in order and apart from each other.
std::vector<double> spreadRows(const std::vector<double>& wanted, double row, double top, double bottom) {
  // Pool adjacent violators: rows that would overlap move as one block around their mean.
  struct Block {
    double sum;
    int rows;
    double mean() const { return sum / rows; }
  };
  std::vector<Block> blocks;
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    // Taking off i rows turns "at least a row apart" into "not falling". With rows of 14, the
    // heights 100, 102, 130 become 100, 88, 102; the first two merge to a mean of 94, and adding
    // the rows back gives 94, 108, 130.
    blocks.push_back({wanted[i] - row * static_cast<double>(i), 1});
    // A merged block can now lie above the one before it, so merging goes on backwards until the
    // means are in order. This needs wanted to be sorted from top to bottom.
    while (blocks.size() > 1 && blocks.end()[-2].mean() > blocks.back().mean()) {
      const Block last = blocks.back();
      blocks.pop_back();
      blocks.back().sum += last.sum;
      blocks.back().rows += last.rows;
    }
  }
  std::vector<double> heights;
  // The limit for the first row, so that the last one still ends at bottom. It is never less than
  // top, as std::clamp needs its bounds in order.
  const double lowest = std::max(bottom - row * (static_cast<double>(wanted.size()) - 1), top);
  for (const Block& block : blocks)
    for (int k = 0; k < block.rows; ++k)
      heights.push_back(std::clamp(block.mean(), top, lowest) + row * static_cast<double>(heights.size()));
  return heights;
}

/// From a sector to the height of its name, around the pie and never across it.
QPolygonF leaderOf(const Sector& sector, double height, QPointF centre, double radius, double elbow) {
  constexpr double stepAngle = 0.05;
  const double outer = radius + elbow, start = sector.middle();
  const QPointF rim = onCircle(centre, radius, start), bend = onCircle(centre, outer, start);
  // The name lies beyond the bend, on the same side of the centre, so a vertical line from the
  // bend leads away from the pie. In other cases the leader has to wind around it.
  const bool isOutwards = std::abs(height - centre.y()) >= std::abs(bend.y() - centre.y()) &&
                          (height < centre.y()) == (bend.y() < centre.y());
  if (isOutwards) return {rim, {bend.x(), height}};
  // Solves height = centre.y() - outer * cos(angle). The clamp keeps acos defined for rows above
  // or below the outer circle.
  const double fromTop = std::acos(std::clamp((centre.y() - height) / outer, -1.0, 1.0));
  // acos yields angles of the right half only; for the left half they are mirrored, so a quarter
  // turn becomes three quarters.
  const double end = start <= std::numbers::pi ? fromTop : FULL_CIRCLE - fromTop;
  const int steps = std::max(static_cast<int>(std::abs(end - start) / stepAngle), 1);
  QPolygonF leader{rim};
  // Radius and angle grow together: the leader leaves the rim as a spiral and reaches the outer
  // circle at the height of the name.
  for (int k = 1; k <= steps; ++k)
    leader.append(onCircle(centre, radius + elbow * k / steps, start + (end - start) * k / steps));
  return leader;
}

/// Names beside the pie, with lines to their sectors. Where there is no room for all, the smallest sectors
/// go without.
void drawNames(Canvas& canvas, const Chart& chart, std::span<const Sector> sectors, QPointF centre,
               double radius) {
  constexpr double rowHeight = 14, elbow = 14, stub = 6, free = 1.5 * rowHeight;
  for (const bool right : {true, false}) {
    std::vector<Sector> named;
    for (const Sector& sector : sectors)
      if ((std::sin(sector.middle()) >= 0) == right &&
          !chart.categories.value(sector.point).trimmed().isEmpty())
        named.push_back(sector);
    const double top = centre.y() - radius - free, bottom = centre.y() + radius + free;
    // A radius of 100 gives 242 pixels from top to bottom, which is room for 17 rows on each side.
    const std::size_t room = static_cast<std::size_t>((bottom - top) / rowHeight);
    // By size first, so that the cut below drops the smallest; among equal sizes the earlier
    // points stay.
    std::ranges::stable_sort(named, std::greater(), &Sector::size);
    named.resize(std::min(named.size(), room));
    // Back to the order from top to bottom that spreadRows needs. On the left side angles grow
    // upwards, hence the minus.
    std::ranges::sort(named, {}, [&](const Sector& s) { return right ? s.middle() : -s.middle(); });
    std::vector<double> wanted;
    for (const Sector& sector : named)
      wanted.push_back(onCircle(centre, radius + elbow, sector.middle()).y());
    const std::vector<double> heights = spreadRows(wanted, rowHeight, top, bottom);

    for (std::size_t i = 0; i < named.size(); ++i) {
      const double share = named[i].size / FULL_CIRCLE * 100;
      const double outwards = right ? 1 : -1;
      QPolygonF leader = leaderOf(named[i], heights[i], centre, radius, elbow);
      const QPointF end = leader.back() + QPointF(outwards * stub, 0);
      leader.append(end);
      canvas.painter.setPen(QPen(QColor(0x606060), 1));
      canvas.painter.drawPolyline(leader);
      // The 6 pixels hold the gap of 3 before the text and as much at the edge of the picture. The
      // share is kept whole, and the name gets the width that remains.
      const double width = (right ? canvas.size.width() - end.x() : end.x()) - 6;
      // A sector shows only the size of a value.
      const QString sign = chart.series[0].y[named[i].point] < 0 ? ", negative" : "";
      const QString shareText = sign + " (" + numberText(share, share < 10 ? 2 : 3) + "%)";
      const QString name = fitted(chart.categories[named[i].point], Font::Label,
                                  width - sizeOf(shareText, Font::Label).width());
      canvas.text(end + QPointF(outwards * 3, 0), (right ? Qt::AlignLeft : Qt::AlignRight) | Qt::AlignVCenter,
                  name + shareText, Font::Label);
    }
  }
}

}  // namespace

void drawPie(Canvas& canvas, const Chart& chart) {
  constexpr double thinnest = 0.5;  // pixels at the rim: what is thinner isn't seen
  const double width = canvas.size.width(), height = canvas.size.height();
  // A picture of 600 by 400 gives min(200, 114.3), so a radius of 114 around the centre (300,
  // 200).
  const double radius = std::max(std::floor(std::min(width / 3, 2 * height / 7)), 20.0);
  const QPointF centre(std::floor(width / 2), std::floor(9 * height / 20) + 20);
  canvas.picture.plot = {centre - QPointF(radius, radius), QSizeF(2 * radius, 2 * radius)};
  drawBackground(canvas, chart);
  drawCaption(canvas, chart.caption, {width / 2, 18 * height / 20});

  const std::vector<double>& values = chart.series[0].y;
  // Negative values take part with their magnitude; values that can't be drawn count as 0 and get
  // no sector. If nothing is left, the division by total isn't reached.
  const auto sizeOfValue = [](double value) { return isDrawable(value) ? std::abs(value) : 0; };
  const double total = std::transform_reduce(values.begin(), values.end(), 0.0, std::plus(), sizeOfValue);
  std::vector<Sector> sectors;
  double angle = 0, drawnUpTo = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (sizeOfValue(values[i]) == 0) continue;
    sectors.push_back({static_cast<int>(i), angle, sizeOfValue(values[i]) / total * FULL_CIRCLE});
    angle += sectors.back().size;
  }
  for (const Sector& sector : sectors) {
    const QPolygonF outline = outlineOf(sector, centre, radius);
    canvas.picture.marks.push_back({outline.boundingRect(), 0, sector.point, outline});
    const double end = sector.start + sector.size;
    // Thin sectors are gathered until they fill half a pixel at the rim, then painted as one in
    // the colour of the last. At a radius of 100 that takes 0.005 radians: of sectors with 0.002
    // each, the third is painted from 0 to 0.006. Their marks were stored before, each with its
    // own outline.
    if ((end - drawnUpTo) * radius < thinnest) continue;
    // On narrow sectors the border would hide the colour, and a single sector would show a line
    // from the centre to the top.
    const bool bordered = sector.size * radius >= 3 && sectors.size() > 1;
    const QColor colour = seriesColour(sector.point);
    const QPen border(chart.raised ? QColor(Qt::white) : colour.darker(140), 1);
    canvas.painter.setPen(bordered ? border : QPen(Qt::NoPen));
    canvas.painter.setBrush(chart.raised ? shaded(colour, centre, radius) : QBrush(colour));
    canvas.painter.drawPolygon(outlineOf({0, drawnUpTo, end - drawnUpTo}, centre, radius));
    drawnUpTo = end;
  }
  drawNames(canvas, chart, sectors, centre, radius);
}

}  // namespace karst::charts
