#pragma once

#include <QApplication>
#include <QFontDatabase>

namespace karst {

/// For texts whose columns stand below each other; no smaller than all others.
inline QFont fixedFont() {
  QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
  font.setPointSizeF(std::max(font.pointSizeF(), QApplication::font().pointSizeF()));
  return font;
}

}  // namespace karst
