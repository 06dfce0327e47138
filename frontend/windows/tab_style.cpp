#include "frontend/windows/tab_style.h"

#include <QPainter>
#include <QStyleOption>

namespace karst {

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
  colour.setAlphaF(isUnderMouse ? 0.9F : 0.5F);
  painter->setPen(QPen(colour, 1.3));
  const QRectF cross = QRectF(place).adjusted(margin, margin, -margin, -margin);
  painter->drawLine(cross.topLeft(), cross.bottomRight());
  painter->drawLine(cross.topRight(), cross.bottomLeft());
  painter->restore();
}

}  // namespace karst
