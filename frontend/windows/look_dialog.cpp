/*
 * Lets the user choose between all lines of a model and a range of them. The constructor fills the
 * widgets from a LineRange, and range() reads them back, so a caller can hand in the last choice
 * and take the new one after the dialog has been accepted.
 */
#include "frontend/windows/look_dialog.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QRadioButton>
#include <QSpinBox>
#include <QVBoxLayout>

#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/main_window.h"

namespace karst {

LookDialog::LookDialog(MainWindow& main, const LineRange& range, int lineCount)
    : QDialog(&main), all_(new QRadioButton("&All")), first_(new QSpinBox), last_(new QSpinBox) {
  setWindowTitle("View Formulation");
  auto* selected = new QRadioButton("&Selected");
  auto* choice = new QGroupBox("&Rows to View");
  auto* choiceLayout = new QVBoxLayout(choice);
  choiceLayout->addWidget(all_);
  choiceLayout->addWidget(selected);

  auto* rows = new QGroupBox("Selected Rows");
  auto* rowsLayout = new QFormLayout(rows);
  rowsLayout->addRow("&Beginning Row:", first_);
  rowsLayout->addRow("&Ending Row:", last_);
  // The limits come before the values: a spin box starts with 0 to 99 and would cut a first row of
  // 250 down to 99.
  first_->setRange(1, lineCount);
  last_->setRange(1, lineCount);
  first_->setValue(range.first);
  last_->setValue(range.last);
  connect(selected, &QRadioButton::toggled, rows, &QWidget::setEnabled);
  (range.isWhole ? all_ : selected)->setChecked(true);
  // If the whole model is chosen, the other button was never on, so toggled() hasn't disabled the
  // rows.
  rows->setEnabled(!range.isWhole);

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(choice);
  layout->addWidget(rows);
  layout->addWidget(makeButtons(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, main, 2945));
}

LineRange LookDialog::range() const {
  return {all_->isChecked(), first_->value(), last_->value()};
}

}  // namespace karst
