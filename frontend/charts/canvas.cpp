/*
 * Draws the parts of a chart with a QPainter: texts, round symbols, curves and bars. Each text
 * drawn leaves its box in taken_, and optional texts are dropped where they would meet one, so
 * texts that must appear have to be drawn before the optional ones. Texts and symbols are also
 * recorded beside the painting, as boxes and marks. For long series the work is held down by
 * leaving out points and symbols that fall on pixels already covered.
 */
#include "frontend/charts/canvas.h"

#include <QFontMetricsF>
#include <QImage>
#include <QPaintEngine>
#include <QPainterPath>
#include <algorithm>

namespace karst::charts {

namespace {

/// In pixels, so that no layout depends on the screen.
QFont fontOf(Font kind) {
  const bool isTitle = kind == Font::Title;
  QFont font(isTitle ? QStringList{"Liberation Serif", "Times New Roman"}
                     : QStringList{"Liberation Sans", "Arial"});
  font.setStyleHint(isTitle ? QFont::Serif : QFont::SansSerif);
  font.setPixelSize(isTitle ? 20 : kind == Font::Legend ? 13 : 11);
  font.setBold(kind != Font::Label);
  font.setItalic(isTitle);
  font.setHintingPreference(QFont::PreferNoHinting);  // letters keep their distances on paper
  return font;
}

// The metrics are built once per thread. They are looked up by the enum's value, so their order
// must be that of Font.
const QFontMetricsF& metricsOf(Font font) {
  thread_local const QFontMetricsF metrics[] = {
      QFontMetricsF(fontOf(Font::Label)), QFontMetricsF(fontOf(Font::BoldLabel)),
      QFontMetricsF(fontOf(Font::OverData)), QFontMetricsF(fontOf(Font::Legend)),
      QFontMetricsF(fontOf(Font::Title))};
  return metrics[static_cast<int>(font)];
}

bool isFinite(QPointF p) {
  return std::isfinite(p.x()) && std::isfinite(p.y());
}

void paintSymbol(QPainter& painter, QPointF centre, double diameter, const QColor& colour, bool raised) {
  const double radius = diameter / 2;
  // The outline thins out with small symbols: at a diameter of 4 it is 0.5 wide, from 8 on it is
  // 1.
  painter.setPen(QPen(colour.darker(150), std::min(1.0, diameter / 8)));
  if (raised) {
    // The focal point lies up and to the left of the centre, so the light seems to fall from
    // there.
    QRadialGradient sphere(centre, radius, centre - QPointF(radius, radius) * 0.4);
    sphere.setColorAt(0, colour.lighter(190));
    sphere.setColorAt(0.45, colour);
    sphere.setColorAt(1, colour.darker(165));
    painter.setBrush(sphere);
  } else {
    painter.setBrush(colour);
  }
  painter.drawEllipse(centre, radius, radius);
}

}  // namespace

QSizeF sizeOf(const QString& text, Font font) {
  const QFontMetricsF& metrics = metricsOf(font);
  if (!text.contains('\n')) return {metrics.horizontalAdvance(text), metrics.height()};
  return metrics.size(0, text);
}

// The box relative to an anchor at (0, 0). It starts centred, and each alignment flag then moves
// one direction: a text of 40 by 12 with AlignLeft alone spans 0 to 40 across and -6 to 6 down.
QRectF boxOf(const QString& text, Font font, Qt::Alignment alignment) {
  QRectF box(QPointF(), sizeOf(text, font));
  box.moveCenter({0, 0});
  if (alignment & Qt::AlignLeft) box.moveLeft(0);
  if (alignment & Qt::AlignRight) box.moveRight(0);
  if (alignment & Qt::AlignTop) box.moveTop(0);
  if (alignment & Qt::AlignBottom) box.moveBottom(0);
  return box;
}

double widestOf(const QStringList& texts, Font font) {
  double widest = 0;
  for (const QString& text : texts) widest = std::max(widest, sizeOf(text, font).width());
  return widest;
}

QString fitted(const QString& text, Font font, double width) {
  return metricsOf(font).elidedText(text, Qt::ElideRight, width);
}

void Canvas::text(QPointF anchor, Qt::Alignment alignment, const QString& text, Font font, double angle) {
  if (text.isEmpty()) return;
  const QRectF box = boxOf(text, font, alignment);
  const QTransform place = QTransform::fromTranslate(anchor.x(), anchor.y()).rotate(angle);
  picture.texts.push_back({text, place.map(QPolygonF(box))});
  // For a turned text this is the upright rectangle around it, which takes more room than the
  // letters do.
  taken_.push_back(picture.texts.back().box.boundingRect());
  painter.save();
  // Combined with the painter's present transformation instead of replacing it.
  painter.setTransform(place, true);
  painter.setFont(fontOf(font));
  if (font == Font::OverData) {
    QPainterPath letters;
    // A path places letters by their baseline, so the ascent is added to the top of the box. The
    // light outline goes under the black letters, which would otherwise be lost on dark data.
    letters.addText(box.left(), box.top() + metricsOf(font).ascent(), fontOf(font), text);
    painter.strokePath(letters, QPen(QColor(0xf4f4f4), 3, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  }
  painter.setPen(Qt::black);
  painter.drawText(box, Qt::AlignHCenter | Qt::TextDontClip, text);
  painter.restore();
}

void Canvas::textIfRoom(QPointF anchor, Qt::Alignment alignment, const QString& text, Font font) {
  // Most of many are sorted out by their anchors, before their texts are measured.
  if (std::ranges::any_of(taken_, [&](const QRectF& other) { return other.contains(anchor); })) return;
  if (hasRoomFor(boxOf(text, font, alignment).translated(anchor))) this->text(anchor, alignment, text, font);
}

bool Canvas::hasRoomFor(const QRectF& box) const {
  // Boxes that merely touch don't intersect, so texts may stand edge to edge.
  return std::ranges::none_of(taken_, [&](const QRectF& other) { return other.intersects(box); });
}

void Canvas::symbol(QPointF centre, double diameter, const QColor& colour, bool raised) {
  paintSymbol(painter, centre, diameter, colour, raised);
}

void Canvas::symbols(int series, std::span<const QPointF> centres, double diameter, const QColor& colour,
                     bool raised) {
  constexpr double smallestSeen = 3, smallestTarget = 6;
  // The marked area is at least 6 pixels wide, even for symbols too small to be drawn. The index
  // in a mark is that in centres, so skipped points don't shift the later ones.
  const double target = std::max(diameter, smallestTarget);
  for (std::size_t i = 0; i < centres.size(); ++i)
    if (isFinite(centres[i]))
      mark({centres[i] - QPointF(target, target) / 2, QSizeF(target, target)}, series, static_cast<int>(i));
  if (diameter < smallestSeen) return;

  constexpr std::size_t many = 1000;
  if (centres.size() < many) {
    for (const QPointF centre : centres)
      if (isFinite(centre)) paintSymbol(painter, centre, diameter, colour, raised);
    return;
  }
  // One picture of the symbol, sharp also on paper, copied once to each pixel.
  constexpr int sharpness = 4;
  // The 2 extra pixels leave room for the outline: a diameter of 7.5 gives a side of 10 and a
  // picture of 40 by 40.
  const int side = static_cast<int>(std::ceil(diameter)) + 2;
  QImage stamp(side * sharpness, side * sharpness, QImage::Format_ARGB32_Premultiplied);
  stamp.fill(Qt::transparent);
  QPainter stampPainter(&stamp);
  stampPainter.setRenderHint(QPainter::Antialiasing);
  stampPainter.scale(sharpness, sharpness);
  paintSymbol(stampPainter, QPointF(side, side) / 2, diameter, colour, raised);
  stampPainter.end();
  // On a raster the picture is reduced once here and not again for each copy; other engines keep
  // the finer one.
  if (painter.paintEngine()->type() == QPaintEngine::Raster)
    stamp = stamp.scaled(side, side, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);

  // One more than the size, as a centre on the right or bottom edge rounds to a pixel just past
  // the last.
  const int columns = static_cast<int>(size.width()) + 1, rows = static_cast<int>(size.height()) + 1;
  std::vector<bool> stamped(static_cast<std::size_t>(columns) * rows);
  for (const QPointF centre : centres) {
    if (!isFinite(centre)) continue;
    const QPoint pixel = centre.toPoint();
    if (pixel.x() < 0 || pixel.y() < 0 || pixel.x() >= columns || pixel.y() >= rows) continue;
    const std::size_t place = static_cast<std::size_t>(pixel.y()) * columns + pixel.x();
    // Symbols of one call look alike, so a second one on the same pixel would add nothing but
    // time.
    if (stamped[place]) continue;
    stamped[place] = true;
    painter.drawImage(QRectF(pixel.x() - side / 2.0, pixel.y() - side / 2.0, side, side), stamp);
  }
}

// Thins out a line to at most four points for each run within one pixel column. Heights 5, 9, 2, 7
// all stay, while 1, 2, 3 keep only the ends.
QPolygonF visiblePart(std::span<const QPointF> points) {
  QPolygonF line;
  for (std::size_t i = 0; i < points.size();) {
    // Points i to end - 1 lie in one column: its first, extreme and last ones make the picture.
    const double column = std::floor(points[i].x());
    std::size_t end = i + 1, lowest = i, highest = i;
    for (; end < points.size() && std::floor(points[end].x()) == column; ++end) {
      if (points[end].y() < points[lowest].y()) lowest = end;
      if (points[end].y() > points[highest].y()) highest = end;
    }
    // No valid index, so the first point is always taken. The four candidates are in ascending
    // order, so comparing with the previous one is enough to drop repeats.
    std::size_t last = points.size();
    for (const std::size_t k : {i, std::min(lowest, highest), std::max(lowest, highest), end - 1})
      if (k != last) line.append(points[last = k]);
    i = end;
  }
  return line;
}

void Canvas::curve(std::span<const QPointF> points, const QColor& colour, double width) {
  constexpr qsizetype piece = 32;  // long paths cost more than their parts
  constexpr qsizetype scribble = 20000;
  painter.save();
  painter.setPen(QPen(colour, width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  for (auto start = points.begin(); start != points.end();) {
    // Points that aren't finite split the curve, leaving a gap. If none but such points remain,
    // the part is empty and the loop ends.
    start = std::find_if(start, points.end(), isFinite);
    const auto end = std::find_if_not(start, points.end(), isFinite);
    const QPolygonF line = visiblePart({start, end});
    // Such a dense line is drawn thin and without smoothing to save time. The setting also holds
    // for later parts of this curve, until restore.
    if (line.size() > scribble) {
      painter.setPen(QPen(colour, 1));
      painter.setRenderHint(QPainter::Antialiasing, false);
    }
    // A single point between two gaps has no segment and would vanish without this.
    if (line.size() == 1) painter.drawPoint(line[0]);
    // Neighbouring pieces share a point, 0 to 32 and then 32 to 64, so the line has no breaks.
    for (qsizetype i = 0; i + 1 < line.size(); i += piece) painter.drawPolyline(line.mid(i, piece + 1));
    start = end;
  }
  painter.restore();
}

void Canvas::bar(const QRectF& bar, const QColor& colour, bool raised, bool lying) {
  constexpr double depth = 3, widthWithDepth = 8;
  // Measured across the bar, whatever its length. Thin bars are filled flat, since an outline or
  // depth would hide their colour.
  const double thickness = lying ? bar.height() : bar.width();
  if (thickness < widthWithDepth) {
    painter.fillRect(bar, colour);
    return;
  }
  if (!raised) {
    painter.setPen(QPen(colour.darker(140), 1));
    painter.setBrush(colour);
    painter.drawRect(bar);
    return;
  }
  // Up and to the right, as y grows downwards. The lighter top and darker side are painted with
  // this offset, then the front.
  const QPointF back(depth, -depth);
  painter.setPen(Qt::NoPen);
  painter.setBrush(colour.lighter(125));
  painter.drawPolygon(QPolygonF{bar.topLeft(), bar.topLeft() + back, bar.topRight() + back, bar.topRight()});
  painter.setBrush(colour.darker(170));
  painter.drawPolygon(
      QPolygonF{bar.topRight(), bar.topRight() + back, bar.bottomRight() + back, bar.bottomRight()});
  // The shading runs across the bar, from top to bottom if it lies and from left to right if it
  // stands.
  QLinearGradient light(bar.topLeft(), lying ? bar.bottomLeft() : bar.topRight());
  light.setColorAt(0, colour.lighter(118));
  light.setColorAt(0.35, colour);
  light.setColorAt(1, colour.darker(135));
  painter.setBrush(light);
  painter.drawRect(bar);
}

}  // namespace karst::charts
