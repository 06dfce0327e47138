#pragma once

#include <QString>

namespace karst {

class MainWindow;

/// A message of the engine or of the windows, with its number; returns when it has been read. `model`: the
/// one that it speaks of, if that isn't plain to see.
void showErrorMessage(MainWindow* main, int code, const QString& message, const QString& model = {});

}  // namespace karst
