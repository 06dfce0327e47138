/*
 * Holds the toolbar's table and draws its pictures from short texts of letters and numbers.
 * drawIcon() turns such a text into a path and strokes it in the wanted colour at three sizes, so
 * the same picture stays sharp on dense screens and can be redrawn when colours change.
 */
#include "frontend/windows/command_icons.h"

#include <QPainter>
#include <QPainterPath>
#include <sstream>

namespace karst {

namespace {

// The list is included with both macros defined as table rows. A separator gets an empty picture,
// which is how users of the table recognize it.
constexpr Tool TOOLS[] = {
#define TOOL(command, picture) {CommandId::command, picture},
#define TOOL_LINE() {CommandId{}, ""},
#include "frontend/windows/toolbar.def"
#undef TOOL_LINE
#undef TOOL
};

constexpr int FIELD = 24;
constexpr double LINE_WIDTH = 1.6;

QPainterPath pathOf(const char* picture) {
  QPainterPath path;
  std::istringstream text(picture);
  const auto number = [&] {
    double value = 0;
    text >> value;
    return value;
  };
  const auto point = [&] {
    // The two reads must stay in one declaration: as arguments of QPointF their order would be
    // open, and x and y could be swapped. The curve and the rectangle below name their points for
    // the same reason.
    const double x = number(), y = number();
    return QPointF(x, y);
  };
  for (char action; text >> action;) {
    if (action == 'M') path.moveTo(point());
    if (action == 'L') path.lineTo(point());
    if (action == 'Z') path.closeSubpath();
    if (action == 'C') {
      const QPointF first = point(), second = point();
      path.cubicTo(first, second, point());
    }
    if (action == 'O') {
      const QPointF centre = point();
      const double radius = number();
      path.addEllipse(centre, radius, radius);
    }
    if (action == 'R') {
      const QPointF corner = point(), size = point();
      const double radius = number();
      path.addRoundedRect(corner.x(), corner.y(), size.x(), size.y(), radius, radius);
    }
  }
  return path;
}

}  // namespace

std::span<const Tool> tools() {
  return TOOLS;
}

QIcon drawIcon(const char* picture, const QColor& colour) {
  QIcon icon;
  // The pixmaps are 24, 48 and 72 pixels wide; the scaled painter turns the line of 1.6 into 4.8
  // pixels on the largest.
  for (const int scale : {1, 2, 3}) {
    QPixmap pixmap(FIELD * scale, FIELD * scale);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.scale(scale, scale);
    painter.setPen(QPen(colour, LINE_WIDTH, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPath(pathOf(picture));
    painter.end();
    // Set only after painting: a painter opened on a pixmap with this ratio would scale a second
    // time.
    pixmap.setDevicePixelRatio(scale);
    icon.addPixmap(pixmap);
  }
  return icon;
}

}  // namespace karst
