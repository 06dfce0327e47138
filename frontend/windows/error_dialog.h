#pragma once

#include <QString>

namespace karst {

class MainWindow;

/// A message of the engine or of the windows, with its number; returns when it has been read.
void showErrorMessage(MainWindow* main, int code, const QString& message);

}  // namespace karst
