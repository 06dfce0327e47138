#pragma once

#include <QDialog>
#include <QPointer>

#include "frontend/core/found_solutions.h"

class QListWidget;
class QPushButton;

namespace karst {

class MainWindow;
class ModelRuns;
class NameBox;
class SolutionReports;
class TextWindow;

/// The K best solutions of the last solve: compares them by one more variable, reports them, and makes one of
/// them the solution.
class FoundSolutionsWindow : public QDialog {
  Q_OBJECT

 public:
  FoundSolutionsWindow(MainWindow& main, ModelRuns& runs, SolutionReports& reports);

  void open() override;  ///< as soon as the engine has time to tell about them

 private:
  void hideEvent(QHideEvent* event) override;
  void openFor(TextWindow* model);
  void openNext();
  void showVariables(const QStringList& names);
  void showSolutions();
  void refresh();  ///< enables and disables buttons
  void select();
  void view();
  std::vector<int> selectedNumbers() const;  ///< from 1
  TextWindow* model();                       ///< null after a message: it was closed, or solved again
  void checkAfterRun();

  MainWindow& main_;
  ModelRuns& runs_;
  SolutionReports& reports_;
  QPointer<TextWindow> model_;        ///< that was solved
  QList<QPointer<TextWindow>> next_;  ///< solved while this one's solutions were shown
  FoundSolutions shown_;
  NameBox* tradeoff_;
  QListWidget* list_;
  QPushButton *select_, *view_;
  bool isNew_ = false;  ///< the first of the list is to be marked
};

}  // namespace karst
