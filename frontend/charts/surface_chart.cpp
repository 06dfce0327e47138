/*
 * Draws heights over x and y as a lit surface in a box seen in perspective. Places are shares from
 * 0 to 1 of the three ranges until View projects them to pixels and a distance. The field is
 * sampled on a square grid and cut into triangles, SurfacePicture keeps the nearest one at every
 * pixel, and its paint step then adds colours and lines. The walls have to come before that
 * picture and the front edges after it, since the canvas itself knows no depth.
 */
#include <QImage>
#include <algorithm>
#include <numbers>

#include "frontend/charts/field_charts.h"
#include "frontend/charts/height_field.h"

namespace karst::charts {

namespace {

/// A place in the box around the surface: shares of its three ranges.
struct Place {
  // After projection x and y are pixels, and z is a distance that grows away from the viewer.
  double x, y, z;
};

/// Sees the box from above its corner of lowest y and highest x, so that x runs towards the viewer.
class View {
 public:
  View(QPointF centre, double width, double depth, double height)
      : centre_(centre), width_(width), depth_(depth), height_(height) {}

  /// Pixels, and the distance from the viewer as third coordinate.
  Place project(const Place& place) const {
    // The box is turned by 45 degrees about its upright axis and seen from 30 degrees above.
    const double turned = std::numbers::sqrt2 / 2, sine = 0.5, cosine = std::numbers::sqrt3 / 2;
    // A share of 0.5 in all three is the middle of the box, which lands on centre_.
    const double x = (place.x - 0.5) * width_, y = (place.y - 0.5) * depth_, z = (place.z - 0.5) * height_;
    const double across = (x + y) * turned, away = (y - x) * turned;
    // Zero at the middle of the box and negative in front of it.
    const double distance = away * cosine - z * sine;
    // The viewer stands five times the longest side away. Distances within the box stay below 0.87
    // of that side, so the divisor below can't reach zero and sizes change by about a fifth at
    // most.
    const double viewer = 5 * std::max({width_, depth_, height_});
    const double shrunk = viewer / (viewer + distance);
    return {centre_.x() + across * shrunk, centre_.y() - (away * sine + z * cosine) * shrunk, distance};
  }
  QPointF at(double x, double y, double z) const {
    const Place p = project({x, y, z});
    return {p.x, p.y};
  }

 private:
  QPointF centre_;
  double width_, depth_, height_;
};

/// A pixel of the surface's picture, with its distance as in a depth buffer.
struct Seen {
  // Infinity marks a pixel that no triangle has reached, so the first finite distance wins.
  float distance = std::numeric_limits<float>::infinity();
  float x = 0, y = 0, z = 0, light = 0;
  bool isSurface() const { return distance < std::numeric_limits<float>::infinity(); }
};

class SurfacePicture {
 public:
  // Sharpness is the number of picture pixels to one unit of the canvas. The extra column and row
  // give the far edges of the area a pixel of their own.
  SurfacePicture(const QRectF& area, int sharpness)
      : origin_(area.topLeft()),
        sharpness_(sharpness),
        columns_(static_cast<int>(area.width() * sharpness) + 1),
        rows_(static_cast<int>(area.height() * sharpness) + 1),
        seen_(static_cast<std::size_t>(columns_) * rows_) {}

  struct Corner {
    Place pixel, place;
    double light;
  };

  // Fills a triangle pixel by pixel, mixing place, light and distance from its corners. Triangles
  // may come in any order, as the nearest one stays.
  void triangle(const Corner& a, const Corner& b, const Corner& c) {
    const auto column = [&](const Corner& k) { return (k.pixel.x - origin_.x()) * sharpness_; };
    const auto row = [&](const Corner& k) { return (k.pixel.y - origin_.y()) * sharpness_; };
    const double ax = column(a), ay = row(a), bx = column(b), by = row(b), cx = column(c), cy = row(c);
    // Twice the area, signed by the sense of rotation. Both weights are divided by it, so either
    // sense works. A triangle seen edge-on would divide by almost nothing and is left out.
    const double area = (bx - ax) * (cy - ay) - (by - ay) * (cx - ax);
    if (std::abs(area) < 1e-9) return;
    // The bounds are cut to the picture, so the index into seen_ stays valid for corners outside
    // it.
    const int left = std::max(static_cast<int>(std::ceil(std::min({ax, bx, cx}))), 0);
    const int right = std::min(static_cast<int>(std::floor(std::max({ax, bx, cx}))), columns_ - 1);
    const int top = std::max(static_cast<int>(std::ceil(std::min({ay, by, cy}))), 0);
    const int bottom = std::min(static_cast<int>(std::floor(std::max({ay, by, cy}))), rows_ - 1);
    for (int y = top; y <= bottom; ++y)
      for (int x = left; x <= right; ++x) {
        // v and w are the weights of b and c, and u is the rest for a. For corners (0, 0), (4, 0)
        // and (0, 4), pixel (1, 2) gets v = 0.25, w = 0.5 and u = 0.25.
        const double v = ((x - ax) * (cy - ay) - (y - ay) * (cx - ax)) / area;
        const double w = ((bx - ax) * (y - ay) - (by - ay) * (x - ax)) / area, u = 1 - v - w;
        // A little slack, since rounding could otherwise drop a pixel on the edge between two
        // triangles from both and leave a pinhole.
        const double outside = -1e-9;
        if (u < outside || v < outside || w < outside) continue;
        const auto mix = [&](double fromA, double fromB, double fromC) {
          return static_cast<float>(u * fromA + v * fromB + w * fromC);
        };
        Seen& seen = seen_[static_cast<std::size_t>(y) * columns_ + x];
        const float distance = mix(a.pixel.z, b.pixel.z, c.pixel.z);
        if (distance >= seen.distance) continue;
        seen = {distance, mix(a.place.x, b.place.x, c.place.x), mix(a.place.y, b.place.y, c.place.y),
                mix(a.place.z, b.place.z, c.place.z), mix(a.light, b.light, c.light)};
      }
  }

  /// Colours by height, and lines where x, y or the height passes one of so many steps.
  void paint(QPainter& painter, const HeightColours& colours, double stepsX, double stepsY) const {
    QImage image(columns_, rows_, QImage::Format_ARGB32_Premultiplied);
    image.fill(Qt::transparent);
    // The number of colour steps in the whole range: a range of 10 with steps of 2 gives 5, and
    // contours where the share of height passes 0.2, 0.4 and so on.
    const double stepsZ = colours.range.size() / colours.step;
    // With 5 steps, 0.39 and 0.41 become 1 and 2 after rounding down, so a line runs between them.
    const auto passes = [](float a, float b, double steps) {
      return std::floor(a * steps) != std::floor(b * steps);
    };
    for (int y = 0; y < rows_; ++y) {
      QRgb* const line = reinterpret_cast<QRgb*>(image.scanLine(y));
      for (int x = 0; x < columns_; ++x) {
        const Seen& here = seen_[static_cast<std::size_t>(y) * columns_ + x];
        if (!here.isSurface()) continue;
        const QColor colour = colours.at(colours.range.low + here.z * colours.range.size());
        double red = colour.red() * here.light, green = colour.green() * here.light,
               blue = colour.blue() * here.light;
        const auto blend = [&](double shade, double share) {
          red += (shade - red) * share, green += (shade - green) * share, blue += (shade - blue) * share;
        };
        // Comparing with the right and lower neighbours alone marks a crossing on one side, which
        // keeps lines thin. At the picture's border a pixel is compared with itself and finds
        // none.
        const Seen& next = x + 1 < columns_ ? seen_[static_cast<std::size_t>(y) * columns_ + x + 1] : here;
        const Seen& below = y + 1 < rows_ ? seen_[static_cast<std::size_t>(y + 1) * columns_ + x] : here;
        bool grid = false, contour = false;
        for (const Seen* other : {&next, &below}) {
          // An empty neighbour holds zeros, which would pass for a crossing and outline the
          // surface.
          if (!other->isSurface()) continue;
          grid = grid || passes(here.x, other->x, stepsX) || passes(here.y, other->y, stepsY);
          contour = contour || passes(here.z, other->z, stepsZ);
        }
        // Contours are blended after the grid and so dominate where both meet: a shade of 200
        // becomes 130 and then 205.
        if (grid) blend(0, 0.35);
        if (contour) blend(255, 0.6);
        const auto byte = [](double value) { return static_cast<int>(std::clamp(value, 0.0, 255.0)); };
        // Painted pixels are opaque; the untouched ones stay transparent and show the walls.
        line[x] = qRgb(byte(red), byte(green), byte(blue));
      }
    }
    // The image has sharpness times as many pixels as the area has units, so it is scaled down
    // here, and smoothing softens its edges.
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRectF(origin_, QSizeF(columns_, rows_) / sharpness_), image);
  }

 private:
  QPointF origin_;
  int sharpness_, columns_, rows_;
  // Must stay declared after columns_ and rows_: members are initialised in this order, and its
  // size comes from them.
  std::vector<Seen> seen_;
};

// Makes 25921 corners and 51200 triangles. Heights are stored row after row, SAMPLES to a row.
constexpr int SAMPLES = 161;  // a side; smooth to the eye

/// Light falls from the upper left onto a surface of the box's proportions. It is faint: colours tell
/// heights.
double lightAt(const std::vector<double>& heights, int column, int row) {
  const auto at = [&](int c, int r) {
    return heights[static_cast<std::size_t>(std::clamp(r, 0, SAMPLES - 1)) * SAMPLES +
                   std::clamp(c, 0, SAMPLES - 1)];
  };
  // Neighbours on both sides are two samples apart and a sample is 1/160 of the range, so a rise
  // of 0.01 between them is a slope of 0.8.
  const double slopeX = (at(column + 1, row) - at(column - 1, row)) * (SAMPLES - 1) / 2;
  const double slopeY = (at(column, row + 1) - at(column, row - 1)) * (SAMPLES - 1) / 2;
  // Next to a gap in the field there is no slope to go by, so the colour keeps its full strength.
  if (std::isnan(slopeX) || std::isnan(slopeY)) return 1;
  const double facing = (1 + 0.6 * slopeX - 0.2 * slopeY) / std::sqrt(1 + slopeX * slopeX + slopeY * slopeY);
  // Flat ground has a facing of 1 and full light. A slope of -2 along x gives about -0.09 and a
  // light of 0.89.
  return std::clamp(0.9 + 0.1 * facing, 0.86, 1.0);
}

void drawField(Canvas& canvas, const View& view, const QRectF& area, const HeightField& field,
               const HeightColours& colours, double stepsX, double stepsY) {
  constexpr int sharpness = 2;
  std::vector<double> heights = field.sampled(SAMPLES, SAMPLES);
  // Heights become shares of the colours' range, as View expects. Missing ones stay NaN and are
  // skipped below.
  for (double& height : heights) height = (height - colours.range.low) / colours.range.size();

  SurfacePicture picture(area, sharpness);
  std::vector<SurfacePicture::Corner> corners;
  for (int row = 0; row < SAMPLES; ++row)
    for (int column = 0; column < SAMPLES; ++column) {
      // The number of corners so far is the index of this one, as both lists run row by row; every
      // turn must therefore add a corner, even for a missing height.
      const Place place{static_cast<double>(column) / (SAMPLES - 1), static_cast<double>(row) / (SAMPLES - 1),
                        heights[corners.size()]};
      // Colours that aren't continuous are left unlit, so a step keeps one shade throughout.
      corners.push_back({view.project(place), place, colours.continuous ? lightAt(heights, column, row) : 1});
    }
  for (int row = 0; row + 1 < SAMPLES; ++row)
    for (int column = 0; column + 1 < SAMPLES; ++column) {
      const std::size_t a = static_cast<std::size_t>(row) * SAMPLES + column, c = a + SAMPLES;
      // Both halves of a cell share the diagonal from a + 1 to c. One missing corner drops just
      // the triangles that touch it, so a gap can end in half a cell.
      for (const auto& [i, j, k] : {std::array{a, a + 1, c}, std::array{a + 1, c + 1, c}})
        if (!std::isnan(heights[i]) && !std::isnan(heights[j]) && !std::isnan(heights[k]))
          picture.triangle(corners[i], corners[j], corners[k]);
    }
  picture.paint(canvas.painter, colours, stepsX, stepsY);
}

/// The floor and the two walls behind the surface, with the lines of the ticks.
void drawWalls(QPainter& painter, const View& view, const Scale& x, const Scale& y, const Scale& z,
               std::span<const Tick> ticksX, std::span<const Tick> ticksY, std::span<const Tick> ticksZ) {
  painter.save();  // on paper a translucent brush would make the surface's picture so, too
  painter.setPen(QPen(QColor(0xa0a0a0), 1));
  painter.setBrush(QColor(255, 255, 255, 200));
  // The floor, then the walls at x = 0 and y = 1. These lie behind the surface because the viewer
  // looks from high x and low y.
  painter.drawPolygon(QPolygonF{view.at(0, 0, 0), view.at(1, 0, 0), view.at(1, 1, 0), view.at(0, 1, 0)});
  painter.drawPolygon(QPolygonF{view.at(0, 0, 0), view.at(0, 1, 0), view.at(0, 1, 1), view.at(0, 0, 1)});
  painter.drawPolygon(QPolygonF{view.at(0, 1, 0), view.at(1, 1, 0), view.at(1, 1, 1), view.at(0, 1, 1)});
  painter.setPen(QPen(QColor(0xc8c8c8), 1));
  for (const Tick& tick : ticksX) {
    const double at = x.at(tick.value);
    // Crosses the floor and climbs the wall at y = 1; the lines of y do the same on the wall at x
    // = 0, and those of z follow both walls.
    painter.drawPolyline(QPolygonF{view.at(at, 0, 0), view.at(at, 1, 0), view.at(at, 1, 1)});
  }
  for (const Tick& tick : ticksY) {
    const double at = y.at(tick.value);
    painter.drawPolyline(QPolygonF{view.at(1, at, 0), view.at(0, at, 0), view.at(0, at, 1)});
  }
  for (const Tick& tick : ticksZ) {
    const double at = z.at(tick.value);
    painter.drawPolyline(QPolygonF{view.at(0, 0, at), view.at(0, 1, at), view.at(1, 1, at)});
  }
  painter.restore();
}

/// Numbers and title along an edge of the box, on the side that `away` points to.
void drawEdge(Canvas& canvas, QPointF from, QPointF to, QPointF away, std::span<const Tick> ticks,
              const Scale& scale, const QString& title) {
  constexpr double tickLength = 6;
  // The text grows away from the edge: for a direction of (-0.6, 0.8) its top right corner is at
  // the tick.
  const Qt::Alignment side =
      (away.x() < 0 ? Qt::AlignRight : Qt::AlignLeft) | (away.y() > 0 ? Qt::AlignTop : Qt::AlignVCenter);
  canvas.painter.setPen(QPen(Qt::black, 2));
  canvas.painter.drawLine(from, to);
  canvas.painter.setPen(QPen(Qt::black, 1));
  double widest = 0;
  for (const Tick& tick : ticks) {
    // The scale gives a share of the edge, which is laid straight between its ends without
    // perspective.
    const QPointF at = from + (to - from) * scale.at(tick.value);
    canvas.painter.drawLine(at, at + away * tickLength);
    canvas.textIfRoom(at + away * (tickLength + 1), side, tick.label, Font::Label);
    widest = std::max(widest, sizeOf(tick.label, Font::Label).width());
  }
  // The title stands beyond the widest number, even if that one found no room, plus 24 pixels.
  canvas.textIfRoom((from + to) / 2 + away * (widest + 4 * tickLength), side, title, Font::Legend);
}

}  // namespace

void drawSurface(Canvas& canvas, const Chart& chart) {
  constexpr double stripWidth = 14, labelSpacing = 34;
  const double width = canvas.size.width(), height = canvas.size.height();
  drawBackground(canvas, chart);
  const double roomX = std::max(width - 2 * MARGIN, 0.0), roomY = std::max(height - 2 * MARGIN, 0.0);
  // Without a pixel of room the background is all that gets drawn.
  if (roomX < 1 || roomY < 1) return;
  const Series& points = chart.series[0];
  const HeightField field(points);
  const Range rangeX = field.x.padded(0), rangeY = field.y.padded(0);
  const HeightColours colours(field.z, roomY / 2, chart.raised);
  const Scale x{rangeX}, y{rangeY}, z{colours.range};

  // The box gets half the room, leaving the rest for the edges' numbers, the titles and the strip
  // of colours.
  const View view({width / 2, height / 2}, roomX / 2, roomY / 2, roomY / 2);
  // Lengths are taken after projection, because the spacing of ticks is meant in pixels on the
  // canvas.
  const auto lengthOf = [&](QPointF a, QPointF b) { return std::hypot((b - a).x(), (b - a).y()); };
  const std::vector<Tick> ticksX =
      numberTicks(rangeX, lengthOf(view.at(0, 0, 0), view.at(1, 0, 0)), labelSpacing);
  const std::vector<Tick> ticksY =
      numberTicks(rangeY, lengthOf(view.at(1, 0, 0), view.at(1, 1, 0)), labelSpacing);
  const std::vector<Tick> ticksZ = numberTicks(colours.range, roomY / 2, TICK_SPACING);
  drawWalls(canvas.painter, view, x, y, z, ticksX, ticksY, ticksZ);

  // The bounds of all eight corners enclose the projected box. They are also the area of the
  // surface's picture, which cuts off what lies outside.
  QPolygonF box;
  for (const double atX : {0, 1})
    for (const double atY : {0, 1})
      for (const double atZ : {0, 1}) box.append(view.at(atX, atY, atZ));
  canvas.picture.plot = box.boundingRect();
  // Converts the distance of two ticks into steps over the whole range: ticks 2 apart in a range
  // of 10 give 5. Fewer than two ticks leave a single step.
  const auto steps = [](const std::vector<Tick>& ticks, const Range& range) {
    return ticks.size() > 1 ? range.size() / (ticks[1].value - ticks[0].value) : 1;
  };
  drawField(canvas, view, canvas.picture.plot, field, colours, steps(ticksX, rangeX), steps(ticksY, rangeY));

  // The strip stands 5/12 of the room left of the middle: 250 pixels for a room of 600, and never
  // less than 222.
  QRectF strip(width / 2 - 5 * std::max(roomX, 533.0) / 12 - stripWidth / 2, height / 2 - roomY / 4,
               stripWidth, roomY / 2);
  // The axis comes first, as its depth tells how far the strip must move right to keep the numbers
  // on the canvas.
  const Axis heights = colours.axisAt(strip, Side::Left, points.name);
  strip.moveLeft(std::max(strip.left(), heights.depth()));
  colours.draw(canvas, strip, heights);
  canvas.keepFree(strip);
  drawEdge(canvas, view.at(0, 0, 0), view.at(1, 0, 0), {-0.6, 0.8}, ticksX, x, chart.xTitle);
  drawEdge(canvas, view.at(1, 0, 0), view.at(1, 1, 0), {0.6, 0.8}, ticksY, y, chart.yTitle);
  // Beside its numbers the title of the heights would touch the scale of colours.
  const QPointF peak = view.at(0, 0, 1);
  drawEdge(canvas, view.at(0, 0, 0), peak, {-1, 0}, ticksZ, z, {});
  canvas.textIfRoom(peak - QPointF(0, 8), Qt::AlignHCenter | Qt::AlignBottom, chart.zTitle, Font::Legend);
  drawCaption(canvas, chart.caption, {13 * width / 16, 17 * height / 20});
}

}  // namespace karst::charts
