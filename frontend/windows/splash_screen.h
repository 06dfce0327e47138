#pragma once

#include <QIcon>

class QWidget;

namespace karst {

/// A picture over the window for a moment while the program starts. The first key or click takes it away,
/// and goes where it would have gone without it.
void showSplash(QWidget& window);

/// A piece of the same picture.
QIcon drawProgramIcon();

}  // namespace karst
