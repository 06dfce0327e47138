#pragma once

#include <QDialog>

class QSpinBox;

namespace karst {

class MainWindow;

// Lets the user choose a line; line() gives the number, from 1.
class GoToLineDialog : public QDialog {
 public:
  GoToLineDialog(MainWindow& main, int line, int lastLine);
  int line() const;

 private:
  QSpinBox* line_;
};

}  // namespace karst
