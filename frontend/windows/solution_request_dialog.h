/*
 * Declares a dialog that works on its own copy of a solution request and hands it back through
 * request() once the user has accepted it. The fields become Qt children of the dialog, so these
 * pointers don't own them.
 */
#pragma once

#include <QDialog>

#include "frontend/core/solution_request.h"

class QButtonGroup;
class QCheckBox;
class QComboBox;
class QGroupBox;
class QLineEdit;
class QRadioButton;

namespace karst {

class MainWindow;
class NameListBox;

/// "Solution Report or Chart": what to show of a solution, and how.
class SolutionRequestDialog : public QDialog {
  Q_OBJECT

 public:
  struct Names {
    QStringList objects;  ///< variables, attributes, rows
    QStringList sets;
  };

  SolutionRequestDialog(MainWindow& main, const SolutionRequest& request, const Names& names, bool hasCharts);

  const SolutionRequest& request() const { return request_; }
  // If a chart is asked for, closes the dialog only when the chart fields can be read.
  void accept() override;

 private:
  QWidget* makeOutputGroup();
  QWidget* makeChartGroup(const QStringList& sets);
  void refresh();  ///< disables what has no meaning
  // False after a warning; request_ is untouched then.
  bool readChart();
  bool refuse(QLineEdit& field, const QString& message);

  SolutionRequest request_;
  NameListBox* objects_;
  QLineEdit* header_;
  QCheckBox* nonzeroOnly_;
  QRadioButton *text_, *chart_;
  QGroupBox* chartGroup_;
  QComboBox *chartType_, *values_, *axisLabels_, *legend_;
  NameListBox* axisLabelText_;
  QComboBox* legendText_;
  QLineEdit *lower_, *upper_, *bins_;
  QCheckBox* raised_;
};

}  // namespace karst
