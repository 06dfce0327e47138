#pragma once

#include <QString>

namespace karst {

class MainWindow;

/// Asks whether the solver shall stop, and tells it. A solve that a model's own statements have started can
/// be stopped alone. `model`: the one that runs, if it isn't the one on top.
void askToInterrupt(MainWindow& main, const QString& model = {});

}  // namespace karst
