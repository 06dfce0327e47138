#pragma once

#include <QDialog>

class QRadioButton;
class QSpinBox;

namespace karst {

class MainWindow;

/// The lines of a model that its user wants to see listed.
struct LineRange {
  bool isWhole = true;
  int first = 1, last = 1;
};

/// "View Formulation": all lines or some.
class LookDialog : public QDialog {
 public:
  LookDialog(MainWindow& main, const LineRange& range, int lineCount);
  LineRange range() const;

 private:
  QRadioButton* all_;
  QSpinBox* first_;
  QSpinBox* last_;
};

}  // namespace karst
