/*
 * Corrects the colour of hints in the palette and draws the close button of a tab itself; other
 * primitives go through to the base style. The base polishes the palette first, so that the
 * contrast is measured on its result.
 */
#include "frontend/windows/tab_style.h"

#include <QPainter>
#include <QStyleOption>
#include <cstdlib>

namespace karst {

/// A desktop's dark colours may come without one for hints, which then stay black.
void TabStyle::polish(QPalette& palette) {
  QProxyStyle::polish(palette);
  constexpr int leastContrast = 60;
  const auto lightness = [&](QPalette::ColorRole role) { return palette.color(role).lightness(); };
  // Lightness runs from 0 to 255: black hints on a ground of 40 differ by 40 and are replaced,
  // grey ones of 128 on white differ by 127 and stay.
  if (std::abs(lightness(QPalette::PlaceholderText) - lightness(QPalette::Base)) >= leastContrast) return;
  QColor hint = palette.color(QPalette::Text);
  hint.setAlphaF(0.5F);
  palette.setColor(QPalette::PlaceholderText, hint);
}

void TabStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                             const QWidget* widget) const {
  if (element != PE_IndicatorTabClose) return QProxyStyle::drawPrimitive(element, option, painter, widget);
  constexpr int size = 16, margin = 5;
  const QRect place = alignedRect(option->direction, Qt::AlignCenter, {size, size}, option->rect);
  const bool isUnderMouse = option->state.testFlag(State_MouseOver) && option->state.testFlag(State_Enabled);
  QColor colour = option->palette.color(QPalette::WindowText);
  painter->save();
  painter->setRenderHint(QPainter::Antialiasing);
  if (isUnderMouse) {
    colour.setAlphaF(0.15F);
    painter->setPen(Qt::NoPen);
    painter->setBrush(colour);
    painter->drawRoundedRect(place, 3, 3);
  }
  // The ground has used the same colour at 0.15, so the opacity is set anew for the lines.
  colour.setAlphaF(isUnderMouse ? 0.9F : 0.5F);
  painter->setPen(QPen(colour, 1.3));
  const QRectF cross = QRectF(place).adjusted(margin, margin, -margin, -margin);
  painter->drawLine(cross.topLeft(), cross.bottomRight());
  painter->drawLine(cross.topRight(), cross.bottomLeft());
  painter->restore();
}

}  // namespace karst
