#pragma once

#include <QDialog>
#include <QTimer>
#include <chrono>
#include <functional>
#include <vector>

#include "frontend/core/solver_status.h"

class QLabel;
class QPushButton;

namespace karst {

class EngineThread;
class MainWindow;

/// How the solver gets on, and the button that stops it.
class StatusWindow : public QDialog {
  Q_OBJECT

 public:
  StatusWindow(MainWindow& main, SolverStatus& status);

  /// After a second of work: it must not cover the answers that come at once.
  void showIfRunLasts();

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  using Text = std::function<QString(const StatusFigures&)>;
  struct Field {
    QLabel* label;
    Text text;
  };

  QWidget* makeGroup(const QString& title, const std::vector<std::pair<QString, Text>>& fields);
  void countWork(const EngineThread& engine);
  void showNews();
  void moveAside();  ///< off the middle of the main window, where people read

  SolverStatus& status_;
  std::vector<Field> fields_;
  QPushButton* interrupt_;
  QTimer timer_, delay_;
  std::chrono::milliseconds worked_{};  ///< by the engine, since delay_ started
  bool openedItself_ = false;
  bool hasPlace_ = false;  ///< which its user may have chosen
};

}  // namespace karst
