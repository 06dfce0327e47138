#pragma once

#include <QProxyStyle>

namespace karst {

/// Draws the button that closes a tab as a thin cross, which gets a ground under the mouse.
class TabStyle : public QProxyStyle {
  Q_OBJECT

 public:
  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
};

}  // namespace karst
