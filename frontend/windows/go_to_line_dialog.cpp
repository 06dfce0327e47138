/*
 * Asks for a line from 1 to the last one. The range of the spin box keeps the number valid, and
 * two more buttons choose either end and accept at once.
 */
#include "frontend/windows/go_to_line_dialog.h"

#include <QFormLayout>
#include <QPushButton>
#include <QSpinBox>

#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/main_window.h"

namespace karst {

GoToLineDialog::GoToLineDialog(MainWindow& main, int line, int lastLine)
    : QDialog(&main), line_(new QSpinBox(this)) {
  setWindowTitle("Go To Line");
  line_->setRange(1, lastLine);
  line_->setValue(line);
  line_->selectAll();
  QDialogButtonBox* buttons = makeButtons(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, main, 2803);
  const auto goTo = [&](const QString& text, int target) {
    // The target is captured by value, since the parameters of goTo are gone when the button is
    // clicked.
    connect(buttons->addButton(text, QDialogButtonBox::ActionRole), &QPushButton::clicked, this,
            [this, target] {
              line_->setValue(target);
              accept();
            });
  };
  goTo("&Top", 1);
  goTo("&Bottom", lastLine);
  auto* layout = new QFormLayout(this);
  layout->addRow("Go to &line number:", line_);
  layout->addRow(buttons);
}

int GoToLineDialog::line() const {
  return line_->value();
}

}  // namespace karst
