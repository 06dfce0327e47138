#pragma once

#include <QTreeWidget>

#include "frontend/core/model_outline.h"

namespace karst {

class EngineWindows;
class MainWindow;
class ModelRuns;
class TextWindow;

/// The objects of a model as a tree beside its text, with reports about each.
class OutlinePane : public QTreeWidget {
  Q_OBJECT

 public:
  OutlinePane(MainWindow& main, ModelRuns& runs, TextWindow& model);

  void show(const std::vector<OutlineObject>& objects);

 protected:
  void showEvent(QShowEvent* event) override;
  void focusInEvent(QFocusEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  void refresh();
  void report(const ObjectReport& report, const QString& object);
  void reportSolution();

  MainWindow& main_;
  ModelRuns& runs_;
  TextWindow& model_;
  int shownVersion_ = -1;  ///< of the model's text
};

/// Puts one beside each model.
void connectOutlines(MainWindow& main, ModelRuns& runs, EngineWindows& engineWindows);

}  // namespace karst
