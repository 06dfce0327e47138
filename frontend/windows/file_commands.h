#pragma once

#include <QObject>

#include "frontend/core/window_kinds.h"

class QMenu;

namespace karst {

class MainWindow;
class ModelRuns;
class TextWindow;

/// Files reach the program here: chosen, dropped on a window, from the list of recent ones, or named at the
/// start.
class FileCommands : public QObject {
  Q_OBJECT

 public:
  FileCommands(MainWindow& main, ModelRuns& runs);

  /// Models of solvers' own files become a new model; all others open in a window. False after a message.
  bool open(const QString& path);
  void newModel();  ///< of the kind that the option FILFMT wants
  void takeCommands(const QString& path);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void chooseToOpen();
  void chooseCommands(const QString& title);
  void chooseMpsFile();
  void importModel(const QString& path, int type, bool hasFixedColumns);
  void toggleLog();

  WindowKind newModelKind();
  TextWindow* blankModel() const;
  void showRecent();

  MainWindow& main_;
  ModelRuns& runs_;
  QMenu* recent_;
  int lastFilter_ = 0;
  WindowKind newModelKind_ = WindowKind::NativeModel;
};

}  // namespace karst
