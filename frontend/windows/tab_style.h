#pragma once

#include <QProxyStyle>

namespace karst {

/// Draws the button that closes a tab as a thin cross, which gets a ground under the mouse, and keeps the
/// hints in empty fields readable.
class TabStyle : public QProxyStyle {
  Q_OBJECT

 public:
  using QProxyStyle::polish;
  void polish(QPalette& palette) override;
  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
};

}  // namespace karst
