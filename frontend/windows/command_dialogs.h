#pragma once

#include <QString>
#include <optional>

#include "frontend/core/window_kinds.h"

namespace karst {

class MainWindow;

// What commands ask before they begin; none = cancelled.

std::optional<WindowKind> askNewWindowKind(MainWindow& main);
std::optional<Qt::Orientation> askTiling(MainWindow& main);
std::optional<int> askBlockCount(MainWindow& main, int count);  ///< of a picture of the matrix

void askDatabaseUser(MainWindow& main);  ///< for all databases of this run
void showAbout(MainWindow& main);

}  // namespace karst
