#pragma once

#include <QString>

class QWidget;

namespace karst {

class MainWindow;

/// Asks whether the solver shall stop, and tells it. A solve that a model's own statements have started can
/// be stopped alone. `model`: the one that runs, if it isn't the active one. `canFollow`: the active one can
/// be solved afterwards; true = it shall be.
bool askToInterrupt(MainWindow& main, const QString& model = {}, bool canFollow = false);

/// Whether what goes on shall end for the sake of `what`, a question.
bool askToStop(QWidget& parent, const QString& what);

}  // namespace karst
