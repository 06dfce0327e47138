#pragma once

#include "frontend/charts/chart_picture.h"

namespace karst::charts {

enum class Font {
  Label,
  BoldLabel,
  OverData,  ///< the same with a light rim, to be read on any colour
  Legend,
  Title
};

QSizeF sizeOf(const QString& text, Font font);
QRectF boxOf(const QString& text, Font font, Qt::Alignment alignment);  ///< around an anchor at 0, 0
double widestOf(const QStringList& texts, Font font);
QString fitted(const QString& text, Font font, double width);  ///< cut with an ellipsis

/// A line through many points without those that can't be seen, as they share a column of pixels.
QPolygonF visiblePart(std::span<const QPointF> points);

/// A painter that notes where texts and marks lie.
class Canvas {
 public:
  Canvas(QPainter& painter, QSizeF size, ChartPicture& picture)
      : painter(painter), size(size), picture(picture) {}

  /// The side of the text's box that `alignment` names lies at the anchor; the text turns around it,
  /// clockwise.
  void text(QPointF anchor, Qt::Alignment alignment, const QString& text, Font font, double angle = 0);
  /// The same, unless it would cover another text or what is kept free.
  void textIfRoom(QPointF anchor, Qt::Alignment alignment, const QString& text, Font font);
  /// Whether it would cover neither.
  bool hasRoomFor(const QRectF& box) const;
  void keepFree(const QRectF& area) { taken_.push_back(area); }

  void mark(const QRectF& box, int series, int point) { picture.marks.push_back({box, series, point}); }
  /// Round symbols at the points of a series, marked with their numbers; tiny ones are marked only.
  void symbols(int series, std::span<const QPointF> centres, double diameter, const QColor& colour,
               bool raised);
  void symbol(QPointF centre, double diameter, const QColor& colour, bool raised);
  /// Straight lines through points; those that aren't finite part it.
  void curve(std::span<const QPointF> points, const QColor& colour, double width);
  /// A bar or box with borders, in the chart's look.
  void bar(const QRectF& bar, const QColor& colour, bool raised, bool lying = false);

  QPainter& painter;
  const QSizeF size;
  ChartPicture& picture;

 private:
  std::vector<QRectF> taken_;
};

}  // namespace karst::charts
