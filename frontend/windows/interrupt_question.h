#pragma once

namespace karst {

class MainWindow;

/// Asks whether the solver shall stop, and tells it. A solve that a model's own statements have started can
/// be stopped alone.
void askToInterrupt(MainWindow& main);

}  // namespace karst
